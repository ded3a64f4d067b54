// The ink of the page that is being read, which is looked at more than once.
import { median } from '../../common/median'
import type { Rect } from '../types'
import { type InkMap, type InkWord, inkMap, inkWords } from './ink-words'
import { heightOf } from './line-fit'
import type { LumaPicture } from './picture-to-read'

interface PageInk {
  map: InkMap
  inks: InkWord[]
  /** The usual height of a digit in pixels. */
  digit: number
}

/** The height of a digit in ems. */
const DIGIT = 0.73

const known = new WeakMap<LumaPicture, PageInk | null>()

/** Null where there is none. `words` are those that were read first, in pixels. */
export function inkOfPage(
  picture: LumaPicture,
  words: (Rect & { text: string })[]
): PageInk | null {
  const before = known.get(picture)
  if (before !== undefined) return before
  const digit = DIGIT * (median(words.map(({ text, h }) => h / heightOf(text))) ?? 0)
  const map = digit ? inkMap(picture, words, digit) : null
  const found = map && { map, inks: inkWords(map, digit), digit }
  known.set(picture, found)
  return found
}
