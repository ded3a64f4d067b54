// Text recognition loses and misreads figures. The engine finds in the page's picture what was passed over and what
// can't be right, and puts it line under line on a sheet, which is read once more.
import { groupBy } from '../../../common/group-by'
import { IDENTITY, invert, type Matrix } from '../../../common/matrix'
import { overlaps } from '../../../common/rects'
import type { Doc } from '../../core/document/doc'
import { DOUBT_BELOW, doubted } from './doubts'
import { withCurrencies } from './misread-currencies'
import { withSigns } from './misread-signs'
import {
  LONG_WORD,
  mapResult,
  type OcrLine,
  type OcrResult,
  type OcrWord,
  quarterTurns,
  withFigures,
  withLines,
  withWord
} from './ocr-result'
import { recognize } from './recognize'

interface Page {
  doc: Doc
  page: number
  langs: string[]
  signal: AbortSignal
}

/** What was passed over may be dirt. A lone letter or digit must be read as surely as this. */
const SURE_ALONE = 90
/** A page with fewer has no table, unless a column was passed over: lines of running text leave no room for one. */
const FEWEST_FIGURES = 3
const WORDS_OF_A_TEXT_LINE = 6

export async function withChecks(of: Page, read: OcrResult): Promise<OcrResult> {
  const figures = read.words.filter(({ text }) => /\d/.test(text))
  const isText = read.words.length >= WORDS_OF_A_TEXT_LINE * read.lines.length
  if (isText && figures.length < FEWEST_FIGURES) return withCurrencies(read)
  return whileUpright(of, read, async level => {
    const figures = await checkedFigures(of, await withUnread(of, level))
    return withSigns(withCurrencies(await withSums(of, figures)))
  })
}

/** Figures are compared line by line: on a page that lies on its side or upside down, as if it were turned upright. */
async function whileUpright(
  { doc, page }: Page,
  read: OcrResult,
  check: (level: OcrResult) => Promise<OcrResult>
): Promise<OcrResult> {
  const turns = quarterTurns(read)
  if (!turns) return check(read)
  const { w, h } = doc.pages[page]!
  const matrix = [IDENTITY, [0, 1, -1, 0, h, 0], [-1, 0, 0, -1, w, h], [0, -1, 1, 0, 0, w]][
    turns
  ] as Matrix
  await doc.engine.call('turnPicture', doc.id, page, turns)
  try {
    return mapResult(await check(mapResult(read, matrix)), invert(matrix))
  } finally {
    await doc.engine.call('turnPicture', doc.id, page, 0)
  }
}

async function checkedFigures({ doc, page, signal }: Page, read: OcrResult): Promise<OcrResult> {
  signal.throwIfAborted()
  return withFigures(read, await doc.engine.call('checkFigures', doc.id, page, read.lines))
}

interface Sheet {
  data: Uint8Array
  /** The height of a row in pixels. */
  row: number
  ppi: number
}

/** The lines that stand in each row of the sheet. */
async function readRows({ langs, signal }: Page, { data, row, ppi }: Sheet) {
  const { lines } = await recognize(data, langs, { isBlock: true, ppi, signal })
  return groupBy(lines, ({ y, h }) => Math.floor((y + h / 2) / row))
}

/** With the words that were passed over. */
async function withUnread(of: Page, read: OcrResult): Promise<OcrResult> {
  const { doc, page } = of
  const unread = await doc.engine.call('unreadInk', doc.id, page, read.lines)
  if (!unread) return read
  const { scale, shifts, misread } = unread
  const rows = await readRows(of, { ...unread, ppi: 72 * scale })
  const missed = [...rows].flatMap(([row, lines]) => {
    const shift = shifts[row]
    if (!shift) return []
    const found = lines.flatMap((line): OcrLine[] => {
      const isWriting = line.words.some(({ text }) => LONG_WORD.test(text))
      const least = isWriting ? 0 : DOUBT_BELOW
      const words = line.words.filter(
        ({ text, conf }) =>
          conf >= ([...text].length > 1 ? least : SURE_ALONE) && /[\p{L}\p{N}]/u.test(text)
      )
      return words.length ? [{ ...line, words }] : []
    })
    const toPage: Matrix = [1 / scale, 0, 0, 1 / scale, shift.x / scale, shift.y / scale]
    return mapResult({ words: [], lines: found, text: '', unread: 0 }, toPage).lines
  })
  if (!missed.length) return read
  const isReplaced = (word: OcrWord) =>
    misread.some(
      place =>
        Math.abs(place.x - word.x) < 0.01 &&
        Math.abs(place.y - word.y) < 0.01 &&
        missed.some(line => line.words.some(one => overlaps(one, place)))
    )
  const lines = read.lines.flatMap(line => {
    const words = line.words.filter(word => !isReplaced(word))
    return words.length ? { ...line, words } : []
  })
  return withLines({ ...read, lines }, missed)
}

/** Figures that don't add up are read enlarged. Those that stay so are offered for review. */
async function withSums(of: Page, read: OcrResult): Promise<OcrResult> {
  const { doc, page } = of
  const reread = (lines: OcrLine[]) => doc.engine.call('figuresToReread', doc.id, page, lines)
  const doubtful = await reread(read.lines)
  if (!doubtful) return read
  const rows = await readRows(of, doubtful)
  const textOf = (row: number) => (rows.get(row) ?? []).map(({ text }) => text).join('')
  const [right, ...others] = doubtful.figures.filter(({ wanted }, i) => textOf(i) === wanted)
  // Two at once would make another sum.
  const mended =
    right && !others.length
      ? withWord(read, right, word => ({ ...word, text: right.wanted }))
      : read
  const left = mended === read ? doubtful : await reread(mended.lines)
  return (left?.figures ?? []).reduce((result, at) => withWord(result, at, doubted), mended)
}
