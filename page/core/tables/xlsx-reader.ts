// The first sheet of a workbook as a table (ECMA-376, SpreadsheetML).
import { byName } from '../../../common/by-name'
import { TooLarge, unzip } from '../../../common/unzip'
import {
  childNamed,
  childrenNamed,
  readXml,
  textIn,
  type XmlElement
} from '../../../common/xml-reader'
import type { Table } from './csv'

/** As in spreadsheet programs, whose last column is XFD. */
const MOST_COLUMNS = 16_384
/** A small archive can unpack to more than a window has memory for. */
const LARGEST_PART = 200_000_000
const DAY_MS = 86_400_000

/** The built-in number formats that change what a number means (18.8.30), by id. */
const BUILT_IN = byName<string>({
  ...{ 9: '0%', 10: '0.00%', 14: 'ymd', 15: 'ymd', 16: 'ymd', 17: 'ymd' },
  ...{ 18: 'h:mm', 19: 'h:mm:ss', 20: 'h:mm', 21: 'h:mm:ss', 22: 'ymd h:mm', 45: 'h:mm:ss' },
  ...Object.fromEntries([27, 28, 29, 30, 31, 36, 50, 51, 54, 57, 58].map(id => [id, 'ymd']))
})

function part(bytes: Uint8Array, path: string): XmlElement | null {
  try {
    const part = unzip(bytes, name => name === path, LARGEST_PART).get(path)
    return part ? readXml(part) : null
  } catch (failure) {
    throw failure instanceof TooLarge ? new Error('The workbook is too large.') : failure
  }
}

/** The text of a string item's runs, without its phonetic hints. */
function stringOf(item: XmlElement | undefined): string {
  const runs = [item, ...childrenNamed(item, 'r')].flatMap(run => childrenNamed(run, 't'))
  return runs
    .map(textIn)
    .join('')
    .replace(/_x([\da-fA-F]{4})_/g, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
}

function firstSheet(bytes: Uint8Array, workbook: XmlElement | null): XmlElement | null {
  const attributes = childNamed(childNamed(workbook, 'sheets'), 'sheet')?.attributes ?? []
  const id = [...attributes].find(([name]) => name.endsWith(':id'))?.[1]
  const target = childrenNamed(part(bytes, 'xl/_rels/workbook.xml.rels'), 'Relationship')
    .find(({ attributes }) => attributes.get('Id') === id)
    ?.attributes.get('Target')
  const named = target ? part(bytes, `xl/${target.replace(/^\/?xl\//, '')}`) : null
  return named ?? part(bytes, 'xl/worksheets/sheet1.xml')
}

/** The format code of each cell style, without its literal text, colours and conditions. */
function formatCodes(styles: XmlElement | null): string[] {
  const numberFormats = new Map(
    childrenNamed(childNamed(styles, 'numFmts'), 'numFmt').map(({ attributes }) => [
      attributes.get('numFmtId'),
      attributes.get('formatCode')
    ])
  )
  return childrenNamed(childNamed(styles, 'cellXfs'), 'xf').map(({ attributes }) => {
    const id = attributes.get('numFmtId') ?? '0'
    const code = numberFormats.get(id) ?? BUILT_IN.get(id) ?? ''
    // Elapsed hours are no time of day.
    return /\[h+\]/i.test(code) ? '' : code.replace(/"[^"]*"|[\\_*].|\[[^\]]*\]/g, '')
  })
}

/** Dates and times come in ISO 8601, which means the same in every country. */
function numberText(stored: string, code: string, epochMs: number): string {
  const number = Number(stored)
  if (!stored || !Number.isFinite(number)) return stored
  const [hasDate, hasTime] = [/[dy]|mmm/i.test(code), /[hs]/i.test(code)]
  const date = new Date(epochMs + Math.round((number * DAY_MS) / 1000) * 1000)
  if ((hasDate || hasTime) && date.getUTCFullYear() < 10_000) {
    const [day, time] = date.toISOString().split('T')
    const clock = time.slice(0, /s/i.test(code) ? 8 : 5)
    return [hasDate && day, hasTime && clock].filter(Boolean).join(' ')
  }
  // Spreadsheet programs show 15 digits; the rest is the noise of binary fractions.
  const shown = (value: number) => String(Number(value.toPrecision(15)))
  if (code.includes('%')) return `${shown(number * 100)}%`
  if (/^\d+$/.test(stored)) return /^0+$/.test(code) ? stored.padStart(code.length, '0') : stored
  return shown(number)
}

/** 0 for "A1", 26 for "AA7"; -1 without letters. */
function columnOf(reference = ''): number {
  const letters = /^[A-Z]*/.exec(reference.toUpperCase())![0]
  return [...letters].reduce((column, letter) => column * 26 + letter.charCodeAt(0) - 64, 0) - 1
}

/** Rows without any text are left out. Fails when the bytes are no ZIP archive. */
export function parseXlsx(bytes: Uint8Array): Table {
  const workbook = part(bytes, 'xl/workbook.xml')
  const strings = childrenNamed(part(bytes, 'xl/sharedStrings.xml'), 'si').map(stringOf)
  const codes = formatCodes(part(bytes, 'xl/styles.xml'))
  const is1904 = /^(1|true)$/.test(
    childNamed(workbook, 'workbookPr')?.attributes.get('date1904') ?? ''
  )
  const epochMs = is1904 ? Date.UTC(1904, 0, 1) : Date.UTC(1899, 11, 30)

  const cellText = (cell: XmlElement): string => {
    const type = cell.attributes.get('t') ?? 'n'
    const stored = childrenNamed(cell, 'v').map(textIn).join('')
    if (type === 'inlineStr') return stringOf(childNamed(cell, 'is'))
    if (type === 's') return (stored && strings[Number(stored)]) || ''
    if (type !== 'n') return stored
    return numberText(stored, codes[Number(cell.attributes.get('s') ?? 0)] ?? '', epochMs)
  }
  const sheet = childNamed(firstSheet(bytes, workbook), 'sheetData')
  const rows = childrenNamed(sheet, 'row').map(row => {
    const cells: string[] = []
    let column = -1
    for (const cell of childrenNamed(row, 'c')) {
      const stated = columnOf(cell.attributes.get('r'))
      column = stated < 0 ? column + 1 : stated
      const text = cellText(cell)
      if (text && column < MOST_COLUMNS) cells[column] = text
    }
    return Array.from(cells, text => text ?? '')
  })
  return rows.filter(row => row.length)
}
