// Running headers and footers: lines that a page has in common with the pages around it.
import { groupBy } from '../../../common/group-by'
import { bodySize, linesOf, textOfRuns } from '../../../common/layout/lines'
import type {
  PageNumber,
  RichModel,
  RichPage,
  RunningLine,
  TextLine
} from '../../../common/layout/model'
import { pageModel } from '../../../common/layout/page-model'
import { type Setting, textBlock } from '../../../common/layout/paragraphs'
import type { PageSource, Phrase } from '../../../common/layout/source-types'
import { bottomOf, type Rect, unionRects } from '../../../common/rects'
import { noteCompounds } from './compounds'
import { withWholeSentences } from './continued'
import { filledInAlike } from './filled-in'
import { isPageNumber, type Numeral, numeralsOf, withoutNumerals } from './numerals'
import { withSharedMargins } from './shared-margins'

/** The shares of a page's height in which they begin, and to which further lines of them reach. */
const BAND = 0.1
const WIDEST_BAND = 0.17
/** In ems: a line further from the one before it begins the page's own text. */
const LINE_GAP = 2.6
/** In ems: so much room, or more than the text's lines have between them, parts a page number from the text. */
const LEAST_ROOM = 1
/** One more page that has a line is enough if it is as near as this, as chapters have headers of their own. */
const NEAR = 4
/** In a long document, a line is compared with so many like it before and after. */
const MOST_COMPARED = 20
/** Otherwise it must be on so many pages. */
const LEAST_PAGES = 3
/** What parts the pieces of a header, such as a name and the page's number. */
const BETWEEN = /\s{3,}|\s[|·•–—-]\s|,\s/
/** Lines at the same place are no further apart than this. */
const TOLERANCE = 3

const SIDES = ['header', 'footer'] as const
type Side = (typeof SIDES)[number]

/** A line that may be part of a header or footer. */
interface Candidate {
  source: PageSource
  side: Side
  line: TextLine
  /** How far its baseline is from the edge of the page. */
  place: number
  /** Its text without the numbers. */
  form: string
  numerals: Numeral[]
  /** Nothing stands between it and the edge of the page, and the text keeps away from it. */
  isApart: boolean
}

/**
 * The pages without their headers and footers, which each of them has beside its blocks. Where not every page may have
 * its own (`ownMargins`), they are those of most pages, and what others say there becomes part of the text, once.
 */
export function richModel(sources: PageSource[], ownMargins = false): RichModel {
  const body = bodySize(sources)
  noteCompounds(sources)
  const running = runningLines(sources, ownMargins)
  const pages = sources.map((source): RichPage => {
    const margins = running.get(source)!
    const taken = new Set(margins.flatMap(({ line }) => line.phrases))
    const phrases = source.phrases.filter(phrase => !taken.has(phrase))
    const { modelOf = pageModel } = source
    return { ...modelOf({ ...source, phrases }, body), ...marginsOf(source, margins) }
  })
  return { body, pages: ownMargins ? pages : withSharedMargins(pages) }
}

/** The same for formats whose text flows: the sentences of a page go on in its next column. */
export function flowingModel(sources: PageSource[]): RichModel {
  const { body, pages } = richModel(sources)
  return {
    body,
    pages: pages.map(page => ({ ...page, blocks: withWholeSentences([page.blocks])[0] }))
  }
}

interface Running extends Candidate {
  /** Which of its numbers counts the pages. */
  counter?: Numeral
}

/** Those of each page. `keepsOrder`: a line of the page's own text ends them, as all that follows it is text, too. */
function runningLines(sources: PageSource[], keepsOrder: boolean): Map<PageSource, Running[]> {
  const candidates = new Map(sources.map(source => [source, candidatesOf(source)]))
  const byForm = groupBy([...candidates.values()].flat(), ({ form }) => form)
  const alikeIn = (candidate: Candidate, source: PageSource) =>
    candidates
      .get(source)!
      .find(other => other.form === candidate.form && isAlike(candidate, other))
  /** Forms are numbered, too, one more on each page. */
  const isNumbered = (candidate: Candidate, next: Candidate) => {
    const others = next.line.text.split(BETWEEN)
    return candidate.line.text
      .split(BETWEEN)
      .some((text, k) => text !== others[k] && !isPageNumber(text, candidate.source.i))
  }
  const forms = filledInAlike(sources)
  /** What all pages that are filled in alike say in their margins. */
  const printed = new Map<PageSource[], Candidate[]>()
  const isPrinted = (candidate: Candidate) => {
    const pages = forms.get(candidate.source)!
    if (pages.length < 2) return true
    if (!printed.has(pages))
      printed.set(
        pages,
        candidates
          .get(pages[0]!)!
          .filter(
            first =>
              pages.every(page => alikeIn(first, page)) &&
              !isNumbered(first, alikeIn(first, pages[1]!)!)
          )
      )
    return printed
      .get(pages)!
      .some(first => first.form === candidate.form && isAlike(first, candidate))
  }
  const matesOf = (candidate: Candidate) => {
    const mates = alikeAround(candidate, byForm.get(candidate.form)!)
    const { text } = candidate.line
    // Some of such pages may lack their number.
    const isCount =
      isPageNumber(text, candidate.source.i) && mates.some(({ line }) => line.text !== text)
    return isCount || isPrinted(candidate) ? mates : []
  }
  return new Map(
    sources.map(source => {
      const lines = candidates.get(source)!
      const running = SIDES.flatMap(side =>
        runningOf(
          lines.filter(line => line.side === side),
          matesOf,
          keepsOrder
        )
      )
      return [source, running]
    })
  )
}

/** The lines of other pages that show one to be a header's or a footer's; none where it is the page's own. */
function alikeAround(candidate: Candidate, same: Candidate[]): Candidate[] {
  const at = same.indexOf(candidate)
  const isBeside = (other: Candidate) =>
    other.source !== candidate.source && isAtSamePlace(candidate, other)
  // A balance may be the same again after others.
  const nearest = [same.slice(0, at).findLast(isBeside), same.slice(at).find(isBeside)]
  if (!nearest.some(other => other && isAlike(candidate, other))) return []
  const alike = same
    .slice(Math.max(0, at - MOST_COMPARED), at + MOST_COMPARED)
    .filter(other => other.source !== candidate.source && isAlike(candidate, other))
  const isNear = ({ source }: Candidate) => Math.abs(source.i - candidate.source.i) <= NEAR
  return alike.length >= LEAST_PAGES - 1 || alike.some(isNear) ? alike : []
}

/** The lines that other pages have, too, from the edge of the page inwards. */
function runningOf(
  lines: Candidate[],
  matesOf: (candidate: Candidate) => Candidate[],
  keepsOrder: boolean
): Running[] {
  const running: Running[] = []
  for (const candidate of lines.sort((a, b) => a.place - b.place)) {
    const last = running.at(-1)
    const isNear =
      isInBand(candidate, BAND) ||
      (last && candidate.place - last.place < LINE_GAP * candidate.line.size)
    if (!isNear && !candidate.isApart) break
    const mates = matesOf(candidate)
    if (!mates.length && keepsOrder) break
    const counts = (numeral: Numeral, k: number) =>
      mates.some(
        ({ source, numerals }) => stepOf(numeral, numerals[k]) === source.i - candidate.source.i
      )
    const counter = candidate.numerals.find(counts)
    if (mates.length && (isNear || (counter && isApartFromWords(candidate))))
      running.push({ ...candidate, counter })
  }
  return running
}

/** A number in the words of a line at the top counts the page's text, such as questions or exhibits. */
const isApartFromWords = ({ side, line: { cells } }: Candidate) =>
  side === 'footer' || cells.some(({ text }) => /^\P{L}*$/u.test(withoutNumerals(text)))

const isInBand = (
  { side, line, source: { h } }: Pick<Candidate, 'side' | 'line' | 'source'>,
  band: number
) => (side === 'header' ? bottomOf(line) < band * h : line.y > (1 - band) * h)

function candidatesOf(source: PageSource): Candidate[] {
  const { h } = source
  const phrases = source.phrases.filter(({ angle }) => !angle)
  if (!phrases.length) return []
  const first = phrases.reduce((a, b) => (b.base < a.base ? b : a))
  const last = phrases.reduce((a, b) => (b.base > a.base ? b : a))
  const outer = phrases.filter(({ y }) => Math.abs(y / h - 0.5) > 0.48 - WIDEST_BAND)
  return linesOf(outer).flatMap((line): Candidate | [] => {
    const side = line.base < h / 2 ? 'header' : 'footer'
    const outermost = side === 'header' ? first : last
    const isApart = line.phrases.includes(outermost) && hasRoom(line, phrases)
    if (!isApart && !isInBand({ side, line, source }, WIDEST_BAND)) return []
    // The rows of a table that goes on are no header.
    if (isInLongTable(line, side, source)) return []
    return {
      source,
      side,
      line,
      place: side === 'header' ? line.base : h - line.base,
      form: withoutNumerals(line.text).replace(/\s+/g, ' ').toLowerCase(),
      numerals: numeralsOf(line.text),
      isApart
    }
  })
}

/** Whether the text keeps further from a line than its own lines from each other. */
function hasRoom(line: TextLine, phrases: Phrase[]): boolean {
  const isFar = ({ base }: Phrase) => Math.abs(base - line.base) > (1 + LEAST_ROOM) * line.size
  return phrases.every(phrase => isFar(phrase) || line.phrases.includes(phrase))
}

/** Whether the columns beside a line go on into the page's text. A heading over them crosses no rule. */
function isInLongTable({ y, base, size }: TextLine, side: Side, { rules, h }: PageSource): boolean {
  const end = (side === 'header' ? WIDEST_BAND : 1 - WIDEST_BAND) * h
  const down = rules.filter(rule => !rule.w)
  const reaches = (rule: Rect, place: number) => rule.y < place && bottomOf(rule) > place
  const longer = new Set(down.filter(rule => reaches(rule, end)).map(({ x }) => Math.round(x)))
  const edges = down
    .filter(rule => reaches(rule, (y + base) / 2))
    .filter(({ x }) => [-1, 0, 1].some(by => longer.has(Math.round(x) + by)))
    .map(({ x }) => x)
    .sort((a, b) => a - b)
  // A frame around the page may be drawn double.
  return edges.filter((x, i) => i && x - edges[i - 1] > 2 * size).length > 1
}

/** How many pages one line is after another by their numbers; null when these say nothing. */
const stepOf = (a: Numeral, b?: Numeral) => (a.style === b?.style ? b.value - a.value : null)

const isAtSamePlace = (a: Candidate, b: Candidate) =>
  a.side === b.side && Math.abs(a.place - b.place) <= TOLERANCE

/**
 * Whether two lines of one form are one header's. Numbers that neither stay nor count the pages, such
 * as an invoice's, belong to the text.
 */
function isAlike(a: Candidate, b: Candidate): boolean {
  if (!isAtSamePlace(a, b)) return false
  const pages = b.source.i - a.source.i
  return a.numerals.every((numeral, k) => [0, pages].includes(stepOf(numeral, b.numerals[k])!))
}

/** The lines as text blocks, and the page's number in them. */
function marginsOf(
  source: PageSource,
  running: Running[]
): Pick<RichPage, 'header' | 'footer' | 'number'> {
  if (!running.length) return { header: [], footer: [] }
  const number = running.find(({ counter }) => counter)?.counter
  const { x, w } = unionRects(source.phrases.filter(({ angle }) => !angle))
  const body = Number.POSITIVE_INFINITY
  const setting: Setting = { source, body, left: x, right: x + w, typed: false }
  const linesAt = (wanted: Side) =>
    running
      .filter(({ side }) => side === wanted)
      .sort((a, b) => a.line.base - b.line.base)
      .map(line => runningLine(line, setting, number))
  return {
    header: linesAt('header'),
    footer: linesAt('footer'),
    number: number && { style: number.style, value: number.value }
  }
}

function runningLine(
  { line, numerals, counter }: Running,
  setting: Setting,
  number?: PageNumber
): RunningLine {
  const block = textBlock([line], setting)
  // A number at the start is no list's.
  if (block.marker) block.runs.unshift({ ...block.runs[0], text: `${block.marker} ` })
  const plain = { ...block, marker: undefined, kind: 'p' as const, left: block.x }
  if (counter?.value !== number?.value || counter?.style !== number?.style) return { block: plain }
  return {
    block: plain,
    number: counter && numeralsOf(textOfRuns(block.runs))[numerals.indexOf(counter)]
  }
}
