// The copy of a file's earlier state that saving keeps beside it, when the settings ask for one.
import { app } from '../app'
import { attempt } from '../job'
import { basename } from '../util'
import { velm } from '../velm'

const backupOf = (path: string) => `${path.replace(/\.pdf$/i, '')} (backup).pdf`

export const isBackup = (path: string) => path.endsWith(' (backup).pdf')

/** Keeps what is about to be overwritten. A copy that fails doesn't stop the save. */
export async function backUp(path: string): Promise<void> {
  try {
    if (!app.settings.backupOnSave || !(await velm.exists(path))) return
    await velm.copyFile(path, backupOf(path))
  } catch (failure) {
    console.warn('No backup copy was made.', failure)
  }
}

/** After a save that removed or locked away content: the backup, if there is one, still has it. */
export async function backupWarning(path: string): Promise<string | undefined> {
  const backup = backupOf(path)
  if (await velm.exists(backup))
    return `“${basename(backup)}” holds the file as it was before. What you have just removed or protected can still be read there.`
}

export function offerToDeleteBackup(path: string): Promise<void> {
  return attempt(async () => {
    const text = await backupWarning(path)
    if (!text) return
    if (app.cli) app.toast(text)
    else if (await app.confirm('Delete the backup copy?', text, 'Delete', 'Keep it', 'unasked'))
      await velm.deleteFile(backupOf(path))
  }, 'Vellumora could not delete the backup copy.')
}
