// Matches that the engine's text extraction misreads or misses, but that other programs would find.
import { bareLetters } from '../../../common/words-pattern'
import type { GlyphRange } from '../../../engine/redaction/glyph-text'
import type { Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import type { TextRange } from '../../core/document/text-geometry'

/** A match that is marked by its boxes, not by characters of the page's text. */
export interface BoxMatch {
  rects: Rect[]
  text: string
}

/**
 * Of the matches in a page's `glyphTexts`, those whose letters are nowhere in its extracted text. About
 * all others that text knows better, because it knows where words end.
 */
export async function misreadMatches(
  doc: Doc,
  page: number,
  glyphTexts: string[],
  matches: TextRange[][],
  extracted: string
): Promise<BoxMatch[]> {
  if (!matches.some(ranges => ranges.length)) return []
  const letters = bareLetters(extracted)
  const textOf = ({ reading, start, end }: GlyphRange) => glyphTexts[reading]!.slice(start, end)
  const missed = matches
    .flatMap((ranges, reading) => ranges.map(([start, end]) => ({ reading, start, end })))
    .filter(range => !letters.includes(bareLetters(textOf(range))))
  if (!missed.length) return []
  const found = (await doc.engine.call('glyphRects', doc.id, page, missed))
    .map((rects, i) => ({ rects, text: textOf(missed[i]!) }))
    .filter(({ rects }) => rects.length)
  // Both readings may have found the same glyphs.
  return [...new Map(found.map(match => [JSON.stringify(match.rects), match])).values()]
}
