// Lines of text as they stand on a page. Editing finds them among a page's text objects, copies in other formats
// among its characters; what a line is, where it ends a sentence and which shapes belong to it is one question.
import { bottomOf, type Rect, rightOf } from './rects'

export interface SetLine extends Rect {
  /** The type size of most of it. */
  size: number
  /** The baseline's y. */
  base: number
}

/** With closing quotes and brackets, and the mark of a footnote. In "2.5" and "No. 12" the point ends nothing. */
const SENTENCE_END = /(?:[.!?:;。！？…]["'”’»)\]]*\s*[*†]*|[^\d\s][.!?:;]["'”’»)\]]*\d{1,2})\s*$/

export const endsSentence = (text: string): boolean => SENTENCE_END.test(text)

/** Whether a text has enough words to be running text. */
export function hasSentence(text: string): boolean {
  let words = 0
  // Most texts have enough at their beginning.
  for (const _ of text.matchAll(/\p{L}{2,}/gu)) if (++words > 3) return true
  return false
}

/** Whether a text of some words ends in the middle of a sentence. */
export const isOpenEnded = (text: string): boolean => !endsSentence(text) && hasSentence(text)

/** The words that join a text to what follows. */
export const JOINING_WORDS = [
  'and or of for with the to in',
  'und oder der die das des dem den von mit für zu',
  'et ou de du des la le les à au aux avec pour',
  'e di del della dei delle con per',
  'y el los las',
  'i oraz z w na do dla',
  'en van het met voor'
]
  .join(' ')
  .replaceAll(' ', '|')

const JOINING = new RegExp(`\\p{L} (?:${JOINING_WORDS})$`, 'u')

/** Whether a text ends with a word that joins it to the next one, however short it is. */
export const endsJoining = (text: string): boolean => JOINING.test(text)

/** Whether a sentence certainly goes on from one text to the next. */
export const isMidSentence = (text: string, next: string): boolean =>
  /^["'“‘(]?\p{Ll}/u.test(next) && isOpenEnded(text)

const LABEL = /^\s*\p{L}[^.:]{0,30}:(?:\s|$)/u

/** Whether a line begins with what it is about, as "Date: 14 May" does. */
export const startsAsLabel = (text: string): boolean => LABEL.test(text)

/** In words: entries and the lines of an address are no longer, mostly. */
const SHORT = 5
const isShort = (text: string) => text.trim().split(/\s+/).length <= SHORT

const AMOUNT = /^\s*[\p{Nd}½¼¾⅓⅔]/u

/** A line with nothing but an e-mail address or a telephone number, which has more figures than a date. */
const CONTACT = /^\s*(?:\S+@\S+\.\p{L}+|(?=(?:\D*\d){9})[+(\d][\d ()/.–-]+)\s*$/u

/**
 * Whether a line is the next entry of a list, however full the one `above` is: "Place: …" below "Date: …", "250 g
 * butter" below "1.2 kg plums", or an e-mail address below a name.
 */
export function isNextEntry(above: string, line: string, first = above): boolean {
  if ([first, line].every(startsAsLabel)) return !isMidSentence(above, line)
  if (CONTACT.test(line) && isShort(above) && !isOpenEnded(above)) return true
  return (
    [above, line].every(text => AMOUNT.test(text)) &&
    isShort(above) &&
    !/[-\u00ad\u2010]\s*$/.test(above)
  )
}

/** The line of an address that begins with a postcode, or ends with one as in Britain. */
const POSTCODE =
  /^(?:\p{Lu}{1,3}[- ])?\d{2,4}[- ]?\d{2,3} \p{Lu}\p{L}+|\b[A-Z]{1,2}\d[A-Z\d]? \d[A-Z]{2}\s*$/u

/**
 * With which of some lines an address begins, whose lines never flow on. It may stand right below a text. Their number
 * if there is none.
 */
export function addressIn(lines: string[]): number {
  const from = lines.findLastIndex(line => !isShort(line)) + 1
  const isAlone = !from || endsSentence(lines[from - 1]!)
  const own = lines.slice(from)
  return isAlone && own.length > 2 && own.some(text => POSTCODE.test(text)) ? from : lines.length
}

/** Whether a line is drawn under words of the text, or through them. */
export function barOf(line: SetLine, bar: Rect): 'underline' | 'strikeout' | undefined {
  const { x, base, size } = line
  const drop = (bar.y + bar.h / 2 - base) / size
  if (drop < -0.38 || drop > 0.33 || (drop > -0.18 && drop < 0)) return undefined
  const isWithin = bar.x > x - 0.25 * size && rightOf(bar) < rightOf(line) + 0.45 * size
  const isThin = bar.h < 0.22 * size && bar.w > 0.3 * size
  return isWithin && isThin ? (drop >= 0 ? 'underline' : 'strikeout') : undefined
}

/**
 * Whether a dot is drawn as the bullet of a line, at its left or, where it reads from there, at its right. `largest`: in
 * sizes of the text.
 */
export function isBulletOf({ x, w, base, size }: SetLine, dot: Rect, largest = 0.6): boolean {
  const rise = (base - (dot.y + bottomOf(dot)) / 2) / size
  const gap = Math.max(x - rightOf(dot), dot.x - x - w) / size
  const isRound = Math.abs(dot.w - dot.h) < 0.15 * dot.w
  const isDot = isRound && dot.w > 0.15 * size && dot.w < largest * size
  return isDot && rise > 0.1 && rise < 0.6 && gap > 0 && gap < 3
}
