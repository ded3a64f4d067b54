// Lines to paragraphs, headings and list items, with their indents and alignment.
import { leaderOf } from '../leaders'
import { listMarkerOf } from '../list-markers'
import { bottomOf, holdsCentre, type Rect, rightOf, unionRects } from '../rects'
import { commonEnd, type Margins } from './line-flow'
import { isFixedPitch, readsFromRight, runsOf, textOfRuns } from './lines'
import type { Align, StyledRun, TabStop, TextBlock, TextLine } from './model'
import type { Fill, PageSource } from './source-types'

/** In points: the middles of centred lines are no further from that of the text. */
const CENTRED = 2.5

/** What the paragraphs of one region have in common. */
export interface Setting extends Margins {
  source: PageSource
  body: number
}

export function settingOf(
  source: PageSource,
  lines: TextLine[],
  body: number,
  edges?: { left: number; right: number }
): Setting {
  const extent = unionRects(lines.length ? lines : [{ x: 0, y: 0, w: source.w, h: 0 }])
  const title = edges ?? titleEdges(source, lines, extent)
  const left = title?.left ?? extent.x
  // Where no lines end together, the right margin is taken to be like the left one.
  const right =
    title?.right ?? commonEnd(lines, 0.4 * source.w) ?? Math.max(rightOf(extent), source.w - left)
  const { phrases } = source
  const typed = phrases.every(({ words }) => words[0].look.generic === 'mono' || words.length < 8)
  return { source, body, left, right, typed: typed && lines.some(isTypedProse) }
}

/** The share of a page's width that margins mostly have. */
const USUAL_MARGIN = 0.12

/** The margins of a title page, where most lines are centred and none shows them. */
function titleEdges({ w }: PageSource, lines: TextLine[], extent: Rect) {
  const middleOf = (line: Rect) => line.x + line.w / 2
  const [outer, another] = lines.filter(line => line.x - extent.x < line.size / 2)
  if (!outer || another) return undefined
  const middle = middleOf(outer)
  const centred = lines.filter(line => Math.abs(middleOf(line) - middle) < CENTRED)
  if (centred.length < 2 || 2 * centred.length <= lines.length) return undefined
  const half = Math.max(outer.w / 2, Math.min(middle, w - middle) - USUAL_MARGIN * w)
  return { left: middle - half, right: middle + half }
}

const isTypedProse = (line: TextLine) => isFixedPitch(line) && /(?:\b[a-z]+,? ){7}/.test(line.text)

export function textBlock(lines: TextLine[], setting: Setting, right = setting.right): TextBlock {
  const [first, second] = lines
  const { size, base, x } = first
  const bb = unionRects(lines.map(line => line.shown ?? line))
  const runs = runsOf(lines)
  const leader = pageLeaderOf(textOfRuns(runs))
  const tabs = first.cells.slice(1).map((cell, i, cells): TabStop => {
    const isAtMargin =
      i === cells.length - 1 && !second && !leader && rightOf(cell) > setting.right - size / 2
    return isAtMargin ? { x: rightOf(cell), align: 'right' } : { x: cell.x, align: 'left' }
  })
  if (leader) {
    if (leader.hasTab) tabs.pop()
    splice(runs, leader.from, leader.length, '\t')
    tabs.push({ x: rightOf(lines.at(-1)!), align: 'right', dotted: true })
  }
  const text = textOfRuns(runs)
  const code = !setting.typed && !second && isFixedPitch(first)
  const heading = leader ? null : headingOf(size / setting.body, text)
  const marker = heading || code ? null : listMarkerOf(text)
  const rtl = readsFromRight(text)
  const start = rtl ? 'right' : 'left'
  let left = second ? unionRects(lines.slice(1)).x : x
  if (marker) {
    splice(runs, 0, marker.text.length + marker.gap.length, '')
    if (marker.gap.includes('\t')) tabs.shift()
    const words = first.cells.flatMap(cell => cell.words)
    if (!second && !rtl) left = words.find(({ spaced }, i) => i && spaced)?.x ?? x
  }
  return {
    kind: heading ?? (!marker ? 'p' : marker.kind === 'number' ? 'ol' : 'li'),
    page: setting.source.i,
    text,
    runs: runs.filter(run => run.text),
    lines,
    marker: marker?.text,
    size,
    bb,
    x,
    left,
    indent: x - left > size / 2,
    base,
    pitch: second ? (lines.at(-1)!.base - base) / (lines.length - 1) : 0,
    align: tabs.length || code ? start : alignOf(lines, setting, right, rtl, !!marker),
    tabs,
    rtl,
    code,
    shade: fillBehind(setting.source, bb)
  }
}

/** The dots before a page number, with the space around them. */
function pageLeaderOf(text: string) {
  const leader = leaderOf(text)
  if (!leader?.isToPage) return undefined
  const from = text.slice(0, leader.from).trimEnd().length
  const length = text.lastIndexOf(leader.target) - from
  return { from, length, hasTab: text.slice(from, from + length).includes('\t') }
}

function headingOf(ratio: number, text: string): 'h1' | 'h2' | 'h3' | null {
  // A sign, such as a large "!".
  if (!/[\p{L}\p{N}]/u.test(text)) return null
  if (ratio >= 1.8) return 'h1'
  if (ratio >= 1.35) return 'h2'
  return ratio >= 1.15 && text.length < 90 ? 'h3' : null
}

/** Replaces a range of the runs' text. */
function splice(runs: StyledRun[], from: number, length: number, text: string): void {
  let at = 0
  for (const run of runs) {
    const [start, end] = [from - at, from + length - at]
    at += run.text.length
    if (end <= 0 || start >= run.text.length) continue
    run.text = (start < 0 ? '' : run.text.slice(0, start) + text) + run.text.slice(end)
  }
}

function alignOf(
  lines: TextLine[],
  setting: Setting,
  right: number,
  rtl: boolean,
  isItem: boolean
): Align {
  const { left, source } = setting
  const { size } = lines[0]
  const middles = [(left + setting.right) / 2, source.w / 2]
  const isCentred = middles.some(middle =>
    lines.every(({ x, w }) => Math.abs(x + w / 2 - middle) < CENTRED)
  )
  const isEven = lines.every(({ x }) => Math.abs(x - lines[0].x) < 1)
  const isTitle = lines.length < 2 && (lines[0].x > left + 2 * size || size > 1.3 * setting.body)
  if (!isItem && isCentred && (isTitle || !isEven)) return 'center'
  const isFlushRight = (line: TextLine) => Math.abs(rightOf(line) - right) < 0.3 * size
  const full = lines.slice(0, -1)
  if (rtl) {
    const isFlushLeft = ({ x }: TextLine) => Math.abs(x - left) < 0.3 * size
    if (lines.every(line => isFlushLeft(line) && !isFlushRight(line))) return 'left'
    return full.length > 1 && full.every(({ x }) => Math.abs(x - full[1].x) < 1)
      ? 'justify'
      : 'right'
  }
  if (!isItem && lines.every(line => isFlushRight(line) && line.x > (left + right) / 2))
    return 'right'
  return full.length && !setting.typed && full.every(isFlushRight) ? 'justify' : 'left'
}

/** In points. */
const BAND_HEIGHT = 24
/** Each page's fills by the bands of the page that they reach: tables may have thousands of tinted cells. */
const bandsOfFills = new WeakMap<Fill[], Fill[][]>()

/** The fills at this height, in the order in which they are painted. A page's own tint isn't among them. */
function fillsAt({ fills, w, h }: PageSource, y: number): Fill[] {
  const last = Math.ceil(h / BAND_HEIGHT)
  const bandAt = (y: number) => Math.min(last, Math.max(0, Math.floor(y / BAND_HEIGHT)))
  let bands = bandsOfFills.get(fills)
  if (!bands) {
    bands = Array.from({ length: last + 1 }, () => [])
    for (const fill of fills)
      if (fill.w * fill.h < 0.9 * w * h)
        for (let band = bandAt(fill.y); band <= bandAt(bottomOf(fill)); band++)
          bands[band].push(fill)
    bandsOfFills.set(fills, bands)
  }
  return bands[bandAt(y)]
}

/** What is painted behind an area; white paper and a page's own tint don't count. */
export function fillBehind(source: PageSource, area: Rect): Fill | undefined {
  const isBehind = (fill: Fill) => fill.w > 0.9 * area.w && holdsCentre(fill, area)
  const fill = fillsAt(source, area.y + area.h / 2).findLast(isBehind)
  return fill?.color === 'ffffff' ? undefined : fill
}
