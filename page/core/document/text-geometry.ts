// Geometry of a page's characters: what lies under a point, words, lines and the boxes of a range.
// A range runs from `start` up to but not including `end`.
import { reachesBelow } from '../../../common/drop-caps'
import {
  addCompounds,
  isNumberBetween,
  LONGEST_PART,
  lineEndBetween
} from '../../../common/hyphens'
import { asSuperscript } from '../../../common/raised-digits'
import { GENERATED, HAS_BOX, HYPHEN, RAISED } from '../../../common/text-flags'
import type { PageText, Point, Rect } from '../../../engine/types'
import { runAt, runsLeft, type TextRun } from './text-runs'

export type TextRange = [start: number, end: number]

/** A piece of a line, in the upright rectangle around it. */
export interface TextPiece extends Rect {
  corners?: Point[]
}

/** Word characters besides letters, marks and digits hold a word together: "don't", "e-mail". */
const WORD = /[\p{L}\p{M}\p{N}_'’.\-\u00ad]/u
const WORD_END = /[.-]/
/** Characters whose directions differ by more radians stand on different lines. */
const SAME_ANGLE = 0.02

/**
 * The text as people see it: what a layer hides keeps its place, but has neither characters nor boxes there.
 * `whole` has them, for search and redaction.
 */
export function seenText(text: PageText): PageText & { whole?: PageText } {
  const { hidden, chars, flags } = text
  if (!hidden) return text
  return {
    ...text,
    chars: chars.map((char, i) => (hidden[i] ? '' : char)),
    flags: flags.map((flag, i) => (hidden[i] ? 0 : flag)),
    whole: text
  }
}

export function hasBox(text: PageText, index: number): boolean {
  return (text.flags[index]! & HAS_BOX) !== 0
}

export function isLineEndHyphen(text: PageText, index: number): boolean {
  return (text.flags[index]! & HYPHEN) !== 0
}

export function box({ boxes }: PageText, index: number): Rect {
  const at = index * 4
  return { x: boxes[at]!, y: boxes[at + 1]!, w: boxes[at + 2]!, h: boxes[at + 3]! }
}

/** Where a point lies as seen from a character: along its line and across it, from the middle of its cell. */
interface Sight {
  along: number
  across: number
  /** Half the size of the cell. */
  reach: number
  rise: number
}

function sight(text: PageText, i: number, x: number, y: number): Sight {
  const { boxes, angles, heights } = text
  const at = i * 4
  const [w, h] = [boxes[at + 2]!, boxes[at + 3]!]
  const right = x - boxes[at]! - w / 2
  const down = y - boxes[at + 1]! - h / 2
  const angle = angles?.[i]
  if (!angle) return { along: right, across: down, reach: w / 2, rise: h / 2 }
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  const height = heights![i]!
  return {
    along: right * cos + down * sin,
    across: down * cos - right * sin,
    // The box is the upright one around the cell.
    reach: ((w + h) / (Math.abs(cos) + Math.abs(sin)) - height) / 2,
    rise: height / 2
  }
}

/** By how much the middle of a cell counts. Cells overlap where lines are set close, and under marks. */
const MIDDLE = 0.01

function distance({ along, across, reach, rise }: Sight): number {
  const [beside, above] = [Math.abs(along), Math.abs(across)]
  // The way across counts more, so that a point beside a line stays on that line.
  return 4 * Math.max(0, above - rise) + Math.max(0, beside - reach) + MIDDLE * (above + beside)
}

/** The nearest character whose cell, grown by the tolerance, holds the point. */
export function charUnder(text: PageText, x: number, y: number, tolerance = 1.5): number | null {
  const { boxes, n } = text
  let nearest: number | null = null
  let least = Number.POSITIVE_INFINITY
  for (let i = 0, at = 0; i < n; i++, at += 4) {
    const left = boxes[at]! - tolerance
    const top = boxes[at + 1]! - tolerance
    if (x < left || y < top || !hasBox(text, i)) continue
    if (x > left + boxes[at + 2]! + 2 * tolerance || y > top + boxes[at + 3]! + 2 * tolerance)
      continue
    const seen = sight(text, i, x, y)
    const isInside =
      Math.abs(seen.along) <= seen.reach + tolerance &&
      Math.abs(seen.across) <= seen.rise + tolerance
    if (!isInside || distance(seen) >= least) continue
    least = distance(seen)
    nearest = i
  }
  return nearest
}

/** Where a drag begins or ends. */
export interface TextEnd {
  caret: number
  /** What it lies in, in a line with both directions. */
  run: TextRun | null
}

/** Where a caret goes for a point: before or after the nearest character. */
export const caretAt = (text: PageText, x: number, y: number): number => endAt(text, x, y).caret

export function endAt(text: PageText, x: number, y: number): TextEnd {
  let nearest = -1
  let least = Number.POSITIVE_INFINITY
  let isBehind = false
  for (let i = 0; i < text.n; i++) {
    if (!hasBox(text, i)) continue
    const seen = sight(text, i, x, y)
    const away = distance(seen)
    if (away >= least) continue
    least = away
    nearest = i
    isBehind = seen.along > 0
  }
  if (nearest < 0) return { caret: 0, run: null }
  const run = runAt(text, nearest)
  let caret = nearest
  if (isBehind !== !!run?.leftwards) {
    caret++
    while (caret < text.n && isWithinLetter(text, caret)) caret++
  } else while (caret > 0 && isWithinLetter(text, caret)) caret--
  return { caret, run }
}

/** The caret on the other side of a number in Hebrew text, or of what else runs against its line. */
const across = (caret: number, { start, end }: TextRun) =>
  caret === start ? end : caret === end ? start : caret

/**
 * What lies between two ends. Seen from without, a number in Hebrew text begins on the right, though its first digit
 * stands on the left.
 */
export function between(from: TextEnd, to: TextEnd): TextRange {
  if (from.run && from.run.start === to.run?.start) return [from.caret, to.caret]
  const seen = ({ caret, run }: TextEnd, other: TextEnd) => {
    const outer = run?.isEmbedded ? across(caret, run) : caret
    const isInside = other.run?.isEmbedded && across(other.caret, other.run) === other.caret
    return isInside ? across(outer, other.run!) : outer
  }
  return [seen(from, to), seen(to, from)]
}

/** Whether a letter goes on with this character: a mark, or a part of what has one glyph or ActualText. */
function isWithinLetter(text: PageText, i: number): boolean {
  if (/\p{M}/u.test(text.chars[i]!)) return true
  const [own, before] = [box(text, i), box(text, i - 1)]
  return !!own.w && own.x === before.x && own.w === before.w && own.y === before.y
}

export function wordAt(text: PageText, index: number): TextRange {
  const { chars, flags, n } = text
  if (index < 0 || index >= n) return [index, index]
  const isWord = (i: number) => WORD.test(chars[i]!) || (flags[i]! & HYPHEN) !== 0
  if (!isWord(index)) return [index, index + 1]
  const joins = (i: number) => i >= 0 && i < n && hasBox(text, i) && isWord(i)
  let start = index
  let end = index + 1
  while (joins(start - 1)) start--
  while (joins(end)) end++
  while (end - start > 1 && WORD_END.test(chars[end - 1]!)) end--
  return [start, end]
}

export function lineAt(text: PageText & { lines?: number[] }, index: number): TextRange {
  const { chars, n, lines = [0] } = text
  const start = lines.findLast(line => line <= index) ?? 0
  let end = lines.find(line => line > index) ?? n
  while (end > start && isBreak(chars[end - 1]!)) end--
  return [start, end]
}

/**
 * The pieces of lines between two carets. Where a line doesn't run level to the right, a piece also has
 * its corners: the upper left one, as the line reads, then clockwise.
 */
export function selRects(text: PageText, a: number, b: number): TextPiece[] {
  const [start, end] = ordered(text, a, b)
  const pieces: TextPiece[] = []
  let run: Rect | null = null
  let angle = 0
  const leftwards = text.chars.slice(start, end).some(runsLeft)
  /** The capital that the run consists of. The letters beside a drop cap would else be as high as that. */
  let capital: Rect | null = null
  const endRun = () => {
    if (run) pieces.push(turnedBack(run, angle))
  }
  for (let i = start; i < end; i++) {
    if (!hasBox(text, i)) continue
    const charAngle = text.angles?.[i] ?? 0
    const char = cell(text, i, charAngle)
    const isBesideCap = capital && isDropCap(capital, char) && /^\p{L}$/u.test(text.chars[i]!)
    const isOnLine = Math.abs(charAngle - angle) < SAME_ANGLE && !isBesideCap
    const joins = run && isOnLine && joinsRun(run, char, leftwards)
    if (run && joins && !(leftwards && hasOtherBetween(text, [start, end], run, char, angle))) {
      capital = null
      const right = Math.max(run.x + run.w, char.x + char.w)
      const bottom = Math.max(run.y + run.h, char.y + char.h)
      if (leftwards) run.x = Math.min(run.x, char.x)
      run.y = Math.min(run.y, char.y)
      run.w = right - run.x
      run.h = bottom - run.y
    } else {
      endRun()
      run = char
      capital = /^\p{Lu}$/u.test(text.chars[i]!) ? char : null
      angle = charAngle
    }
  }
  endRun()
  return pieces
}

/** In heights of the other letters. */
const DROP_CAP = 1.4

const isDropCap = (capital: Rect, char: Rect) =>
  capital.h > DROP_CAP * char.h || reachesBelow(capital, char)

/** A character's cell on a page that is turned until its line runs level to the right. */
function cell(text: PageText, i: number, angle: number): Rect {
  const upright = box(text, i)
  if (!angle) return upright
  const { reach, rise } = sight(text, i, 0, 0)
  const middle = turn(upright.x + upright.w / 2, upright.y + upright.h / 2, -angle)
  return { x: middle.x - reach, y: middle.y - rise, w: 2 * reach, h: 2 * rise }
}

function turnedBack({ x, y, w, h }: Rect, angle: number): TextPiece {
  if (!angle) return { x, y, w, h }
  const corners = [turn(x, y, angle), turn(x + w, y, angle), turn(x + w, y + h, angle)]
  corners.push(turn(x, y + h, angle))
  const [xs, ys] = [corners.map(point => point.x), corners.map(point => point.y)]
  const [left, top] = [Math.min(...xs), Math.min(...ys)]
  return { x: left, y: top, w: Math.max(...xs) - left, h: Math.max(...ys) - top, corners }
}

/** About the page's corner, clockwise. */
function turn(x: number, y: number, angle: number): Point {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  return { x: x * cos - y * sin, y: x * sin + y * cos }
}

function joinsRun(run: Rect, char: Rect, leftwards: boolean): boolean {
  const height = Math.max(run.h, char.h)
  if (Math.abs(char.y - run.y) >= 0.5 * height) return false
  const gap = char.x >= run.x - 2 ? char.x - run.x - run.w : run.x - char.x - char.w
  return (char.x >= run.x - 2 || leftwards) && gap < 1.5 * height
}

/** Whether a character outside of a range stands between two parts of it, as the rest of a number in Hebrew text. */
function hasOtherBetween(
  text: PageText,
  [start, end]: TextRange,
  run: Rect,
  char: Rect,
  angle: number
): boolean {
  const [left, right] = [Math.min(run.x + run.w, char.x + char.w), Math.max(run.x, char.x)]
  if (right - left < 1) return false
  const isBetween = (i: number) => {
    if (!hasBox(text, i) || !text.chars[i]!.trim()) return false
    const { x, w } = cell(text, i, angle)
    return x + w / 2 > left && x + w / 2 < right
  }
  const isLine = (i: number) => i >= 0 && i < text.n && !isBreak(text.chars[i]!)
  for (let i = end; isLine(i); i++) if (isBetween(i)) return true
  for (let i = start - 1; isLine(i); i--) if (isBetween(i)) return true
  return false
}

/** The text between two carets; words that a line end hyphenates are joined again. */
export function textOf(text: PageText, a: number, b: number): string {
  const { chars, flags } = text
  const [start, end] = ordered(text, a, b)
  let out = ''
  let compounds: Set<string> | undefined
  const textFrom = (from: number) => chars.slice(from, from + LONGEST_PART).join('')
  const hyphenAt = (from: number) => {
    if (!compounds) addCompounds(chars.join(''), (compounds = new Set()))
    return lineEndBetween(out, textFrom(from), compounds)
  }
  const breaksAt = (i: number) => i < end && isBreak(chars[i]!)
  for (let i = start; i < end; i++) {
    const flag = flags[i]!
    if (flag & HYPHEN && i + 1 < end) {
      while (breaksAt(i + 1)) i++
      out += hyphenAt(i + 1)
    } else if (flag & GENERATED && breaksAt(i)) {
      if (breaksAt(i + 1) && flags[i + 1]! & GENERATED) i++
      const goesOn = i + 1 < end && out.endsWith('-') && isNumberBetween(out, textFrom(i + 1))
      out += goesOn ? '' : '\n'
    } else if (flag & HYPHEN) out += '-'
    else if (flag & RAISED) out += asSuperscript(chars[i]!)
    else if (chars[i] !== '\r') out += chars[i]
  }
  return out.replace(/[ \t]+\n/g, '\n')
}

function isBreak(char: string): boolean {
  return char === '\r' || char === '\n'
}

function ordered({ n }: PageText, a: number, b: number): TextRange {
  return [Math.max(0, Math.min(a, b)), Math.min(n, Math.max(a, b))]
}
