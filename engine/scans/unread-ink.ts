// Words that recognition has passed over: layout analysis takes lone figures for dirt, and narrow columns for
// rules. Their ink is put together, line under line, in a picture of its own, which leaves nothing to analyse.
import type { OcrWord } from '../content/content-types'
import type { OpenDocument } from '../open-document'
import type { Point, Rect } from '../types'
import { type InkWord, signsOf, united } from './ink-words'
import type { RecognizedLine } from './line-fit'
import { netpbm } from './netpbm'
import { inkOfPage } from './page-ink'
import { type LumaPicture, pictureOf } from './picture-to-read'
import { type TurnedText, turnedTexts } from './turned-text'
import { unreadRows } from './unread-rows'

interface ReadLine extends RecognizedLine {
  words: (OcrWord & { conf: number })[]
}

interface UnreadInk {
  /** Pixels for each point of the page. */
  scale: number
  /** Null where only turned text was passed over. */
  sheet: Sheet | null
  /** Among all of the lines' words, those that may have been read out of two lines at once, as a label's beside its figures. */
  misread: number[]
  /** In pixels of the page. */
  turned: TurnedText[]
}

interface Sheet {
  /** A picture in which each line has its own row. */
  data: Uint8Array
  /** The height of a row in pixels. */
  row: number
  /** For each row how far it must be moved to where the page has it, in pixels. */
  shifts: Point[]
  /** And how many letters its ink has. */
  letters: number[]
}

/** In heights of a digit: of letters, of what may be a line of them, and between the words of a line. */
const LETTER = [0.6, 1.7]
const HIGHEST = 2
const SPACE = 0.9
/** The share of its box that a word has been read in. */
const READ = 0.3
/** The share of its length that the words that were read in some ink cover at least. */
const COVERED = 0.5
/** In heights of a digit: what is higher may be a part of two lines. */
const TWO_LINES = 1.7
/** Confidences, from 0 to 100: of words that may be anything, and of those that are right. */
const [HARDLY, SURE] = [50, 75]
/** An address is read as surely as its worst letter. */
const LONG_WORD = /[\p{L}\p{N}@._-]{12}/u
const SEVERAL_LETTERS = /(?:[\p{L}\p{N}].*){3}/u
/** More are a drawing. */
const MOST = 150
/** In heights of its line: a character that is wider stands where several letters are. */
const WIDEST = 1.6
/** In heights of a digit: the paper round a line. */
const MARGIN = 1

/**
 * Null where all that looks like letters was read. Running text has no lone figures: there, only rows of letters are
 * looked for, which takes half the time.
 */
export function unreadInk(
  doc: OpenDocument,
  page: number,
  lines: ReadLine[],
  isText = false
): UnreadInk | null {
  const picture = pictureOf(doc, page)
  const { area } = picture
  const scale = picture.w / area.w
  const all = lines
    .flatMap(line => line.words)
    .map(({ text, conf, angle, x, y, w, h }) => ({
      ...{ text, conf, angle },
      ...{ x: (x - area.x) * scale, y: (y - area.y) * scale, w: w * scale, h: h * scale }
    }))
  const words = all.filter(({ angle }) => !angle)
  const isRead = ({ conf }: { conf: number }) => conf >= HARDLY
  if (isText && !hasUnreadRows(picture, words.filter(isRead))) return null
  const ink = inkOfPage(picture, words)
  if (!ink) return null
  const { digit } = ink
  const written = ink.inks.filter(it => isWriting(it, digit))
  const isGarbled = ({ text, conf }: (typeof words)[number]) =>
    conf < HARDLY && /[\p{L}\p{N}]/u.test(text) && !LONG_WORD.test(text)
  const misread = words.filter(
    word => isGarbled(word) || (word.h > TWO_LINES * digit && hasTwoLines(word, written))
  )
  const read = words.filter(word => !misread.includes(word))
  const without = (inks: InkWord[], words: Rect[]) => inks.filter(it => !isCovered(it, words))
  const sure = read.filter(({ conf }) => conf >= SURE)
  // Of slanted text, short words may seem sure, too.
  const unsure = without(
    ink.inks,
    sure.filter(({ text }) => SEVERAL_LETTERS.test(text))
  )
  const { turned, level } = turnedTexts(picture, unsure, digit, sure)
  const found = without(level, read).filter(it => isWriting(it, digit))
  const aside = all.filter(({ angle }) => angle)
  const partly = [...read, ...aside].filter(word => found.some(it => shares(it, word)))
  if (found.length > MOST) found.length = 0
  if (!found.length && !turned.length) return null
  const [x, y] = [area.x * scale, area.y * scale]
  return {
    scale,
    sheet: found.length ? sheetOf(picture, inLines(found, digit), digit, { x, y }) : null,
    misread: [...misread, ...partly].map(word => all.indexOf(word)),
    turned: turned.map(text => ({ ...text, x: text.x + x, y: text.y + y }))
  }
}

/** In a picture of half the size. */
function hasUnreadRows({ luma, w, h }: LumaPicture, words: (Rect & { text: string })[]): boolean {
  const [width, height] = [w >> 1, h >> 1]
  const small = new Uint8Array(width * height)
  for (let y = 0, at = 0; y < height; y++)
    for (let x = 0, from = 2 * y * w; x < width; x++, at++, from += 2)
      small[at] = (luma[from] + luma[from + 1] + luma[from + w] + luma[from + w + 1]) >> 2
  const read = words
    .filter(word => word.w < WIDEST * word.h * word.text.length)
    .map(({ x, y, w, h }) => ({ x: x / 2, y: y / 2, w: w / 2, h: h / 2 }))
  return unreadRows(small, width, height, read).length > 0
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

/** Of "O'Sullivan", only "van" may have been read. */
function isCovered(ink: Rect, words: Rect[]): boolean {
  const own = words.filter(word => shares(ink, word))
  const across = ({ x, w }: Rect) => Math.min(ink.x + ink.w, x + w) - Math.max(ink.x, x)
  return own.reduce((sum, word) => sum + across(word), 0) > COVERED * ink.w
}

const isWriting = ({ h, marks }: InkWord, digit: number) =>
  h < HIGHEST * digit &&
  marks.some(mark => mark.h > LETTER[0] * digit && mark.h < LETTER[1] * digit)

interface InkLine extends Rect {
  letters: number
}

/** Words that stand beside each other help to read each other. */
function inLines(inks: InkWord[], digit: number): InkLine[] {
  const lines: InkLine[] = []
  for (const ink of inks.toSorted((a, b) => a.x - b.x)) {
    const line = lines.find(
      ({ x, y, w, h }) =>
        ink.x - x - w < SPACE * digit &&
        Math.abs(y + h - ink.y - ink.h) < digit / 2 &&
        Math.max(y + h, ink.y + ink.h) - Math.min(y, ink.y) < HIGHEST * digit
    )
    const letters = signsOf(ink).length + (line?.letters ?? 0)
    if (line) Object.assign(line, united([line, ink]), { letters })
    else lines.push({ ...united([ink]), letters })
  }
  return lines.sort((a, b) => a.y - b.y)
}

/** `corner` is where the picture begins on the page. */
function sheetOf(picture: LumaPicture, rows: InkLine[], digit: number, corner: Point): Sheet {
  const margin = Math.round(MARGIN * digit)
  const row = Math.round(HIGHEST * digit) + 2 * margin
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
  const shifts = rows.map(({ x, y }, i) => ({
    x: x - margin + corner.x,
    y: y - margin - i * row + corner.y
  }))
  const letters = rows.map(line => line.letters)
  return { data: netpbm({ w, h: rows.length * row, data: sheet }), row, shifts, letters }
}
