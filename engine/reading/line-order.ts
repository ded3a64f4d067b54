// A line's characters in the order in which they are typed, worked out from where they stand. PDFium turns lines of
// right-to-left text around by a rule of thumb, which reverses the Latin words and numbers in them.
import { hasRightToLeft, isMostlyRightToLeft, mirrored, readsRightToLeft } from '../../common/bidi'
import type { PdfEngine } from '../pdf-engine'
import type { Bounds } from '../polygons'
import type { ActualText } from './actual-texts'
import {
  type GlyphCluster,
  gatherClusters,
  inLogicalOrder,
  type LineGlyph,
  STACKS_NEXT
} from './line-clusters'
import { lineAngle } from './text-directions'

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

export interface TextPage {
  engine: PdfEngine
  textPage: number
  count: number
  spans: Map<number, ActualText>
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

const SAME_ANGLE = 0.01
/** The next row is at least so far away, in heights of a character, and raised text is nearer. */
const ROW_STEP = 0.6
/** Gutters are hardly narrower, in heights of a character, and word spaces seldom wider. */
export const COLUMN_GAP = 0.8
const LEAST_GAP = 0.05
/** The place of an ActualText ends with its ink, short of the next letter. */
const LEAST_GAP_BESIDE_INK = 0.11

/**
 * PDFium turns the letters of an Arabic ligature around with their line, unless the file has a presentation
 * form for it. An alef joins no letter after it, so one at the end is in its place.
 */
const isTurned = (text: string) =>
  /^(?=\p{Script=Arabic}+$)\p{L}+[^\u0622\u0623\u0625\u0627\u0671]$/u.test(text) && text !== 'الله'

export const isMark = (text: string) => /^\p{M}+$/u.test(text)
/** Marks may be drawn in any order, and what an ActualText stands for, anywhere. */
const hasPlaceOfItsOwn = ({ text, span, accents }: TextChar) =>
  !!span || (text >= '\u0300' && !accents && isMark(text))
export const joined = (parts: { text: string }[]) => parts.map(({ text }) => text).join('')

/**
 * Puts the lines of a page in order, one after the other. `all` is the page's text. Where `isFinal`, the places of its
 * characters say nothing more about their order.
 */
export function lineOrderer(page: TextPage, all: string, isFinal = false) {
  const mostlyRtl = hasRightToLeft(all) && isMostlyRightToLeft(all)
  let rtl = false
  /** The row before in right-to-left text, and where it ends. */
  let last = { text: '', left: 0 }
  const orderedRow = (whole: TextChar[]): TextChar[] => {
    const isOrdered = isFinal || (!hasRightToLeft(joined(whole)) && !whole.some(hasPlaceOfItsOwn))
    // What has no place of its own can't be put in order.
    const row = isOrdered ? whole : whole.filter(({ isAdded }) => !isAdded)
    const clusters = isOrdered ? null : visualClusters(page, row)
    // A row with a word of each direction at its ends goes by the page, or by the row before it.
    if (row.length)
      rtl = !!clusters && readsRightToLeft(joined(clusters), mostlyRtl || rtl || undefined)
    const columns = clusters ? columnsOf(clusters, rtl) : null
    if (rtl) columns?.reverse()
    const before = clusters && rtl && flowsOn(page, last.left, clusters) ? last.text : ''
    const logical = columns?.flatMap(({ clusters, rtl }, i) =>
      inLogicalOrder(clusters, rtl, i ? '' : before).flatMap(charsOf)
    )
    if (row.length)
      last = { text: rtl ? joined(logical!) : '', left: clusters?.find(hasText)?.x ?? 0 }
    return (logical ?? row).filter(({ text }) => text)
  }
  return (line: TextChar[]): TextChar[] =>
    rowsOf(page, line).flatMap((row, i) => [
      ...(i ? [{ index: row[0].index, text: '\n' }] : []),
      ...orderedRow(row)
    ])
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
        const added = { text: span?.text ?? text, chars: [char], x, w, pen, size, span }
        units.push(added)
        latest.set(key, added)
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
