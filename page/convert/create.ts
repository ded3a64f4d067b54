// Other kinds of files turned into PDFs. So far only pictures can be.
import { app } from '../core/app'
import type { Doc } from '../core/document/doc'
import { openUnsaved } from '../core/files/results'
import { basename, stripExt } from '../core/util'

const PICTURE = /\.(png|jpe?g|gif|bmp|webp)$/i

/** The bytes of a PDF made from the file, or null after telling the user why there is none. */
export async function fileToPdf(path: string): Promise<Uint8Array | null> {
  if (PICTURE.test(path)) return (await import('./pictures-to-pdf')).imagesToPdf([path])
  app.toast(`Vellumora cannot turn ${basename(path)} into a PDF.`, 'error')
  return null
}

/** The last document it opened, or null after telling the user why there is none. */
export async function createFromFiles(paths: string[]): Promise<Doc | null> {
  let doc: Doc | null = null
  for (const path of paths) {
    const bytes = await fileToPdf(path)
    if (bytes) doc = await openUnsaved(bytes, `${stripExt(basename(path))}.pdf`)
  }
  return doc
}
