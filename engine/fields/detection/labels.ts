// The text that is printed beside a place to fill in, and what it says about the field.
import { bottomOf, rightOf } from '../../../common/rects'
import type { Rect } from '../../types'
import type { Char } from './drawing'

export type BlankKind = 'text' | 'date' | 'sig' | 'check' | 'radio'

/** A place where an answer belongs. */
export interface Blank {
  kind: BlankKind
  rect: Rect
  /** The label; may be empty. */
  name: string
  /** The number of boxes in a row of letter boxes. */
  maxLen?: number
  /** Radio buttons: the number of the group on its page, and the caption of this choice. */
  group?: number
  option?: string
}

export const SQUARE_CHAR = /[☐□❏❑◻]/
export const CIRCLE_CHAR = /[○◯⚪❍]/

/** What a place for text becomes under this label. */
export function kindFor(label: string): BlankKind {
  const isDate = /\b(date|dob)\b/i.test(label) && !/\bsignature\b/i.test(label)
  if (isDate || /\bdate$/i.test(label)) return 'date'
  const isSigned = /\bsign(ature|ed)?\b/i.test(label)
  return isSigned && !/\b(print(ed)?|typed?)\b/i.test(label) ? 'sig' : 'text'
}

export const textBlank = (rect: Rect, name: string): Blank => ({ kind: kindFor(name), rect, name })

/** Line after line, as one line of text. */
export function lineText(chars: Char[]): string {
  const lines: Char[][] = []
  for (const char of chars.toSorted((a, b) => a.cy - b.cy)) {
    const first = lines.at(-1)?.[0]
    if (first && char.cy - first.cy <= 0.6 * Math.max(char.h, first.h)) lines.at(-1)!.push(char)
    else lines.push([char])
  }
  const spaced = (char: Char, i: number, line: Char[]) => {
    const before = line[i - 1]
    const isApart = before && char.x - rightOf(before) > 0.15 * Math.min(char.size, before.size)
    return isApart ? ` ${char.ch}` : char.ch
  }
  return lines
    .map(line => line.sort((a, b) => a.x - b.x))
    .map(line => line.map(spaced).join(''))
    .join(' ')
}

/** Without its item number, its leader and all sentences but the last. */
export function cleanLabel(text: string): string {
  return text
    .replace(/\s+/g, ' ')
    .replace(/[_.…: ]+$/, '')
    .replace(/^[ (]*\d+[.)] /, '')
    .replace(/^.*[.;] (?=\S)/, '')
    .trim()
    .slice(-48)
    .trim()
}

const labelOf = (chars: Char[]) => cleanLabel(lineText(chars))

export function charsInside(chars: Char[], box: Rect, margin = 1): Char[] {
  const [left, right] = [box.x + margin, rightOf(box) - margin]
  const [top, bottom] = [box.y + margin, bottomOf(box) - margin]
  return chars.filter(({ cx, cy }) => cx > left && cx < right && cy > top && cy < bottom)
}

export const isLevelWith = (box: Rect, char: Char): boolean =>
  Math.abs(char.cy - box.y - box.h / 2) <= Math.max(box.h, char.h) / 2 + 2

/** The nearest characters, up to a wide gap or another blank. `away` measures from the box. */
function nearest(chars: Char[], away: (char: Char) => number, firstGap: number): Char[] {
  const taken: Char[] = []
  let reached = 0
  for (const char of chars.sort((a, b) => away(a) - away(b))) {
    const widestGap = taken.length ? Math.max(1.6 * char.size, 9) : firstGap
    const isBlank = char.ch === '_' || SQUARE_CHAR.test(char.ch) || CIRCLE_CHAR.test(char.ch)
    if (isBlank || away(char) - reached > widestGap) break
    taken.push(char)
    reached = away(char) + char.w
  }
  return taken
}

export function labelLeftOf(chars: Char[], box: Rect): string {
  const beside = chars.filter(
    char => rightOf(char) <= box.x + 2 && char.x > box.x - 360 && isLevelWith(box, char)
  )
  const away = (char: Char) => box.x - rightOf(char)
  // Answers are often lined up in a column, far from a short label; its colon tells that it is one.
  const [last] = beside.sort((a, b) => away(a) - away(b))
  return labelOf(nearest(beside, away, last && ':?'.includes(last.ch) ? 240 : 80))
}

export function labelRightOf(chars: Char[], box: Rect, limit = Infinity): string {
  const beside = chars.filter(
    char => char.x >= rightOf(box) - 1 && char.x < limit - 1 && isLevelWith(box, char)
  )
  return labelOf(nearest(beside, char => char.x - rightOf(box), 30))
    .slice(0, 40)
    .trim()
}

const isAlong = (box: Rect, { cx }: Char) => cx >= box.x - 4 && cx <= rightOf(box) + 4

export function labelAbove(chars: Char[], box: Rect): string {
  const isAbove = (char: Char) => bottomOf(char) <= box.y + 1.5 && bottomOf(char) >= box.y - 15
  return labelOf(chars.filter(char => isAbove(char) && isAlong(box, char)))
}

export function labelBelow(chars: Char[], box: Rect): string {
  const isBelow = ({ y }: Char) => y >= bottomOf(box) - 0.5 && y <= bottomOf(box) + 13
  return labelOf(chars.filter(char => isBelow(char) && isAlong(box, char)))
}
