// Where recognised words lie. A recogniser's boxes differ in height from word to word, and cut into the
// first and last letters. So each line is looked at in the picture: its letters say where the baseline runs
// and how large the type is, and their ink where each word begins and ends.
import { median } from '../../common/median'
import type { OcrWord, WordBaseline } from '../content/content-types'
import type { OpenDocument } from '../open-document'
import { GLYPH } from '../text/text-layer'
import type { Point, Rect } from '../types'
import { lineDirection, pageSlope, quarterOf } from './baselines'
import { type Mark, quantile, takeMarks } from './marks'
import { type LumaPicture, type PagePicture, takePicture } from './picture-to-read'

export interface RecognizedLine {
  words: OcrWord[]
  /** Its two ends, from left to right for someone who reads the line. */
  baseline: [Point, Point]
  /** From the descenders to the ascenders. */
  size: number
}

/** A word's box, which holds all its ink, and its part of the line. */
export interface WordPlace extends Rect {
  baseline: WordBaseline
}

/** In ems: how far letters reach over their baseline and under it, accents and brackets too. */
const [ABOVE, BELOW] = [1.05, 0.4]
/** The heights of letters in ems, for common typefaces. */
const TALL = 0.73
const SMALL = 0.5
/** From the descenders to the ascenders. */
const ROW = 0.95
/** Letters as high as capitals, and those that reach under the baseline. */
const IS_TALL = /[\p{Lu}\p{N}bdfhkl&?!%$€£]/u
const IS_SMALL = /^[acemnorsuvwxz.,:]+$/
/** What upright rules are taken for. */
const LIKE_RULES = /^[|Il1!()[\]{}]{1,2}$/
const HANGS = /[gjpqy@,;()[\]{}Q]/
/** Marks that are lower, in ems, are points, dashes and accents. */
const LETTER = 0.3
/** How far a letter's lower edge may be from the baseline, in ems, to tell where that runs. */
const ON_LINE = 0.15
/** Smaller marks are specks, and so wide is the blurred edge of a rule. */
const SPECK = 0.04
/** Pieces of a crooked rule are flatter, and lie above the letters or under them. */
const FLAT = 0.12
/** No stroke of a letter is longer, in ems; rules are. */
const RULE = 1.25
/** The ink that belongs to a word lies at most so far beside its box. */
const BESIDE = 0.6
/** From this gap on, in ems, words may stand in another column, and by such a step in another line. */
const [COLUMN_GAP, STEP] = [0.7, 0.2]
/** Letters stand closer than this. */
const LETTER_GAP = 0.12
/** Words that differ by more from the rest of their line are set in another size. */
const OTHER_SIZE = 0.3
/** Lines whose sizes differ by less are in the same one. */
const SAME_SIZE = 0.07

/** From this slope on, in degrees, a line's words slope too. */
const STEEP = 6
/** The paper that belongs to a letter at each side, in ems: a scan blurs ink into it. */
const BEARING = 0.03
/** In points: smaller type comes in half sizes too. */
const SMALL_TYPE = 8
/** The share of the words whose needs count: some boxes hold a smudge. */
const NEARLY_ALL = 0.97
/** How far type may be enlarged, and lowered in ems, to hold all ink of its line. */
const [LARGER, LOWER] = [1.25, 0.15]

/** How much of the way from the paper's luma to the ink's makes a pixel ink, and the least such way. */
const INK_FROM = 0.35
const LEAST_CONTRAST = 32
/** The share of a word's box that is surely ink. */
const INK_SHARE = 0.05

/** A line cut out of the picture so that it runs from left to right, with its words, in pixels. */
interface Strip extends LumaPicture {
  /** The row of the baseline that the recogniser reported. */
  base: number
  /** The type's size as its boxes tell it. */
  em: number
  words: Span[]
}

interface Span {
  text: string
  from: number
  to: number
}

interface Ink extends Span {
  top: number
  bottom: number
  /** Its letters, without what only touches it. */
  marks: Mark[]
  /** The upright rule of a table, taken for a letter. */
  isRule?: boolean
}

/** What its ink says of a line. */
interface Fitted {
  inks: Ink[]
  /** The baseline's row. */
  base: number
  /** In pixels, of each word; all but a few have their line's. */
  sizes: number[]
  /** From the line's own pixels to the page's points. */
  toPage: (column: number, row: number) => Point
  /** Counter-clockwise degrees. */
  angle: number
}

/** Where the words of each line lie, in page points; null for those that are the rules of a table. */
export function fitLines(
  doc: OpenDocument,
  page: number,
  lines: RecognizedLine[]
): (WordPlace | null)[][] {
  if (!lines.length) return []
  const picture = takePicture(doc, page)
  const scale = picture.w / picture.area.w
  const skew = pageSlope(lines)
  const fitted = lines.map(line =>
    partsOf(line, skew).map(part => fitLine(picture, scale, part, skew))
  )
  const sizeOf = usualSizes(fitted.flat(), scale)
  const measured = fitted.map(parts => parts.map(part => measure(part, scale, sizeOf)))
  const room = roomFor(measured.flat(2))
  return fitted.map((parts, i) => parts.flatMap((part, n) => placesOf(part, measured[i][n], room)))
}

/** How a line runs, and its words along it: `foot` is how far under the baseline a word's letters stand. */
function frameOf({ baseline: [left, right], words, size }: RecognizedLine, skew: number) {
  const { angle, cos, sin, isUpright } = lineDirection({ baseline: [left, right] }, skew)
  const middle = { x: (left.x + right.x) / 2, y: (left.y + right.y) / 2 }
  const boxes = words.map(({ text, x, y, w, h }) => {
    const [dx, dy] = [x + w / 2 - middle.x, y + h / 2 - middle.y]
    const [along, across] = [dx * cos - dy * sin, dx * sin + dy * cos]
    const [length, whole] = isUpright ? [h, w] : [w, h]
    // The box of a long word in a crooked line is higher than the word.
    const height = Math.max(whole / 2, whole - length * Math.min(Math.abs(sin), Math.abs(cos)))
    return {
      text,
      from: along - length / 2,
      to: along + length / 2,
      height,
      low: across + height / 2
    }
  })
  const ems = boxes.map(({ text, height }) => height / heightOf(text)).concat(size / ROW)
  // Some boxes hold a rule as well.
  const em = ems.sort((a, b) => a - b)[(ems.length - 1) >> 1]
  const spans = boxes.map(({ text, from, to, height, low }) => {
    const isTelling = /[\p{L}\p{N}]/u.test(text) && height < 1.2 * em * heightOf(text)
    const foot = isTelling ? low - (HANGS.test(text) ? (ROW - TALL) * em : 0) : null
    return { text, from, to, foot }
  })
  return { angle, cos, sin, middle, em, spans }
}

/** Lines of two columns may have been read as one, though they stand at different heights. */
function partsOf(line: RecognizedLine, skew: number): RecognizedLine[] {
  const { spans, em, cos, sin } = frameOf(line, skew)
  const stretches: number[][] = []
  for (const [i, { from }] of spans.entries())
    if (i && from - spans[i - 1].to < COLUMN_GAP * em) stretches.at(-1)!.push(i)
    else stretches.push([i])
  const feet = stretches.map(stretch => median(stretch.flatMap(i => spans[i].foot ?? [])) ?? 0)
  if (feet.every(foot => Math.abs(foot) < STEP * em)) return [line]
  return stretches.map((stretch, n) => {
    const step = Math.abs(feet[n]) < STEP * em ? 0 : feet[n]
    const lower = ({ x, y }: Point) => ({ x: x + step * sin, y: y + step * cos })
    const [left, right] = line.baseline
    return {
      ...line,
      words: stretch.map(i => line.words[i]),
      baseline: [lower(left), lower(right)]
    }
  })
}

function fitLine(picture: PagePicture, scale: number, line: RecognizedLine, skew: number): Fitted {
  const frame = frameOf(line, skew)
  const { angle, cos, sin } = frame
  const { area } = picture
  const middle = { x: scale * (frame.middle.x - area.x), y: scale * (frame.middle.y - area.y) }
  const em = Math.max(4, scale * frame.em)
  const spans = frame.spans.map(({ text, from, to }) => ({
    text,
    from: scale * from,
    to: scale * to
  }))
  const start = Math.min(...spans.map(({ from }) => from)) - em
  const end = Math.max(...spans.map(({ to }) => to)) + em
  const base = Math.ceil((ABOVE + ON_LINE) * em)
  const [w, h] = [Math.ceil(end - start), base + Math.ceil((BELOW + ON_LINE) * em)]
  const toPicture = (column: number, row: number): Point => {
    const [along, across] = [start + column, row - base]
    return { x: middle.x + along * cos + across * sin, y: middle.y - along * sin + across * cos }
  }
  const words = spans.map(({ text, from, to }) => ({ text, from: from - start, to: to - start }))
  const strip = { luma: cutOut(picture, w, h, toPicture), w, h, base, em, words }
  const inks = words.map((_, i) => inkOf(strip, i))
  const row = baselineOf(strip, inks)
  return {
    inks,
    base: row,
    sizes: sizesOf(strip, inks, row),
    toPage: (column, row) => {
      const { x, y } = toPicture(column, row)
      return { x: x / scale + area.x, y: y / scale + area.y }
    },
    angle
  }
}

/** How high this text is, in ems. */
export function heightOf(text: string): number {
  const letters = text.replace(/[^\p{L}\p{N}]/gu, '')
  if (!letters) return 1
  return (IS_TALL.test(letters) ? TALL : SMALL) + (HANGS.test(text) ? ROW - TALL : 0)
}

/** How wide characters are, in ems. */
const ADVANCES: [RegExp, number][] = [
  [/[.,:;'’!|·ijlI]/, 0.26],
  [/[ftr()[\]{}/\\"\-–]/, 0.34],
  [/[mwMW@%—]/, 0.87],
  [/\p{Lu}/u, 0.68],
  [/[\u3000-\u9fff\uac00-\ud7af]/, 1]
]
export const advanceOf = (char: string) => ADVANCES.find(([chars]) => chars.test(char))?.[1] ?? 0.53
export const widthOf = (chars: string[]) => chars.reduce((sum, char) => sum + advanceOf(char), 0)

/** The nearest pixel for each place; white beyond the picture. */
function cutOut(
  picture: LumaPicture,
  w: number,
  h: number,
  toPicture: (column: number, row: number) => Point
): Uint8Array {
  const strip = new Uint8Array(w * h).fill(255)
  const origin = toPicture(0.5, 0.5)
  const next = toPicture(1.5, 0.5)
  const [stepX, stepY] = [next.x - origin.x, next.y - origin.y]
  for (let row = 0, at = 0; row < h; row++) {
    let { x, y } = toPicture(0.5, row + 0.5)
    for (let column = 0; column < w; column++, at++, x += stepX, y += stepY)
      if (x >= 0 && y >= 0 && x < picture.w && y < picture.h)
        strip[at] = picture.luma[(y | 0) * picture.w + (x | 0)]
  }
  return strip
}

/** The letters that belong to a word, and where they lie. */
function inkOf(strip: Strip, index: number): Ink {
  const { w, base, em, words } = strip
  const word = words[index]
  const left = Math.max(0, Math.floor(word.from - BESIDE * em))
  const right = Math.min(w, Math.ceil(word.to + BESIDE * em))
  const width = right - left
  const dark = inkIn(strip, left, right, word)
  if (dark) clearRules(dark, width, em)
  const found = (dark ? takeMarks(dark, width) : []).map(mark => ({ ...mark, x: mark.x + left }))
  const marks = found.filter(({ x, y, w: long, h: high }) => {
    if (Math.max(long, high) < SPECK * em || high > RULE * em) return false
    const middle = y + high / 2
    // What a rule leaves of itself.
    const isOutside = middle < base - TALL * em || middle > base
    if (high < (isOutside ? FLAT : SPECK) * em && long > LETTER * em) return false
    if (middle < base - 0.95 * em || middle > base + 0.3 * em) return false
    return ownerOf({ from: x, to: x + long }, words, em) === index
  })
  if (!marks.length) {
    // Where the ink is too pale to tell, the recogniser's box must do.
    const isRule = !!dark && LIKE_RULES.test(word.text)
    return { ...word, marks, isRule, top: base - Math.round(TALL * em), bottom: base }
  }
  const [from, to] = [
    Math.min(...marks.map(mark => mark.x)),
    Math.max(...marks.map(mark => mark.x + mark.w))
  ]
  return {
    text: word.text,
    marks,
    from: Math.max(from, word.from - BESIDE * em),
    to: Math.min(to, word.to + BESIDE * em),
    top: Math.min(...marks.map(({ y }) => y)),
    bottom: Math.max(...marks.map(({ y, h: high }) => y + high))
  }
}

/** Table rules and underlines often touch letters. Their blurred edges go with them. */
function clearRules(dark: Uint8Array, width: number, em: number): void {
  const height = dark.length / width
  const longest = RULE * em
  const edge = Math.ceil(SPECK * em)
  const rules: Rect[] = []
  for (let y = 0; y < height; y++)
    for (let x = 0, run = 0; x <= width; x++)
      if (x < width && dark[y * width + x]) run++
      else {
        if (run > longest) rules.push({ x: x - run, y: y - edge, w: run, h: 2 * edge + 1 })
        run = 0
      }
  for (let x = 0; x < width; x++)
    for (let y = 0, run = 0; y <= height; y++)
      if (y < height && dark[y * width + x]) run++
      else {
        if (run > longest) rules.push({ x: x - edge, y: y - run, w: 2 * edge + 1, h: run })
        run = 0
      }
  for (const { x, y, w, h } of rules)
    for (let row = Math.max(0, y); row < Math.min(height, y + h); row++)
      dark.fill(0, row * width + Math.max(0, x), row * width + Math.min(width, x + w))
}

/** 1 for each pixel that differs from the word's paper, between two columns of the strip. */
function inkIn(
  { luma, w, h, base, em }: Strip,
  left: number,
  right: number,
  word: Span
): Uint8Array | null {
  const width = right - left
  const [top, bottom] = [Math.floor(base - em), Math.ceil(base + (ROW - TALL) * em)]
  const histogram = new Uint32Array(256)
  let count = 0
  for (let y = top; y < bottom; y++)
    for (let x = Math.max(left, word.from | 0); x < Math.min(right, word.to); x++, count++)
      histogram[luma[y * w + x]]++
  const paper = quantile(histogram, 0.5)
  const [darkest, lightest] = [quantile(histogram, INK_SHARE), quantile(histogram, 1 - INK_SHARE)]
  // Letters on a dark band are lighter than their paper.
  const depth = lightest - paper > paper - darkest ? lightest - paper : darkest - paper
  if (!count || Math.abs(depth) < LEAST_CONTRAST) return null
  const dark = new Uint8Array(width * h)
  for (let y = 0, at = 0; y < h; y++)
    for (let x = left; x < right; x++, at++)
      dark[at] = (luma[y * w + x] - paper) / depth > INK_FROM ? 1 : 0
  return dark
}

/** The word whose box holds most of a mark, or is so near that the mark is one of its letters. */
function ownerOf({ from, to }: Omit<Span, 'text'>, words: Span[], em: number): number {
  let [owner, most] = [-1, -LETTER_GAP * em]
  for (const [i, word] of words.entries()) {
    const shared = Math.min(to, word.to) - Math.max(from, word.from)
    if (shared > most) [owner, most] = [i, shared]
  }
  return owner
}

/** The baseline's row: most letters stand on it, and the lower edges of the others are farther away. */
function baselineOf({ base, em }: Strip, inks: Ink[]): number {
  const feet = inks
    .flatMap(ink => ink.marks)
    .flatMap(({ y, h }) => (h >= LETTER * em ? y + h : []))
    .filter(foot => Math.abs(foot - base) < ON_LINE * em)
  return median(feet) ?? base
}

/** Each word's size in pixels: the line's, unless it is clearly set in another. */
function sizesOf({ em }: Strip, inks: Ink[], base: number): number[] {
  const own = inks.map(ink => {
    const letters = ink.text.replace(/[^\p{L}\p{N}]/gu, '')
    const tops = ink.marks.filter(({ h }) => h >= LETTER * em).map(({ y }) => y)
    if (!letters || !tops.length) return null
    const rise = base - Math.min(...tops)
    // A word that was read with another line's may stand below this one.
    if (rise <= 0) return null
    const isTall = IS_TALL.test(letters)
    if (!isTall && !IS_SMALL.test(ink.text)) return null
    return { isTall, size: rise / (isTall ? TALL : SMALL), letters: letters.length }
  })
  const sure = own.filter(it => it?.isTall)
  const telling = (sure.length ? sure : own).flatMap(it =>
    it ? (Array(it.letters).fill(it.size) as number[]) : []
  )
  const size = median(telling) ?? em
  return own.map(it => (it && Math.abs(it.size / size - 1) > OTHER_SIZE ? it.size : size))
}

/** In page points: lines of nearly one size are set in one, as type mostly is in whole points. */
function usualSizes(lines: Fitted[], scale: number): (size: number) => number {
  const all = lines
    .flatMap(({ sizes, inks }) => sizes.map((size, i) => ({ size, n: inks[i].text.length })))
    .sort((a, b) => a.size - b.size)
  const usual = new Map<number, number>()
  while (all.length) {
    // The span of sizes that has the most letters.
    let best = { from: 0, to: 1, count: -1 }
    for (let from = 0, to = 0, count = 0; from < all.length; count -= all[from++].n) {
      while (to < all.length && all[to].size <= (1 + 2 * SAME_SIZE) * all[from].size)
        count += all[to++].n
      if (count > best.count) best = { from, to, count }
    }
    const same = all.splice(best.from, best.to - best.from)
    const middle = median(same.flatMap(({ size, n }) => Array(n + 1).fill(size) as number[]))!
    const points = middle / scale
    const step = points < SMALL_TYPE ? 0.5 : 1
    for (const { size } of same) usual.set(size, Math.max(1, step * Math.round(points / step)))
  }
  return size => usual.get(size)!
}

interface Measured {
  /** The box of its ink, upright. */
  box: Rect
  /** In points along and across a level baseline, from its ink's corners. */
  from: number
  to: number
  base: number
  above: number
  below: number
  size: number
}

/** The direction in which a line's words are set: one that slopes a little has level ones, each a step higher or lower. */
function directionOf({ angle }: Fitted) {
  const quarter = quarterOf(angle)
  // Readers of text take words apart that slope themselves.
  const own = Math.abs(angle - quarter) < STEEP ? quarter : angle
  const radians = (own * Math.PI) / 180
  return { angle: own, cos: Math.cos(radians), sin: Math.sin(radians) }
}

function measure(line: Fitted, scale: number, sizeOf: (size: number) => number): Measured[] {
  const { inks, base, sizes, toPage, angle } = line
  const { cos, sin } = directionOf(line)
  const acrossOf = ({ x, y }: Point) => x * sin + y * cos
  return inks.map(({ from, to, top, bottom }, i) => {
    const corners = [from, to].flatMap(x => [top, bottom].map(y => toPage(x, y)))
    const along = corners.map(({ x, y }) => x * cos - y * sin)
    const across = corners.map(acrossOf)
    const own = acrossOf(toPage((from + to) / 2, base))
    const middle = toPage((from + to) / 2, (top + bottom) / 2)
    const [length, height] = [(to - from) / scale, (bottom - top) / scale]
    const [w, h] = quarterOf(angle) % 180 ? [height, length] : [length, height]
    return {
      box: { x: middle.x - w / 2, y: middle.y - h / 2, w, h },
      from: Math.min(...along),
      to: Math.max(...along),
      base: own,
      above: own - Math.min(...across),
      below: Math.max(...across) - own,
      size: sizeOf(sizes[i])
    }
  })
}

/** How large each size must be set for its words to hold their ink: on a crooked page, that takes more. */
function roomFor(words: Measured[]): Map<number, number> {
  const needs = new Map<number, number[]>()
  for (const { above, below, size } of words)
    needs.set(size, [...(needs.get(size) ?? []), (above + below) / (GLYPH.ascent + GLYPH.descent)])
  const enlarged = (size: number, all: number[]) => {
    const most = all.sort((a, b) => a - b)[Math.floor(NEARLY_ALL * (all.length - 1))]
    return Math.min(LARGER * size, Math.max(size, Math.ceil(2 * most) / 2))
  }
  return new Map(Array.from(needs, ([size, all]) => [size, enlarged(size, all)]))
}

function placesOf(line: Fitted, measured: Measured[], room: Map<number, number>) {
  const { angle, cos, sin } = directionOf(line)
  const words = measured.map(word => ({ ...word, size: room.get(word.size)! }))
  const deepest = Math.max(...words.map(({ below, size }) => below / size))
  const lower = Math.min(LOWER, Math.max(0, deepest - GLYPH.descent))
  return words.map(({ box, size, ...word }, i): WordPlace | null => {
    if (line.inks[i].isRule) return null
    const from = word.from - BEARING * size
    const base = word.base + lower * size
    const start = { x: from * cos + base * sin, y: base * cos - from * sin }
    return { ...box, baseline: { ...start, angle, length: word.to + BEARING * size - from, size } }
  })
}
