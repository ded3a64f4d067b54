// Finds the large first letters of paragraphs. They are lines of their own, and the word goes on beside them.
import type { ReadLine } from './broken-words'
import { type BoxedText, HAS_BOX } from './text-flags'

/** In heights of the other letters: how high it is at least, and how far away they may begin. */
const LEAST_HEIGHT = 1.7
const WIDEST_GAP = 0.8

/** Each with the line that goes on beside it. A word of one letter looks the same. */
export function dropCapsOf({ chars, boxes, flags }: BoxedText): ReadLine[][] {
  const found: ReadLine[][] = []
  for (let cap = 0; cap < chars.length; cap++) {
    if (chars[cap + 1]?.trim() || chars[cap - 1]?.trim() || !/^\p{Lu}$/u.test(chars[cap]!)) continue
    let start = cap + 1
    while (start < chars.length && !chars[start]!.trim()) start++
    if (!(flags[cap]! & (flags[start] ?? 0) & HAS_BOX) || !/^\p{L}$/u.test(chars[start]!)) continue
    const [x = 0, y = 0, w = 0, h = 0] = boxes.subarray(4 * cap)
    const [nextX = 0, nextY = 0, , nextH = 0] = boxes.subarray(4 * start)
    const gap = (nextX - x - w) / nextH
    const middle = (nextY + nextH / 2 - y) / h
    const isBeside = Math.abs(gap) < WIDEST_GAP && middle > 0 && middle < 1
    if (h < LEAST_HEIGHT * nextH || !isBeside) continue
    const length = chars.slice(start).indexOf('\n')
    const end = length < 0 ? chars.length : start + length
    found.push([
      { ranges: [[cap, cap + 1]], isBroken: false },
      { ranges: [[start, end]], isBroken: true }
    ])
  }
  return found
}
