// A source document in which annotations without an appearance stream have been given one, so that
// they show when their page becomes a form XObject.

import type { AnnotPlace } from '../annots/annot-reading'
import { generateAppearance } from '../annots/generated-appearance'
import { formIn } from '../fields/open-form'
import { drawMissing } from '../fields/undrawn-fields'
import { EditedFile } from '../file/edited-file'
import type { PdfValue } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import { withTempDoc } from '../temp-doc'
import { ownSource, type Source, sourceOf } from './copying/page-copies'
import { pageNumbers } from './page-order'

/**
 * Widgets are left to drawMissing. An annotation without a Subtype isn't in the set, so it counts
 * as one that needs an appearance.
 */
const NO_APPEARANCE = new Set<PdfValue | undefined>(['/Link', '/Popup', '/Widget'])

/**
 * Comments come first, because withComments may return a source over a new file, and the fields
 * must be drawn into the file that is returned.
 */
export function openWithAppearances(doc: OpenDocument): Source {
  const source = withComments(doc, ownSource(doc))
  drawMissing(
    formIn(
      doc.engine,
      source.file,
      source.pages.map(({ num }) => num),
      doc.origin
    )
  )
  return source
}

function withComments(doc: OpenDocument, source: Source): Source {
  const { engine } = doc
  const { file } = source
  const lacksAppearance = (annot: PdfValue) => {
    const dict = file.dict(annot)
    return dict.size > 0 && !NO_APPEARANCE.has(dict.get('Subtype')) && !dict.has('AP')
  }
  // Keeps positions in Annots, not the annotations, since PDFium looks them up by index: of three
  // where only the first has an AP, this leaves [1, 2].
  const bare = source.pages.map(page =>
    file
      .list(file.dict(page).get('Annots'))
      .flatMap((annot, i) => (lacksAppearance(annot) ? i : []))
  )
  if (!bare.flat().length) return source
  return withTempDoc(engine, file.unencrypted, '', docPtr => {
    // The position in source.pages serves as the page index in the temporary document and for
    // doc.geo, so all of them must follow the same order.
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
    // PDFium is asked again, so that an appearance it finds isn't replaced.
    if (!m.FPDFAnnot_HasKey(annot, 'AP')) generateAppearance(engine, place, annot)
    m.FPDFPage_CloseAnnot(annot)
  }
  m.FPDF_ClosePage(page)
}
