// Dotted and dashed rules, which text recognition takes for text: it loses the words between them. Full
// rules it finds by itself.
import { median } from '../../common/median'
import { findRules } from './ink-words'
import { darkerThan, histogramOf, lumaOf, type Mark, quantile, takeMarks } from './marks'
import { channelsOf, type Samples } from './page-samples'
import { MM_PER_INCH } from './paper-edges'

/** How much darker than the paper a rule is at least. */
const CONTRAST = 50
/** By how much a tone varies on a scan, and the least share of the page that is tinted. */
const [GRAIN, TINT] = [12, 0.005]
/** The greatest height of common letters, in millimetres. */
const LARGEST_LETTER = 2.8
/** In heights of the page's letters. */
const THICKNESS = 0.4
const LONGEST = { across: 2, down: 1.3 }
const WIDEST_GAP = 0.75
/** Upright dashes that are longer may be letters, unless there is nothing so near on either side. */
const [SHORT, ALONE] = [0.55, 0.3]
/** By this share, and this many letter heights, the steps of a rule may differ from each other. */
const [UNEVEN, JITTER] = [0.25, 0.1]
/** The share of even steps: where rules cross, dots run together. */
const LEAST_EVEN = 0.7
/** How far from a rule's dashes others may belong to it. */
const CONTINUES = 4
/** Dashes of a broken hairline, in heights of the page's letters, and how many there must be. */
const HAIR = { thick: 0.2, short: 2, long: 12, many: 12 }
/** Fewer dots are an ellipsis. */
const FEWEST = 6

/** A mark's extents along the rule and across it. */
interface Dash {
  mark: Mark
  from: number
  to: number
  middle: number
  next?: Dash
}

/** Paints them over with the paper beside them. `luma` is the picture's, and goes with it. Answers a map to write in. */
export function eraseBrokenRules(image: Samples, ppi: number, luma = lumaOf(image)): Uint8Array {
  const limit = inkLimit(histogramOf(luma, 7))
  const dark = darkerThan(luma, limit)
  const marks = takeMarks(dark, image.w)
  const letter = letterHeight(marks, (LARGEST_LETTER * ppi) / MM_PER_INCH)
  const isThin = (size: number) => size <= THICKNESS * letter
  const isAlone = ({ x, y, w, h }: Mark) => {
    const reach = Math.ceil(ALONE * letter)
    for (let row = y; row < y + h; row++)
      for (let i = 1; i <= reach; i++)
        if (luma[row * image.w + x - i] < limit || luma[row * image.w + x + w - 1 + i] < limit)
          return false
    return true
  }
  const across = marks
    .filter(({ w, h }) => isThin(h) && w <= LONGEST.across * letter)
    .map(mark => ({ mark, from: mark.x, to: mark.x + mark.w, middle: mark.y + mark.h / 2 }))
  const down = marks
    .filter(mark => isThin(mark.w) && mark.h <= LONGEST.down * letter)
    .filter(mark => mark.h <= SHORT * letter || isAlone(mark))
    .map(mark => ({ mark, from: mark.y, to: mark.y + mark.h, middle: mark.x + mark.w / 2 }))
  const rows = inRules(across, letter)
  const columns = inRules(down, letter)
  const found = new Set([...rows, ...columns].map(({ mark }) => mark))
  const reach = WIDEST_GAP * letter
  const isCrossing = ({ x, y, w, h }: Mark) =>
    Math.max(w, h) <= 2 * LONGEST.across * letter &&
    isOn(rows, [x - reach, x + w + reach], [y, y + h]) &&
    isOn(columns, [y - reach, y + h + reach], [x, x + w])
  if (rows.length && columns.length)
    for (const mark of marks) if (!found.has(mark) && isCrossing(mark)) found.add(mark)
  for (const mark of found) erase(image, luma, mark)
  const isHair = ({ w, h }: Mark) =>
    h <= Math.max(2, HAIR.thick * letter) && w > HAIR.short * letter && w < HAIR.long * letter
  if (marks.filter(isHair).length >= HAIR.many)
    eraseHairs(image, luma, darkerThan(luma, limit, dark), letter)
  return dark
}

/** Tinted rows are paper, too. If the limit lay in the grain of their tone, they would be full of dots. */
function inkLimit(histogram: Uint32Array): number {
  const shareIn = (from: number, to: number) =>
    histogram.subarray(Math.max(0, from), Math.max(0, to)).reduce((sum, count) => sum + count, 0)
  let limit = quantile(histogram, 0.5) - CONTRAST
  const all = shareIn(0, 256)
  const isTint = (tone: number) => {
    const near = shareIn(tone - GRAIN, tone + GRAIN)
    return near > TINT * all && near > 3 * shareIn(tone - 3 * GRAIN, tone - GRAIN)
  }
  while (limit > CONTRAST && isTint(limit)) limit -= GRAIN / 2
  return limit
}

/**
 * A hairline that a scanner in black and white has seen at a slight angle comes in long dashes, which touch
 * the letters under them.
 */
function eraseHairs(image: Samples, luma: Uint8Array, dark: Uint8Array, letter: number): void {
  const { w, h } = image
  const thick = Math.max(2, HAIR.thick * letter)
  const hairs = findRules(dark, w, { across: HAIR.short * letter, down: h, thick })
  for (const hair of hairs) erase(image, luma, { ...hair, area: hair.w })
}

/** Of the letters that have most of the ink. Pictures, frames and headlines are none of them. */
function letterHeight(marks: Mark[], largest: number): number {
  const letters = marks.filter(({ w, h }) => Math.max(w, h) <= 2 * largest)
  let rest = letters.reduce((sum, { area }) => sum + area, 0) / 2
  const height = letters
    .toSorted((a, b) => a.h - b.h)
    .find(({ area }) => {
      rest -= area
      return rest <= 0
    })?.h
  return Math.min(height ?? 0, largest)
}

const isOn = (rule: Dash[], [from, to]: number[], [low, high]: number[]) =>
  rule.some(dash => dash.middle >= low && dash.middle <= high && dash.to >= from && dash.from <= to)

function inRules(dashes: Dash[], letter: number): Dash[] {
  link(dashes, letter)
  const seen = new Set<Dash>()
  const rules = dashes
    .toSorted((a, b) => a.from - b.from)
    .flatMap(first => {
      const row: Dash[] = []
      for (let dash: Dash | undefined = first; dash && !seen.has(dash); dash = dash.next) {
        seen.add(dash)
        row.push(dash)
      }
      return row.length < FEWEST ? [] : evenPart(row, letter)
    })
  return continued(rules, dashes, letter)
}

/** With the few dashes between two crossings that lie in the line of such a rule. */
function continued(rules: Dash[], dashes: Dash[], letter: number): Dash[] {
  const found = new Set(rules)
  const band = THICKNESS * letter
  const bands = bandsOf(dashes, band)
  // The loop also reaches what it adds.
  for (const { from, to, middle } of found)
    for (const at of [-1, 0, 1])
      for (const dash of bands.get(Math.floor(middle / band) + at) ?? []) {
        const gap = Math.max(dash.from - to, from - dash.to)
        if (gap <= CONTINUES * letter && Math.abs(dash.middle - middle) <= band / 2) found.add(dash)
      }
  return [...found]
}

/** The row without what only stands near its ends; nothing of one whose steps differ, as between letters. */
function evenPart(row: Dash[], letter: number): Dash[] {
  const steps = row.slice(1).map(({ from, to }, i) => (from + to - row[i].from - row[i].to) / 2)
  const usual = median(steps)!
  const isEven = steps.map(step => Math.abs(step - usual) <= UNEVEN * usual + JITTER * letter)
  if (isEven.filter(Boolean).length < LEAST_EVEN * steps.length) return []
  return row.slice(isEven.indexOf(true), isEven.lastIndexOf(true) + 2)
}

/** Those whose middles are near each other, in the order in which they begin. */
function bandsOf(dashes: Dash[], band: number): Map<number, Dash[]> {
  const bands = new Map<number, Dash[]>()
  for (const dash of dashes.toSorted((a, b) => a.from - b.from)) {
    const at = Math.floor(dash.middle / band)
    if (!bands.has(at)) bands.set(at, [])
    bands.get(at)!.push(dash)
  }
  return bands
}

/** Gives each dash the nearest one that follows it in about the same line. */
function link(dashes: Dash[], letter: number): void {
  const band = THICKNESS * letter
  const bands = bandsOf(dashes, band)
  for (const [at, own] of bands) {
    const near = [at - 1, at, at + 1].flatMap(other => bands.get(other) ?? [])
    near.sort((a, b) => a.from - b.from)
    let first = 0
    for (const dash of own) {
      while (first < near.length && near[first].from < dash.to) first++
      for (let i = first; i < near.length && near[i].from - dash.to <= WIDEST_GAP * letter; i++)
        if (Math.abs(near[i].middle - dash.middle) <= band / 2) {
          dash.next = near[i]
          break
        }
    }
  }
}

/** With the blurred edge round it. `luma` may be the image's own samples. */
function erase(image: Samples, luma: Uint8Array, mark: Mark): void {
  const { w, h, data } = image
  const channels = channelsOf(image)
  const [left, top] = [Math.max(0, mark.x - 2), Math.max(0, mark.y - 2)]
  const [right, bottom] = [Math.min(w, mark.x + mark.w + 2), Math.min(h, mark.y + mark.h + 2)]
  const corners = [top, bottom - 1].flatMap(y => [left, right - 1].map(x => y * w + x))
  const paper = corners.reduce((a, b) => (luma[b] > luma[a] ? b : a))
  const tone = luma[paper]
  const color = data.slice(channels * paper, channels * (paper + 1))
  for (let y = top; y < bottom; y++)
    for (let x = left; x < right; x++) {
      const at = y * w + x
      // Not what a letter beside it has there.
      if (!isWithin(mark, x, y) && luma[at] <= tone / 2) continue
      for (let channel = 0; channel < channels; channel++)
        data[channels * at + channel] = color[channel]
      luma[at] = tone
    }
}

const isWithin = ({ x: left, y: top, w, h }: Mark, x: number, y: number) =>
  x >= left && x < left + w && y >= top && y < top + h
