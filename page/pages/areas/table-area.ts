// The table in a box on a page: reading it, copying it, saving it for a spreadsheet.

import { turnRect } from '../../../common/rects'
import { escapeXml } from '../../../common/xml'
import type { Point, Rect } from '../../../engine/types'
import { pageTables } from '../../convert/layout/page-rows'
import { unpack } from '../../convert/layout/unpack'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { mustAllow } from '../../core/document/permissions'
import { openAction, writeOut } from '../../core/files/results'
import { attempt } from '../../core/job'
import { amountsOnPages } from '../../core/tables/amounts'
import { neutralised, type Table, toCsv } from '../../core/tables/csv'
import { notationOf } from '../../core/tables/decimal-signs'
import { writeXlsx } from '../../core/tables/xlsx-writer'
import { plural, stripExt } from '../../core/util'
import { velm } from '../../core/velm'

/** The tables in the box, without the rows and columns that are blank. */
async function tablesAt(doc: Doc, page: number, box: Rect): Promise<Table[]> {
  // Stands before the call to the engine, so a refusal comes before any content of the page is
  // read. Both copying and saving pass through here.
  mustAllow(doc, 'copy')
  const source = unpack(await doc.engine.call('pageSource', doc.id, page, { answers: true }))
  const turns = source.turns ?? 0
  // The source has the page's sides as they are before its quarter turns, while the box was
  // dragged on the page as shown. An odd number of turns swaps the sides: a source of 792 by 612
  // with one turn is shown as 612 by 792. Turning the box within the shown sides brings it to the
  // source's own coordinates.
  const shown = turns % 2 ? { w: source.h, h: source.w } : source
  return withoutBlanks(pageTables(source, turnRect(box, shown, turns)))
}

/**
 * Cells with nothing but white space count as blank. Rows are judged one by one, but a column goes
 * only if it is blank in all the tables together. If column 1 is filled in just the second table,
 * the first keeps it too, so the columns still line up when the tables are joined.
 */
function withoutBlanks(tables: Table[]): Table[] {
  const isFilled = (row: string[]) => row.some(cell => cell.trim())
  const used = (column: number) => tables.some(rows => rows.some(row => row[column]?.trim()))
  return tables.map(rows =>
    rows.filter(isFilled).map(row => row.filter((_, column) => used(column)))
  )
}

/** Puts the table on the clipboard as text and as HTML, for whichever the other program takes. */
async function copyTable(rows: Table): Promise<void> {
  // A tab or line break within a cell would start a new cell or row when the text is pasted, so
  // each run of them becomes one space: "a\r\nb" turns into "a b". Both the text and the HTML are
  // made from these cleaned cells.
  const cells = rows.map(row => row.map(cell => neutralised(cell.replace(/[\t\r\n]+/g, ' '))))
  const text = cells.map(row => row.join('\t')).join('\r\n')
  // Escaping comes last and for the HTML alone; the plain text must keep a sign such as & as it
  // is.
  const cellsOf = (row: string[]) => row.map(cell => `<td>${escapeXml(cell)}</td>`).join('')
  const html = `<table>${cells.map(row => `<tr>${cellsOf(row)}</tr>`).join('')}</table>`
  await velm.writeClipboard({ text, html })
}

/** Asks what to do with the table in the box, in a menu at a point of the window. */
export async function offerTable(doc: Doc, page: number, box: Rect, { x, y }: Point) {
  const tables = await tablesAt(doc, page, box)
  // Joining drops tables that lost all their rows, so an empty result means that the box holds no
  // text.
  const rows = tables.flat()
  if (!rows.length) {
    app.toast(
      'No text in that box. For a scanned page, recognize the text first (Convert > Recognize text).'
    )
    return
  }
  // Joined tables can differ in width, so the widest row gives the count. The return above makes
  // sure that there is at least one row; the maximum of none would be -Infinity.
  const columns = Math.max(...rows.map(row => row.length))
  const size = `${plural(rows.length, 'row')} × ${plural(columns, 'column')}`
  app.openMenu(x, y, [
    { label: `Copy table (${size})`, icon: 'copy', run: () => attempt(() => copy(rows)) },
    {
      label: 'Save as Excel…',
      icon: 'file-spreadsheet',
      // Gets the separate tables, because amounts are worked out from them; the other two entries
      // need just the joined rows.
      run: () => attempt(() => saveWorkbook(doc, page, tables))
    },
    { label: 'Save as CSV…', icon: 'sheet', run: () => attempt(() => saveCsv(doc, rows)) }
  ])
}

/**
 * The message waits for the clipboard: if writing fails, the error goes on to attempt and nothing
 * claims success.
 */
async function copy(rows: Table): Promise<void> {
  await copyTable(rows)
  app.toast('Copied. Paste it into Excel, Word or an email.', 'ok')
}

/** So many pages tell how a document writes its numbers. */
const TELLING_PAGES = 20

async function saveWorkbook(doc: Doc, page: number, tables: Table[]): Promise<void> {
  const first = Array.from({ length: Math.min(doc.count, TELLING_PAGES) }, (_, i) => i)
  // The table's own page comes first and the set drops its second mention. Page index 2 gives 2,
  // 0, 1, 3 and so on up to 19; page index 25 of a long document is read in addition to the first
  // 20.
  const texts = await doc.engine.call('extractText', doc.id, [...new Set([page, ...first])])
  const printed = texts.map(text => text.split('\n'))
  const told = notationOf(printed, doc.info?.lang ?? '')
  // The tables are passed as the only page of a list, so the one result at index 0 belongs to
  // them. The rows are joined in the same order for the sheet.
  const workbook = writeXlsx(tables.flat(), () => amountsOnPages([tables], told)[0]!)
  const filter = { name: 'Excel workbook', extensions: ['xlsx'] }
  const path = await writeOut(doc, `${stripExt(doc.name)} table.xlsx`, workbook, [filter])
  // No path means that no file was written, so nothing is announced.
  if (path) app.toast('Saved the table.', 'ok', openAction(path))
}

async function saveCsv(doc: Doc, rows: Table): Promise<void> {
  const filter = { name: 'CSV (comma separated)', extensions: ['csv'] }
  const path = await writeOut(doc, `${stripExt(doc.name)} table.csv`, toCsv(rows), [filter])
  if (path) app.toast('Saved the table.', 'ok')
}
