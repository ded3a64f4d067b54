// Choosing the picture or PDF page of a watermark or background.
import type { Doc } from '../../core/document/doc'
import { withEngine } from '../../core/document/engine-client'
import { Refusal } from '../../core/errors'
import { looksLikePdf } from '../../core/files/files'
import { PICTURE_EXTENSIONS } from '../../core/files/filters'
import { readPicture } from '../../core/files/pictures'
import { basename, fileBytes, PX } from '../../core/util'
import { velm } from '../../core/velm'
import { openPages } from '../organize/source-file'
import type { MarkFile } from './mark-specs'

/** Null when the user cancels. */
export async function chooseMarkFile(doc: Doc): Promise<MarkFile | null> {
  const filters = [{ name: 'Pictures and PDFs', extensions: [...PICTURE_EXTENSIONS, 'pdf'] }]
  const [path] = await velm.openDialog({ title: 'Choose a picture or PDF', filters })
  if (!path) return null
  const [name, bytes] = [basename(path), await fileBytes(path)]
  if (!looksLikePdf(bytes)) {
    const { data, mime, widthPx, heightPx } = await readPicture(bytes)
    return { data, mime, name, w: widthPx / PX, h: heightPx / PX }
  }
  const { bytes: data, password } = await openPages(doc.engine, bytes, name).catch(failure => {
    if (!(failure instanceof Refusal)) throw failure
    throw new Refusal(`Vellumora could not read that PDF. ${failure.message}`)
  })
  const size = await pdfFirstPageSize(data, password)
  return { data, mime: 'application/pdf', name, page: 0, password, ...size }
}

/** The size that the first page shows: cropped and turned. */
async function pdfFirstPageSize(bytes: Uint8Array, password: string) {
  const { pages } = await withEngine(engine => engine.call('open', 'mark', bytes, password, 1))
  return { w: pages[0]!.w, h: pages[0]!.h }
}
