// The words of a scan as its ink alone shows them: marks that stand close beside each other, without the
// rules between them. A recogniser joins figures of two columns, or takes a rule for a digit; ink doesn't.
import { groupBy } from '../../common/group-by'
import { rightOf } from '../../common/rects'
import type { Rect } from '../types'
import { darkerThan, type Mark, quantile, takeMarks } from './marks'

export interface InkWord extends Rect {
  /** From left to right. */
  marks: Mark[]
}

/** A picture without its rules. */
export interface InkMap {
  luma: Uint8Array
  w: number
  h: number
  /** How much ink a pixel of each luma has, from 0 to 1. */
  inkOf: Float32Array
  /** 1 for each pixel that is mostly ink. */
  dark: Uint8Array
}

/** In heights of a digit: what is longer is a rule, and marks that stand closer are one word. */
const RULE = { across: 2.2, down: 1.7 }
const GAP = 0.33
/** The greatest thickness of a rule. */
const THICK = 0.25
/** In heights of a digit: how far such a point may be from both of its neighbours, and how much farther from one. */
const POINT = { gap: 0.65, uneven: 0.25 }
/** Lower marks, in heights of a digit, are points, commas and dashes. */
const SMALL = 0.5
/** How far under a letter's foot its comma may reach. */
const BELOW = 0.25
/** The share of its width with which a mark stands over another one. */
const OVER = 0.5
/** The share of a digit's square that is dirt, and the largest letters. */
const [SPECK, LARGEST] = [0.006, 2.2]
const LEAST_CONTRAST = 40
/** How much ink makes a pixel a part of a mark. */
export const DARK = 0.42

/** Null where there is no ink to tell from the paper. `figures` are boxes that hold some. */
export function inkMap(
  { luma, w, h, dark: used }: Pick<InkMap, 'luma' | 'w' | 'h'> & { dark?: Uint8Array },
  figures: Rect[],
  digit: number
): InkMap | null {
  const paper = quantile(histogramOf(luma, 7), 0.25)
  const darkest = new Uint32Array(256)
  for (const box of figures)
    for (let y = box.y | 0; y < Math.min(h, box.y + box.h); y++)
      for (let x = box.x | 0; x < Math.min(w, box.x + box.w); x++) darkest[luma[y * w + x]]++
  const depth = paper - quantile(darkest, 0.05)
  if (depth < LEAST_CONTRAST) return null
  const inkOf = Float32Array.from({ length: 256 }, (_, tone) =>
    Math.max(0, Math.min(1, (paper - tone) / depth))
  )
  const limit = inkOf.findIndex(ink => ink <= DARK)
  const dark = darkerThan(luma, limit, used)
  const map = { luma: luma.slice(), w, h, inkOf, dark }
  clearRules(map, digit)
  return map
}

function histogramOf(luma: Uint8Array, step: number): Uint32Array {
  const histogram = new Uint32Array(256)
  for (let i = 0; i < luma.length; i += step) histogram[luma[i]]++
  return histogram
}

/** Paints the rules white, with their blurred edges. */
function clearRules({ luma, w, h, dark }: InkMap, digit: number): void {
  const sizes = {
    across: RULE.across * digit,
    down: RULE.down * digit,
    thick: Math.max(2, THICK * digit)
  }
  for (const rule of findRules(dark, w, sizes)) {
    const [left, right] = [Math.max(0, rule.x - 1), Math.min(w, rule.x + rule.w + 1)]
    for (let y = Math.max(0, rule.y - 1); y < Math.min(h, rule.y + rule.h + 1); y++) {
      luma.fill(255, y * w + left, y * w + right)
      dark.fill(0, y * w + left, y * w + right)
    }
  }
}

/**
 * Straight runs of dark pixels that are longer than `across` or `down`, and nowhere as thick as bands or the
 * strokes of headlines.
 */
export function findRules(
  dark: Uint8Array,
  w: number,
  { across, down, thick }: { across: number; down: number; thick: number }
): Rect[] {
  const rules: Rect[] = []
  const isThin = (from: number, length: number, along: number, aside: number) =>
    [0.2, 0.5, 0.8].some(share => {
      const middle = from + Math.floor(share * length) * along
      let count = 1
      for (let at = middle - aside; dark[at] && count <= thick; at -= aside) count++
      for (let at = middle + aside; dark[at] && count <= thick; at += aside) count++
      return count <= thick
    })
  // Most pixels are paper: four of them are passed over at once.
  const fours = new Uint32Array(dark.buffer, dark.byteOffset, dark.length >> 2)
  for (let k = 0; k <= fours.length; k++) {
    if (fours[k] === 0) continue
    for (let at = 4 * k; at < Math.min(dark.length, 4 * k + 4); at++) {
      if (!dark[at]) continue
      const x = at % w
      const y = (at - x) / w
      if (!x || !dark[at - 1]) {
        let end = at + 1
        while (end % w && dark[end]) end++
        if (end - at > across && isThin(at, end - at, 1, w)) rules.push({ x, y, w: end - at, h: 1 })
      }
      if (!dark[at - w]) {
        let end = at + w
        while (dark[end]) end += w
        const length = (end - at) / w
        if (length > down && isThin(at, length, w, 1)) rules.push({ x, y, w: 1, h: length })
      }
    }
  }
  return rules
}

/** Takes the marks out of the map's dark pixels. */
export function inkWords({ dark, w }: InkMap, digit: number): InkWord[] {
  const least = Math.max(2, SPECK * digit ** 2)
  const marks = takeMarks(dark, w)
    .filter(mark => mark.area > least && Math.max(mark.w / 2, mark.h) < LARGEST * digit)
    .sort((a, b) => a.x - b.x)
  const words = new Map<Mark, InkWord>()
  const bands = new Map<number, Mark[]>()
  for (const mark of marks) {
    let own: InkWord = { ...boxOf(mark), marks: [mark] }
    words.set(mark, own)
    const band = Math.floor((mark.y + mark.h / 2) / digit)
    for (const near of [band - 1, band, band + 1])
      for (const other of bands.get(near) ?? []) {
        const word = words.get(other)!
        if (word === own || mark.x - other.x - other.w >= GAP * digit) continue
        if (!areBeside(mark, other, digit)) continue
        for (const one of own.marks) words.set(one, word)
        word.marks.push(...own.marks)
        own = word
      }
    if (!bands.has(band)) bands.set(band, [])
    bands.get(band)!.push(mark)
  }
  const found = [...new Set(words.values())]
  for (const word of found) {
    word.marks.sort((a, b) => a.x - b.x)
    Object.assign(word, united(word.marks))
  }
  return withWidePoints(found, digit)
}

/**
 * In type whose characters are all equally wide, a point or an apostrophe stands in the middle of its place, away from
 * both digits.
 */
function withWidePoints(words: InkWord[], digit: number): InkWord[] {
  const isText = ({ h }: Rect) => h > SMALL * digit
  const isPoint = ({ marks, w, h }: InkWord) => marks.length === 1 && Math.max(w, h) < SMALL * digit
  const texts = new Set(words.filter(({ marks }) => marks.some(isText)))
  const rowOf = ({ y, h }: Rect) => Math.round((y + h) / digit)
  const rows = groupBy(texts, rowOf)
  for (const point of words.filter(isPoint).sort((a, b) => a.x - b.x)) {
    const isOnLine = (mark: Rect) => {
      const [top, foot] = [mark.y - point.y, mark.y + mark.h - point.y - point.h]
      return isText(mark) && Math.min(Math.abs(top), Math.abs(foot)) < BELOW * digit
    }
    const row = rowOf(point)
    const near = [row - 1, row, row + 1]
      .flatMap(row => rows.get(row) ?? [])
      .filter(word => texts.has(word) && word.marks.some(isOnLine))
    const isNear = (gap: number) => gap > 0 && gap < POINT.gap * digit
    const before = near.find(word => isNear(point.x - rightOf(word)))
    const after = near.find(word => isNear(word.x - rightOf(point)))
    if (!before || !after) continue
    const uneven = Math.abs(point.x - rightOf(before) - after.x + rightOf(point))
    if (uneven > POINT.uneven * digit) continue
    after.marks.unshift(...before.marks, ...point.marks)
    Object.assign(after, united(after.marks))
    texts.delete(before)
  }
  return [...texts]
}

const boxOf = ({ x, y, w, h }: Rect): Rect => ({ x, y, w, h })

export function united(boxes: Rect[]): Rect {
  const [x, y] = [Math.min(...boxes.map(box => box.x)), Math.min(...boxes.map(box => box.y))]
  const right = Math.max(...boxes.map(box => box.x + box.w))
  const bottom = Math.max(...boxes.map(box => box.y + box.h))
  return { x, y, w: right - x, h: bottom - y }
}

/** Whether anything but a rule lies in the box. */
export function hasInk({ luma, w, h, inkOf }: InkMap, box: Rect): boolean {
  for (let y = Math.max(0, Math.floor(box.y)); y < Math.min(h, box.y + box.h); y++)
    for (let x = Math.max(0, Math.floor(box.x)); x < Math.min(w, box.x + box.w); x++)
      if (inkOf[luma[y * w + x]] > DARK) return true
  return false
}

/** The boxes of its marks. What stands over each other, as the points of a colon do, is one sign. */
export function signsOf({ marks }: InkWord): Rect[] {
  const signs: Rect[] = []
  for (const mark of marks) {
    const last = signs.at(-1)
    const common = last ? Math.min(last.x + last.w, mark.x + mark.w) - mark.x : 0
    if (last && common > OVER * Math.min(last.w, mark.w)) Object.assign(last, united([last, mark]))
    else signs.push(boxOf(mark))
  }
  return signs
}

/** Whether two marks are in one line. */
function areBeside(a: Mark, b: Mark, digit: number): boolean {
  const [small, large] = a.h < b.h ? [a, b] : [b, a]
  const middle = small.y + small.h / 2
  if (large.h < SMALL * digit)
    return Math.abs(middle - large.y - large.h / 2) < (SMALL - BELOW / 2) * digit
  return middle > large.y - 1 && middle < large.y + large.h + BELOW * digit
}
