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

/**
 * The base direction of a line in visual order, from the letters at its two ends. Where they differ it is
 * `otherwise`, or that of most letters.
 */
export function readsRightToLeft(visual: string, otherwise?: boolean): boolean {
  const letters = (visual.match(/\p{L}/gu) ?? []).map(hasRightToLeft)
  if (letters[0] === letters.at(-1)) return !!letters[0]
  return otherwise ?? isMostlyRightToLeft(visual)
}

export function isMostlyRightToLeft(text: string): boolean {
  const letters = text.match(/\p{L}/gu) ?? []
  return 2 * letters.filter(hasRightToLeft).length >= letters.length
}

/** A piece of text that is never turned around within itself: a character, or a letter with its marks. */
interface Unit {
  text: string
}

function reordered<T extends Unit>(units: T[], rtl: boolean, before = ''): T[] {
  const levels = bidiLevels(before + units.map(({ text }) => text).join(''), rtl)
  let at = before.length
  const placed = units.map(unit => {
    const level = levels[at]
    at += unit.text.length
    return { level, unit: level % 2 ? { ...unit, text: mirrored(unit.text) } : unit }
  })
  return visualOrder(placed).map(({ unit }) => unit)
}

/**
 * The units of a line as they would be typed, from their order on the page. Reordering is nearly its own
 * inverse; of two ways to undo it, the one that gives the same line again is taken. `before` is the text of its
 * paragraph up to there: behind Arabic letters, "02-123" and "85%" stand the other way round.
 */
export function logicalOrder<T extends Unit>(visual: T[], rtl: boolean, before = ''): T[] {
  const turned = (units: T[]) =>
    units.map(unit => ({ ...unit, text: mirrored(unit.text) })).reverse()
  const readings = [reordered(visual, rtl), turned(reordered(turned(visual), rtl))]
  const isFaithful = (reading: T[]) =>
    reordered(reading, rtl, before).every(({ text }, i) => text === visual[i].text)
  return readings.find(isFaithful) ?? readings[0]
}

const unitsOf = (text: string) => Array.from(text, char => ({ text: char }))
const joined = (units: Unit[]) => units.map(({ text }) => text).join('')

/** The characters of a line that reads from the right, as they would be typed. */
export const readFromRight = (visual: string): string => joined(logicalOrder(unitsOf(visual), true))

/** One line's characters from left to right. */
export function inVisualOrder(text: string): string {
  const rtl = isRightToLeft(text)
  return rtl || hasRightToLeft(text) ? joined(reordered(unitsOf(text), rtl)) : text
}
