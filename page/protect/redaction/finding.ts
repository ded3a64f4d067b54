// Searching all pages for what is to be redacted.
import { ELLIPSIS } from '../../../common/cut-texts'
import { mayHavePersonalData, type PersonalKind } from '../../../common/personal-data'
import {
  asMeant,
  readingsAsMeant,
  toFigureEnds,
  withLookAlikes
} from '../../../common/recognized-text'
import {
  matchedRanges,
  matchedTexts,
  type Reading,
  readingsOf
} from '../../../common/text-readings'
import { withPlainForms } from '../../../common/words-pattern'
import type { PageText } from '../../../engine/types'
import { ocrDoubts } from '../../convert/ocr/doubts'
import type { Doc } from '../../core/document/doc'
import { type Engine, withEngine } from '../../core/document/engine-client'
import { mustHaveFilePages } from '../../core/document/file-pages'
import { type TextRange, textOf } from '../../core/document/text-geometry'
import { noneUnread, readOrNote, type UnreadPages } from '../../core/document/unread-pages'
import { Refusal } from '../../core/errors'
import type { Job } from '../../core/job'
import { type BoxMatch, misreadMatches } from './misread'
import { misreadAmounts, tornParts } from './misread-figures'
import type { RedactSearch } from './patterns'
import { isLacking, noteUnclearPage, searchableText } from './searchable'
import { mayHide, type UnsureWord, unsureIn, unsureWords, withSigns } from './unsure-words'

export interface FindResult {
  page: number
  ranges: TextRange[]
  /** Fields, text boxes and stamps that show a match. They are marked as a whole. Misread text is here too. */
  boxes: BoxMatch[]
  /** The texts of the first few. */
  samples: string[]
}

export interface Findings {
  found: FindResult[]
  unread: UnreadPages
  /** Matches that no page shows: in comments, and where links lead. */
  unseen: string[]
}

export const countOf = ({ ranges, boxes }: FindResult) => ranges.length + boxes.length

const SAMPLES = 3
/** A sound expression is through with a page in milliseconds. */
const PAGE_LIMIT_MS = 5000

/** It runs in a worker of its own, which can be ended. */
export async function findForRedaction(
  doc: Doc,
  search: RedactSearch,
  job: Job
): Promise<Findings> {
  // The pages in the file only say "Please wait", and nothing would be found.
  mustHaveFilePages(doc, 'edit')
  return withEngine(async matcher => {
    const unread = noneUnread()
    const found: FindResult[] = []
    const unseen = new Set<string>()
    /** What can be read of a page is searched, even when something else on it can't. */
    const read = async <Result>(page: number, ask: () => Promise<Result[]>) =>
      (await readOrNote(doc, page, unread, ask)) ?? []
    for (let page = 0; page < doc.count; page++) {
      job.step(page, doc.count)
      const text = await searchableText(doc, page, unread)
      if (!doc.canDraw(page)) continue
      const plain = text?.chars.join('') ?? ''
      const [isRecognized] = text
        ? await read(page, async () => [await doc.engine.call('hasTextLayer', doc.id, page)])
        : []
      // Recognition takes signs for others, and parts what belongs together.
      const texts = text ? [text, ...(isRecognized ? asMeant(text) : [])] : []
      const doubts = ocrDoubts(doc).filter(doubt => doubt.page === page)
      const unsure = text && isRecognized ? unsureWords(text, doubts) : []
      const hasKinds = texts.some(({ chars }) => mayHavePersonalData(chars.join(''), search.kinds))
      const parts =
        text &&
        (hasKinds ||
          search.mayBeParted(plain, !!isRecognized) ||
          (unsure.length > 0 && search.typed.length > 0))
          ? await read(page, () => doc.engine.call('textParts', doc.id, page))
          : []
      const readings = search.expressions.length
        ? texts.flatMap(text => readingsOf(text, parts))
        : []
      // Figures of different columns are no phone number.
      const ownColumns = search.kinds.length
        ? texts.flatMap(text => readingsOf(text, parts, true))
        : []
      // Some slips only show in a cell that is read by itself.
      const inColumns = isRecognized
        ? [...ownColumns, ...ownColumns.flatMap(readingsAsMeant)]
        : ownColumns
      const lookAlikes = isRecognized && search.misread.length ? readings : []
      const allBoxes = await read(page, () => doc.engine.call('annotTexts', doc.id, page))
      const glyphTexts = await read(page, () => doc.engine.call('glyphTexts', doc.id, page))
      const innerTexts = await read(page, () => doc.engine.call('innerTexts', doc.id, page))
      const unseenTexts = await read(page, () => doc.engine.call('unseenAnnotTexts', doc.id, page))
      const boxTexts = allBoxes.map(({ text }) => withPlainForms(text))
      const others = [...boxTexts, ...glyphTexts, ...innerTexts, ...unseenTexts]
      const textsOf = (all: typeof readings) => [...all.map(({ text }) => text), ...others]
      const cut = readings.some(({ text }) => text.includes(ELLIPSIS)) ? search.ofCutWords() : []
      const own = { ...search, expressions: [...search.expressions, ...cut] }
      const all = {
        forWords: textsOf(readings),
        forKinds: textsOf(inColumns),
        forMisread: lookAlikes.map(({ text }) => withLookAlikes(text))
      }
      const { words, kinds, misread } = await matchInTime(matcher, all, own, job.signal)
      const inKinds = kinds.slice(0, inColumns.length)
      const matches = [
        ...words.slice(0, readings.length),
        ...(isRecognized
          ? inKinds.map((own, i) => toFigureEnds(inColumns[i]!.text, own))
          : inKinds),
        ...misread
      ]
      const near = await nearRanges(matcher, text, readings, unsure, search.typed)
      const exact = matchedRanges(
        [...readings, ...inColumns, ...lookAlikes, ...readings],
        [...matches, ...near.likely],
        text?.chars ?? []
      )
      const ranges = text && isRecognized ? withMisread(text, exact, unsure, search.kinds) : exact
      if (mayHide(ranges, near.possible, unsure, search.kinds)) noteUnclearPage(unread, page)
      const inOthers = others.map((_, i) => [
        ...words[readings.length + i]!,
        ...kinds[inColumns.length + i]!
      ])
      const inParts = parts.length ? matchedTexts([...readings, ...inColumns], matches) : []
      const inGlyphs = inOthers.slice(boxTexts.length, boxTexts.length + glyphTexts.length)
      const boxes = [
        // Each mark carries what was found, because cleaning up looks for that elsewhere.
        ...allBoxes.flatMap(({ rect }, box) => {
          const matched = new Set(inOthers[box]!.map(range => boxTexts[box]!.slice(...range)))
          return Array.from(matched, text => ({ rects: [rect], text }))
        }),
        ...(await read(page, () => misreadMatches(doc, page, glyphTexts, inGlyphs, text, inParts)))
      ]
      const inner = innerTexts.flatMap((text, i) =>
        inOthers[boxTexts.length + glyphTexts.length + i]!.map(range => text.slice(...range))
      )
      const known = [plain, ...ranges.map(range => textOf(text!, ...range))]
      if (isLacking(known, inner)) noteUnclearPage(unread, page)
      for (const [i, text] of unseenTexts.entries())
        for (const range of inOthers.at(i - unseenTexts.length)!) {
          const match = text.slice(...range)
          if (isLacking(known, [match])) unseen.add(match)
        }
      const samples = [
        ...ranges.slice(0, SAMPLES).map(range => textOf(text!, ...range)),
        ...boxes.map(box => box.text)
      ].slice(0, SAMPLES)
      if (samples.length) found.push({ page, ranges, boxes, samples })
    }
    return { found, unread, unseen: [...unseen] }
  })
}

/** Where typed words likely, or only possibly, stand among those that recognition was unsure of. */
async function nearRanges(
  matcher: Engine,
  text: PageText | null,
  readings: Reading[],
  unsure: UnsureWord[],
  typed: string[]
): Promise<{ likely: TextRange[][]; possible: TextRange[] }> {
  if (!text || !unsure.length || !typed.length)
    return { likely: readings.map(() => []), possible: [] }
  const texts = readings.map(reading => ({
    text: reading.text,
    unsure: unsureIn(reading, unsure)
  }))
  const near = await matcher.call('matchNearWords', texts, typed)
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
  const found = withSigns(text, exact, unsure)
  const left = [
    ...(kinds.includes('money') ? misreadAmounts(text, found) : []),
    ...(kinds.includes('phone') ? tornParts(text, found, unsure, 'phone') : []),
    ...(kinds.includes('email') ? tornParts(text, found, unsure, 'email') : [])
  ]
  return [...found, ...left].sort((a, b) => a[0] - b[0])
}

async function matchInTime(
  matcher: Engine,
  texts: Record<'forWords' | 'forKinds' | 'forMisread', string[]>,
  { expressions, kinds, misread }: Pick<RedactSearch, 'expressions' | 'kinds' | 'misread'>,
  signal: AbortSignal
) {
  signal.throwIfAborted()
  // Ending the worker fails its request quietly.
  const stop = () => matcher.terminate()
  let isTooSlow = false
  const timer = setTimeout(() => {
    isTooSlow = true
    stop()
  }, PAGE_LIMIT_MS)
  signal.addEventListener('abort', stop)
  try {
    return {
      words: await matcher.call('matchTexts', texts.forWords, expressions),
      kinds: await matcher.call('matchPersonalData', texts.forKinds, kinds),
      misread: texts.forMisread.length
        ? await matcher.call('matchTexts', texts.forMisread, misread)
        : []
    }
  } catch (failure) {
    throw isTooSlow
      ? new Refusal('That pattern takes too long to search with. Try a simpler one.')
      : failure
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', stop)
  }
}
