// The words of a scan as its ink alone shows them: marks that stand close beside each other, without the
// rules between them. A recogniser joins figures of two columns, or takes a rule for a digit; ink doesn't.
import { median } from '../../common/median'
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
/** The same behind a 1, which is narrow, though its place is as wide as that of other digits: "711.17". */
const ONE = { gap: 0.44, narrow: 0.42, high: 0.9 }
/** The greatest thickness of a rule. */
const THICK = 0.25
/** In the width of a character, where all are equally wide: a wider gap is a blank. */
const BLANK = 0.85
/** In heights of a digit: what is nearer is in the same run of text, and may be the next character. */
const [RUN, NEXT] = [1.2, 1.3]
/** How many steps from character to character tell whether these are equally wide, and which share may be odd. */
const [FEWEST_STEPS, MOST_ODD] = [4, 0.15]
/** In pitches: how far from a whole number of them a step may be. */
const UNEVEN = 0.2
/** So many marks tell by themselves that their type is another one than most. */
const LONG = 12
/** In heights of a digit: no letter or digit is so low. */
const LOW = 0.6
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
  const near = marksBeside(marks, digit)
  const pitches = fixedPitches(near, digit)
  const words = new Map<Mark, InkWord>()
  for (const [mark, others] of near) {
    let own: InkWord = { ...boxOf(mark), marks: [mark] }
    words.set(mark, own)
    for (const other of others) {
      const word = words.get(other)!
      const pitch = Math.min(pitches.get(mark) ?? 0, pitches.get(other) ?? 0)
      const gap = (isOne(other, digit) ? ONE.gap : GAP) * digit
      if (word === own || mark.x - rightOf(other) >= Math.max(gap, BLANK * pitch)) continue
      for (const one of own.marks) words.set(one, word)
      word.marks.push(...own.marks)
      own = word
    }
  }
  const found = [...new Set(words.values())].filter(({ marks }) =>
    marks.some(({ h }) => h > SMALL * digit)
  )
  for (const word of found) {
    word.marks.sort((a, b) => a.x - b.x)
    Object.assign(word, united(word.marks))
  }
  return found
}

const isOne = ({ w, h }: Mark, digit: number) => w < ONE.narrow * digit && h > ONE.high * digit

/** For each mark those close to its left, in its line. They are sorted by where they begin. */
function marksBeside(marks: Mark[], digit: number): Map<Mark, Mark[]> {
  const bands = new Map<number, Mark[]>()
  const near = new Map<Mark, Mark[]>()
  for (const mark of marks) {
    const found: Mark[] = []
    const band = Math.floor((mark.y + mark.h / 2) / digit)
    for (const row of [band - 1, band, band + 1]) {
      const others = bands.get(row) ?? []
      for (let i = others.length - 1; i >= 0; i--) {
        const other = others[i]
        // No mark is wider.
        if (mark.x - other.x > (RUN + 2 * LARGEST) * digit) break
        if (mark.x - rightOf(other) < RUN * digit && areBeside(mark, other, digit))
          found.push(other)
      }
    }
    near.set(mark, found)
    if (!bands.has(band)) bands.set(band, [])
    bands.get(band)!.push(mark)
  }
  return near
}

/**
 * The pitch at each mark that stands in type whose characters are all equally wide. There a figure's digits and its
 * points are farther apart than words are in other type.
 */
function fixedPitches(near: Map<Mark, Mark[]>, digit: number): Map<Mark, number> {
  const runs = new Map<Mark, Mark[]>()
  for (const [mark, others] of near) {
    let before: Mark | undefined
    for (const other of others) if (!before || rightOf(other) > rightOf(before)) before = other
    const run = before ? runs.get(before)! : []
    run.push(mark)
    runs.set(mark, run)
  }
  const all = [...new Set(runs.values())].map(run => ({ run, pitch: pitchOf(run, digit) }))
  const told = all.flatMap(({ pitch }) => pitch ?? [])
  const fixed = told.filter(Boolean)
  const usual = 2 * fixed.length > told.length ? median(fixed)! : 0
  // A few characters tell less than all others.
  const pitchAt = ({ run, pitch }: (typeof all)[number]) =>
    pitch || (pitch === undefined || run.length < LONG ? usual : 0)
  return new Map(all.flatMap(it => it.run.map(mark => [mark, pitchAt(it)] as const)))
}

/** 0 where the characters differ in width, and nothing where that can't be told. */
function pitchOf(run: Mark[], digit: number): number | undefined {
  const signs = signsOf({ marks: run })
  const steps = signs.slice(1).map((sign, i) => middleOf(sign) - middleOf(signs[i]))
  if (steps.length < FEWEST_STEPS) return undefined
  const pitch = median(steps.filter(step => step < NEXT * digit)) ?? 0
  const isOdd = (step: number) => Math.abs(step / pitch - Math.round(step / pitch)) > UNEVEN
  const odd = steps.filter(isOdd).length
  const blanks = steps.filter(step => !isOdd(step) && step > 1.5 * pitch).length
  if (!pitch || odd > Math.min(MOST_ODD * steps.length, blanks)) return 0
  // Digits are of one width in other type, too, but its points and blanks are narrower.
  return blanks || signs.some(({ h }) => h < LOW * digit) ? pitch : undefined
}

const middleOf = ({ x, w }: Rect) => x + w / 2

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
export function signsOf({ marks }: Pick<InkWord, 'marks'>): Rect[] {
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
