// Opens and closes the File view.
import { app } from '../core/app'
import { run } from '../core/commands'

export function showBackstage(page: string | null): void {
  app.ui.backstage = page
  app.notify()
}

export const closeBackstage = () => showBackstage(null)

/** Most of what the view starts needs the documents in sight. */
export function runClosed(command: string): void {
  closeBackstage()
  void run(command)
}
