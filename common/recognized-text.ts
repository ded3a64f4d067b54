// How recognized text may have been meant. Recognition takes signs for others that look like them, and parts addresses
// and figures where no blank is. All texts keep their length here, so that a match lies where it was found.
import { asSuperscript } from './raised-digits'
import { asWholeWord, withPlainForms } from './words-pattern'

type Range = [start: number, end: number]

/** Signs that are taken for each other, in words of capitals and small letters alike. The last one stands for all. */
const LOOK_ALIKES: [RegExp, string][] = [
  // A last "i" stays: "Martini" isn't "Martin" with the number of a note.
  [/[IıİL1|]|i(?=\p{L})/gu, 'l'],
  [/[qQG]/g, 'g'],
  [/[uUV]/g, 'v'],
  [/[0O]/g, 'o']
]

/** The number of a footnote, which recognition can't tell from a digit of the word. */
const NOTE = /(?<=\p{L}{3})\d{1,2}(?![\p{L}\d])/gu

const withRaisedNotes = (text: string) => text.replace(NOTE, asSuperscript)

export const withLookAlikes = (text: string) =>
  LOOK_ALIKES.reduce((text, [signs, sign]) => text.replace(signs, sign), withRaisedNotes(text))

/** Short words look like too many others. */
const FEWEST_LETTERS = 6

/** What finds typed words in a text `withLookAlikes`; null where they are too short. */
export function misreadPattern(words: string, wholeWords: boolean): string | null {
  const typed = withLookAlikes(withPlainForms(words).normalize('NFC').trim())
  if ((typed.match(/[a-z]/gi)?.length ?? 0) < FEWEST_LETTERS) return null
  const isAddress = typed.includes('@')
  // Narrow cells break an address anywhere.
  const joint = isAddress ? '\\n*' : ''
  const source = typed
    // Some are read twice, or two as one.
    .split(/([lg]+|rn|m|@|[\s.,_'’‐-]+)/i)
    .map(part => {
      if (/^[lg]/i.test(part)) return `[${part}]+`
      if (/^(rn|m)$/i.test(part)) return '(?:rn|m)'
      if (part === '@') return '\\s?[®©(]?@?\\s?'
      // The signs in an address get lost. "O'Sullivan" isn't "osullivan".
      if (/^[\s.,_'’‐-]/.test(part)) return isAddress ? "[\\s.,:;|_'’‐-]{0,4}" : "[\\s.,_'’‐-]{1,2}"
      // What the language's data doesn't know may be read as anything, and as two letters.
      return Array.from(part, char =>
        char
          .replace(/[\\^$*+?()[\]{}|/]/g, '\\$&')
          .replace(/[^\0-\x7f]/g, '[^\\s.,;:)]{1,2}')
          .replaceAll('i', '[il]')
      ).join(joint)
    })
    .join(joint)
  // The number of the first note is taken for a letter: "Whitcombel".
  return wholeWords ? asWholeWord(`${source}l?`) : source
}

/** Slips in addresses and figures, with what stands for each of their signs. */
const SLIPS: [RegExp, string][] = [
  // "ann @post.example", "ann®@post.example" and "ann@]post.example".
  [/(?<=[\p{L}\d])[ ®©(](?=@\S)/gu, '_'],
  [/(?<=[\p{L}\d_]@)[ [\]|](?=[\p{L}\d])/gu, '_'],
  [/(?<=[\p{L}\d])[®©](?=[\w-]+\. ?\w)/gu, '@'],
  // "ann. lee@post.example", "ann.lee smith@post.example".
  [/(?<=\p{Ll}\.|\.\p{L}[\p{L}\d]+) (?=[\p{L}\d._-]+@)/gu, '_'],
  // "ann@post,example".
  [/(?<=@[\w.-]+),(?=[a-z]{2})/g, '.'],
  // "ann .lee@post.example", "ann@post .example" and "ann@post . example".
  [/(?<=(?<!\p{L})\p{Ll}{2,}) (?=\.\p{Ll}[\p{L}\d._-]*@)|(?<=@[\w-]+) (?=\. ?[a-z]{2})/gu, '_'],
  // "ann@post. example", "ann@post, example" and "ann@post. example. com" at the end of a line.
  [
    /(?<=\p{L}[\w.-]*@\p{Ll}[\p{Ll}\d_-]{2,}(?:\. [\p{Ll}\d-]+)?)[.,](?= \p{Ll}{2,}(?![\p{L}\d ]|\. \p{Ll}))|(?<=@[\w-]+\.[\w-]+)\.(?= (?:com|net|org)(?![\p{L}\d]))/gu,
    '_'
  ],
  [/(?<=@[\w-]+(?:\. ?[\w-]+)?_) (?=\p{Ll}{2,}(?![\p{L}\d ]|\. \p{Ll}))/gu, '.'],
  // "ann@post. example.com", "ann@post office.example", and a domain that goes on in the next line.
  [/(?<=@[\w-]+[.-]?) (?=(?:[\w-]+ )?[\w-]+\.[a-z]{2})/g, '_'],
  [/(?<=@[\w-]+)\n(?=[\w-]+\.[a-z]{2})/g, '_'],
  // "ann@post example", and "ann@postexample" at the end of a line.
  [/(?<=\p{L}[\w.-]*@\p{Ll}[\p{Ll}\d-]{2,}) (?=\p{Ll}{2,}(?:[^\p{L}\d ]|$))/gu, '.'],
  [/(?<=\p{L}[\w.-]*@\p{Ll}[\p{Ll}\d-]{2,})[\n\t\0]/gu, '…'],
  [/(?<![\p{L}\d])S(?=\d+[.,]\d\d)/gu, '$'],
  [/(?<![\p{L}\d])[eE](?=\d{1,3}(?:[.,]\d{3})*[.,]\d\d(?!\d))/gu, '£'],
  [/(?<=\d)\.(?= \d)|(?<=\+\d{1,3})\.(?=\d)/g, ' '],
  [/(?<=\d)[oO]|(?<!\p{L})[oO](?=\d)|(?<![\p{L}\d._])@(?=\d\d)/gu, '0'],
  [/(?<=\d)[Il|](?![\p{L}])/gu, '1'],
  [/(?<=\d)[sS](?!\p{L})/gu, '5'],
  [/(?<=\d)B(?!\p{L})|(?<=\d )B(?=\d\d)/gu, '8']
]

const withoutSlips = (text: string) =>
  SLIPS.reduce((text, [slip, sign]) => text.replace(slip, sign), text)

const FIRST_PART = /(?<![\p{L}\d.@_-])(\p{Ll}{2,}) (?=([\p{Ll}\d-]+)@)/gu

/** "ann lee@post.example" has lost its first dot where the page names Ann Lee, or has "Lee" and "Ann" in two columns. */
const withLostDots = (text: string) =>
  text.replace(FIRST_PART, (found, word: string, last: string) => {
    const [name, surname] = [word, last].map(part => part[0]!.toUpperCase() + part.slice(1))
    const names = `(?<!\\p{L})(?:${name}\\s+\\p{Lu}|${surname}\\s+${name}(?!\\p{L}))`
    return new RegExp(names, 'u').test(text) ? `${word}_` : found
  })

/** A page's text as people may have written it, where that is something else. */
export function asMeant<Text extends { chars: string[] }>(text: Text): Text[] {
  // One unit for each character keeps their places.
  const read = text.chars.map(char => char[0] ?? ' ').join('')
  const meant = withoutSlips(withLostDots(withRaisedNotes(read)))
  const chars = text.chars.map((char, i) => (meant[i] === read[i] ? char : meant[i]!))
  return meant === read ? [] : [{ ...text, chars }]
}

/** The same for a reading of the page. */
export function readingsAsMeant<Reading extends { text: string }>(reading: Reading): Reading[] {
  const text = withoutSlips(reading.text)
  return text === reading.text ? [] : [{ ...reading, text }]
}

/** What recognition leaves of a figure that it has parted: behind a sign, or at the end of its cell. */
const REST = /^(?:[.,:;]?\d)*/
const REST_OF_AMOUNT = /^(?:[.,:;]{0,2}(?: [.,:;]?)?\d)+(?=\s*(?:[\n\t\0]|$))/

/** Recognition may have put a sign too many into a figure, which goes as a whole. */
export const toFigureEnds = (text: string, ranges: Range[]): Range[] =>
  ranges.map(([start, end]) => {
    if (!/\d/.test(text[end - 1]!)) return [start, end]
    const behind = text.slice(end)
    const isAmount = /^\p{Sc}/u.test(text.slice(start, end))
    const rest = (isAmount && REST_OF_AMOUNT.exec(behind)?.[0]) || REST.exec(behind)![0]
    return [start, end + rest.length]
  })
