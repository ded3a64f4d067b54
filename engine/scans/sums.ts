// Figures that don't add up. One digit taken for another shows nowhere but in a sum: where a column's figure is all but
// one digit the sum of those above it, or a row's amount all but one digit its quantity times its price.
import { groupBy } from '../../common/group-by'
import { median } from '../../common/median'
import type { OcrWord } from '../content/content-types'
import type { OpenDocument } from '../open-document'
import type { Rect } from '../types'
import { pageSlope } from './baselines'
import { GROUPED } from './figure-signs'
import type { RecognizedLine } from './line-fit'
import { netpbm } from './netpbm'
import { type LumaPicture, pictureOf } from './picture-to-read'

/** Of each digit those that recognition takes it for. */
const ALIKE = ['689', '47', '7', '589', '19', '3689', '058', '12', '03569', '03458']
/** A sum of fewer digits may come by chance. */
const FEWEST_DIGITS = 5
/** The rows that must keep to a rule before it is one. */
const RULE = { rows: 3, share: 0.6 }
/** How much larger the figures are shown than the page was read. */
const ENLARGED = 2

interface DoubtfulFigure {
  word: OcrWord
  /** What it would be if all added up. */
  wanted: string
}

interface Figure extends DoubtfulFigure {
  /** In hundredths. */
  value: number
  row: number
}

/** Dates and versions have points, too. */
const isFigure = (text: string) => GROUPED.test(text) && /^-?[\d.,]*\d$/.test(text)

/** In hundredths. */
function amountOf(text: string): number {
  const [, whole, part = ''] = /^(.*?)(?:[.,](\d{1,2}))?$/.exec(text)!
  const value = Number(whole.replace(/\D/g, '')) * 100 + Number(part.padEnd(2, '0'))
  return /^[-−–]/.test(text) ? -value : value
}

/** The same with one other digit, or with a minus where others have one: costs are often taken off without. */
function* likeTexts(text: string, hasMinuses: boolean): Generator<string> {
  for (const [i, char] of [...text].entries())
    for (const digit of ALIKE[Number(char)] ?? '')
      yield text.slice(0, i) + digit + text.slice(i + 1)
  if (hasMinuses && !text.startsWith('-')) yield `-${text}`
}

/** The figures of which one must be wrong. Places are those of a page whose lines are level. */
export function doubtfulFigures(words: OcrWord[]): DoubtfulFigure[] {
  const figures = inRows(words.filter(({ text }) => isFigure(text)))
  const columns = inColumns(figures)
  const found = new Map<OcrWord, string>()
  /** Notes what would make the figures keep to the rule. */
  const explain = (some: Figure[], holds: (values: number[]) => boolean) => {
    const values = some.map(({ value }) => value)
    const hasMinuses = values.some(value => value < 0)
    for (const [i, { word }] of some.entries())
      for (const text of likeTexts(word.text, hasMinuses))
        if (holds(values.with(i, amountOf(text)))) found.set(word, text)
  }
  for (const column of columns)
    for (let last = 2; last < column.length; last++) {
      const isLong = column[last].word.text.replace(/\D/g, '').length >= FEWEST_DIGITS
      if (!isLong) continue
      const isSum = (values: number[]) =>
        values.at(-1) === values.slice(0, -1).reduce((sum, value) => sum + value)
      const some = column.slice(0, last + 1)
      // Below a total stand others, as of the taxes.
      if (isSum(some.map(({ value }) => value))) break
      explain(some, isSum)
    }
  const isProduct = ([count, price, amount]: number[]) =>
    Math.abs((count * price) / 100 - amount) <= 0.5
  for (const [i, counts] of columns.entries())
    for (const [k, prices] of columns.entries())
      for (const amounts of columns.slice(Math.max(i, k) + 1)) {
        if (k <= i) continue
        const rows = counts.flatMap(count => {
          const others = [prices, amounts].map(them => them.find(({ row }) => row === count.row))
          return others[0] && others[1] ? [[count, others[0], others[1]]] : []
        })
        const wrong = rows.filter(row => !isProduct(row.map(({ value }) => value)))
        const right = rows.length - wrong.length
        if (right < RULE.rows || right < RULE.share * rows.length) continue
        for (const row of wrong) explain(row, isProduct)
      }
  return Array.from(found, ([word, wanted]) => ({ word, wanted }))
}

function inRows(words: OcrWord[]): Figure[] {
  const height = median(words.map(({ h }) => h)) ?? 0
  let [row, last] = [0, Number.NEGATIVE_INFINITY]
  return words
    .toSorted((a, b) => a.y + a.h / 2 - b.y - b.h / 2)
    .map(word => {
      const middle = word.y + word.h / 2
      if (middle - last > height / 2) row++
      last = middle
      return { word, wanted: '', value: amountOf(word.text), row }
    })
}

/** From left to right, each from the top. */
function inColumns(figures: Figure[]): Figure[][] {
  const columns: { from: number; to: number; own: Figure[] }[] = []
  for (const figure of figures.toSorted((a, b) => a.word.x - b.word.x)) {
    const { x, w } = figure.word
    const last = columns.at(-1)
    if (last && x < last.to) {
      last.to = Math.max(last.to, x + w)
      last.own.push(figure)
    } else columns.push({ from: x, to: x + w, own: [figure] })
  }
  return columns.map(({ own }) =>
    [...groupBy(own, ({ row }) => row).values()]
      .flatMap(some => (some.length === 1 ? some : []))
      .sort((a, b) => a.row - b.row)
  )
}

interface CloseUp {
  /** A picture in which each of them has its own row. */
  data: Uint8Array
  /** The height of a row in pixels. */
  row: number
  ppi: number
  /** The places of the figures among the lines' words. */
  figures: { line: number; word: number; wanted: string }[]
}

/** An enlarged picture of the figures that don't add up; null if all do. */
export function figuresToReread(
  doc: OpenDocument,
  page: number,
  lines: RecognizedLine[]
): CloseUp | null {
  const slope = -Math.tan((pageSlope(lines) * Math.PI) / 180)
  const places = new Map<OcrWord, { line: number; word: number; box: Rect }>()
  for (const [line, { words }] of lines.entries())
    for (const [i, word] of words.entries())
      if (!word.angle) {
        const level = { ...word, x: word.x + slope * word.y, y: word.y - slope * word.x }
        places.set(level, { line, word: i, box: word })
      }
  const found = doubtfulFigures([...places.keys()])
  if (!found.length) return null
  const picture = pictureOf(doc, page)
  const { area } = picture
  const scale = picture.w / area.w
  const figures = found.map(({ word, wanted }) => ({ ...places.get(word)!, wanted }))
  const boxes = figures.map(({ box: { x, y, w, h } }) => ({
    ...{ x: (x - area.x) * scale, y: (y - area.y) * scale },
    ...{ w: w * scale, h: h * scale }
  }))
  const { sheet, row } = enlarged(picture, boxes)
  return {
    data: netpbm(sheet),
    row,
    ppi: 72 * scale * ENLARGED,
    figures: figures.map(({ line, word, wanted }) => ({ line, word, wanted }))
  }
}

/** The boxes under each other, with some paper round each. */
function enlarged({ luma, w: width, h: height }: LumaPicture, boxes: Rect[]) {
  const highest = Math.max(...boxes.map(({ h }) => h))
  const row = Math.ceil(2 * highest * ENLARGED)
  const w = Math.ceil((Math.max(...boxes.map(box => box.w)) + 2 * highest) * ENLARGED)
  const data = new Uint8Array(w * row * boxes.length).fill(255)
  for (const [i, box] of boxes.entries()) {
    const edge = highest / 4
    const top = box.y + box.h / 2 - highest
    const [from, to] = [highest - edge, highest + box.w + edge].map(x => Math.ceil(x * ENLARGED))
    const [first, last] = [
      row / 2 - (box.h / 2 + edge) * ENLARGED,
      row / 2 + (box.h / 2 + edge) * ENLARGED
    ]
    for (let y = Math.ceil(first); y < last; y++)
      for (let x = from; x < to; x++) {
        const [px, py] = [box.x - highest + x / ENLARGED, top + y / ENLARGED]
        const [left, above] = [Math.floor(px), Math.floor(py)]
        if (left < 0 || above < 0 || left + 1 >= width || above + 1 >= height) continue
        const at = above * width + left
        const [dx, dy] = [px - left, py - above]
        const upper = luma[at] * (1 - dx) + luma[at + 1] * dx
        const lower = luma[at + width] * (1 - dx) + luma[at + width + 1] * dx
        data[(i * row + y) * w + x] = upper * (1 - dy) + lower * dy
      }
  }
  return { sheet: { w, h: row * boxes.length, data }, row }
}
