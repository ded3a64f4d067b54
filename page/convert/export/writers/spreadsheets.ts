// The rows of pages as CSV and as a workbook.

import type { PageSource } from '../../../../common/layout/source-types'
import { amountsOnPages, type CellReader } from '../../../core/tables/amounts'
import { toCsv as csvOf, type Table } from '../../../core/tables/csv'
import { notationOf } from '../../../core/tables/decimal-signs'
import { writeWorkbook } from '../../../core/tables/xlsx-writer'
import { withWholeRows } from '../../layout/broken-rows'
import { pageRows, pageTables } from '../../layout/page-rows'
import type { WriterOptions } from '../kinds'

const withEmptyRowsBetween = (tables: Table[]): Table =>
  tables.flatMap((rows, i) => (i ? [[], ...rows] : rows))

export function toCsv(sources: PageSource[]): string {
  // Pages without rows drop out first, so that they don't add a second empty row.
  const rows = withEmptyRowsBetween(
    withWholeRows(sources)
      .map(source => pageRows(source))
      .filter(rows => rows.length)
  )
  // At least one column, so that a document without rows still gives one empty row.
  const width = rows.reduce((most, row) => Math.max(most, row.length), 1)
  return csvOf(
    (rows.length ? rows : [[]]).map(row => Array.from({ length: width }, (_, i) => row[i] ?? ''))
  )
}

/**
 * Readers, pages and sources are parallel lists: the same index means the same page in each.
 */
export function toXlsx(sources: PageSource[], { oneSheet, lang }: WriterOptions): Uint8Array {
  const tables = withWholeRows(sources).map(source => pageTables(source))
  const pages = tables.map(own => own.flat())
  const texts = pages.map(rows => rows.flat())
  const readers = amountsOnPages(tables, notationOf(texts, lang))
  if (!oneSheet) {
    const sheets = sources.map((source, i) => ({ name: `Page ${source.i + 1}`, rows: pages[i]! }))
    // The reader is found by the identity of the rows, so the sheets must hold the very arrays of
    // pages, not copies.
    return writeWorkbook(sheets, rows => readers[pages.indexOf(rows)]!)
  }
  const rows = withEmptyRowsBetween(pages)
  // Must mirror withEmptyRowsBetween, one entry for each row of the sheet. Pages of 2, 0 and 2
  // rows fill rows 0, 1, 4 and 5; row 4 leads back to row 0 of the third page, which is how that
  // page's reader counts.
  const places = pages.flatMap((rows, i) => {
    const own = rows.map((_, row) => [i, row] as const)
    return i ? [undefined, ...own] : own
  })
  const numberAt: CellReader = (row, column) => {
    const [page, at] = places[row]!
    return readers[page]!(at, column)
  }
  return writeWorkbook([{ name: 'PDF', rows }], () => numberAt)
}
