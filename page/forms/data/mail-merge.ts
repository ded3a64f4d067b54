// One filled copy of a form for each row of a table. The copies are made in an engine of their own, so
// the open document never changes, and are handed on one by one, so that many need no more memory than few.
import type { FieldFormat, FormLogic } from '../../../common/forms/form-types'
import { readInput, storedNumber } from '../../../common/forms/formats'
import type { Doc } from '../../core/document/doc'
import { type Engine, withEngine } from '../../core/document/engine-client'
import { mustAllow } from '../../core/document/permissions'
import { lockForCerts } from '../../core/files/hooks'
import type { Job } from '../../core/job'
import { readAmount } from '../../core/tables/amounts'
import type { Table } from '../../core/tables/csv'
import { decimalSignOf } from '../../core/tables/decimal-signs'
import { readLogic } from '../logic/form-logic'
import { dataFields, isLocked } from './answers'

export interface Merge {
  /** Without the row of column names. */
  rows: Table
  /** The column of each field; -1 for none. */
  columns: Map<string, number>
  /** The column that names the copies; -1 for the row's number. */
  nameCol: number
  flatten: boolean
  /** The rows are a workbook's, whose numbers have a decimal point in every country. */
  isWorkbook?: boolean
}

export interface MergedCopy {
  name: string
  bytes: Uint8Array
  /** The fields that have no such choice as their cells name. */
  leftOut: string[]
}

const ID = 'merge'
const LONGEST_NAME = 80
/** Rows of one name get underscores up to this many, and their number after that. */
const MOST_UNDERSCORES = 3

const simplified = (name: string) =>
  name
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]/gu, '')

/** The column that is named like each field, or -1. Case and punctuation count only to break a tie. */
export function matchColumns(fields: string[], headings: string[]): Map<string, number> {
  const simple = headings.map(simplified)
  const columnOf = (name: string) => {
    if (headings.includes(name)) return headings.indexOf(name)
    return simplified(name) ? simple.indexOf(simplified(name)) : -1
  }
  return new Map(fields.map(name => [name, columnOf(name)]))
}

/** A name for a row's file that isn't among the `taken` ones, which it joins in lower case. */
export function copyName(cell: string, row: number, taken: Set<string>): string {
  const plain = [...cell.replace(/[\\/:*?"<>|]+/g, '_').trim()].slice(0, LONGEST_NAME).join('')
  const stem = plain.replace(/[. ]+$/, '') || String(row + 1)
  let name = stem
  for (let tries = 0; taken.has(name.toLowerCase()); tries++)
    name = tries === MOST_UNDERSCORES ? `${stem}_${row + 1}` : `${name}_`
  taken.add(name.toLowerCase())
  return name
}

/** A number as workbooks store it. */
const PLAIN_NUMBER = /^-?\d+(?:\.\d+)?%?$/

/** Gives the cells that are printed amounts in plain digits with a point, as the table's own country means them. */
function plainNumbers({ rows, isWorkbook }: Merge): (row: number, column: number) => string | null {
  const isPlain = (cell: string) => isWorkbook && PLAIN_NUMBER.test(cell)
  const printed = rows.map(row => row.map(cell => (isPlain(cell) ? '' : cell)))
  const sign = decimalSignOf(printed.flat())
  const width = rows.reduce((most, row) => Math.max(most, row.length), 0)
  const signs = Array.from(
    { length: width },
    (_, column) => decimalSignOf(printed.map(row => row[column] ?? '')) ?? sign
  )
  return (row, column) => {
    const cell = rows[row]![column] ?? ''
    if (isPlain(cell)) return cell
    // Where nothing tells, the field's own format does.
    if (!sign && /^\D*\d{1,3}[.,]\d{3}\D*$/.test(cell)) return null
    const amount = readAmount(cell, signs[column])
    if (!amount) return null
    return cell.includes('%') ? `${storedNumber(100 * amount.value)}%` : storedNumber(amount.value)
  }
}

/** A workbook's 1.125, which a form that writes "1.125,00" would take for thousands. */
const MISTAKEN = /^-?[1-9]\d{0,2}\.\d{3}$/

/** The cells for fields without a format, on which the form's totals may build. */
function plainCells({ isWorkbook }: Merge, fields: FormLogic['fields']) {
  const hasCommas = [...fields.values()].some(
    ({ fmt }) => fmt && 'sep' in fmt && [2, 3].includes(fmt.sep)
  )
  return (cell: string) =>
    isWorkbook && hasCommas && MISTAKEN.test(cell) ? cell.replace('.', ',') : cell
}

/** What a field stores for a cell: as if it were typed, or as it stands when the format refuses it. */
function storedCell(cell: string, number: string | null, fmt: FieldFormat): string {
  const isNumber = 'sep' in fmt && number !== null
  const input = isNumber ? readInput({ fmt: { ...fmt, sep: 1 } }, number) : readInput({ fmt }, cell)
  return 'raw' in input ? input.raw : cell
}

/** The fields that have a column but keep their values, because a signature has locked them. */
export async function lockedFields(doc: Doc, { columns }: Merge): Promise<string[]> {
  return (await dataFields(doc))
    .filter(field => isLocked(doc, field) && (columns.get(field.name) ?? -1) >= 0)
    .map(({ name }) => name)
}

/** Cancel ends it after the row at hand, without a failure. */
async function* filledCopies(engine: Engine, doc: Doc, merge: Merge, job: Job) {
  const { rows, columns, nameCol, flatten } = merge
  const numberAt = plainNumbers(merge)
  mustAllow(doc, flatten ? 'modify' : 'fill')
  const { fields } = await readLogic(doc)
  const plainCell = plainCells(merge, fields)
  const form = await doc.inTurn(() => doc.saveBytes())
  await engine.call('open', ID, form, doc.protection.password)
  const blank = await engine.call('snapshot', ID)
  const locked = await lockedFields(doc, merge)
  const matched = [...columns].filter(([name, column]) => column >= 0 && !locked.includes(name))
  const taken = new Set<string>()
  for (const [row, cells] of rows.entries()) {
    if (job.signal.aborted) return
    job.step(row, rows.length)
    const values = matched.map(([name, column]): [string, string] => {
      const [cell = '', fmt] = [cells[column], fields.get(name)?.fmt]
      return [name, fmt ? storedCell(cell, numberAt(row, column), fmt) : plainCell(cell)]
    })
    if (row) await engine.call('restore', ID, blank)
    const { after, filled } = await engine.call('fillFields', ID, new Map(values), {
      byLabel: true
    })
    const taking = new Set(filled)
    const leftOut = values.map(([name]) => name).filter(name => !taking.has(name))
    if (flatten) await engine.call('flattenFields', ID)
    else if (doc.info?.formType === 3) await engine.call('copyAnswersToXfa', ID, [...after.keys()])
    const bytes = await engine.call('save', ID, {
      incremental: doc.protection.incremental && !flatten
    })
    yield { name: copyName(cells[nameCol] ?? '', row, taken), bytes, leftOut }
  }
}

/** Gives each copy to `take`. The copies are protected as the form is. */
export function mailMerge(
  doc: Doc,
  merge: Merge,
  job: Job,
  take: (copy: MergedCopy) => unknown
): Promise<void> {
  return withEngine(async engine => {
    const { lock, incremental } = doc.protection
    const isIncremental = incremental && !merge.flatten
    for await (const { bytes, ...copy } of filledCopies(engine, doc, merge, job))
      await take({
        ...copy,
        bytes: lock ? await lockForCerts(bytes, lock, isIncremental) : bytes
      })
  })
}

/** All copies in one PDF, each with fields of its own. Null when Cancel came before the first. */
export function mergeIntoOne(
  doc: Doc,
  merge: Merge,
  job: Job
): Promise<{ bytes: Uint8Array; count: number; leftOut: string[] } | null> {
  mustAllow(doc, 'copy')
  return withEngine(async engine => {
    let count = 0
    const leftOut: string[] = []
    for await (const copy of filledCopies(engine, doc, merge, job)) {
      await engine.call('combineAdd', copy.bytes, copy.name, null, doc.protection.password)
      leftOut.push(...copy.leftOut)
      count++
    }
    return count ? { bytes: await engine.call('combineFinish', false), count, leftOut } : null
  })
}
