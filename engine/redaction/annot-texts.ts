// The words that annotations show on a page: answers in fields, text boxes, stamps and signature boxes.
// They are no part of the page's text, but a reader sees no difference.
import { visibleAppearanceOf } from '../annots/appearance-painting'
import { readableFile } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { pageRefs } from '../file/page-tree'
import { type PdfDict, textIfString, toBytes, toText } from '../file/pdf-syntax'
import { pdfRectToPage } from '../geometry'
import type { OpenDocument } from '../open-document'
import { pageNumbers } from '../pages/page-order'
import type { PdfEngine } from '../pdf-engine'
import type { Bounds } from '../polygons'
import { unescaped } from '../sanitizing/mentions'
import type { Rect } from '../types'

export interface AnnotText {
  rect: Rect
  text: string
}

export function annotTexts(doc: OpenDocument, page: number): AnnotText[] {
  const file = readableFile(doc)
  const ref = pageRefs(file, pageNumbers(doc))[page]
  return file.list(file.dict(ref).get('Annots')).flatMap(value => {
    const annot = file.dict(value)
    if (annot.get('Subtype') === '/Redact') return []
    const [stated, shown] = [statedText(file, annot), shownText(doc.engine, file, annot)]
    const text = (shown.includes(stated) ? shown : `${stated}\n${shown}`).trim()
    if (!text) return []
    const rect = shownRect(doc, page, file.box(annot.get('Rect')))
    return rect.w && rect.h ? { rect, text } : []
  })
}

/** Subtypes that show their texts on the page, or are marks themselves. */
const SHOWN = ['/Redact', '/FreeText', '/Widget']

/** What no page shows of its annotations: the texts of comments, and where links lead. */
export function unseenAnnotTexts(doc: OpenDocument, page: number): string[] {
  const file = readableFile(doc)
  const ref = pageRefs(file, pageNumbers(doc))[page]
  return file.list(file.dict(ref).get('Annots')).flatMap(value => {
    const annot = file.dict(value)
    if (SHOWN.includes(String(annot.get('Subtype')))) return []
    const address = file.dict(annot.get('A')).get('URI')
    const texts = [annot.get('Contents'), address].map(text => textIfString(file.resolve(text)))
    return [...new Set([...texts, unescaped(texts[1]!)])].filter(Boolean)
  })
}

/** A box of the page's default user space on the page as it shows. */
export function shownRect(doc: OpenDocument, page: number, box: Bounds): Rect {
  return pdfRectToPage(doc.geo(page), box.left, box.bottom, box.right, box.top)
}

/** An appearance may be missing, or show only a part of this. */
function statedText(file: EditedFile, annot: PdfDict): string {
  if (annot.get('Subtype') === '/FreeText') return textIfString(file.resolve(annot.get('Contents')))
  const values = file
    .items(file.inherited(annot, 'V'))
    .map(value => textIfString(file.resolve(value)))
  // A list shows other words than those that it stores.
  const options = file.list(file.inherited(annot, 'Opt')).map(option => file.list(option))
  const shown = options.flatMap(([stored, shown]) =>
    shown !== undefined && values.includes(textIfString(file.resolve(stored)))
      ? textIfString(file.resolve(shown))
      : []
  )
  return [...values, ...shown].filter(Boolean).join('\n')
}

/** PDFium extracts text from pages only, so the appearance poses as one. */
function shownText({ m }: PdfEngine, file: EditedFile, annot: PdfDict): string {
  const form = visibleAppearanceOf(file, annot, 0)?.form
  const stream = file.stream(form)
  if (!form || !stream || !/BT|Do/.test(toText(file.decoded(stream)))) return ''
  const Resources = dictionary({ XObject: dictionary({ A: form }) })
  const read = (docPtr: number) => {
    const pagePtr = m.FPDF_LoadPage(docPtr, 0)
    const textPage = m.FPDFText_LoadPage(pagePtr)
    const codes = Array.from({ length: m.FPDFText_CountChars(textPage) }, (_, i) =>
      m.FPDFText_GetUnicode(textPage, i)
    )
    m.FPDFText_ClosePage(textPage)
    m.FPDF_ClosePage(pagePtr)
    return codes.map(code => String.fromCodePoint(Math.min(code, 0x10ffff))).join('')
  }
  return file.asPdf(
    add => ({ page: dictionary({ Resources, Contents: add(new Map(), toBytes('/A Do')) }) }),
    read
  )
}
