// Words that recognition has passed over are read once more, by themselves.
import { groupBy } from '../../../common/group-by'
import type { Matrix } from '../../../common/matrix'
import { holdsCentre, inTurnedRect, intersection } from '../../../common/rects'
import type { TurnedText } from '../../../engine/scans/turned-text'
import type { Point } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { DOUBT_BELOW } from './doubts'
import {
  LONG_WORD,
  mapResult,
  type OcrLine,
  type OcrResult,
  type OcrWord,
  turned,
  withBlock,
  withLines
} from './ocr-result'
import { recognize } from './recognize'

export interface PageToRead {
  doc: Doc
  page: number
  langs: string[]
  signal: AbortSignal
}

/** What was passed over may be dirt. A lone letter or digit must be read as surely as this. */
const SURE_ALONE = 90
/** So many letters are a word, however badly it is read, if no larger share of its marks is none. */
const [FEWEST, MOST_OTHERS] = [4, 0.25]

/** The confidence below which a word may be anything. */
const HARDLY = 50

const lettersIn = (words: OcrWord[]) =>
  words.reduce((count, { text }) => count + text.replace(/[^\p{L}\p{N}]/gu, '').length, 0)

/** `isText` tells that the page has no figures that could stand alone. */
export async function withUnread(
  of: PageToRead,
  read: OcrResult,
  isText: boolean
): Promise<OcrResult> {
  const { doc, page } = of
  const unread = await doc.engine.call('unreadInk', doc.id, page, read.lines, isText)
  if (!unread) return read
  const { sheet, scale } = unread
  const misread = unread.misread.map(i => read.lines.flatMap(line => line.words)[i]!)
  const missed = sheet ? await missedLines(of, sheet, scale, misread) : []
  /** What stands in the place of words now. */
  const instead = new Map<OcrWord, OcrWord[]>()
  /** Words that need no line of their own. */
  const placed = new Set<OcrWord>()
  const all = missed.flatMap(({ words }) => words)
  const left = new Set(misread)
  for (const word of left) {
    // What shares its ink with others is one text with them.
    const old = [word]
    const own = new Set<OcrWord>()
    for (const one of old) {
      left.delete(one)
      for (const other of all) if (!own.has(other) && shares(one, other)) own.add(other)
      for (const other of left)
        if ([...own].some(it => shares(other, it))) {
          left.delete(other)
          old.push(other)
        }
    }
    const lines = missed
      .map(({ words }) => words.filter(one => own.has(one)))
      .filter(({ length }) => length)
    const isReplaced = isBetter([...own], old)
    // Of several lines, each is one of its own, and a narrow column may have been read as a line on its side.
    const areApart = lines.length > 1 || old.some(({ angle }) => angle)
    if (isReplaced)
      for (const [i, one] of old.entries()) instead.set(one, i || areApart ? [] : lines[0]!)
    if (!isReplaced || !areApart) for (const one of own) placed.add(one)
  }
  const blocks: OcrLine[][] = []
  for (const text of unread.turned) {
    const before = read.words.filter(({ x, y, w, h }) =>
      inTurnedRect(text, scale * (x + w / 2), scale * (y + h / 2))
    )
    if (2 * lettersIn(sureOf(before)) > lettersIn(before)) continue
    const lines = await readTurned(of, text, scale)
    if (!lines.length) continue
    blocks.push(lines)
    for (const word of before) instead.set(word, [])
  }
  if (!missed.length && !blocks.length) return read
  const mapped = (lines: OcrLine[], change: (word: OcrWord) => OcrWord[]) =>
    lines.flatMap(line => {
      const words = line.words.flatMap(change)
      return words.length ? { ...line, words } : []
    })
  const lines = mapped(read.lines, word => instead.get(word) ?? [word])
  const others = mapped(missed, word => (placed.has(word) ? [] : [word]))
  return blocks.reduce((all, block) => withBlock(all, block), withLines({ ...read, lines }, others))
}

const sureOf = (words: OcrWord[]) => words.filter(({ conf }) => conf >= DOUBT_BELOW)

/** The lines of the sheet's rows, in their places on the page. */
async function missedLines(
  of: PageToRead,
  sheet: { data: Uint8Array; row: number; shifts: Point[]; letters: number[] },
  scale: number,
  misread: OcrWord[]
): Promise<OcrLine[]> {
  const rows = await readRows(of, { ...sheet, ppi: 72 * scale })
  return [...rows].flatMap(([row, lines]) => {
    const shift = sheet.shifts[row]
    if (!shift) return []
    const toPage: Matrix = [1 / scale, 0, 0, 1 / scale, shift.x / scale, shift.y / scale]
    const onPage = mapResult({ words: [], lines, text: '', unread: 0 }, toPage).lines
    // Dirt and drawings are read as more or fewer letters than they have marks.
    const count = lines.flatMap(({ words }) => words.map(({ text }) => text)).join('').length
    const areLetters =
      count >= FEWEST && Math.abs(count - sheet.letters[row]!) <= MOST_OTHERS * count
    return onPage.flatMap(line => {
      const isWriting = areLetters || line.words.some(({ text }) => LONG_WORD.test(text))
      const isSure = ({ text, conf }: OcrWord) =>
        conf >= ([...text].length === 1 ? SURE_ALONE : isWriting ? 0 : DOUBT_BELOW)
      const isSurer = (word: OcrWord) =>
        misread.some(other => holdsCentre(other, word) && isBetter([word], [other]))
      const words = line.words.filter(
        word => /[\p{L}\p{N}]/u.test(word.text) && (isSure(word) || isSurer(word))
      )
      return words.length ? { ...line, words } : []
    })
  })
}

/** Whether words that were read in the place of another one say as much, and that more surely, or surely enough. */
function isBetter(words: OcrWord[], old: OcrWord[]): boolean {
  const conf = Math.min(HARDLY, ...old.map(word => word.conf))
  return 2 * lettersIn(words) >= lettersIn(old) && words.every(word => word.conf > conf)
}

/** Whether a good part of the smaller one lies in the other. */
function shares(a: OcrWord, b: OcrWord): boolean {
  const shared = intersection(a, b)
  return !!shared && shared.w * shared.h > 0.3 * Math.min(a.w * a.h, b.w * b.h)
}

async function readTurned(
  { langs, signal }: PageToRead,
  { ways, w, h, x, y, angle }: TurnedText,
  scale: number
): Promise<OcrLine[]> {
  const centre = { x: w / 2, y: h / 2 }
  let best: OcrLine[] = []
  for (const [i, data] of ways.entries()) {
    const result = await recognize(data, langs, { isBlock: true, ppi: 72 * scale, signal })
    if (lettersIn(sureOf(result.words)) <= lettersIn(sureOf(best.flatMap(({ words }) => words))))
      continue
    const quarters = Math.round(angle / 90)
    const [cos, sin] = [
      [1, 0],
      [0, 1],
      [-1, 0],
      [0, -1]
    ][(quarters + 2 * i + 4) % 4]!.map(part => part / scale) as [number, number]
    const [left, top] = [
      x / scale - cos * centre.x + sin * centre.y,
      y / scale - sin * centre.x - cos * centre.y
    ]
    const slant = angle - 90 * quarters
    const rise = Math.abs(Math.sin((slant * Math.PI) / 180))
    // As high as the boxes of words in crooked lines are.
    const higher = (word: OcrWord) => ({
      ...word,
      y: word.y - (rise * word.w) / 2,
      h: word.h + rise * word.w
    })
    const lines = result.lines.map(line => ({ ...line, words: line.words.map(higher) }))
    const level = turned({ ...result, lines }, slant, centre)
    best = mapResult(level, [cos, sin, -sin, cos, left, top]).lines
  }
  return best
}

interface RowSheet {
  data: Uint8Array
  /** The height of a row in pixels. */
  row: number
  ppi: number
}

/** The lines that stand in each row of the sheet. */
export async function readRows({ langs, signal }: PageToRead, { data, row, ppi }: RowSheet) {
  const { lines } = await recognize(data, langs, { isBlock: true, ppi, signal })
  return groupBy(lines, ({ y, h }) => Math.floor((y + h / 2) / row))
}
