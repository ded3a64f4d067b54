// Text recognition loses and misreads figures. The engine finds in the page's picture what was passed over and what
// can't be right, and puts it line under line on a sheet, which is read once more.
import { IDENTITY, invert, type Matrix } from '../../../common/matrix'
import { doubted } from './doubts'
import { withCurrencies } from './misread-currencies'
import { withSigns } from './misread-signs'
import {
  mapResult,
  type OcrLine,
  type OcrResult,
  quarterTurns,
  withFigures,
  withWord
} from './ocr-result'
import { type PageToRead, readRows, withUnread } from './passed-over'

/** A page with fewer has no table, unless a column was passed over: lines of running text leave no room for one. */
const FEWEST_FIGURES = 3
const WORDS_OF_A_TEXT_LINE = 6

export async function withChecks(of: PageToRead, read: OcrResult): Promise<OcrResult> {
  const figures = read.words.filter(({ text }) => /\d/.test(text))
  const isText = read.words.length >= WORDS_OF_A_TEXT_LINE * read.lines.length
  const hasFigures = !isText || figures.length >= FEWEST_FIGURES
  return whileUpright(of, read, async level => {
    const all = await withUnread(of, level, !hasFigures)
    if (!hasFigures) return withCurrencies(all)
    const figures = await checkedFigures(of, all)
    return withSigns(withCurrencies(await withSums(of, figures)))
  })
}

/** Figures are compared line by line: on a page that lies on its side or upside down, as if it were turned upright. */
async function whileUpright(
  { doc, page }: PageToRead,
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

async function checkedFigures(
  { doc, page, signal }: PageToRead,
  read: OcrResult
): Promise<OcrResult> {
  signal.throwIfAborted()
  return withFigures(read, await doc.engine.call('checkFigures', doc.id, page, read.lines))
}

/** Figures that don't add up are read enlarged. Those that stay so are offered for review. */
async function withSums(of: PageToRead, read: OcrResult): Promise<OcrResult> {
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
