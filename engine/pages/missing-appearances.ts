// A source document in which annotations without an appearance stream have been given one, so that
// they show when their page becomes a form XObject.

import {
  CARET,
  CIRCLE,
  FREE_TEXT,
  INK,
  LINE,
  POLYGON,
  POLYLINE,
  SQUARE,
  TEXT_MARKUP,
  WIDGET
} from '../../common/annot-subtypes'
import type { AnnotPlace } from '../annots/annot-reading'
import { generateAppearance } from '../annots/generated-appearance'
import { EditedFile } from '../file/edited-file'
import type { PdfValue } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import { withTempDoc } from '../temp-doc'
import { openDocument, type Source, sourceOf } from './copying/page-copies'
import { pageNumbers } from './page-order'

/** The FPDF_ANNOT subtypes for which PDFium can generate an appearance stream. */
const GENERATABLE = new Set([
  FREE_TEXT,
  LINE,
  SQUARE,
  CIRCLE,
  POLYGON,
  POLYLINE,
  ...TEXT_MARKUP,
  CARET,
  INK
])

const NO_APPEARANCE = new Set<PdfValue | undefined>(['/Link', '/Popup'])

export function openWithAppearances(doc: OpenDocument): Source {
  const { engine } = doc
  const source = openDocument(doc)
  const { file } = source
  const form = file.dict(file.catalog.get('AcroForm'))
  // ISO 32000-1, 12.7.2: the appearance streams of such a form needn't show the fields' values.
  const areFieldsStale = file.resolve(form.get('NeedAppearances')) === 'true'
  const lacksAppearance = (annot: PdfValue) => {
    const dict = file.dict(annot)
    if (!dict.size || NO_APPEARANCE.has(dict.get('Subtype'))) return false
    const showsText = ['/Tx', '/Ch'].includes(String(file.inherited(dict, 'FT')))
    if (!dict.has('AP')) return true
    if (!areFieldsStale || !showsText || !file.inherited(dict, 'V')) return false
    // One that shows text stays: PDFium's own would lack the glyphs of most scripts.
    return !/T[jJ]/.test(file.joined(file.dict(dict.get('AP')).get('N')))
  }
  const bare = source.pages.map(page =>
    file
      .list(file.dict(page).get('Annots'))
      .flatMap((annot, i) => (lacksAppearance(annot) ? i : []))
  )
  if (!bare.flat().length) return source
  return withTempDoc(engine, file.unencrypted, '', docPtr => {
    for (const [page, annots] of bare.entries())
      if (annots.length)
        generateAppearances(engine, { docPtr, page, geometry: doc.geo(page) }, annots)
    return sourceOf(new EditedFile(engine, engine.write(docPtr)), pageNumbers(doc))
  })
}

function generateAppearances(engine: PdfEngine, place: AnnotPlace, annots: number[]): void {
  const { m } = engine
  const page = m.FPDF_LoadPage(place.docPtr, place.page)
  for (const i of annots) {
    const annot = m.FPDFPage_GetAnnot(page, i)
    const kind = m.FPDFAnnot_GetSubtype(annot)
    if (kind === WIDGET) m.EPDFAnnot_GenerateFormFieldAP(annot)
    else if (GENERATABLE.has(kind) && !m.FPDFAnnot_HasKey(annot, 'AP'))
      generateAppearance(engine, place, annot)
    m.FPDFPage_CloseAnnot(annot)
  }
  m.FPDF_ClosePage(page)
}
