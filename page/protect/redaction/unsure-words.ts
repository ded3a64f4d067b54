// The words of a page that recognition was unsure of. They may be just those that somebody looks for.

import type { PersonalKind } from '../../../common/personal-data'
import { isPhoneLabel } from '../../../common/phone-numbers'
import { holdsCentre } from '../../../common/rects'
import type { Reading } from '../../../common/text-readings'
import { bareLetters } from '../../../common/words-pattern'
import type { PageText } from '../../../engine/types'
import type { OcrDoubt } from '../../convert/ocr/doubts'
import type { TextRange } from '../../core/document/text-geometry'
import { hasLeftPhones, isAnyInColumn } from './misread-figures'
import type { UnsureRange } from './near-words'
import { textWords } from './text-words'

/** A word in the page's text, with its signs. */
export interface UnsureWord extends UnsureRange {
  text: string
}

/** A part of a word is told by so many letters. */
const FEWEST_LETTERS = 3

export function unsureWords(text: PageText, doubts: OcrDoubt[]): UnsureWord[] {
  if (!doubts.length) return []
  const known = doubts.map(doubt => ({ ...doubt, letters: bareLetters(doubt.text) }))
  return textWords(text).flatMap(({ range, text: word, place }) => {
    const letters = bareLetters(word)
    // On a crooked page, the boxes of several lines overlap.
    const own = known.filter(
      doubt =>
        (doubt.letters === letters ||
          (doubt.letters.length >= FEWEST_LETTERS && letters.includes(doubt.letters))) &&
        (holdsCentre(doubt, place) || holdsCentre(place, doubt))
    )
    const conf = Math.min(...own.map(doubt => doubt.conf))
    return own.length ? { range, text: word, conf } : []
  })
}

/** Where they are in a reading of the page. */
export function unsureIn({ origins }: Reading, unsure: UnsureWord[]): UnsureRange[] {
  const wordAt = new Map<number, UnsureWord>()
  for (const word of unsure) for (let i = word.range[0]; i < word.range[1]; i++) wordAt.set(i, word)
  const ranges: UnsureRange[] = []
  let last: UnsureWord | undefined
  for (const [at, origin] of origins.entries()) {
    const word = wordAt.get(origin)
    if (word && word === last) ranges.at(-1)!.range[1] = at + 1
    else if (word) ranges.push({ range: [at, at + 1], conf: word.conf })
    last = word
  }
  return ranges
}

/** Each range with the signs round its unsure words: those may be parts of letters. */
export const withSigns = (
  { chars }: PageText,
  ranges: TextRange[],
  unsure: UnsureWord[]
): TextRange[] =>
  ranges.map(([start, end]) => {
    const isSign = (from: number, to: number) => !bareLetters(chars.slice(from, to).join(''))
    const first = unsure.find(({ range }) => range[0] < start && range[1] > start)?.range[0]
    const last = unsure.find(({ range }) => range[0] < end && range[1] > end)?.range[1]
    return [
      first !== undefined && isSign(first, start) ? first : start,
      last !== undefined && isSign(end, last) ? last : end
    ]
  })

/** Fewer digits are an extension, or a number of rooms. */
const FEWEST_DIGITS = 7

/** Whether recognized figures behind "Tel." are none that were found: some of them were lost or misread. */
function hasLostPhone(text: string, found: TextRange[]): boolean {
  return Array.from(text.matchAll(/^(\D+?)([(+]?\d.*)/gm)).some(({ 1: label, 2: rest, index }) => {
    const [figures] = rest!.split(/\p{L}{3}/u)
    if (figures!.replace(/\D/g, '').length < FEWEST_DIGITS || !isPhoneLabel(label!)) return false
    const start = index + label!.length
    return !found.some(([from, to]) => from < start + figures!.length && to > start)
  })
}

/** "ann.leefpost.example" has lost its sign, however sure recognition is of it. */
const LOST_SIGN =
  /(?<![\p{L}\d._@/-])(?!www\.)\p{Ll}[\p{Ll}\d-]*(?:\.[\p{Ll}\d-]+)+\.\p{Ll}{2,}(?![\p{L}\d/])/gu

/** Whether a recognized text has an address without its sign that isn't found. */
const hasLostAddress = (text: string, found: TextRange[]) =>
  Array.from(text.matchAll(LOST_SIGN)).some(
    ({ 0: word, index }) => !found.some(([from, to]) => from < index + word.length && to > index)
  )

/** Whether a recognized text has a phone number or an address that isn't found, since a sign of it was misread. */
export function hasLost(page: PageText, found: TextRange[], kinds: PersonalKind[]): boolean {
  // One unit for each character keeps their places.
  const text = page.chars.map(char => char[0] ?? ' ').join('')
  return (
    (kinds.includes('phone') && (hasLostPhone(text, found) || hasLeftPhones(page, found))) ||
    (kinds.includes('email') && hasLostAddress(text, found))
  )
}

/** Below it, a word may be anything. */
const HARDLY_READ = 50

/** What a misread word of each kind still looks like. */
const LOOKS: Partial<Record<PersonalKind, RegExp>> = {
  email: /@|\w[.,-]\w.*[.,-]\w|[\p{L}\d._-]{16}/u,
  url: /www|\/\/|\w[.,-]\w.*[.,-]\w/u,
  money: /\d[.,]\d/
}
const FIGURE = /(?:\d.*){4}/

/** Whether some of what is looked for may stay, since it was misread: `possible` is where typed words may stand. */
export function mayHide(
  text: PageText | null,
  found: TextRange[],
  possible: TextRange[],
  unsure: UnsureWord[],
  kinds: PersonalKind[]
): boolean {
  const isLeft = ([start, end]: TextRange) => !found.some(([from, to]) => from < end && to > start)
  // What looks like an address is one, however little of it is in doubt.
  const mayBeOfKind = ({ text, conf }: UnsureWord) =>
    kinds.some(
      kind =>
        (conf < HARDLY_READ || kind === 'email' || kind === 'url') &&
        (LOOKS[kind] ?? FIGURE).test(text)
    )
  const hardlyRead = unsure.flatMap(({ range, conf }) => (conf < HARDLY_READ ? [range] : []))
  return (
    possible.some(isLeft) ||
    unsure.some(word => isLeft(word.range) && mayBeOfKind(word)) ||
    (!!text && kinds.length > 0 && hardlyRead.length > 0 && isAnyInColumn(text, found, hardlyRead))
  )
}
