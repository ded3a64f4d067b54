// Geometry of a page's characters: what lies under a point, words, lines and the boxes of a range.
// A range runs from `start` up to but not including `end`.
import type { PageText, Rect } from '../../../engine/types'

export type TextRange = [start: number, end: number]

/** Not drawn on the page: spaces between words, and line breaks, which come as pairs. */
const GENERATED = 1
/** A hyphen at a line end; its character is a blank. */
const HYPHEN = 2
const BOXED = 4
/** Word characters besides letters, marks and digits hold a word together: "don't", "e-mail". */
const WORD = /[\p{L}\p{M}\p{N}_'’.\-\u00ad]/u
const WORD_END = /[.-]/
/** Hebrew, Arabic and their neighbours, which run to the left. */
const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefe]/

export function hasBox(text: PageText, index: number): boolean {
  return (text.flags[index]! & BOXED) !== 0
}

export function isLineEndHyphen(text: PageText, index: number): boolean {
  return (text.flags[index]! & HYPHEN) !== 0
}

export function box({ boxes }: PageText, index: number): Rect {
  const at = index * 4
  return { x: boxes[at]!, y: boxes[at + 1]!, w: boxes[at + 2]!, h: boxes[at + 3]! }
}

/** The first character whose box, grown by the tolerance, holds the point. */
export function charUnder(text: PageText, x: number, y: number, tolerance = 1.5): number | null {
  const { boxes, n } = text
  for (let i = 0, at = 0; i < n; i++, at += 4) {
    const left = boxes[at]! - tolerance
    const top = boxes[at + 1]! - tolerance
    if (x < left || y < top || !hasBox(text, i)) continue
    if (x <= left + boxes[at + 2]! + 2 * tolerance && y <= top + boxes[at + 3]! + 2 * tolerance)
      return i
  }
  return null
}

/** Where a caret goes for a point: before or after the nearest character. */
export function caretAt(text: PageText, x: number, y: number): number {
  const { boxes, n } = text
  let nearest = -1
  let least = Number.POSITIVE_INFINITY
  for (let i = 0, at = 0; i < n; i++, at += 4) {
    if (!hasBox(text, i)) continue
    const left = boxes[at]!
    const top = boxes[at + 1]!
    // Height counts more, so that a point beside a line stays on that line.
    const down = Math.max(top - y, 0, y - top - boxes[at + 3]!)
    const distance = 4 * down + Math.max(left - x, 0, x - left - boxes[at + 2]!)
    if (distance < least) {
      least = distance
      nearest = i
    }
  }
  if (nearest < 0) return 0
  const { x: left, w } = box(text, nearest)
  const onRight = x > left + w / 2
  return onRight !== RIGHT_TO_LEFT.test(text.chars[nearest]!) ? nearest + 1 : nearest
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

/** The rectangles that cover the characters between two carets, a piece of a line each. */
export function selRects(text: PageText, a: number, b: number): Rect[] {
  const [start, end] = ordered(text, a, b)
  const rects: Rect[] = []
  let run: Rect | null = null
  let leftwards = false
  for (let i = start; i < end; i++) {
    if (!hasBox(text, i)) continue
    const char = box(text, i)
    leftwards ||= RIGHT_TO_LEFT.test(text.chars[i]!)
    if (run && joinsRun(run, char, leftwards)) {
      const right = Math.max(run.x + run.w, char.x + char.w)
      const bottom = Math.max(run.y + run.h, char.y + char.h)
      if (leftwards) run.x = Math.min(run.x, char.x)
      run.y = Math.min(run.y, char.y)
      run.w = right - run.x
      run.h = bottom - run.y
    } else {
      rects.push((run = char))
      leftwards = RIGHT_TO_LEFT.test(text.chars[i]!)
    }
  }
  return rects
}

function joinsRun(run: Rect, char: Rect, leftwards: boolean): boolean {
  const height = Math.max(run.h, char.h)
  if (Math.abs(char.y - run.y) >= 0.5 * height) return false
  const gap = char.x >= run.x - 2 ? char.x - run.x - run.w : run.x - char.x - char.w
  return (char.x >= run.x - 2 || leftwards) && gap < 1.5 * height
}

/** The text between two carets; words that a line end hyphenates are joined again. */
export function textOf(text: PageText, a: number, b: number): string {
  const { chars, flags } = text
  const [start, end] = ordered(text, a, b)
  let out = ''
  const breaksAt = (i: number) => i < end && isBreak(chars[i]!)
  for (let i = start; i < end; i++) {
    const flag = flags[i]!
    if (flag & HYPHEN && i + 1 < end) {
      while (breaksAt(i + 1)) i++
    } else if (flag & GENERATED && breaksAt(i)) {
      out += '\n'
      if (breaksAt(i + 1) && flags[i + 1]! & GENERATED) i++
    } else if (flag & HYPHEN) out += '-'
    else if (chars[i] !== '\r') out += chars[i]
  }
  return out.replace(/[ \t]+\n/g, '\n')
}

/** The character ranges that an expression matches. */
export function regexRanges(text: PageText, expression: RegExp): TextRange[] {
  const starts: number[] = []
  let length = 0
  for (const char of text.chars) {
    starts.push(length)
    length += char.length
  }
  const joined = text.chars.join('')
  const charAt = (position: number) => {
    let low = 0
    let high = starts.length - 1
    while (low < high) {
      const middle = (low + high + 1) >> 1
      if (starts[middle]! <= position) low = middle
      else high = middle - 1
    }
    return low
  }
  const ranges: TextRange[] = []
  expression.lastIndex = 0
  for (;;) {
    const match = expression.exec(joined)
    if (!match) return ranges
    const from = match.index
    const to = from + match[0].length
    if (to > from) ranges.push([charAt(from), charAt(to - 1) + 1])
    else expression.lastIndex++
    if (!expression.global) return ranges
  }
}

function isBreak(char: string): boolean {
  return char === '\r' || char === '\n'
}

function ordered({ n }: PageText, a: number, b: number): TextRange {
  return [Math.max(0, Math.min(a, b)), Math.min(n, Math.max(a, b))]
}
