// Finds the large first letters of paragraphs. They are lines of their own, and the word goes on beside them.
import type { ReadLine } from './broken-words'
import { bottomOf, type Rect, rightOf } from './rects'
import { type BoxedText, HAS_BOX } from './text-flags'

/** In heights of the other letters: how high it is at least, or how far below them it ends. */
const [LEAST_HEIGHT, BELOW] = [1.7, 0.4]
/** In heights of the other letters: how far away they may begin. */
const WIDEST_GAP = 0.8

/** Whether a capital goes on beside the next line of the letter behind it. */
export const reachesBelow = (capital: Rect, letter: Rect) =>
  bottomOf(capital) > bottomOf(letter) + BELOW * letter.h

/** Each with the line that goes on beside it. A word of one letter looks the same. */
export function dropCapsOf({ chars, boxes, flags }: BoxedText): ReadLine[][] {
  const found: ReadLine[][] = []
  for (let cap = 0; cap < chars.length; cap++) {
    if (chars[cap + 1]?.trim() || chars[cap - 1]?.trim() || !/^\p{Lu}$/u.test(chars[cap]!)) continue
    let start = cap + 1
    while (start < chars.length && !chars[start]!.trim()) start++
    if (!(flags[cap]! & (flags[start] ?? 0) & HAS_BOX) || !/^\p{L}$/u.test(chars[start]!)) continue
    const [capital, next] = [cap, start].map(i => {
      const [x = 0, y = 0, w = 0, h = 0] = boxes.subarray(4 * i)
      return { x, y, w, h }
    }) as [Rect, Rect]
    const gap = (next.x - rightOf(capital)) / next.h
    const middle = (next.y + next.h / 2 - capital.y) / capital.h
    const isBeside = Math.abs(gap) < WIDEST_GAP && middle > 0 && middle < 1
    const isLarge = capital.h >= LEAST_HEIGHT * next.h || reachesBelow(capital, next)
    if (!isLarge || !isBeside) continue
    const length = chars.slice(start).indexOf('\n')
    const end = length < 0 ? chars.length : start + length
    found.push([
      { ranges: [[cap, cap + 1]], isBroken: false },
      { ranges: [[start, end]], isBroken: true }
    ])
  }
  return found
}
