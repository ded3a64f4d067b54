// Matches that the engine's text extraction misreads or misses, but that other programs would find.
import { groupBy } from '../../../common/group-by'
import { holdsCentre } from '../../../common/rects'
import { bareLetters, withPlainForms } from '../../../common/words-pattern'
import type { GlyphRange } from '../../../engine/redaction/glyph-text'
import type { PageText, Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { box, hasBox, type TextRange } from '../../core/document/text-geometry'

/** A match that is marked by its boxes, not by characters of the page's text. */
export interface BoxMatch {
  rects: Rect[]
  text: string
}

/** One that is known by its place among the page's glyphs. */
export interface GlyphMatch extends GlyphRange {
  text: string
}

/** The share of an address that tells which one it is. */
const CORE = 0.8

/**
 * Of the matches in a page's `glyphTexts`, those that its extracted text lacks. About all others that text
 * knows better, because it knows where words end. `inParts` is what was found in its cells and paragraphs.
 */
export function misreadMatches(
  glyphTexts: string[],
  matches: TextRange[][],
  extracted: PageText | null,
  inParts: string[]
): GlyphMatch[] {
  if (!matches.some(ranges => ranges.length)) return []
  const plain = bareLetters(withPlainForms(extracted?.chars.join('') ?? ''))
  const apart = inParts.map(bareLetters).filter(word => !plain.includes(word))
  const letters = [plain, ...apart].join(' ')
  const found = matches.flatMap((ranges, reading) =>
    ranges.map(([start, end]) => {
      const text = glyphTexts[reading]!.slice(start, end)
      return { reading, start, end, text, word: bareLetters(text) }
    })
  )
  // Where some are lacking, only their places tell which.
  const alike = groupBy(found, ({ reading, word }) => `${reading} ${word}`)
  const areLacking = ([{ word }, ...others]: typeof found) =>
    letters.split(word).length <= others.length + 1
  const all = [...alike.values()]
  const known = [...apart, ...all.filter(some => !areLacking(some)).map(([{ word }]) => word)]
  // The texts of other cells may be drawn right before an address and behind it, where its own end is lost.
  const hasMore = ([{ word, text }]: typeof found) =>
    text.includes('@') &&
    known.some(other => other !== word && word.includes(other.slice(0, CORE * other.length)))
  return all
    .filter(some => areLacking(some) && !hasMore(some))
    .flat()
    .map(({ reading, start, end, text }) => ({ reading, start, end, text }))
}

/** Those that stand where the page's text doesn't have them, with their places. */
export async function placedMisread(
  doc: Doc,
  page: number,
  matches: GlyphMatch[],
  extracted: PageText | null
): Promise<BoxMatch[]> {
  if (!matches.length) return []
  const missed = (await doc.engine.call('glyphRects', doc.id, page, matches))
    .map((rects, i) => ({ rects, text: matches[i]!.text }))
    .filter(({ rects, text }) => rects.length && !(extracted && isReadAt(extracted, rects, text)))
  // Both readings may have found the same glyphs.
  return [...new Map(missed.map(match => [JSON.stringify(match.rects), match])).values()]
}

/** Whether none of the known texts has one of these words. */
export function isLacking(known: string[], words: string[]): boolean {
  if (!words.length) return false
  const letters = known.map(text => bareLetters(withPlainForms(text)))
  return words.some(word => !letters.some(text => text.includes(bareLetters(word))))
}

/** Whether the extracted text has the word in this place, with no other letters between its own. */
function isReadAt(extracted: PageText, rects: Rect[], word: string): boolean {
  const { chars } = extracted
  const isThere = (i: number) =>
    hasBox(extracted, i) && rects.some(rect => holdsCentre(rect, box(extracted, i)))
  const there = [...chars.keys()].filter(isThere)
  const text = chars.slice(there[0], (there.at(-1) ?? -1) + 1).join('')
  return bareLetters(withPlainForms(text)).includes(bareLetters(word))
}
