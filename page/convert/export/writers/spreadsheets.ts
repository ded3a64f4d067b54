// The rows of pages as CSV and as a workbook.

import { pageRows, printedTexts } from '../../../../common/layout/page-rows'
import type { PageSource } from '../../../../common/layout/source-types'
import { amountsIn, decimalSignOf } from '../../../core/tables/amounts'
import { toCsv as csvOf, type Table } from '../../../core/tables/csv'
import { signOfLanguage } from '../../../core/tables/language-sign'
import { writeWorkbook } from '../../../core/tables/xlsx-writer'
import type { WriterOptions } from '../kinds'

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

export function toXlsx(sources: PageSource[], { oneSheet, lang }: WriterOptions): Uint8Array {
  const sheets = sources.map(source => ({ name: `Page ${source.i + 1}`, rows: pageRows(source) }))
  const all = () => [{ name: 'PDF', rows: withEmptyRowsBetween(sheets.map(({ rows }) => rows)) }]
  const texts = sources.flatMap(printedTexts)
  const sign = decimalSignOf(texts) ?? signOfLanguage(texts, lang)
  return writeWorkbook(oneSheet ? all() : sheets, rows => amountsIn(rows, sign))
}
