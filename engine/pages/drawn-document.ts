// A document to draw from: comments and fields without a drawing of their own, which viewers draw as they
// show them, get one.

import { WIDGET } from '../annots/annot-numbers'
import { EditedFile } from '../file/edited-file'
import type { PdfValue } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { withTempDoc } from '../temp-doc'
import { openDocument, type Source, sourceOf } from './page-copies'
import { pageNumbers } from './page-order'

/** PDFium's numbers for what it can draw: markups, drawings, text boxes, fields. */
const DRAWABLE = new Set([3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 14, 15, WIDGET])

const NEVER_DRAWN = new Set<PdfValue | undefined>(['/Link', '/Popup'])

export function openDrawn(host: EngineHost, id: string): Source {
  const source = openDocument(host, id)
  const { file } = source
  const isBare = (annot: PdfValue) => {
    const dict = file.dict(annot)
    return dict.size > 0 && !dict.has('AP') && !NEVER_DRAWN.has(dict.get('Subtype'))
  }
  const bare = source.pages.flatMap((page, i) =>
    file.list(file.dict(page).get('Annots')).some(isBare) ? [i] : []
  )
  if (!bare.length) return source
  return withTempDoc(host, file.bytes, '', docPtr => {
    for (const page of bare) drawAnnots(host, docPtr, page)
    return sourceOf(new EditedFile(host, host.write(docPtr)), pageNumbers(host, id))
  })
}

function drawAnnots({ m }: EngineHost, docPtr: number, index: number): void {
  const page = m.FPDF_LoadPage(docPtr, index)
  for (let i = m.FPDFPage_GetAnnotCount(page) - 1; i >= 0; i--) {
    const annot = m.FPDFPage_GetAnnot(page, i)
    const kind = m.FPDFAnnot_GetSubtype(annot)
    if (DRAWABLE.has(kind) && !m.FPDFAnnot_HasKey(annot, 'AP')) {
      if (kind === WIDGET) m.EPDFAnnot_GenerateFormFieldAP(annot)
      else m.EPDFAnnot_GenerateAppearance(annot)
    }
    m.FPDFPage_CloseAnnot(annot)
  }
  m.FPDF_ClosePage(page)
}
