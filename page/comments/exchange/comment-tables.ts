// Comments and measurements as tables, and their files.
import { STAMP } from '../../../common/annot-subtypes'
import type { Annot } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { openAction, unprotectedNote, writeOut } from '../../core/files/results'
import { type Table, toCsv } from '../../core/tables/csv'
import { writeXlsx } from '../../core/tables/xlsx-writer'
import { basename, fmtDate, plural, stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { kindOf } from '../records'
import { colorOf, MEASUREMENTS, pageLabel, quoteOf, readThreads } from '../review/threads'

/**
 * The keys do double duty: they are the values of TableKind and also the extension in the
 * suggested file name. A key added here becomes a valid kind at once, but exportCommentTable
 * writes plain text for it until it gets a branch of its own.
 */
const FILTERS = {
  xlsx: { name: 'Excel workbook', extensions: ['xlsx'] },
  csv: { name: 'CSV (comma separated)', extensions: ['csv'] },
  txt: { name: 'Text', extensions: ['txt'] }
}
type TableKind = keyof typeof FILTERS

/**
 * The pair of carriage return and line feed is tried before a lone one, so a Windows line end
 * counts as one break and not two.
 */
const LINE_BREAK = /\r\n?|\n/g

/**
 * The last change wins over the creation date.
 */
const dateOf = ({ modified, created }: Annot) => fmtDate(modified ?? created)

/**
 * The header is always the first row, so a document without comments gives a table of length 1.
 * The order of the columns is a contract: asText takes the cells apart by position.
 */
async function commentRows(doc: Doc): Promise<Table> {
  const rows = (await readThreads(doc)).map(({ comment, status, ticked, replies }) => {
    // The subject goes in brackets behind the name of the kind, except for stamps, which show the
    // name alone.
    const { type, subject } = comment
    return [
      pageLabel(doc, comment.pageIndex),
      kindOf(type).name + (subject && type !== STAMP ? ` (${subject})` : ''),
      comment.author ?? '',
      dateOf(comment),
      comment.contents ?? '',
      quoteOf(comment),
      status,
      ticked ? 'yes' : '',
      replies.map(({ author = '', contents = '' }) => `${author}: ${contents}`).join(' | '),
      colorOf(comment)
    ]
  })
  const about = ['Page', 'Kind', 'Author', 'Date']
  return [[...about, 'Comment', 'Marked text', 'Status', 'Ticked', 'Replies', 'Color'], ...rows]
}

function asText(doc: Doc, [, ...rows]: Table): string {
  // Cells are picked by position, with a gap where the "Ticked" column stands. A column moved or
  // added in commentRows must be moved or added here too.
  const blocks = rows.map(([page, kind, author, date, comment, quote, status, , replies]) => {
    const head = [`Page ${page}`, kind, author, date, status].filter(Boolean).join(' · ')
    const lines = [quote && `“${quote}”`, comment, replies && `Replies: ${replies}`]
    // Breaks inside the comment are replaced along with those between the parts. The head
    // therefore stays at the margin and whatever follows it in the block is indented by two
    // spaces.
    return [head, ...lines.filter(Boolean)].join('\n').replace(LINE_BREAK, '\n  ')
  })
  // The blocks hold bare line feeds by now, because the step above turned the other kinds of break
  // into them. Converting once at the very end keeps a carriage return from being doubled.
  return `${[`Comments on ${doc.name}`, ...blocks].join('\n\n')}\n`.replaceAll('\n', '\r\n')
}

/** Says so when there are no comments. */
async function filledTable(doc: Doc): Promise<Table | null> {
  // The header counts as a row, so more than one row means at least one comment.
  const rows = await commentRows(doc)
  if (rows.length > 1) return rows
  app.toast('This document has no comments.')
  return null
}

/**
 * Gives the path of the saved file, or null when there was nothing to save or no path came back
 * from writeOut. The count in the message leaves out the header row.
 */
export async function exportCommentTable(doc: Doc, kind: TableKind): Promise<string | null> {
  const rows = await filledTable(doc)
  if (!rows) return null
  const data = kind === 'xlsx' ? writeXlsx(rows) : kind === 'csv' ? toCsv(rows) : asText(doc, rows)
  const path = await writeOut(doc, `${stripExt(doc.name)} comments.${kind}`, data, [FILTERS[kind]])
  if (!path) return null
  const saved = `Saved ${plural(rows.length - 1, 'comment')} in ${basename(path)}.`
  app.toast(saved + unprotectedNote(doc), 'ok', openAction(path))
  return path
}

/**
 * The table is built here just to learn whether there is anything to export, so that nobody is
 * asked about an empty document. exportCommentTable reads the comments again after the answer.
 */
export async function askForTable(doc: Doc): Promise<void> {
  if (!(await filledTable(doc))) return
  const buttons = ['Excel (.xlsx)', 'CSV', 'Text', 'Cancel']
  const chosen = await app.ask('Comments as a table', 'Which kind of file?', buttons)
  // The order must match the buttons. Cancel is index 3, which has no entry here, so kind is
  // undefined and nothing is written.
  const kind = (['xlsx', 'csv', 'txt'] as const)[chosen]
  if (kind) await exportCommentTable(doc, kind)
}

/**
 * Names that the PDF format gives to the intent of dimension comments. They matter for comments
 * that carry no measure of their own.
 */
const BY_INTENT = new Map([
  ['LineDimension', 'Distance'],
  ['PolyLineDimension', 'Perimeter'],
  ['PolygonDimension', 'Area']
])

/** Undefined for a comment that measures nothing. */
function measurementOf({ custom, intent = '', subject }: Annot): string | undefined {
  // The measure kept with the comment comes first, with a capital: "distance" becomes "Distance".
  // Failing that, the intent decides, and last a subject that is exactly one of the known names.
  const kind = custom?.measure
  if (typeof kind === 'string' && kind) return kind[0]!.toUpperCase() + kind.slice(1)
  return BY_INTENT.get(intent) ?? MEASUREMENTS.find(name => name === subject)
}

export async function measurementRows(doc: Doc): Promise<Table> {
  const rows = (await readThreads(doc)).flatMap(({ comment }) => {
    const kind = measurementOf(comment)
    if (!kind) return []
    const { pageIndex, author = '', contents = '' } = comment
    // The first line is the figure and the rest is the note: "12.50 ft", "north wall", "upper
    // floor" on three lines give the value "12.50 ft" and the note "north wall upper floor".
    const [value = '', ...note] = contents.split(LINE_BREAK)
    return [[pageLabel(doc, pageIndex), kind, value, author, dateOf(comment), note.join(' ')]]
  })
  return [['Page', 'Measurement', 'Value', 'Author', 'Date', 'Note'], ...rows]
}

export async function exportMeasurements(doc: Doc): Promise<string | null> {
  const rows = await measurementRows(doc)
  if (rows.length < 2) {
    app.toast('This document has no measurements.')
    return null
  }
  const name = `${stripExt(doc.name)} measurements.csv`
  // The dialog offers both types, but the data handed over is CSV whichever is chosen.
  const path = await writeOut(doc, name, toCsv(rows), [FILTERS.csv, FILTERS.xlsx])
  if (!path) return null
  // The path shows which type was picked. For a workbook the CSV text is replaced by real workbook
  // data before anyone is told that the file is saved.
  if (/\.xlsx$/i.test(path)) await velm.writeFile(path, writeXlsx(rows))
  const saved = `Saved ${plural(rows.length - 1, 'measurement')}.`
  app.toast(saved + unprotectedNote(doc), 'ok', openAction(path))
  return path
}
