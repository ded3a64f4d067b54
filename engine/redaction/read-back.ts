// Reading a redacted document back, so that a redaction that missed something fails. The text is read
// by PDFium's text extraction, which shares no code with the cutting of glyphs.
import { clippedTexts, shownPart } from '../content/clipped-text'
import { readableFile } from '../file/document-edit'
import { pageRefs } from '../file/page-tree'
import type { OpenDocument } from '../open-document'
import { pageNumbers } from '../pages/page-order'
import { type Bounds, boundsOf, coveredPart, meet, type Polygon, rectangle } from '../polygons'
import { actualTexts } from '../reading/actual-texts'
import { charBox } from '../reading/char-boxes'
import { inkOfBlank } from '../reading/glyph-letters'
import { strayContents } from './superseded-objects'

export interface RedactedPage {
  page: number
  /** In the page's default user space. */
  areas: Polygon[]
}

/** A character with less of its box under the marks can be read beside them, and may stay. */
const HIDDEN_PART = 0.7

/** Throws if text is left in the areas, or if the file still holds one of the old content streams. */
export function verifyRedaction(
  doc: OpenDocument,
  pages: RedactedPage[],
  oldContents: Set<string>
): void {
  const missed = pages.find(page => hasTextIn(doc, page))
  if (missed)
    throw new Error(
      `Vellumora could not remove all the marked text on page ${missed.page + 1}, so nothing was redacted.`
    )
  const file = readableFile(doc)
  if (strayContents(file, pageRefs(file, pageNumbers(doc)), oldContents).length)
    throw new Error(
      'Vellumora could not remove a hidden copy of the marked text, so nothing was redacted.'
    )
}

function hasTextIn(doc: OpenDocument, { page, areas }: RedactedPage): boolean {
  return doc.forReading().pageCache.borrow(page, ctx => {
    const { engine } = doc
    const textPage = ctx.getTextPage()
    const spans = actualTexts(engine, ctx)
    const clips = clippedTexts(engine, ctx)
    const boxAt = (i: number, object: number) => {
      const span = spans.get(object)
      return span ? span.cell : (charBox(engine, textPage, i) ?? inkOfBlank(engine, textPage, i))
    }
    /** Whether a clipping path leaves something of a word: then its hidden rest may lie under a mark on the next cell. */
    const isShown = (i: number, object: number, clip: Bounds) =>
      [-1, 1].some(step => {
        for (let at = i; engine.m.FPDFText_GetTextObject(textPage, at) === object; at += step) {
          const box = boxAt(at, object)
          if (!box) return false
          if (meet(box, clip)) return true
        }
        return false
      })
    for (let i = engine.m.FPDFText_CountChars(textPage) - 1; i >= 0; i--) {
      const object = engine.m.FPDFText_GetTextObject(textPage, i)
      const [whole, clip] = [boxAt(i, object), clips.get(object)]
      const box = whole && clip && isShown(i, object, clip) ? shownPart(whole, clip) : whole
      if (box && areas.some(area => isHidden(box, area))) return true
    }
    return false
  })
}

function isHidden(box: Bounds, area: Polygon): boolean {
  return meet(box, boundsOf(area)) && coveredPart(rectangle(box), [area]) > HIDDEN_PART
}
