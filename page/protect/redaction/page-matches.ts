// Finds what must go on one page, in its text, cell by cell and in all else that it says.
import { ELLIPSIS } from '../../../common/cut-texts'
import { type PersonalKind, personalDataIn } from '../../../common/personal-data'
import {
  asMeant,
  readingsAsMeant,
  toFigureEnds,
  withLookAlikes
} from '../../../common/recognized-text'
import {
  joinedRanges,
  jointsFor,
  matchedRanges,
  matchedTexts,
  type Reading,
  readingsOf
} from '../../../common/text-readings'
import { withPlainForms } from '../../../common/words-pattern'
import type { SearchedTexts } from '../../../engine/redaction/searched-texts'
import type { PageText } from '../../../engine/types'
import type { OcrDoubt } from '../../convert/ocr/doubts'
import { type TextRange, textOf } from '../../core/document/text-geometry'
import { type BoxMatch, type GlyphMatch, isLacking, misreadMatches, typedMatches } from './misread'
import { misreadAmounts, stackedPhones, tornParts } from './misread-figures'
import { nearWords } from './near-words'
import type { RedactSearch } from './patterns'
import { hasLost, mayHide, type UnsureWord, unsureIn, unsureWords, withSigns } from './unsure-words'

export interface PageMatches {
  ranges: TextRange[]
  /** Fields, text boxes and stamps that show a match. They are marked as a whole. */
  boxes: BoxMatch[]
  /** What the page's text lacks, though its character codes say it. */
  misread: GlyphMatch[]
  /** Something that is looked for may stand where nobody can read it. */
  isUnclear: boolean
  /** Matches that the page doesn't show: in comments, and where links lead. */
  unseen: string[]
}

/** Files may have the letters of such scripts as they stand, from left to right, and say something else of them. */
const FROM_RIGHT = /[\u0590-\u08ff]/

/** For each text, where the global expressions match. */
export const matchesIn = (texts: string[], expressions: RegExp[]) =>
  texts.map(text =>
    expressions
      .flatMap(expression => [...text.matchAll(expression)])
      .filter(match => match[0])
      .map((match): TextRange => [match.index, match.index + match[0].length])
  )

export function matchPage(
  search: RedactSearch,
  text: PageText | null,
  { isRecognized, parts, ...texts }: SearchedTexts,
  doubts: OcrDoubt[]
): PageMatches {
  // Recognition takes signs for others, and parts what belongs together.
  const ways = text ? [text, ...(isRecognized ? asMeant(text) : [])] : []
  const unsure = text && isRecognized ? unsureWords(text, doubts) : []
  const joints = jointsFor(search.lines)
  const readings = search.expressions.length
    ? ways.flatMap(text => readingsOf(text, parts, false, joints))
    : []
  // Figures of different columns are no phone number.
  const ownColumns = search.kinds.length ? ways.flatMap(text => readingsOf(text, parts, true)) : []
  // Some slips only show in a cell that is read by itself.
  const inColumns = isRecognized
    ? [...ownColumns, ...ownColumns.flatMap(readingsAsMeant)]
    : ownColumns
  const cut = readings.some(({ text }) => text.includes(ELLIPSIS)) ? search.ofCutWords() : []
  const expressions = [...search.expressions, ...cut]
  const inTexts = (texts: string[], typed: TextRange[][] = []) => {
    const words = matchesIn(texts, expressions.slice(typed.length && search.lines.length))
    return texts.map((text, i) => [
      ...(typed[i] ?? []),
      ...words[i]!,
      ...personalDataIn(text, search.kinds)
    ])
  }
  const words = matchesIn(
    readings.map(({ text }) => text),
    expressions
  )
  const kinds = inColumns.map(({ text }) => {
    const found = personalDataIn(text, search.kinds)
    return isRecognized ? toFigureEnds(text, found) : found
  })
  // Some files tell other letters than they show, mostly in place of accented ones.
  const mayBeMisread = isRecognized || !!text?.unreadable
  const lookAlikes = mayBeMisread && search.misread.length ? readings : []
  const misread = matchesIn(
    lookAlikes.map(({ text }) => withLookAlikes(text)),
    search.misread
  )
  const near = nearRanges(text, readings, unsure, search.typed)
  const exact = matchedRanges(
    [...readings, ...inColumns, ...lookAlikes, ...readings],
    [...words, ...kinds, ...misread, ...near.likely],
    text?.chars ?? []
  )
  const shown = text
    ? joinedRanges([...exact, ...addressRanges(text, texts.unseen, search.kinds)])
    : exact
  const ranges = text && isRecognized ? withMisread(text, shown, unsure, search.kinds) : shown
  const boxes = texts.annots.flatMap(({ rect, text }) => {
    const plain = withPlainForms(text)
    // Each mark carries what was found, because cleaning up looks for that elsewhere.
    const matched = new Set(inTexts([plain])[0]!.map(range => plain.slice(...range)))
    return Array.from(matched, text => ({ rects: [rect], text }))
  })
  const inParts = parts.length
    ? matchedTexts([...readings, ...inColumns], [...words, ...kinds])
    : []
  const marked = ranges.map(range => textOf(text!, ...range))
  const known = [text?.chars.join('') ?? '', ...marked]
  const typed = matchesIn(texts.glyphs, search.expressions.slice(0, search.lines.length))
  const foundIn = (texts: string[]) =>
    inTexts(texts).flatMap((ranges, i) => ranges.map(range => texts[i]!.slice(...range)))
  // Without the one for letters that are set one by one.
  const glyphs = texts.glyphs.slice(0, 2)
  const turned = glyphs
    .filter(text => FROM_RIGHT.test(text))
    .map(text => [...text].reverse().join(''))
  const typedTurned = matchesIn(turned, search.expressions.slice(0, search.lines.length)).flatMap(
    (ranges, i) => ranges.map(range => turned[i]!.slice(...range))
  )
  return {
    ranges,
    boxes,
    misread: [
      ...misreadMatches(glyphs, inTexts(glyphs, typed), text, inParts),
      ...typedMatches(texts.glyphs, typed, marked)
    ],
    isUnclear:
      mayHide(text, ranges, near.possible, unsure, search.kinds) ||
      (!!text && isRecognized && hasLost(text, ranges, search.kinds)) ||
      isLacking(known, [...foundIn(texts.inner), ...typedTurned]),
    unseen: foundIn(texts.unseen).filter(match => isLacking(known, [match]))
  }
}

/**
 * Where the page shows the addresses that its links lead to. They may break at any letter, and a line that is stretched
 * parts their signs.
 */
function addressRanges({ chars }: PageText, links: string[], kinds: PersonalKind[]): TextRange[] {
  const ofAddresses = kinds.filter(kind => kind === 'url' || kind === 'email')
  const addresses = links.flatMap(link =>
    personalDataIn(link, ofAddresses).map(range => link.slice(...range).replace(/\/$/, ''))
  )
  if (!addresses.length) return []
  const letters = [...chars.keys()].filter(i => chars[i]!.length === 1 && chars[i]!.trim())
  const text = letters.map(i => chars[i]).join('')
  return [...new Set(addresses)].flatMap(address => {
    const found: TextRange[] = []
    for (let at = text.indexOf(address); at >= 0; at = text.indexOf(address, at + address.length))
      found.push([letters[at]!, letters[at + address.length - 1]! + 1])
    return found
  })
}

/** Where typed words likely, or only possibly, stand among those that recognition was unsure of. */
function nearRanges(
  text: PageText | null,
  readings: Reading[],
  unsure: UnsureWord[],
  typed: string[]
): { likely: TextRange[][]; possible: TextRange[] } {
  if (!text || !unsure.length || !typed.length)
    return { likely: readings.map(() => []), possible: [] }
  const near = readings.map(reading => nearWords(reading.text, unsureIn(reading, unsure), typed))
  const [likely, possible] = [true, false].map(is =>
    near.map(words => words.flatMap(({ range, isLikely }) => (isLikely === is ? [range] : [])))
  )
  return { likely: likely!, possible: matchedRanges(readings, possible!, text.chars) }
}

/** With the signs of misread words, and with what is left of columns that are to go. */
function withMisread(
  text: PageText,
  exact: TextRange[],
  unsure: UnsureWord[],
  kinds: PersonalKind[]
): TextRange[] {
  const signed = withSigns(text, exact, unsure)
  const found = kinds.includes('phone') ? [...signed, ...stackedPhones(text, signed)] : signed
  const left = [
    ...(kinds.includes('money') ? misreadAmounts(text, found) : []),
    ...(kinds.includes('phone') ? tornParts(text, found, unsure, 'phone') : []),
    ...(kinds.includes('email') ? tornParts(text, found, unsure, 'email') : [])
  ]
  return [...found, ...left].sort((a, b) => a[0] - b[0])
}
