// Other kinds of files turned into PDFs. None can be turned yet.
import { app } from '../core/app'
import type { Doc } from '../core/document/doc'
import { basename } from '../core/util'

/** The last document it opened, or null after telling the user why there is none. */
export async function createFromFiles(paths: string[]): Promise<Doc | null> {
  for (const path of paths)
    app.toast(`Vellumora cannot turn ${basename(path)} into a PDF.`, 'error')
  return null
}
