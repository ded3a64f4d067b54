// Tables as workbooks (ECMA-376, SpreadsheetML).
import { escapeXml } from '../../../common/xml'
import type { CellReader } from './amounts'
import type { Table } from './csv'
import { RELATIONS, type Relationship, SCHEMAS, zipPackage } from './ooxml'

const MAIN = `${SCHEMAS}/spreadsheetml/2006/main`

/** Spreadsheet programs take a workbook with a longer cell for damaged. */
const LONGEST_CELL = 32_767
/** Lower ids are built-in formats. */
const FIRST_FORMAT = 164

/**
 * Position in the cellXfs list of stylesXml: 0 is the plain entry, 1 the bold one, and number
 * formats follow from 2.
 */
const HEADER_STYLE = 1

/** A style for each number format, behind the plain one and that of headers. */
function stylesXml(formats: string[]): string {
  const numberFormats = formats.map(
    (format, i) => `<numFmt numFmtId="${FIRST_FORMAT + i}" formatCode="${escapeXml(format)}"/>`
  )
  const cells = formats.map((_, i) => `<xf numFmtId="${FIRST_FORMAT + i}" applyNumberFormat="1"/>`)
  // The schema fixes the order of these elements, and cells refer to cellXfs entries by position,
  // so the two fixed entries must stay in front of the formats. An empty numFmts element is left
  // out.
  return `<styleSheet xmlns="${MAIN}">
${numberFormats.length ? `<numFmts count="${numberFormats.length}">${numberFormats.join('')}</numFmts>` : ''}
<fonts count="2"><font><sz val="11"/><name val="Calibri"/></font><font><b/><sz val="11"/><name val="Calibri"/></font></fonts>
<fills count="2"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills>
<borders count="1"><border/></borders>
<cellStyleXfs count="1"><xf/></cellStyleXfs>
<cellXfs count="${2 + cells.length}"><xf/><xf fontId="1" applyFont="1"/>${cells.join('')}</cellXfs>
</styleSheet>`
}

interface SheetData {
  name: string
  rows: Table
  /** The first row is bold, and stays in place while the others scroll. */
  hasHeader?: boolean
}

/** "A" for column 0, "AA" for 26. */
export function columnName(column: number): string {
  const letter = String.fromCharCode(65 + (column % 26))
  // There is no zero digit, hence the minus 1: 701 gives "Z" behind columnName(25), so "ZZ", and
  // 702 gives "A" behind columnName(26), so "AAA".
  return column < 26 ? letter : columnName(Math.floor(column / 26) - 1) + letter
}

/** As a number, a longer one would lose digits, a postcode its leading zeros, and 3.10 its last one. */
const plainNumbers =
  (rows: Table): CellReader =>
  (row, column) => {
    const text = rows[row]![column]!
    const isNumber = text.length < 15 && /^-?\d+(\.\d+)?$/.test(text)
    // Only text that survives the round trip becomes a number: "-0" comes back as "0" and
    // "0.0000001" as "1e-7", so both stay text.
    return isNumber && String(Number(text)) === text ? { value: Number(text) } : null
  }

/** The number formats that its cells need join `formats`. */
function worksheet(
  { rows, hasHeader }: SheetData,
  numberAt: CellReader,
  formats: string[]
): string {
  // Starts with one column, so that a table without cells still gets a col element; cols may not
  // be empty.
  const longest = [0]
  const styleOf = (format?: string) => {
    if (!format) return ''
    // The list is shared by all sheets and only grows at its end, so style numbers already written
    // stay valid. The first format gets s="2".
    if (!formats.includes(format)) formats.push(format)
    return ` s="${HEADER_STYLE + 1 + formats.indexOf(format)}"`
  }
  const cell = (text: string, row: number, column: number) => {
    longest[column] = Math.max(longest[column] ?? 0, text.length)
    // An empty cell is left out, which is fine because the others state their own place.
    if (!text) return ''
    const place = `r="${columnName(column)}${row + 1}"`
    const isHeader = hasHeader && row === 0
    // Header cells skip the number reader, so a heading such as "2024" stays text and bold.
    const number = isHeader ? null : numberAt(row, column)
    if (number) return `<c ${place}${styleOf(number.format)}><v>${number.value}</v></c>`
    // Cut before escaping, so that the limit counts characters of the text and no entity is split.
    const inline = `<is><t xml:space="preserve">${escapeXml(text.slice(0, LONGEST_CELL))}</t></is>`
    return `<c ${place} t="inlineStr"${isHeader ? ` s="${HEADER_STYLE}"` : ''}>${inline}</c>`
  }
  // A row without cells is left out too, but the rows behind it keep their numbers.
  const data = rows.map((cells, row) =>
    cells.length
      ? `<row r="${row + 1}">${cells.map((text, column) => cell(text, row, column)).join('')}</row>`
      : ''
  )
  // Two characters of room, between 8 and 60: a longest text of 3 gives 8, 20 gives 22, and 100
  // gives 60.
  const columns = longest.map(
    (length, i) =>
      `<col min="${i + 1}" max="${i + 1}" width="${Math.min(60, Math.max(8, length + 2))}" customWidth="1"/>`
  )
  const frozen = '<pane ySplit="1" topLeftCell="A2" activePane="bottomLeft" state="frozen"/>'
  const views = hasHeader
    ? `<sheetViews><sheetView workbookViewId="0">${frozen}</sheetView></sheetViews>`
    : ''
  // The schema wants views, columns and data in this order.
  return `<worksheet xmlns="${MAIN}">${views}<cols>${columns.join('')}</cols><sheetData>${data.join('')}</sheetData></worksheet>`
}

export function writeWorkbook(
  sheets: SheetData[],
  numbersIn: (rows: Table) => CellReader = plainNumbers
): Uint8Array {
  const formats: string[] = []
  // Must run before stylesXml below, because writing the sheets is what fills `formats`.
  const worksheets = sheets.map(sheet => worksheet(sheet, numbersIn(sheet.rows), formats))
  const pathOf = (i: number) => `worksheets/sheet${i + 1}.xml`
  // Spreadsheet programs allow 31 characters in a sheet name. The rId numbers count the sheets
  // from 1, so the relationships below list the worksheets first, in the same order, and the
  // styles last.
  const names = sheets.map(
    ({ name }, i) =>
      `<sheet name="${escapeXml(name.slice(0, 31))}" sheetId="${i + 1}" r:id="rId${i + 1}"/>`
  )
  return zipPackage([
    {
      path: 'xl/workbook.xml',
      type: 'spreadsheetml.sheet.main',
      data: `<workbook xmlns="${MAIN}" xmlns:r="${RELATIONS}"><sheets>${names.join('')}</sheets></workbook>`,
      relationships: [
        ...sheets.map((_, i): Relationship => ['worksheet', pathOf(i)]),
        ['styles', 'styles.xml']
      ]
    },
    { path: 'xl/styles.xml', type: 'spreadsheetml.styles', data: stylesXml(formats) },
    ...worksheets.map((data, i) => ({
      path: `xl/${pathOf(i)}`,
      type: 'spreadsheetml.worksheet',
      data
    }))
  ])
}

/** One table under its header row. */
export function writeXlsx(table: Table, numbersIn?: (rows: Table) => CellReader): Uint8Array {
  // Without `numbersIn`, undefined is passed on and the default plainNumbers applies.
  return writeWorkbook([{ name: 'Form data', rows: table, hasHeader: true }], numbersIn)
}
