// Ghostscript 10.00 drops the upper byte of characters that a font's ToUnicode CMap gives as a range: "Łódź" says
// "Aódź", and Cyrillic words are digits and signs. The glyph codes tell, because fonts have plain letters first.
import { readToUnicode } from '../editing/to-unicode'
import { readableFile } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { pageRefs } from '../file/page-tree'
import { type PdfDict, toText } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pageNumbers } from '../pages/page-order'

const PRODUCER = /Ghostscript 10\.00/
/** No font has letters of one byte behind so many glyphs. */
const FIRST_OTHER = 0x100
const MAX_DEPTH = 4

/** Asked of PDFium: looking into the file itself would fetch all of it. */
const producerOf = ({ engine: { m, mem }, docPtr }: OpenDocument) =>
  mem.readUtf16((ptr, size) => m.FPDF_GetMetaText(docPtr, 'Producer', ptr, size))

/** Whether a font of the page has lost what some of its letters are. */
export function hasCutCharacters(doc: OpenDocument, page: number): boolean {
  if (!PRODUCER.test(producerOf(doc))) return false
  const file = readableFile(doc)
  const dict = file.dict(pageRefs(file, pageNumbers(doc))[page])
  return hasCutFont(file, file.dict(file.inherited(dict, 'Resources')), 0)
}

function hasCutFont(file: EditedFile, resources: PdfDict, depth: number): boolean {
  const valuesOf = (category: string) =>
    Array.from(file.dict(resources.get(category)).values(), value => file.dict(value))
  return (
    valuesOf('Font').some(font => isCut(file, font)) ||
    (depth < MAX_DEPTH &&
      valuesOf('XObject').some(
        form =>
          form.has('Resources') && hasCutFont(file, file.dict(form.get('Resources')), depth + 1)
      ))
  )
}

function isCut(file: EditedFile, font: PdfDict): boolean {
  const cmap = font.get('Subtype') === '/Type0' && file.stream(font.get('ToUnicode'))
  return (
    !!cmap &&
    Array.from(readToUnicode(toText(file.decoded(cmap)))).some(
      ([code, text]) => code >= FIRST_OTHER && text.length === 1 && text.charCodeAt(0) < 0x100
    )
  )
}
