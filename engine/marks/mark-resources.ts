// The fonts and the picture of page marks. PDFium makes them once, on one page of a scratch PDF, from
// where they are imported into the document for all pages to share.
import { IDENTITY, type Matrix } from '../../common/matrix'
import { ContentScanner } from '../content/content-scanner'
import type { ObjectImport } from '../content/objects/object-import'
import { dictionary, type EditedFile, named } from '../file/edited-file'
import type { PdfValue, Ref } from '../file/pdf-syntax'
import { uprightMatrix } from '../images/exif-orientation'
import { newImageObject } from '../images/images'
import { sizeOf } from '../images/placed-pages'
import { withOtherPdf } from '../other-pdf'
import type { PdfEngine } from '../pdf-engine'
import { forgetFonts } from '../text/fonts'
import { withFonts } from '../text/text'
import { widthOf } from '../text/text-fonts'
import type { MarkPicture, PageMarks } from './mark-types'

/** A line of text, ready to be shown; lengths are in ems. */
export interface EncodedLine {
  width: number
  /** From left to right: a font, and the text-showing operation with its operand. */
  runs: { font: PdfValue; show: string }[]
}

/** Runs `draw` on a scratch page, and imports the resources of the content that it makes. */
function scratchPage(
  engine: PdfEngine,
  imports: ObjectImport,
  draw: (docPtr: number, add: (object: number) => void) => void
) {
  const { m } = engine
  const docPtr = m.FPDF_CreateNewDocument()
  const pagePtr = m.FPDFPage_New(docPtr, 0, 612, 792)
  try {
    draw(docPtr, object => m.FPDFPage_InsertObject(pagePtr, object))
    if (!m.FPDFPage_GenerateContent(pagePtr)) throw new Error(NOT_WRITTEN)
    return imports.pagesOf(docPtr)(0)
  } finally {
    m.FPDF_ClosePage(pagePtr)
    forgetFonts(engine, docPtr)
    m.FPDF_CloseDocument(docPtr)
  }
}

const NOT_WRITTEN = 'Vellumora could not write the page.'

/** Shapes and encodes all these lines together, so that each font has one subset. */
export function encodeLines(
  engine: PdfEngine,
  imports: ObjectImport,
  texts: Set<string>,
  marks: PageMarks
): Map<string, EncodedLine> {
  const lines = new Map<string, EncodedLine>()
  if (!texts.size) return lines
  /** For each text object on the scratch page, the line that it is a part of. */
  const owners: EncodedLine[] = []
  const { text, resources } = scratchPage(engine, imports, (docPtr, add) =>
    withFonts(engine, docPtr, marks, (layOut, fonts) => {
      const laid = Array.from(texts, text => [text, layOut(text, marks.font)] as const)
      fonts.requireGlyphs()
      for (const [text, stretches] of laid) {
        const line: EncodedLine = { width: 0, runs: [] }
        lines.set(text, line)
        for (const { font, clusters } of stretches.filter(({ clusters }) => clusters.length)) {
          add(font.newObject(docPtr, 1, clusters))
          line.width += widthOf(clusters)
          owners.push(line)
        }
      }
    })
  )
  let shown = 0
  let font: PdfValue = 'null'
  for (const scan = new ContentScanner(text); scan.next(); )
    if (scan.op === 'Tf') font = named(resources.get('Font')!, scan.operand(1))!
    else if (scan.op === 'Tj' || scan.op === 'TJ')
      owners[shown++]?.runs.push({ font, show: `${scan.operand()} ${scan.op}` })
  if (shown !== owners.length) throw new Error(NOT_WRITTEN)
  return lines
}

/** An image or form XObject, and the matrix that fits it upright into the unit square. */
export interface ImportedPicture {
  xobject: Ref
  matrix: Matrix
}

export function importPicture(
  engine: PdfEngine,
  file: EditedFile,
  imports: ObjectImport,
  { data, mime, page = 0, password = '' }: MarkPicture
): ImportedPicture {
  const { m } = engine
  const imported = (make: (docPtr: number) => number) => {
    const { resources } = scratchPage(engine, imports, (docPtr, add) => {
      const object = make(docPtr)
      // PDFium leaves out an image whose matrix was never set.
      engine.mem.withF32(IDENTITY, ptr => m.FPDFPageObj_SetMatrix(object, ptr))
      add(object)
    })
    return [...resources.get('XObject')!.values()][0] as Ref
  }
  if (mime !== 'application/pdf') {
    const xobject = imported(docPtr => newImageObject(engine, docPtr, data, mime))
    return { xobject, matrix: uprightMatrix(data) }
  }
  return withOtherPdf(engine, data, password, ({ docPtr: source }) => {
    const xobject = imported(docPtr => {
      const handle = m.FPDF_NewXObjectFromPage(docPtr, source, page)
      if (!handle) throw new Error('Vellumora could not use that PDF page.')
      const form = m.FPDF_NewFormObjectFromXObject(handle)
      m.FPDF_CloseXObject(handle)
      return form
    })
    // As a transparency group the page fades as a whole: its own objects don't show through each other.
    const form = new Map(file.dict(xobject)).set('Group', dictionary({ S: '/Transparency' }))
    file.set(xobject.num, form, file.stream(xobject)!.data)
    const [w, h] = sizeOf(engine, source, page)
    return { xobject, matrix: [1 / w, 0, 0, 1 / h, 0, 0] }
  })
}
