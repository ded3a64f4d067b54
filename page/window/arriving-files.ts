// Files that reach the window from outside, dropped on it or handed over by the system.
import { app } from '../core/app'
import { basename } from '../core/util'

/**
 * Waits while a dialog is open. A file that opened behind it would take the place of the document that
 * the dialog is about, and who goes on in the dialog would change another document than they see.
 */
export async function afterDialogs(paths: string[]): Promise<void> {
  if (!app.doc || !app.dialogs.length) return
  const [path] = paths
  const what = path && paths.length === 1 ? `${basename(path)} opens` : 'The files open'
  app.toast(`${what} when the dialog is closed.`)
  await new Promise<void>(resolve => {
    const stop = app.onUI(() => {
      if (app.dialogs.length) return
      stop()
      resolve()
    })
  })
}
