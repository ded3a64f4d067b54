// Adding FileAttachment annotations.

import { FILE_ATTACHMENT } from '../../common/annot-subtypes'
import { pdfDate } from '../file/pdf-dates'
import type { OpenDocument } from '../open-document'
import type { EngineRect } from '../types'
import { addAnnot } from './annot-creation'
import { drawAnnot } from './appearance-writing'
import { CLIP_COLOR, drawPaperClip } from './looks/icons'
import { COLOR, type OpenAnnot } from './open-annot'

interface FileAttachmentSpec {
  /** The new annotation's name. */
  id: string
  rect: EngineRect
  author?: string
  contents?: string
  /** The file's name. */
  name: string
  color?: string
  data: Uint8Array
}

export function createFileAttachment(
  doc: OpenDocument,
  page: number,
  spec: FileAttachmentSpec
): true {
  doc.page(page)
  addAnnot(doc, page, FILE_ATTACHMENT, open => {
    const { rect, color = CLIP_COLOR, author, contents } = spec
    open.flags = ['print', 'noZoom', 'noRotate']
    open.setText('NM', spec.id)
    open.setText('T', author)
    open.setText('Contents', contents || spec.name)
    open.setText('M', pdfDate(new Date()))
    open.setColor(COLOR.MAIN, color)
    attach(open, spec)
    const record = { id: spec.id, type: FILE_ATTACHMENT, pageIndex: page, rect, color }
    drawAnnot(open, drawPaperClip, record)
  })
  return true
}

function attach({ engine, ptr }: OpenAnnot, { name, data }: FileAttachmentSpec): void {
  const { m, mem } = engine
  const file = mem.withUtf16(name, text => m.FPDFAnnot_AddFileAttachment(ptr, text))
  const isStored =
    file &&
    mem.withBytes(data, at => m.FPDFAttachment_SetFile(file, engine.inUse!.docPtr, at, data.length))
  if (!isStored) throw new Error('Vellumora could not store the file in the PDF.')
}
