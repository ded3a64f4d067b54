// The copy of a file's earlier state that saving keeps beside it, when the settings ask for one.
import { app } from '../app'
import { attempt } from '../job'
import { basename, fileBytes } from '../util'
import { velm } from '../velm'

const backupOf = (path: string) => `${path.replace(/\.pdf$/i, '')} (backup).pdf`

/** Keeps what is about to be overwritten. A copy that fails doesn't stop the save. */
export async function backUp(path: string): Promise<void> {
  try {
    if (!app.settings.backupOnSave || !(await velm.exists(path))) return
    await velm.writeFile(backupOf(path), await fileBytes(path))
  } catch (failure) {
    console.warn('No backup copy was made.', failure)
  }
}

/** After a save that removed or locked away content: the backup, if there is one, still has it. */
export function offerToDeleteBackup(path: string): Promise<void> {
  const backup = backupOf(path)
  return attempt(async () => {
    if (!(await velm.exists(backup))) return
    const text = `“${basename(backup)}” holds the file as it was before. What you have just removed or protected can still be read there.`
    if (app.cli) app.toast(text)
    else if (await app.confirm('Delete the backup copy?', text, 'Delete', 'Keep it', true))
      await velm.deleteFile(backup)
  }, 'Vellumora could not delete the backup copy.')
}
