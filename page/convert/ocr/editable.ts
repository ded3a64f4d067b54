// Editable scans: the words are painted out of the page's pictures and typed again as real text.
// A word that recognition was unsure of stays as it was scanned, under invisible text.
import { median } from '../../../common/median'
import type { Color } from '../../../engine/scans/painting-out'
import type { RecognizedPage, TypedRun } from '../../../engine/scans/recognized-text'
import type { PageInfo, Point } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { textFonts } from '../../edit/fonts/prepare'
import { DOUBT_BELOW } from './doubts'
import { angleOf, type OcrLine, type OcrResult, type OcrWord } from './ocr-result'

export type EditableStyle = 'sans' | 'serif'

/** Lines whose size is this close to the body's are set in the body's size. */
const SAME_SIZE = 0.3
const SMALLEST = 4
/** A wider gap, in font sizes, parts the cells of a table. */
const WIDEST_SPACE = 1.2
/** Degrees of slope that are only noise in a baseline. */
const LEVEL = 0.35
/** Degrees of skew from which the page is straightened, since Edit text takes only level lines. */
const CROOKED = 1
/** Scripts that are written without spaces, in which Tesseract finds "words" nevertheless. */
const UNSPACED = '[\\p{scx=Han}\\p{scx=Hiragana}\\p{scx=Katakana}\\p{scx=Thai}]'
const FALSE_SPACE = new RegExp(`(?<=${UNSPACED}) (?=${UNSPACED})`, 'gu')

/** What makes the page editable, for `putRecognized`. `result` is in page points. */
export async function retypedLayer(
  doc: Doc,
  page: number,
  { words, lines, unread }: OcrResult,
  style: EditableStyle
): Promise<Omit<RecognizedPage, 'page' | 'hasHidden'>> {
  const { engine, id } = doc
  const sure = words.filter(({ conf }) => conf >= DOUBT_BELOW)
  const font = style === 'serif' ? 'Times-Roman' : 'Helvetica'
  const typeface = { ...(await textFonts(engine, sure)), font }
  const texts = sure.map(({ text }) => text)
  const hasGlyphs = await engine.call('canType', typeface, texts)
  const typed = sure.filter((_, i) => hasGlyphs[i])
  const spared = [...unread, ...words.filter(word => !typed.includes(word))]
  const { pictures, inks } = await engine.call('paintOut', id, page, typed, spared)
  const inkOf = new Map(typed.map((word, i) => [word, inks[i] ?? null]))
  const text = runsOf(lines, inkOf)
  const runs = text.filter(item => 'width' in item)
  const skew = median(runs.map(({ angle }) => skewOf(angle))) ?? 0
  if (Math.abs(skew) < CROOKED) return { text, typeface, pictures }
  // So that they come out exactly level.
  for (const run of runs) {
    const off = skewOf(run.angle) - skew
    if (Math.abs(off) < LEVEL) run.angle += off
  }
  return { text, typeface, pictures, skew }
}

/** How far a baseline is turned clockwise from the nearest quarter turn. */
const skewOf = (angle: number) => 90 * Math.round(angle / 90) - angle

/** Where a word is once its page has been straightened about its centre. */
export function straightened(word: OcrWord, skew: number, { w, h }: PageInfo): OcrWord {
  const [cos, sin] = [Math.cos((skew * Math.PI) / 180), Math.sin((skew * Math.PI) / 180)]
  const [dx, dy] = [word.x + (word.w - w) / 2, word.y + (word.h - h) / 2]
  return { ...word, x: word.x + dx * (cos - 1) + dy * sin, y: word.y - dx * sin + dy * (cos - 1) }
}

/** In reading order: runs of the words that have an ink, and the other words as they are. */
export function runsOf(lines: OcrLine[], inks: Map<OcrWord, Color | null>): (TypedRun | OcrWord)[] {
  const body = median(lines.map(({ size }) => size)) ?? 10
  return lines.flatMap(line => {
    const own = Math.abs(line.size - body) < SAME_SIZE * body ? body : line.size
    const size = Math.max(SMALLEST, Math.round(Math.min(own, roomFor(line, lines)) * 10) / 10)
    const groups: OcrWord[][] = []
    for (const word of line.words) {
      const last = groups.at(-1)?.at(-1)
      if (last && inks.get(last) && inks.get(word) && gap(line, last, word) <= WIDEST_SPACE * size)
        groups.at(-1)!.push(word)
      else groups.push([word])
    }
    return groups.map(words => {
      const colors = words.flatMap(word => [inks.get(word)].filter(ink => !!ink))
      return colors.length ? runOf(line, words, size, colors) : words[0]!
    })
  })
}

/** The distance to the nearest line over or under this one: in a larger size they would overlap. */
function roomFor(line: OcrLine, lines: OcrLine[]): number {
  const [cos, sin] = direction(line)
  const [start] = line.baseline
  const along = ({ x, y }: Point) => (x - start.x) * cos + (y - start.y) * sin
  const across = ({ x, y }: Point) => (y - start.y) * cos - (x - start.x) * sin
  const distances = lines
    .filter(({ baseline: [from, to] }) => along(to) > 0 && along(from) < along(line.baseline[1]))
    .map(({ baseline: [from, to] }) => Math.abs(across(from) + across(to)) / 2)
  // What is nearer still is the line itself, or a speck that was taken for a line.
  return Math.min(...distances.filter(distance => distance > line.size / 2))
}

function runOf(line: OcrLine, words: OcrWord[], size: number, inks: Color[]): TypedRun {
  const ends = words.flatMap(word => spanOf(line, word))
  const [from, to] = [Math.min(...ends), Math.max(...ends)]
  const [cos, sin] = direction(line)
  const angle = angleOf(line.baseline)
  const quarter = 90 * Math.round(angle / 90)
  const isLevel = Math.abs(angle - quarter) < LEVEL
  const [start] = line.baseline
  const channel = (i: number) => Math.round(median(inks.map(ink => ink[i]!))!)
  return {
    text: words
      .map(({ text }) => text)
      .join(' ')
      .replace(FALSE_SPACE, ''),
    x: start.x + from * cos,
    y: isLevel && quarter % 180 === 0 ? line.base : start.y + from * sin,
    width: to - from,
    size,
    angle: isLevel ? quarter : angle,
    color: `#${[0, 1, 2].map(i => channel(i).toString(16).padStart(2, '0')).join('')}`
  }
}

function direction({ baseline }: OcrLine): [cos: number, sin: number] {
  const radians = (angleOf(baseline) * Math.PI) / 180
  return [Math.cos(radians), -Math.sin(radians)]
}

/** How far along the baseline the word begins and ends. */
function spanOf(line: OcrLine, { x, y, w, h, angle }: OcrWord): [number, number] {
  const [cos, sin] = direction(line)
  const [start] = line.baseline
  const middle = (x + w / 2 - start.x) * cos + (y + h / 2 - start.y) * sin
  const half = (angle % 180 ? h : w) / 2
  return [middle - half, middle + half]
}

/** Either may be the left one: lines run from right to left too. */
function gap(line: OcrLine, a: OcrWord, b: OcrWord): number {
  const [[a0, a1], [b0, b1]] = [spanOf(line, a), spanOf(line, b)]
  return Math.max(b0 - a1, a0 - b1)
}
