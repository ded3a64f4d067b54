// Words that recognition has passed over: layout analysis takes lone figures for dirt, and narrow columns for
// rules. Their ink is put together, line under line, in a picture of its own, which leaves nothing to analyse.
import type { OpenDocument } from '../open-document'
import type { Rect } from '../types'
import { type InkWord, united } from './ink-words'
import type { RecognizedLine } from './line-fit'
import { netpbm } from './netpbm'
import { inkOfPage } from './page-ink'
import { type LumaPicture, pictureOf } from './picture-to-read'

interface UnreadInk {
  /** A picture in which each line has its own row. */
  data: Uint8Array
  /** The height of a row in pixels. */
  row: number
  /** Pixels for each point of the page. */
  scale: number
  /** For each row how far it must be moved to where the page has it, in pixels. */
  shifts: { x: number; y: number }[]
  /** The places of words that were read out of two lines at once, as a label's beside its figures. */
  misread: Rect[]
}

/** In heights of a digit: of letters, of what may be a line of them, and between the words of a line. */
const LETTER = [0.6, 1.7]
const HIGHEST = 2
const SPACE = 0.9
/** The share of its box that a word has been read in. */
const READ = 0.3
/** In heights of a digit: what is higher may be a part of two lines. */
const TWO_LINES = 1.7
/** More are a drawing. */
const MOST = 150
/** In heights of a digit: the paper round a line. */
const MARGIN = 1

/** Null where all that looks like letters was read. */
export function unreadInk(
  doc: OpenDocument,
  page: number,
  lines: RecognizedLine[]
): UnreadInk | null {
  const picture = pictureOf(doc, page)
  const { area } = picture
  const scale = picture.w / area.w
  const words = lines
    .flatMap(line => line.words)
    .filter(({ angle }) => !angle)
    .map(({ text, x, y, w, h }) => ({
      text,
      ...{ x: (x - area.x) * scale, y: (y - area.y) * scale, w: w * scale, h: h * scale }
    }))
  const ink = inkOfPage(picture, words)
  if (!ink) return null
  const { digit } = ink
  const written = ink.inks.filter(it => isWriting(it, digit))
  const misread = words.filter(word => word.h > TWO_LINES * digit && hasTwoLines(word, written))
  const read = words.filter(word => !misread.includes(word))
  const found = written.filter(it => !read.some(word => shares(it, word)))
  if (!found.length || found.length > MOST) return null
  const rows = inLines(found, digit)
  const margin = Math.round(MARGIN * digit)
  const row = Math.round(HIGHEST * digit) + 2 * margin
  const data = sheetOf(picture, rows, row, margin)
  const shifts = rows.map(({ x, y }, i) => ({
    x: x - margin + area.x * scale,
    y: y - margin - i * row + area.y * scale
  }))
  const back = ({ x, y, w, h }: Rect) => ({
    x: x / scale + area.x,
    y: y / scale + area.y,
    w: w / scale,
    h: h / scale
  })
  return { data, row, scale, shifts, misread: misread.map(back) }
}

/** Whether some of a word's ink stands lower than the rest. */
function hasTwoLines(word: Rect, inks: InkWord[]): boolean {
  const own = inks.filter(it => shares(it, word))
  return own.some(a =>
    own.some(b => 2 * (Math.min(a.y + a.h, b.y + b.h) - Math.max(a.y, b.y)) < Math.min(a.h, b.h))
  )
}

function shares(a: Rect, b: Rect): boolean {
  const across = Math.min(a.x + a.w, b.x + b.w) - Math.max(a.x, b.x)
  const down = Math.min(a.y + a.h, b.y + b.h) - Math.max(a.y, b.y)
  return across > READ * Math.min(a.w, b.w) && down > READ * Math.min(a.h, b.h)
}

const isWriting = ({ h, marks }: InkWord, digit: number) =>
  h < HIGHEST * digit &&
  marks.some(mark => mark.h > LETTER[0] * digit && mark.h < LETTER[1] * digit)

/** Words that stand beside each other help to read each other. */
function inLines(inks: Rect[], digit: number): Rect[] {
  const lines: Rect[] = []
  for (const ink of inks.toSorted((a, b) => a.x - b.x)) {
    const line = lines.find(
      ({ x, y, w, h }) =>
        ink.x - x - w < SPACE * digit &&
        Math.abs(y + h - ink.y - ink.h) < digit / 2 &&
        Math.max(y + h, ink.y + ink.h) - Math.min(y, ink.y) < HIGHEST * digit
    )
    if (line) Object.assign(line, united([line, ink]))
    else lines.push({ x: ink.x, y: ink.y, w: ink.w, h: ink.h })
  }
  return lines.sort((a, b) => a.y - b.y)
}

function sheetOf(picture: LumaPicture, rows: Rect[], row: number, margin: number): Uint8Array {
  const w = Math.max(...rows.map(line => line.w)) + 2 * margin
  const sheet = new Uint8Array(w * rows.length * row).fill(255)
  const edge = Math.ceil(margin / 8)
  for (const [i, { x, y, w: length, h }] of rows.entries()) {
    const left = Math.max(0, x - edge)
    for (let line = Math.max(0, y - edge); line < Math.min(picture.h, y + h + edge); line++) {
      const from = line * picture.w
      const tones = picture.luma.subarray(
        from + left,
        from + Math.min(picture.w, x + length + edge)
      )
      sheet.set(tones, (i * row + margin + line - y) * w + margin + left - x)
    }
  }
  return netpbm({ w, h: rows.length * row, data: sheet })
}
