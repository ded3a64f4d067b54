// The fields of a page whose looks its file leaves to the readers, as the program draws them. PDFium would
// draw them in its own way, without most scripts and without the buttons of radio groups. So they stand on a
// page of their own, which has nothing else and is painted over the other one.
import { lookInto } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { FileVersion } from '../file/file-version'
import { type PdfDict, Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import { openForm } from './open-form'
import { drawMissing, isUndrawn } from './undrawn-fields'

const SHOWN = ['Rect', 'F', 'AP', 'AS']

export class DrawnFields {
  private readonly docPtr: number
  private readonly pagePtr: number

  constructor(
    private readonly engine: PdfEngine,
    pdf: Uint8Array,
    /** Where these fields are in the /Annots of their page. */
    private readonly places: number[]
  ) {
    this.docPtr = engine.files.open(FileVersion.of(pdf), '')
    this.pagePtr = this.docPtr && engine.m.FPDF_LoadPage(this.docPtr, 0)
  }

  /** These fields in PDFium, of all annotations of their page. */
  among(annots: number[]): number[] {
    return this.places.map(place => annots[place])
  }

  /** `draw` gets the page on which they stand, where those that are hidden now don't show either. */
  paint(annots: number[], draw: (pagePtr: number) => void): void {
    const { m } = this.engine
    for (const [i, annot] of this.among(annots).entries()) {
      const copy = m.FPDFPage_GetAnnot(this.pagePtr, i)
      m.FPDFAnnot_SetFlags(copy, m.FPDFAnnot_GetFlags(annot))
      m.FPDFPage_CloseAnnot(copy)
    }
    draw(this.pagePtr)
  }

  close(): void {
    const { m } = this.engine
    if (this.pagePtr) m.FPDF_ClosePage(this.pagePtr)
    if (this.docPtr) m.FPDF_CloseDocument(this.docPtr)
  }
}

/** Null for a page whose fields all show as they are in the file. */
export function drawnFields(doc: OpenDocument, page: number): DrawnFields | null {
  const { drawnFields: known } = doc
  if (!known.has(page)) {
    const ref = new Ref(doc.page(page).objectNumber)
    const places = lookInto(doc, file => undrawnOn(file, ref), true)
    known.set(page, places.length ? draw(doc, page, places) : null)
  }
  return known.get(page)!
}

const annotsOn = (file: EditedFile, page: Ref) => file.list(file.dict(page).get('Annots'))

const undrawnOn = (file: EditedFile, page: Ref) =>
  annotsOn(file, page).flatMap((annot, at) => (isUndrawn(file, annot) ? at : []))

function draw(doc: OpenDocument, page: number, places: number[]): DrawnFields {
  const form = openForm(doc)
  const { file } = form
  const ref = new Ref(form.pages[page])
  drawMissing(form, widget => widget.page === page)
  const own: PdfDict = new Map()
  for (const key of ['MediaBox', 'CropBox', 'Rotate', 'UserUnit']) {
    const value = file.inherited(file.dict(ref), key)
    if (value) own.set(key, value)
  }
  const annots = annotsOn(file, ref)
  // As stamps, because PDFium leaves widgets to a form-fill environment.
  const stamps = places.map(at => {
    const entries = [...file.dict(annots[at])].filter(([key]) => SHOWN.includes(key))
    return new Map(entries).set('Subtype', '/Stamp')
  })
  const pdf = file.smallPdf(() => ({ page: own.set('Annots', stamps) }))
  return new DrawnFields(doc.engine, pdf, places)
}
