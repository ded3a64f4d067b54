// The Unicode bidirectional algorithm (UAX #9). People type text in logical order; a PDF holds it in
// visual order, from left to right.
import bidiFactory, { type Bidi } from 'bidi-js'

const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefe\u200f\u202b\u202e\u2067]/

let library: Bidi | undefined
const bidi = () => (library ??= bidiFactory())

export function hasRightToLeft(text: string): boolean {
  return RIGHT_TO_LEFT.test(text)
}

/** The base direction of a paragraph in logical order: that of its first strong character. */
export function isRightToLeft(text: string): boolean {
  return hasRightToLeft(text) && bidi().getEmbeddingLevels(text).paragraphs[0].level === 1
}

/** The bidi level of every UTF-16 code unit; odd levels run right to left. */
export function bidiLevels(text: string, rtl = isRightToLeft(text)): Uint8Array {
  if (!rtl && !hasRightToLeft(text)) return new Uint8Array(text.length)
  return bidi().getEmbeddingLevels(text, rtl ? 'rtl' : 'ltr').levels
}

/** The pieces of one line from left to right (rule L2). */
export function visualOrder<Piece extends { level: number }>(pieces: Piece[]): Piece[] {
  const order = [...pieces]
  const highest = pieces.reduce((max, { level }) => Math.max(max, level), 0)
  for (let level = highest; level > 0; level--)
    for (let from = 0; from < order.length; from++) {
      let to = from
      while (to < order.length && order[to].level >= level) to++
      for (let [a, b] = [from, to - 1]; a < b; a++, b--) [order[a], order[b]] = [order[b], order[a]]
      from = to
    }
  return order
}

/** A bracket or a like sign as it looks in right-to-left text; any other character stays. */
export function mirrored(char: string): string {
  return bidi().getMirroredCharacter(char) ?? char
}

/** One line's characters from left to right. */
export function inVisualOrder(text: string, rtl = isRightToLeft(text)): string {
  if (!rtl && !hasRightToLeft(text)) return text
  const levels = bidiLevels(text, rtl)
  const chars = Array.from(text.matchAll(/./gsu), ({ 0: char, index }) => ({
    char: levels[index] % 2 ? mirrored(char) : char,
    level: levels[index]
  }))
  return visualOrder(chars)
    .map(({ char }) => char)
    .join('')
}

/** Guesses the base direction of a line in visual order from the letters at its ends, else from most. */
export function readsRightToLeft(visual: string): boolean {
  const letters = (visual.match(/\p{L}/gu) ?? []).map(hasRightToLeft)
  if (letters[0] === letters.at(-1)) return !!letters[0]
  return 2 * letters.filter(Boolean).length >= letters.length
}

/**
 * One line as it would be typed, from its characters from left to right. Reordering is nearly its own
 * inverse; where it isn't, the reading that gives the same line again is preferred.
 */
export function inLogicalOrder(visual: string, rtl = readsRightToLeft(visual)): string {
  if (!hasRightToLeft(visual)) return visual
  const fromRight = inVisualOrder(Array.from(visual, mirrored).reverse().join(''), rtl)
  const readings = [inVisualOrder(visual, rtl), Array.from(fromRight, mirrored).reverse().join('')]
  if (rtl) readings.reverse()
  return readings.find(reading => inVisualOrder(reading, rtl) === visual) ?? readings[0]
}
