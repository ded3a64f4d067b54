// The hand signatures and initials that are kept for next time.
import { app } from '../../core/app'
import type { SavedSignature, Settings } from '../../core/settings'
import { velm } from '../../core/velm'

const MAX_SAVED = 12

/** Starts from the stored list: another window may have changed it since this one read it. */
async function changeSaved(change: (saved: SavedSignature[]) => SavedSignature[]): Promise<void> {
  const { signatures = [] } = (await velm.settings()) as Partial<Settings>
  await app.saveSettings({ signatures: change(signatures) })
}

export const keepSignature = (made: SavedSignature) =>
  changeSaved(saved => [...saved, made].slice(-MAX_SAVED))

export const deleteSignature = (gone: SavedSignature) =>
  changeSaved(saved => saved.filter(({ id }) => id !== gone.id))
