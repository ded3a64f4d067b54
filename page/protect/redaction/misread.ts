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
  /** It goes unless it is marked, whatever the page's text has there. */
  isTyped?: boolean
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

/** Two words may spell a third by chance: neither a "free man" nor "The Free Man" is "Freeman". */
const NAME = /^(?=.{4})(?:(?:\p{Lu}\p{Ll}+|[\p{Lu}\p{Lo}\p{M}]+)(?:[\s\p{Pd}]+|$))+$/u

/**
 * Typed words that the file has as such, though the page's text parts their letters or joins them to other words, as these
 * stand too far apart, at different heights, or too close to those. `marked` is what was found in that text.
 */
export function typedMatches(
  glyphTexts: string[],
  matches: TextRange[][],
  marked: string[]
): GlyphMatch[] {
  const known = marked.map(bareLetters)
  return glyphTexts.flatMap((text, reading) => {
    const found = matches[reading]!.map(([start, end]) => {
      const word = text.slice(start, end).replaceAll('\u200b', '')
      return { reading, start, end, text: word, isTyped: true }
    })
    const names = found.filter(match => NAME.test(match.text))
    return [...groupBy(names, match => bareLetters(match.text))].flatMap(([word, alike]) =>
      alike.length > known.filter(other => other.includes(word)).length ? alike : []
    )
  })
}

/** Those that stand where the page's text doesn't have them, with their places. `marked` is what goes of that text. */
export async function placedMisread(
  doc: Doc,
  page: number,
  matches: GlyphMatch[],
  extracted: PageText | null,
  marked: TextRange[]
): Promise<BoxMatch[]> {
  if (!matches.length) return []
  const missed = (await doc.engine.call('glyphRects', doc.id, page, matches))
    .map((rects, i) => ({ ...matches[i]!, rects }))
    .filter(({ rects, text, isTyped, reading }) => {
      if (!rects.length || !extracted) return rects.length > 0
      return isTyped
        ? isOneWord(extracted, rects, !reading) && !isMarkedAt(extracted, rects, marked)
        : !isReadAt(extracted, rects, text)
    })
    .map(({ rects, text }) => ({ rects, text }))
  // Both readings may have found the same glyphs.
  return [...new Map(missed.map(match => [JSON.stringify(match.rects), match])).values()]
}

/** Whether none of the known texts has one of these words. */
export function isLacking(known: string[], words: string[]): boolean {
  if (!words.length) return false
  const letters = known.map(text => bareLetters(withPlainForms(text)))
  return words.some(word => !letters.some(text => text.includes(bareLetters(word))))
}

/** The characters of the extracted text in this place. */
const charsAt = (extracted: PageText, rects: Rect[]) =>
  [...extracted.chars.keys()].filter(
    i => hasBox(extracted, i) && rects.some(rect => holdsCentre(rect, box(extracted, i)))
  )

/** Whether letters that the file has one after the other are a word on the page, too. `isSure`: it draws them in one go. */
function isOneWord(extracted: PageText, rects: Rect[], isSure: boolean): boolean {
  const there = charsAt(extracted, rects)
  const beside = [(there[0] ?? 0) - 1, (there.at(-1) ?? -1) + 1]
  return isSure || !beside.some(i => /\p{L}/u.test(extracted.chars[i] ?? ''))
}

const isMarkedAt = (extracted: PageText, rects: Rect[], marked: TextRange[]) =>
  charsAt(extracted, rects).some(i => marked.some(([start, end]) => i >= start && i < end))

/** Whether the extracted text has the word in this place, with no other letters between its own. */
function isReadAt(extracted: PageText, rects: Rect[], word: string): boolean {
  const { chars } = extracted
  const there = charsAt(extracted, rects)
  const text = chars.slice(there[0], (there.at(-1) ?? -1) + 1).join('')
  return bareLetters(withPlainForms(text)).includes(bareLetters(word))
}
