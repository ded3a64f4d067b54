// A source document in which annotations without an appearance stream have been given one, so that
// they show when their page becomes a form XObject.

import { WIDGET } from '../../common/annot-subtypes'
import { EditedFile } from '../file/edited-file'
import type { PdfValue } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { withTempDoc } from '../temp-doc'
import { openDocument, type Source, sourceOf } from './page-copies'
import { pageNumbers } from './page-order'

/** The FPDF_ANNOT subtypes for which PDFium can generate an appearance stream. */
const GENERATABLE = new Set([3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 14, 15, WIDGET])

const NO_APPEARANCE = new Set<PdfValue | undefined>(['/Link', '/Popup'])

export function openWithAppearances(host: EngineHost, id: string): Source {
  const source = openDocument(host, id)
  const { file } = source
  const lacksAppearance = (annot: PdfValue) => {
    const dict = file.dict(annot)
    return dict.size > 0 && !dict.has('AP') && !NO_APPEARANCE.has(dict.get('Subtype'))
  }
  const bare = source.pages.flatMap((page, i) =>
    file.list(file.dict(page).get('Annots')).some(lacksAppearance) ? [i] : []
  )
  if (!bare.length) return source
  return withTempDoc(host, file.bytes, '', docPtr => {
    for (const page of bare) generateAppearances(host, docPtr, page)
    return sourceOf(new EditedFile(host, host.write(docPtr)), pageNumbers(host, id))
  })
}

function generateAppearances({ m }: EngineHost, docPtr: number, index: number): void {
  const page = m.FPDF_LoadPage(docPtr, index)
  for (let i = m.FPDFPage_GetAnnotCount(page) - 1; i >= 0; i--) {
    const annot = m.FPDFPage_GetAnnot(page, i)
    const kind = m.FPDFAnnot_GetSubtype(annot)
    if (GENERATABLE.has(kind) && !m.FPDFAnnot_HasKey(annot, 'AP')) {
      if (kind === WIDGET) m.EPDFAnnot_GenerateFormFieldAP(annot)
      else m.EPDFAnnot_GenerateAppearance(annot)
    }
    m.FPDFPage_CloseAnnot(annot)
  }
  m.FPDF_ClosePage(page)
}
