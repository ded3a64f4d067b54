// The rows of pages as CSV and as a workbook.
import type { PageSource } from '../../../../engine/layout/source-types'
import { toCsv as csvOf, type Table } from '../../../core/tables/csv'
import { writeWorkbook } from '../../../core/tables/xlsx-writer'
import { pageRows } from '../../layout/page-rows'
import type { WriterOptions } from '../kinds'

/** Whole groups of thousands only: "1,5" may be one and a half. */
const DIGITS = /^(?:0|[1-9]\d*|[1-9]\d{0,2}([, ])\d{3}(?:\1\d{3})*)?(?:\.\d+)?$/
/** Printed tables often have an en dash for a minus sign. */
const AMOUNT = /^([-−–]?) ?\$? ?(\(?)\$? ?([\d,. ]*\d) ?(%?)(\)?) ?(%?)$/
/** Spreadsheet programs keep no more. */
const MOST_DIGITS = 15

/** The number that a printed amount stands for: "(1,200.50)", "$1,000", "12%". Null for other text. */
export function amountOf(text: string): number | null {
  const [, minus, open, figure, inner, close, outer] = AMOUNT.exec(text.trim()) ?? []
  if (!figure || !DIGITS.test(figure) || !open !== !close || (minus && open) || (inner && outer))
    return null
  const plain = figure.replace(/[, ]/g, '')
  if (plain.replace('.', '').length > MOST_DIGITS) return null
  return Number(`${minus || open ? '-' : ''}${plain}${inner || outer ? 'e-2' : ''}`)
}

const withEmptyRowsBetween = (tables: Table[]): Table =>
  tables.flatMap((rows, i) => (i ? [[], ...rows] : rows))

export function toCsv(sources: PageSource[]): string {
  const rows = withEmptyRowsBetween(
    sources.map(source => pageRows(source)).filter(rows => rows.length)
  )
  const width = rows.reduce((most, row) => Math.max(most, row.length), 1)
  return csvOf(
    (rows.length ? rows : [[]]).map(row => Array.from({ length: width }, (_, i) => row[i] ?? ''))
  )
}

export function toXlsx(sources: PageSource[], { oneSheet }: WriterOptions): Uint8Array {
  const sheets = sources.map(source => ({ name: `Page ${source.i + 1}`, rows: pageRows(source) }))
  const all = () => [{ name: 'PDF', rows: withEmptyRowsBetween(sheets.map(({ rows }) => rows)) }]
  return writeWorkbook(oneSheet ? all() : sheets, amountOf)
}
