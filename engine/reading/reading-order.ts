// The logical order of a page's characters where PDFium's own is wrong. It turns lines of right-to-left text
// around by a rule of thumb, which reverses the Latin words and numbers in them, takes a raised mark for a line of
// its own, and says an ActualText more than once. So the order is worked out again here from where the
// characters stand.
import { hasRightToLeft, isMostlyRightToLeft, mirrored, readsRightToLeft } from '../../common/bidi'
import { needsShaping } from '../../common/scripts'
import { clippedTexts } from '../content/clipped-text'
import { type LoadedPage, objectsOf } from '../content/loaded-page'
import type { PdfEngine } from '../pdf-engine'
import { PDFIUM_HYPHEN } from '../pdfium'
import type { Bounds } from '../polygons'
import { type ActualText, actualTexts, hasTextInForms } from './actual-texts'
import { blanksOnLetters } from './blanks-on-letters'
import { brokenLines } from './broken-lines'
import { cascadingOrder } from './cascading-lines'
import { cellEdges } from './cell-edges'
import { drawnLines } from './drawn-lines'
import { withDropCaps } from './drop-caps'
import { interleavedOrder } from './interleaved-text'
import { withLateCells } from './late-cells'
import {
  type GlyphCluster,
  gatherClusters,
  inLogicalOrder,
  type LineGlyph,
  STACKS_NEXT
} from './line-clusters'
import { madeUpBlanks } from './made-up-blanks'
import { missingBlanks } from './missing-blanks'
import { type RestoredLetters, restoredLetters } from './restored-letters'
import { type RowOrder, rowOrder } from './row-order'
import { lineAngle, onLevelLine } from './text-directions'
import { unseenBlanks } from './unseen-blanks'

/** A character, and its index in PDFium's text page. */
export interface TextChar {
  index: number
  text: string
  /** The ActualText that it is part of. PDFium's places for it are wrong. */
  span?: ActualText
  /** The ink of its accents, where they are glyphs of their own. */
  accents?: Bounds
  /** A blank that PDFium misses. Its index is that of the letter before. */
  isAdded?: boolean
  /** A blank behind which another cell begins. */
  endsCell?: boolean
}

/** What one glyph stands for. */
interface Unit extends LineGlyph {
  chars: TextChar[]
}

type Cluster = GlyphCluster<Unit>

interface Column {
  clusters: Cluster[]
  rtl: boolean
  /** Where the clusters of the line go on behind its last character. */
  end: number
}

/** Stands for the hyphen and the line break in a word hyphenated at a line end. */
export const LINE_END_HYPHEN = '\ufffe'
const RETURN = 13
const SPACE = 32
const SOFT_HYPHEN = '\u00ad'
const TYPOGRAPHIC_HYPHEN = '\u2010'
/** Hyphens that PDFium passes on as they are: soft ones, and typographic ones at a line's end. */
const SOFT_OR_TYPOGRAPHIC = /\u00ad|\u2010\r/
const SAME_ANGLE = 0.01
/** In heights of a character. Letters that are drawn below others may leave the baseline by so much. */
const SAME_BASE = 0.03
/** The next row is at least so far away, in heights of a character, and raised text is nearer. */
const ROW_STEP = 0.6
/** Gutters are hardly narrower, in heights of a character, and word spaces seldom wider. */
const COLUMN_GAP = 0.8
const LEAST_GAP = 0.05
/** The place of an ActualText ends with its ink, short of the next letter. */
const LEAST_GAP_BESIDE_INK = 0.11

/**
 * PDFium turns the letters of an Arabic ligature around with their line, unless the file has a presentation
 * form for it. An alef joins no letter after it, so one at the end is in its place.
 */
const isTurned = (text: string) =>
  /^(?=\p{Script=Arabic}+$)\p{L}+[^\u0622\u0623\u0625\u0627\u0671]$/u.test(text) && text !== 'الله'

const isMark = (text: string) => /^\p{M}+$/u.test(text)
/** Marks may be drawn in any order, and what an ActualText stands for, anywhere. */
const hasPlaceOfItsOwn = ({ text, span, accents }: TextChar) =>
  !!span || (text >= '\u0300' && !accents && isMark(text))
const joined = (parts: { text: string }[]) => parts.map(({ text }) => text).join('')

/** No mark comes before U+0300, which is quickly told. */
const MARK = /(?![\0-\u02ff])\p{M}/u

/** Whether letters of the text may have marks, or run to the left. */
const mayHaveClusters = (text: string) => needsShaping(text) || MARK.test(text)

type Page = Pick<LoadedPage, 'docPtr' | 'pageIdx' | 'pagePtr' | 'getTextPage'>

/**
 * All characters of a page in logical order; null where PDFium's own order is right. `turns` is the page's
 * rotation in quarters.
 */
export const readingOrder = (engine: PdfEngine, page: Page, turns: number) =>
  readInOrder(engine, page, turns).order

const joinedMaps = (a: RowOrder['spaces'] | null, b: RowOrder['spaces'] | null) =>
  a && b ? new Map([...a, ...b]) : (a ?? b)

interface PageReading {
  text: string
  order: TextChar[] | null
  /** The text objects that reach beyond a clipping path, with its box. */
  clips: Map<number, Bounds>
}

/** As `readingOrder`, with the page's text and what was looked up on the way. */
export function readInOrder(engine: PdfEngine, page: Page, turns: number): PageReading {
  const { m, mem } = engine
  const textPage = page.pagePtr ? page.getTextPage() : 0
  const count = textPage ? m.FPDFText_CountChars(textPage) : 0
  if (count <= 0) return { text: '', order: null, clips: new Map() }
  const all = mem.with((count * 2 + 1) * 2, ptr =>
    m.FPDFText_GetText(textPage, 0, count, ptr) > 1 ? m.pdfium.UTF16ToString(ptr) : ''
  )
  const lines = drawnLines(engine, textPage, all)
  const hasClusters = mayHaveClusters(all)
  const orderOf = hasRightToLeft(all) ? cascadingOrder : interleavedOrder
  const ordered =
    rowOrder(engine, textPage, turns, all, lines) ??
    (turns ? null : orderOf(engine, textPage, all, lines))
  const withCaps = turns ? ordered : withDropCaps(engine, textPage, all, ordered)
  const rows =
    turns || withCaps?.isFinal ? withCaps : withLateCells(engine, textPage, all, lines, withCaps)
  const restored = restoredLetters(engine, page, all)
  const { unseen, hasSharedPlace } = unseenBlanks(engine, textPage, lines.length ? all : '')
  const onLetters = blanksOnLetters(engine, textPage, all, lines)
  const madeUp = joinedMaps(
    joinedMaps(unseen, onLetters.spaces),
    turns
      ? null
      : joinedMaps(brokenLines(engine, textPage, all), madeUpBlanks(engine, textPage, all, lines))
  )
  const objects = objectsOf(engine, page)
  const spans =
    hasClusters || hasSharedPlace || hasTextInForms(engine, objects)
      ? actualTexts(engine, page)
      : new Map<number, ActualText>()
  const clips = clippedTexts(engine, page, objects)
  const edges = cellEdges(engine, textPage, count, clips)
  const blanks = new Set([
    ...onLetters.parted,
    ...missingBlanks(engine, textPage, all, lines),
    ...(rows?.dropped ?? [])
  ])
  const isChanged = rows || hasClusters || restored || madeUp || SOFT_OR_TYPOGRAPHIC.test(all)
  if (!isChanged && !spans.size && !edges.size && !blanks.size)
    return { text: all, order: null, clips }
  const known = { engine, textPage, count, spans, edges, blanks }
  const order = orderedLines(known, rows, restored, madeUp, all)
  return { text: joined(order), order, clips }
}

interface TextPage {
  engine: PdfEngine
  textPage: number
  count: number
  spans: Map<number, ActualText>
  /** The characters that begin a cell. */
  edges: Set<number>
  /** Those before which PDFium misses a blank. */
  blanks: Set<number>
}

function orderedLines(
  page: TextPage,
  rows: RowOrder | null,
  restored: RestoredLetters | null,
  madeUp: RowOrder['spaces'] | null,
  all: string
): TextChar[] {
  const { count, spans, edges, blanks } = page
  const { m } = page.engine
  const { textPage } = page
  const isRightToLeft = hasRightToLeft(all)
  const mostlyRtl = isRightToLeft && isMostlyRightToLeft(all)
  const ordered: TextChar[] = []
  const said = new Set<ActualText>()
  let line: TextChar[] = []
  let rtl = false
  /** The line before in right-to-left text, and where it ends. */
  let last = { text: '', left: 0 }
  const endLine = () => {
    for (const [i, row] of rowsOf(page, line).entries()) {
      if (i) ordered.push({ index: row[0].index, text: '\n' })
      endRow(row)
    }
    line = []
  }
  const endRow = (whole: TextChar[]) => {
    const isOrdered =
      rows?.isFinal || (!hasRightToLeft(joined(whole)) && !whole.some(hasPlaceOfItsOwn))
    // What has no place of its own can't be put in order.
    const line = isOrdered ? whole : whole.filter(({ isAdded }) => !isAdded)
    const clusters = isOrdered ? null : visualClusters(page, line)
    // A line with a word of each direction at its ends goes by the page, or by the line before it.
    if (line.length)
      rtl = !!clusters && readsRightToLeft(joined(clusters), mostlyRtl || rtl || undefined)
    const columns = clusters ? columnsOf(clusters, rtl) : null
    if (rtl) columns?.reverse()
    const before = clusters && rtl && flowsOn(page, last.left, clusters) ? last.text : ''
    const logical = columns?.flatMap(({ clusters, rtl }, i) =>
      inLogicalOrder(clusters, rtl, i ? '' : before).flatMap(charsOf)
    )
    if (line.length)
      last = { text: rtl ? joined(logical!) : '', left: clusters?.find(hasText)?.x ?? 0 }
    for (const char of logical ?? line) if (char.text) ordered.push(char)
  }
  const indexAt = (i: number) => (rows ? rows.order[i] : i)
  /** Of a letter that reads as a control character, it is that of the letter. */
  const codeAt = (i: number) =>
    restored?.letters.get(indexAt(i))?.text.codePointAt(0) ??
    m.FPDFText_GetUnicode(textPage, indexAt(i))
  /** The letter before or behind a line's end. A mark may have a baseline of its own, or seem a line of its own. */
  const letterFrom = (i: number, step: number) => {
    let at = i
    let isMarked = false
    for (; at > 0 && at < count - 1; at += step) {
      const text = String.fromCodePoint(codeAt(at) % 0x110000)
      if (isMark(text)) isMarked = true
      else if (!/[ \r\n]/.test(text)) break
    }
    return { index: indexAt(at), isMarked }
  }
  const goesOn = (i: number) => {
    if (i === 0 || i >= count - 2 || codeAt(i) !== RETURN) return false
    const [before, after] = [letterFrom(i - 1, -1), letterFrom(i + 2, 1)]
    const gap = gapOnLine(page, before.index, after.index)
    if (isRightToLeft || gap === null) return gap !== null
    return (before.isMarked || after.isMarked) && Math.abs(gap) < COLUMN_GAP
  }
  /** What stretches a justified Arabic word often has no text, and PDFium gives its character code instead. */
  const isStretch = (index: number, before?: TextChar) =>
    isRightToLeft &&
    m.FPDFText_HasUnicodeMapError(textPage, index) === 1 &&
    /^$|\p{Script=Arabic}/u.test(before?.text ?? ' ')
  /** Whether a line ends behind the hyphen at this place, and a word goes on in the next one. */
  const dividesWord = (i: number) => {
    if (codeAt(i + 1) !== RETURN || i + 3 >= count) return false
    const before = line.at(-1)?.text ?? ''
    return /\p{L}/u.test(before) && /[\p{L}\p{N}\u00ad]/u.test(String.fromCodePoint(codeAt(i + 3)))
  }
  for (let i = 0; i < count; i++) {
    const index = indexAt(i)
    const space = rows?.spaces.get(index) ?? restored?.spaces.get(index) ?? madeUp?.get(index)
    if (space !== undefined) {
      if (space === '\n') endLine()
      if (space) (space === '\n' ? ordered : line).push({ index, text: space })
      continue
    }
    if (goesOn(i)) {
      line.push({ index, text: ' ' })
      i++
      continue
    }
    const [before, endsCell] = [line.at(-1), edges.has(index)]
    if (endsCell && before?.text === ' ') line[line.length - 1] = { ...before, endsCell }
    else if (before && before.text !== ' ' && (endsCell || blanks.has(index)))
      line.push({ index: before.index, text: ' ', endsCell, isAdded: true })
    const span =
      spans.size && codeAt(i) !== SPACE
        ? spans.get(m.FPDFText_GetTextObject(textPage, index))
        : undefined
    if (span) {
      if (!said.has(span)) for (const text of span.text) line.push({ index, text, span })
      said.add(span)
      continue
    }
    const letter = restored?.letters.get(index)
    if (letter) {
      for (const text of letter.text) line.push({ index, text, accents: letter.accents })
      continue
    }
    if (isStretch(index, line.at(-1))) {
      line.push({ index, text: '' })
      continue
    }
    const code = m.FPDFText_GetUnicode(textPage, index)
    const own = code === PDFIUM_HYPHEN ? LINE_END_HYPHEN : String.fromCodePoint(code % 0x110000)
    if (own === SOFT_HYPHEN && !isSeen(page, index)) continue
    const text = own === SOFT_HYPHEN ? '-' : own
    if ((text === '-' || text === TYPOGRAPHIC_HYPHEN) && dividesWord(i)) {
      endLine()
      ordered.push({ index, text: LINE_END_HYPHEN })
      i += 2
      continue
    }
    const isBeforeEnd = text === ' ' && i + 1 < count && codeAt(i + 1) === RETURN && !goesOn(i + 1)
    // The last character in PDFium's order may stand in the middle of a right-to-left line.
    const isLastSpace = isBeforeEnd && !(isRightToLeft && isDrawn(page, index))
    const endsLine = isLastSpace || /[\r\n\ufffe]/.test(text)
    if (endsLine) endLine()
    const target = endsLine ? ordered : line
    target.push({ index, text })
  }
  endLine()
  return ordered
}

/** In heights of a character: the ink of a hyphen is no higher. */
const HIGHEST_HYPHEN = 0.2

/** A soft hyphen that only allows a break takes no room, or shares the glyph of a character beside it. */
function isSeen({ engine: { m, mem }, textPage }: TextPage, index: number): boolean {
  return mem.with(48, ptr => {
    const leftOf = (at: number) => {
      m.FPDFText_GetLooseCharBox(textPage, at, ptr + 32)
      return mem.f32(ptr + 32)
    }
    if (leftOf(index + 1) === leftOf(index)) return false
    m.FPDFText_GetCharBox(textPage, index, ptr, ptr + 8, ptr + 16, ptr + 24)
    const [left, right, bottom, top] = [0, 1, 2, 3].map(i => mem.f64(ptr, i))
    const height = mem.f32(ptr + 32, 1) - mem.f32(ptr + 32, 3)
    return right > left && top - bottom < HIGHEST_HYPHEN * height
  })
}

/** In right-to-left text PDFium forgets which spaces it generated, but their boxes are points. */
function isDrawn({ engine: { m, mem }, textPage }: TextPage, space: number): boolean {
  return mem.with(16, ptr => {
    m.FPDFText_GetLooseCharBox(textPage, space, ptr)
    return mem.f32(ptr, 2) > mem.f32(ptr)
  })
}

/** The rows of what PDFium takes for one line: in turned text it sees no line end behind a hyphen, among others. */
function rowsOf({ engine, textPage }: TextPage, line: TextChar[]): TextChar[][] {
  const { m, mem } = engine
  const first = line.find(({ text }) => text.trim())
  const angle = first ? lineAngle(engine, textPage, first.index) : 0
  if (!(Math.abs(angle) > SAME_ANGLE)) return [line]
  const [cos, sin] = [Math.cos(angle), -Math.sin(angle)]
  const bases = new Map<TextChar, number>()
  // The characters of a ligature share its height.
  let height = 0
  let hasOneAngle = true
  mem.with(16, ptr => {
    for (const char of line) {
      // Marks and signs may have a baseline of their own.
      if (!/[\p{L}\p{N}]/u.test(char.text)) continue
      const turn = lineAngle(engine, textPage, char.index) - angle
      hasOneAngle &&= Math.abs(turn) < SAME_ANGLE
      if (char.span) {
        const [x, y] = char.span.origin
        bases.set(char, y * cos - x * sin)
        continue
      }
      m.FPDFText_GetCharOrigin(textPage, char.index, ptr, ptr + 8)
      bases.set(char, mem.f64(ptr, 1) * cos - mem.f64(ptr) * sin)
      m.FPDFText_GetLooseCharBox(textPage, char.index, ptr)
      const [x1, y1, x2, y2] = [0, 1, 2, 3].map(i => mem.f32(ptr, i))
      height = Math.max(height, Math.abs((y2 - y1) * cos - (x2 - x1) * sin))
    }
  })
  if (!hasOneAngle) return [line]
  const isNear = (a: number, b: number) => Math.abs(a - b) <= ROW_STEP * height
  const rows: { base: number; chars: TextChar[] }[] = []
  /** What comes before the first letter goes with it. */
  let row = { base: 0, chars: [] as TextChar[] }
  for (const char of line) {
    const base = bases.get(char)
    if (base !== undefined && !(rows.length && isNear(row.base, base))) {
      const known = rows.find(other => isNear(other.base, base))
      row = known ?? { base, chars: rows.length ? [] : row.chars }
      if (!known) rows.push(row)
    }
    row.chars.push(char)
  }
  if (rows.length < 2) return [line]
  return rows.sort((a, b) => b.base - a.base).map(({ chars }) => chars)
}

/**
 * How far apart two letters stand that share a baseline, in heights of the first; null where they don't. PDFium may
 * see a line break between the parts of one line.
 */
function gapOnLine({ engine, textPage, spans }: TextPage, a: number, b: number): number | null {
  const { m, mem } = engine
  const angle = lineAngle(engine, textPage, a)
  return mem.with(16, ptr => {
    const [one, other] = [a, b].map(index => {
      const isLetter = m.FPDFText_GetUnicode(textPage, index) > 32
      const turn = lineAngle(engine, textPage, index) - angle
      if (!isLetter || !(Math.abs(turn) < SAME_ANGLE)) return null
      const span = spans.get(m.FPDFText_GetTextObject(textPage, index))
      m.FPDFText_GetCharOrigin(textPage, index, ptr, ptr + 8)
      const origin = span?.origin ?? [mem.f64(ptr), mem.f64(ptr, 1)]
      m.FPDFText_GetLooseCharBox(textPage, index, ptr)
      const corners = span
        ? [span.cell.left, span.cell.top, span.cell.right, span.cell.bottom]
        : [0, 1, 2, 3].map(i => mem.f32(ptr, i))
      return onLevelLine(angle, corners, origin)
    })
    if (!one || !other || !(Math.abs(one.base - other.base) < SAME_BASE * one.height)) return null
    return (other.left - one.right) / one.height
  })
}

/**
 * Whether a right-to-left line that begins with a number goes on with the paragraph of the line before: its first
 * word had no room there. Elsewhere it makes no difference.
 */
function flowsOn({ engine, textPage, count }: TextPage, left: number, line: Cluster[]): boolean {
  const start = line.findLastIndex(hasText)
  if (!/^[\d%]/.test(line[start].text)) return false
  const end = line.findLastIndex((cluster, i) => i < start && !hasText(cluster)) + 1
  const word = line[start].x + line[start].w - line[end].x
  const { m, mem } = engine
  let edge = left
  mem.with(16, ptr => {
    for (let i = 0; i < count; i++) {
      if (m.FPDFText_GetUnicode(textPage, i) <= 32) continue
      m.FPDFText_GetLooseCharBox(textPage, i, ptr)
      edge = Math.min(edge, mem.f32(ptr))
    }
  })
  return left - edge < word + sizeOf(line[start]) / 4
}

/**
 * Parts of a line that stand far apart and run in different directions: each column has an order of its own,
 * and the numbers in it belong to it. The spaces between two columns are a part, too.
 */
function columnsOf(clusters: Cluster[], rtl: boolean): Column[] {
  const inked = [...clusters.keys()].filter(i => clusters[i].text.trim())
  const gaps = inked.slice(1).map((i, n) => gapBetween(clusters[inked[n]], clusters[i]))
  const wordGaps = gaps.filter((_, n) => inked[n + 1] > inked[n] + 1).sort((a, b) => a - b)
  // In a justified line all gaps may be wide.
  const usual = wordGaps.length > 1 ? wordGaps[(wordGaps.length - 1) >> 1] : 0
  const columns: Column[] = []
  let start = 0
  for (const [n, i] of inked.entries()) {
    const isWide = gaps[n] > sizeOf(clusters[i]) * COLUMN_GAP && gaps[n] > 2 * usual
    if (!isWide && n < inked.length - 1) continue
    const part = clusters.slice(start, isWide ? i + 1 : undefined)
    const runsLeft = /\p{L}/u.test(joined(part)) ? readsRightToLeft(joined(part), rtl) : rtl
    const last = columns.at(-1)
    const spaces = last ? clusters.slice(last.end, start) : []
    if (last?.rtl === runsLeft) {
      last.clusters.push(...spaces, ...part)
      last.end = i + 1
    } else {
      if (spaces.length) columns.push({ clusters: spaces, rtl, end: start })
      columns.push({ clusters: part, rtl: runsLeft, end: i + 1 })
    }
    start = inked[n + 1]
  }
  return columns
}

const hasText = ({ text }: Cluster) => !!text.trim()
const hasSpan = ({ span }: Unit) => !!span
const sizeOf = ({ glyphs }: Cluster) => glyphs[0].size
const gapBetween = (a: Cluster, b: Cluster) => b.x - a.x - a.w

/** The characters of a cluster as it reads. A bracket may have been mirrored on the way. */
function charsOf({ text, glyphs }: Cluster): TextChar[] {
  const chars = glyphs.flatMap(glyph => glyph.chars)
  if (joined(chars) === text) return chars
  return Array.from(text, char => {
    const at = chars.findIndex(({ text }) => text === char)
    return at < 0 ? { ...chars[0], text: char } : chars.splice(at, 1)[0]
  })
}

/** A line from left to right; null when its characters don't share a baseline. */
function visualClusters({ engine, textPage }: TextPage, line: TextChar[]): Cluster[] | null {
  const { m, mem } = engine
  const first = line.find(({ text }) => text.trim())
  if (!first) return null
  const angle = lineAngle(engine, textPage, first.index)
  // PDFium measures this angle clockwise.
  const [cos, sin] = [Math.cos(angle), -Math.sin(angle)]
  const isLeftToRight = !hasRightToLeft(joined(line))
  const units: Unit[] = []
  /** The latest of each origin. */
  const latest = new Map<string | ActualText, Unit>()
  const spaces: TextChar[] = []
  let [top, bottom] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY]
  mem.with(16, ptr => {
    for (const char of line) {
      const { index, text, span } = char
      m.FPDFText_GetCharOrigin(textPage, index, ptr, ptr + 8)
      const [penX, penY] = span?.origin ?? [mem.f64(ptr), mem.f64(ptr, 1)]
      const key = span ?? `${penX} ${penY} ${text === ' '}`
      const known = span && latest.get(span)
      if (known) {
        known.chars.push(char)
        continue
      }
      m.FPDFText_GetLooseCharBox(textPage, index, ptr)
      const [x1, y1, x2, y2] = span
        ? [span.cell.left, span.cell.top, span.cell.right, span.cell.bottom]
        : [0, 1, 2, 3].map(i => mem.f32(ptr, i))
      if (text === ' ' && x1 === x2 && y1 === y2) {
        spaces.push(char)
        continue
      }
      const along = [x1 * cos + y1 * sin, x2 * cos + y2 * sin]
      const across = [y1 * cos - x1 * sin, y2 * cos - x2 * sin]
      if (/\p{L}/u.test(text)) {
        top = Math.min(top, Math.max(...across))
        bottom = Math.max(bottom, Math.min(...across))
      }
      const size = Math.max(...across) - Math.min(...across)
      const x = Math.min(...along)
      const w = Math.max(...along) - x
      const unit = latest.get(key)
      // Behind a letter, its mark may stand where the next one begins.
      const isNext =
        isLeftToRight &&
        !!unit &&
        isMark(unit.text) &&
        !isMark(text) &&
        !STACKS_NEXT.test(unit.text)
      if (unit && !isNext) {
        const right = Math.max(unit.x + unit.w, x + w)
        unit.x = Math.min(unit.x, x)
        unit.w = right - unit.x
        unit.chars.push(char)
        unit.text += text
      } else {
        const pen = penX * cos + penY * sin
        const own = { text: span?.text ?? text, chars: [char], x, w, pen, size, span }
        units.push(own)
        latest.set(key, own)
      }
    }
  })
  if (bottom > top) return null
  for (const unit of units)
    if (!unit.span && isTurned(unit.text)) {
      unit.chars.reverse()
      unit.text = joined(unit.chars)
    }
  if (!isLeftToRight) unmirrorBrackets(units)
  return withSpaces(gatherClusters(units), spaces)
}

const BRACKET = /^[()[\]{}«»‹›]$/

/** PDFium mirrors the brackets behind right-to-left letters, also those of a line that runs to the right. */
function unmirrorBrackets(units: Unit[]): void {
  const told = units.toSorted((a, b) => a.chars[0].index - b.chars[0].index)
  const strong = told.find(({ text }) => /[\p{L}\p{N}]/u.test(text))
  let isMirrored = !!strong && told[0].x > strong.x
  for (const unit of told)
    if (/[\p{L}\p{N}]/u.test(unit.text))
      isMirrored = /^\P{N}/u.test(unit.text) && hasRightToLeft(unit.text)
    else if (isMirrored && BRACKET.test(unit.text)) unit.text = mirrored(unit.text)
}

/**
 * The spaces that PDFium made up have no place of their own: they go into the widest gaps. Those for which
 * no gap is left are dropped, because it also sees some within a word or a number.
 */
function withSpaces(clusters: Cluster[], spaces: TextChar[]): Cluster[] {
  const gapAfter = (i: number) =>
    !clusters[i + 1] || clusters[i].text === ' ' || clusters[i + 1].text === ' '
      ? -1e9
      : gapBetween(clusters[i], clusters[i + 1])
  // Behind the last one there is no gap.
  const gaps = [...clusters.keys()].slice(0, -1)
  const widest = gaps.sort((a, b) => gapAfter(b) - gapAfter(a))
  const after = clusters.map(cluster => [cluster])
  const isGap = (i: number) => {
    const isInk = [clusters[i], clusters[i + 1]].some(({ glyphs }) => glyphs.some(hasSpan))
    const least = isInk ? LEAST_GAP_BESIDE_INK : LEAST_GAP
    return gapAfter(i) > sizeOf(clusters[i]) * least
  }
  for (const [n, space] of spaces.entries()) {
    const i = widest[n]
    if (i === undefined || !isGap(i)) continue
    const unit = { text: ' ', chars: [space], x: 0, w: 0, size: 0 }
    after[i].push({ text: ' ', glyphs: [unit], x: 0, w: 0 })
  }
  return after.flat()
}
