// What text recognition read in a picture, and how Tesseract's blocks become that.
import { apply, IDENTITY, type Matrix, meanScale } from '../../../common/matrix'
import type { WordPlace } from '../../../engine/scans/line-fit'
import type { Point, Rect } from '../../../engine/types'

export interface OcrWord extends Rect {
  text: string
  /** Tesseract's confidence, 0 to 100. */
  conf: number
  /** The quarter turn of its baseline in degrees, counter-clockwise. */
  angle: number
}

export interface OcrLine extends Rect {
  text: string
  /** The y of the baseline's middle. */
  base: number
  /** Its two ends, from left to right for someone who reads the line. */
  baseline: [Point, Point]
  /** The row height: from the descenders to the ascenders. */
  size: number
  words: OcrWord[]
}

/** Everything is in reading order, and in pixels of the picture. */
export interface OcrResult {
  words: OcrWord[]
  lines: OcrLine[]
  /** Also holds the words that are left out of `words`. */
  text: string
  /** How many words that are. */
  unread: number
}

export interface Ends {
  x0: number
  y0: number
  x1: number
  y1: number
}

export interface TesseractLine {
  words: { text: string; confidence: number; bbox: Ends }[]
  baseline?: Ends & { has_baseline?: boolean }
  rowAttributes?: { rowHeight: number }
}

interface TesseractBlock {
  paragraphs: { lines: TesseractLine[] }[]
}

const LEAST_CONFIDENCE = 25
const SURE = 75
/** A single one may be a bullet or a tick box. */
const SEVERAL_LETTERS = /[\p{L}\p{N}].*[\p{L}\p{N}]/u
/** No speck looks like this. An address is read as surely as its worst letter. */
export const LONG_WORD = /[\p{L}\p{N}@._-]{12}/u
/** In heights of a word, for each of its characters: what is longer is a piece of a rule. */
const LONGEST = 5
/** Shares of a line's height, for lines that report no baseline or row height. */
const DESCENT = 0.22
const ROW_HEIGHT = 1.1

/** Whether letters were read out of a rule, which is much flatter than they are. */
const isRule = (text: string, { x0, y0, x1, y1 }: Ends) =>
  /[\p{L}\p{N}]/u.test(text) && x1 - x0 > LONGEST * text.trim().length * (y1 - y0)

/** In heights of the words below: a line that was read together with the upper halves of the next one. */
const DOUBLE = [1.5, 2.6] as const
/** In heights of the words above: a line that was read together with their feet, as small type is beside figures. */
const FEET = 0.5

/** Whether it is read a second time, out of its own line and the blank above it, or as a part of the line below. */
const isReadTwice = (word: OcrWord, others: OcrWord[]) =>
  others.some(({ x, y, w, h }) => {
    const isDouble = word.h > DOUBLE[0] * h && word.h < DOUBLE[1] * h
    if (!isDouble && word.h > FEET * h) return false
    const across = Math.min(x + w, word.x + word.w) - Math.max(x, word.x)
    const down = Math.min(y + h, word.y + word.h) - Math.max(y, word.y)
    return across > 0 && down > 0 && 2 * across * down > Math.min(w * h, word.w * word.h)
  })

/** `isText` tells that the picture shows letters, which aren't left out then, however badly they were read. */
export function resultOf(blocks: TesseractBlock[], text: string, isText = false): OcrResult {
  const read: { words: OcrWord[]; line: TesseractLine }[] = []
  let unread = 0
  for (const line of blocks.flatMap(block => block.paragraphs).flatMap(({ lines }) => lines)) {
    const words: OcrWord[] = []
    const isWriting =
      isText || isMostlySure(line) || line.words.some(({ text }) => LONG_WORD.test(text))
    for (const { text, confidence: conf, bbox } of line.words) {
      if (!text.trim() || isRule(text, bbox)) continue
      if (conf < LEAST_CONFIDENCE && !(isWriting && SEVERAL_LETTERS.test(text))) unread++
      else words.push({ ...rectOf(bbox), text: text.trim(), conf, angle: 0 })
    }
    read.push({ words, line })
  }
  const lines = read.flatMap(({ words, line }) => {
    const others = read.flatMap(other => (other.words === words ? [] : other.words))
    const own = words.filter(word => !isReadTwice(word, others))
    return own.length ? lineOf(own, line) : []
  })
  return mapResult({ words: [], lines, text, unread }, IDENTITY)
}

/** What stands among well-read words is no speck: left out, it would be missing in every copy. */
function isMostlySure({ words }: TesseractLine): boolean {
  const written = words.filter(({ text }) => /[\p{L}\p{N}]/u.test(text))
  return 2 * written.filter(({ confidence }) => confidence >= SURE).length >= written.length
}

function lineOf(words: OcrWord[], { baseline, rowAttributes }: TesseractLine): OcrLine {
  const box = rectOf({
    x0: Math.min(...words.map(({ x }) => x)),
    y0: Math.min(...words.map(({ y }) => y)),
    x1: Math.max(...words.map(({ x, w }) => x + w)),
    y1: Math.max(...words.map(({ y, h }) => y + h))
  })
  const guess = box.y + (1 - DESCENT) * box.h
  const { x0, y0, x1, y1 } =
    baseline && baseline.has_baseline !== false && baseline.y0 > 0
      ? baseline
      : { x0: box.x, y0: guess, x1: box.x + box.w, y1: guess }
  const rowHeight = rowAttributes?.rowHeight ?? 0
  return {
    ...box,
    text: words.map(({ text }) => text).join(' '),
    base: (y0 + y1) / 2,
    baseline: [
      { x: x0, y: y0 },
      { x: x1, y: y1 }
    ],
    size: rowHeight > 0 ? rowHeight : ROW_HEIGHT * box.h,
    words
  }
}

function rectOf({ x0, y0, x1, y1 }: Ends): Rect {
  return { x: Math.min(x0, x1), y: Math.min(y0, y1), w: Math.abs(x1 - x0), h: Math.abs(y1 - y0) }
}

/** Whether a line that goes on would reach this word. */
function leadsTo({ baseline: [from, to] }: OcrLine, { x, y, w, h }: Rect): boolean {
  const slope = to.x > from.x ? (to.y - from.y) / (to.x - from.x) : 0
  return Math.abs(from.y + slope * (x + w / 2 - from.x) - y - h) < h / 2
}

/** The result with its lines' words as `checkFigures` tells them, and those that were missed in their rows. */
export function withFigures(
  result: OcrResult,
  checked: { lines: OcrWord[][]; missed: OcrWord[] }
): OcrResult {
  const lines = result.lines.flatMap((line, i) => {
    const words = checked.lines[i]!
    return words.length ? { ...line, words, text: words.map(({ text }) => text).join(' ') } : []
  })
  const missed = checked.missed.map((word): OcrLine => {
    const { x, y, w, h, text } = word
    const baseline: OcrLine['baseline'] = [
      { x, y: y + h },
      { x: x + w, y: y + h }
    ]
    return { x, y, w, h, text, baseline, base: y + h, size: ROW_HEIGHT * h, words: [word] }
  })
  return withLines({ ...result, lines }, missed)
}

/** The result with lines that were read later, each behind the one that leads to it. */
export function withLines(result: OcrResult, added: OcrLine[]): OcrResult {
  const words = result.lines.flatMap(line => line.words)
  return added.reduce(
    (all, line) => {
      const before = all.lines.findLastIndex(one => one.x < line.x && leadsTo(one, line.words[0]!))
      return withBlock(all, [line], before + 1)
    },
    { ...result, words }
  )
}

/** The result with lines that belong together: at a place of their own, or as high as the first of them. */
export function withBlock(result: OcrResult, block: OcrLine[], place = 0): OcrResult {
  const lines = [...result.lines]
  const at = place || lines.findIndex(one => one.y > block[0]!.y)
  lines.splice(at < 0 ? lines.length : at, 0, ...block)
  const text = [result.text, ...block.map(line => line.text)].join('\n')
  return { ...result, lines, words: lines.flatMap(line => line.words), text }
}

/** The result with another word in the place of one of a line's. */
export function withWord(
  result: OcrResult,
  at: { line: number; word: number },
  change: (word: OcrWord) => OcrWord
): OcrResult {
  const line = result.lines[at.line]!
  const words = line.words.with(at.word, change(line.words[at.word]!))
  const text = words.map(word => word.text).join(' ')
  const lines = result.lines.with(at.line, { ...line, words, text })
  return { ...result, lines, words: lines.flatMap(own => own.words) }
}

/** Degrees from the x axis, counter-clockwise. */
function angleOf([from, to]: [Point, Point]): number {
  return (Math.atan2(from.y - to.y, to.x - from.x) * 180) / Math.PI
}

/** The result in another space, which may be scaled and turned by quarters. */
export function mapResult(result: OcrResult, matrix: Matrix): OcrResult {
  const point = (at: Point): Point => {
    const [x, y] = apply(matrix, at.x, at.y)
    return { x, y }
  }
  const rect = ({ x, y, w, h }: Rect): Rect => {
    const [[x0, y0], [x1, y1]] = [apply(matrix, x, y), apply(matrix, x + w, y + h)]
    return rectOf({ x0, y0, x1, y1 })
  }
  const lines = result.lines.map((line): OcrLine => {
    const baseline: OcrLine['baseline'] = [point(line.baseline[0]), point(line.baseline[1])]
    const angle = (90 * Math.round(angleOf(baseline) / 90) + 360) % 360
    return {
      ...rect(line),
      text: line.text,
      base: (baseline[0].y + baseline[1].y) / 2,
      baseline,
      size: line.size * meanScale(matrix),
      words: line.words.map(word => ({ ...word, ...rect(word), angle }))
    }
  })
  const words = lines.flatMap(line => line.words)
  return { ...result, words, lines }
}

/** By how many clockwise quarter turns most of the text would stand upright. */
export function quarterTurns({ words }: OcrResult): number {
  const letters = [0, 0, 0, 0]
  for (const { text, angle } of words) letters[angle / 90]! += text.length
  return letters.indexOf(Math.max(...letters))
}

/** The result with the places that its words have in the picture, line by line; null for what is no word. */
export function withPlaces(result: OcrResult, places: (WordPlace | null)[][]): OcrResult {
  const lines = result.lines.map((line, i) => ({
    ...line,
    words: line.words.flatMap((word, n) => {
      const place = places[i]![n]
      return place ? { ...word, ...place } : []
    })
  }))
  return { ...result, lines, words: lines.flatMap(line => line.words) }
}

/** The result turned clockwise about a point. Boxes stay upright, round the same words. */
export function turned(result: OcrResult, degrees: number, centre: Point): OcrResult {
  if (!degrees) return result
  const lines = result.lines.map((line): OcrLine => {
    const baseline: OcrLine['baseline'] = [
      turnPoint(line.baseline[0], degrees, centre),
      turnPoint(line.baseline[1], degrees, centre)
    ]
    return {
      ...turnBox(line, degrees, centre),
      baseline,
      base: (baseline[0].y + baseline[1].y) / 2,
      words: line.words.map(word => turnBox(word, degrees, centre))
    }
  })
  return { ...result, lines, words: lines.flatMap(line => line.words) }
}

export function turnBox<Box extends Rect>(box: Box, degrees: number, centre: Point): Box {
  const { x, y, w, h } = box
  const middle = turnPoint({ x: x + w / 2, y: y + h / 2 }, degrees, centre)
  return { ...box, x: middle.x - w / 2, y: middle.y - h / 2 }
}

function turnPoint({ x, y }: Point, degrees: number, centre: Point): Point {
  const [cos, sin] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)]
  const [dx, dy] = [x - centre.x, y - centre.y]
  return { x: centre.x + dx * cos - dy * sin, y: centre.y + dx * sin + dy * cos }
}
