// A page's text in the pieces in which it is spoken.
import type { PageText } from '../../../engine/types'
import { textOf } from '../../core/document/text-geometry'

export interface Sentence {
  /** As it is spoken: in one line. */
  text: string
  /** Its characters on the page, up to but not including `b`. */
  a: number
  b: number
}

/** Text without punctuation is cut at the first white space behind this many characters. */
const LONGEST = 260
const MAY_END = /[.!?;:]/
const ENDS_BEFORE = /[\s"'”’)]/
/** These are followed by no space. */
const IDEOGRAPHIC_END = /[。！？]/
/** A word that goes on in the next line. A page's own hyphen in a compound is followed by a capital. */
const HYPHENATION = /(?<=\p{L})[-\u2010\u00ad]\s*\n\s*(?=\p{Ll})/gu

export function sentences(page: PageText): Sentence[] {
  const { chars } = page
  const found: Sentence[] = []
  let a = 0
  const endAt = (b: number) => {
    const text = textOf(page, a, b).replace(HYPHENATION, '').replace(/\s+/g, ' ').trim()
    if (text) found.push({ text, a, b })
    a = b
  }
  chars.forEach((char, i) => {
    const isEnd = MAY_END.test(char) && ENDS_BEFORE.test(chars[i + 1] ?? ' ')
    const isTooLong = i + 1 - a > LONGEST && /\s/.test(char)
    if (isEnd || isTooLong || IDEOGRAPHIC_END.test(char)) endAt(i + 1)
  })
  endAt(chars.length)
  return found
}
