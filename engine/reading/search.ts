// Finds typed words in the text of a page.

import { withRaisedDigits } from '../../common/raised-digits'
import { needsShaping } from '../../common/scripts'
import { rangesOf, readingsOf } from '../../common/text-readings'
import { typedPattern } from '../../common/words-pattern'
import { pdfRectToPage } from '../geometry'
import { textParts } from '../grouping/text-parts'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import { type Bounds, include } from '../polygons'
import type { PageGeometry, PageText, Rect, SearchHit } from '../types'
import { cellRects } from './char-boxes'
import type { TextChar } from './line-order'
import { partedWords } from './parted-words'
import { LINE_END_HYPHEN, readInOrder } from './reading-order'
import { keepSearched, searchedText } from './searched-pages'
import { pageText, readRects, withText } from './text-reading'

type Range = [start: number, end: number]

interface Found {
  /** Of characters of the page; several where another column stands between the parts of a word. */
  ranges: Range[]
  context: string
}

const MAX_HITS = 5000
const MATCH_CASE = 1
const WHOLE_WORDS = 2
const OVERLAPPING = 4
/** Characters of context on each side of a match. */
const CONTEXT = 40

const textOf = (chars: TextChar[]) => chars.map(({ text }) => text).join('')

function rangeRects(
  engine: PdfEngine,
  textPage: number,
  geo: PageGeometry,
  start: number,
  count: number
): Rect[] {
  const cells = cellRects(engine, textPage, start, count)
  if (cells) return cells.map(box => pdfRectToPage(geo, box.left, box.bottom, box.right, box.top))
  return readRects(engine, geo, engine.m.FPDFText_CountRects(textPage, start, count), (i, at) =>
    engine.m.FPDFText_GetRect(textPage, i, at[0], at[1], at[2], at[3])
  )
}

/** The rectangles of characters that needn't follow each other in PDFium's text page. */
function charRects(
  engine: PdfEngine,
  textPage: number,
  geo: PageGeometry,
  chars: TextChar[]
): Rect[] {
  if (chars.some(({ accents }) => accents) || needsShaping(textOf(chars)))
    return joinedCells(engine, textPage, geo, chars)
  const ranges: [start: number, count: number][] = []
  // The letters of a ligature share their glyph.
  const indices = new Set(chars.map(({ index }) => index))
  for (const index of [...indices].sort((a, b) => a - b)) {
    const last = ranges.at(-1)
    if (last && last[0] + last[1] === index) last[1]++
    else ranges.push([index, 1])
  }
  return ranges.flatMap(range => rangeRects(engine, textPage, geo, ...range))
}

/** One rectangle for each piece of a line, whose letters and marks may be drawn by many text objects. */
function joinedCells(
  { m, mem }: PdfEngine,
  textPage: number,
  geo: PageGeometry,
  chars: TextChar[]
): Rect[] {
  const isUpright = Math.abs(Math.sin(m.FPDFText_GetCharAngle(textPage, chars[0].index))) > 0.7
  const pieces: Bounds[] = []
  for (const { index, text, span, accents } of chars) {
    if (!text.trim()) continue
    const cell = span ? { ...span.cell } : looseBox(m, mem, textPage, index)
    if (accents) {
      include(cell, accents.left, accents.bottom)
      include(cell, accents.right, accents.top)
    }
    const last = pieces.at(-1)
    if (last && goOnInLine(last, cell, isUpright)) {
      include(last, cell.left, cell.bottom)
      include(last, cell.right, cell.top)
    } else pieces.push(cell)
  }
  return pieces.map(({ left, bottom, right, top }) => pdfRectToPage(geo, left, bottom, right, top))
}

function looseBox(
  m: PdfEngine['m'],
  mem: PdfEngine['mem'],
  textPage: number,
  index: number
): Bounds {
  return mem.with(16, ptr => {
    m.FPDFText_GetLooseCharBox(textPage, index, ptr)
    const [left, top, right, bottom] = [0, 1, 2, 3].map(i => mem.f32(ptr, i))
    return { left, bottom, right, top }
  })
}

function goOnInLine(a: Bounds, b: Bounds, isUpright: boolean): boolean {
  const across = Math.min(a.top, b.top) - Math.max(a.bottom, b.bottom)
  const along = Math.min(a.right, b.right) - Math.max(a.left, b.left)
  const [height, width] = [b.top - b.bottom, b.right - b.left]
  return isUpright ? along > width / 2 && across > -width : across > height / 2 && along > -height
}

/** `flags`: 1 match case, 2 whole words, 4 matches may overlap. */
export function search(doc: OpenDocument, page: number, query: string, flags = 0): SearchHit[] {
  const { engine } = doc
  if (!query) return []
  const pattern = patternOf(query, flags)
  // A footnote's number may stand at a whole word.
  const anywhere = patternOf(query, flags & ~WHOLE_WORDS)
  const known = searchedText(doc, page)
  if (known !== undefined && known.search(anywhere) < 0 && !mayBeParted(known, query)) return []
  return withText(doc, page, (textPage, n, geo, loaded) => {
    if (!n) return []
    const { text, order } = readInOrder(engine, loaded, geo.rot)
    keepSearched(doc, page, text)
    const isNoted = pattern !== anywhere && hasBeside(text, anywhere, MAY_BE_NOTE)
    const isParted =
      mayBeParted(text, query) || (pattern !== anywhere && hasBeside(text, anywhere, MAY_BE_APART))
    if (!isNoted && !isParted && text.search(pattern) < 0) return []
    const charAt = charIndices(engine, textPage, text, order)
    const noted = isNoted ? withNotes(text, charAt, pageText(doc, page)) : text
    const found = matchesIn(noted, pattern, (flags & OVERLAPPING) > 0).map(
      ([from, to]): Found => ({
        ranges: [[charAt(from), charAt(to - 1) + 1]],
        context: contextOf(text, [from, to])
      })
    )
    if (isParted) addParted(doc, page, pattern, found)
    const rectsOf = ([start, end]: Range) =>
      order
        ? charRects(engine, textPage, geo, order.slice(start, end))
        : rangeRects(engine, textPage, geo, start, end - start)
    return found.map(({ ranges, context }) => ({
      start: ranges[0][0],
      count: ranges[0][1] - ranges[0][0],
      rects: ranges.flatMap(rectsOf),
      context
    }))
  })
}

const contextOf = (text: string, [from, to]: Range) =>
  text
    .slice(Math.max(0, from - CONTEXT), to + CONTEXT)
    .replaceAll(LINE_END_HYPHEN, '')
    .replace(/\s{2,}|[^\S ]/g, ' ')

/** Adds the matches in words that stand in parts. */
function addParted(doc: OpenDocument, page: number, pattern: RegExp, found: Found[]): void {
  const text = pageText(doc, page)
  const overlaps = (some: Range[], others: Range[]) =>
    some.some(([start, end]) => others.some(([from, to]) => from < end && to > start))
  for (const { text: read, origins } of readingsOf(text, textParts(doc, page)))
    for (const match of matchesIn(read, pattern, false)) {
      const ranges = rangesOf(origins.slice(...match), text.chars)
      if (ranges.length && !found.some(other => overlaps(other.ranges, ranges)))
        found.push({ ranges, context: contextOf(read, match) })
    }
  found.sort((a, b) => a.ranges[0][0] - b.ranges[0][0])
}

/** Every page of a document is asked for the same words. */
let last = { query: '', isParted: partedWords('') }

function mayBeParted(text: string, query: string): boolean {
  if (last.query !== query) last = { query, isParted: partedWords(query) }
  return last.isParted(text)
}

/** What tells at the beginning of a match, and at its end, that something else may stand beside it. */
type Beside = [before: RegExp, behind: RegExp]

/** The number or the letter of a note. */
const MAY_BE_NOTE: Beside = [/(?:\d|(?<!\p{L})[a-z]).$/u, /^.(?:\d|[a-z](?!\p{L}))/u]
/** A name, parted from the match by a gap that is too narrow for a blank. */
const MAY_BE_APART: Beside = [/\p{Ll}\p{Lu}$/u, /^\p{Ll}\p{Lu}/u]

const hasBeside = (text: string, pattern: RegExp, [before, behind]: Beside) =>
  Array.from(text.matchAll(pattern)).some(({ 0: match, index }) => {
    const end = index + match.length
    return (
      before.test(text.slice(Math.max(0, index - 2), index + 1)) ||
      behind.test(text.slice(end - 1, end + 2))
    )
  })

/** The text with the numbers of footnotes as superscript digits, and their letters as asterisks. */
function withNotes(text: string, charAt: (at: number) => number, page: PageText): string {
  const { chars } = withRaisedDigits(page)
  return chars === page.chars
    ? text
    : text.replace(/[a-z\d]/g, (char, at: number) => {
        const own = charAt(at)
        return page.chars[own] === char ? chars[own] : char
      })
}

/** A word with a digit at its end, or before its beginning, may have a note's number there. */
const MAY_BE_NOTED = /\p{L}\p{Ll}\d|(?<![\p{L}\d])\d{1,2}\p{Lu}\p{Ll}/u

/** A page's text for searches that don't have the page itself: the numbers of footnotes are superscript digits. */
export function notedText(doc: OpenDocument, page: number): string {
  const { engine } = doc
  return withText(doc, page, (textPage, n, geo, loaded) => {
    const { text, order } = readInOrder(engine, loaded, geo.rot)
    if (!n || !MAY_BE_NOTED.test(text)) return text
    return withNotes(text, charIndices(engine, textPage, text, order), pageText(doc, page))
  }).replaceAll('\0', '')
}

/** Every page of a document is asked for the same words, with and without their boundaries. */
const lastPatterns = new Map<string, RegExp>()
const MOST_PATTERNS = 2

function patternOf(query: string, flags: number): RegExp {
  const key = `${flags} ${query}`
  let pattern = lastPatterns.get(key)
  if (!pattern) {
    const options = { matchCase: !!(flags & MATCH_CASE), wholeWords: !!(flags & WHOLE_WORDS) }
    const { source, flags: own } = typedPattern(query, options)
    pattern = new RegExp(source, `${own}g`)
    if (lastPatterns.size >= MOST_PATTERNS) lastPatterns.clear()
    lastPatterns.set(key, pattern)
  }
  return pattern
}

function matchesIn(text: string, pattern: RegExp, mayOverlap: boolean): Range[] {
  const found: Range[] = []
  pattern.lastIndex = 0
  for (
    let match = pattern.exec(text);
    match && found.length < MAX_HITS;
    match = pattern.exec(text)
  ) {
    found.push([match.index, pattern.lastIndex])
    if (mayOverlap) pattern.lastIndex = match.index + 1
  }
  return found
}

/** Tells which of a page's characters a UTF-16 unit of its text comes from. */
export function charIndices(
  { m }: PdfEngine,
  textPage: number,
  text: string,
  order: TextChar[] | null
): (at: number) => number {
  if (order) {
    const indices = order.flatMap(({ text }, i) => Array<number>(text.length).fill(i))
    return at => indices[at]
  }
  if (text.length === m.FPDFText_CountChars(textPage)) return at => at
  return at =>
    m.FPDFText_GetCharIndexFromTextIndex(textPage, Array.from(text.slice(0, at + 1)).length - 1)
}
