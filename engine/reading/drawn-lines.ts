// The lines of a page's text as PDFium has them, with the text objects that draw them. Most have one alone, which tells of
// all their letters at once: they run the same way, and none of them begins another cell.
import { hasRightToLeft } from '../../common/bidi'
import type { PdfEngine } from '../pdf-engine'

export interface DrawnLine {
  from: number
  /** Behind its last character. */
  to: number
  /** The text object that draws all of it; 0 where there may be several. */
  object: number
}

/** `all` is the page's text. None where its characters have other places than in PDFium's text page. */
export function drawnLines({ m }: PdfEngine, textPage: number, all: string): DrawnLine[] {
  // Characters beyond the first 65,536 take two places in a text.
  if (all.length !== m.FPDFText_CountChars(textPage)) return []
  // PDFium puts the parts of an object with both directions in other places.
  const isMixed = hasRightToLeft(all)
  const objectAt = (i: number) => m.FPDFText_GetTextObject(textPage, i)
  // U+FFFE is a hyphen, behind which the text goes on in the next line.
  return Array.from(all.matchAll(/[^\r\n\ufffe]+/g), ({ index: from, 0: { length } }) => {
    const object = isMixed ? 0 : objectAt(from)
    return { from, to: from + length, object: object === objectAt(from + length - 1) ? object : 0 }
  })
}
