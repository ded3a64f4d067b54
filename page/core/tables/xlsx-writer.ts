// Tables as workbooks of one sheet (ECMA-376, SpreadsheetML).
import { strToU8, zipSync } from 'fflate'
import { escapeXml } from '../../../common/xml'
import type { Table } from './csv'

const SCHEMAS = 'http://schemas.openxmlformats.org'
const MAIN = `${SCHEMAS}/spreadsheetml/2006/main`
const RELATIONS = `${SCHEMAS}/officeDocument/2006/relationships`
const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'

/** Spreadsheet programs take a workbook with a longer cell for damaged. */
const LONGEST_CELL = 32_767

const STYLES = `<styleSheet xmlns="${MAIN}">
<fonts count="2"><font><sz val="11"/><name val="Calibri"/></font><font><b/><sz val="11"/><name val="Calibri"/></font></fonts>
<fills count="2"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills>
<borders count="1"><border/></borders>
<cellStyleXfs count="1"><xf/></cellStyleXfs>
<cellXfs count="2"><xf/><xf fontId="1" applyFont="1"/></cellXfs>
</styleSheet>`

const override = (part: string, type: string) =>
  `<Override PartName="/xl/${part}.xml" ContentType="application/vnd.openxmlformats-officedocument.spreadsheetml.${type}+xml"/>`

const CONTENT_TYPES = `<Types xmlns="${SCHEMAS}/package/2006/content-types">
<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
<Default Extension="xml" ContentType="application/xml"/>
${override('workbook', 'sheet.main')}${override('worksheets/sheet1', 'worksheet')}${override('styles', 'styles')}
</Types>`

function relationships(targets: Record<string, string>): string {
  const rows = Object.entries(targets).map(
    ([type, target], i) =>
      `<Relationship Id="rId${i + 1}" Type="${RELATIONS}/${type}" Target="${target}"/>`
  )
  return `<Relationships xmlns="${SCHEMAS}/package/2006/relationships">${rows.join('')}</Relationships>`
}

/** "A" for column 0, "AA" for 26. */
export function columnName(column: number): string {
  const letter = String.fromCharCode(65 + (column % 26))
  return column < 26 ? letter : columnName(Math.floor(column / 26) - 1) + letter
}

/** Longer numbers would lose digits, and a postcode its leading zeros. */
const isNumber = (text: string) => text.length < 15 && /^-?(0|[1-9]\d*)(\.\d+)?$/.test(text)

function cell(text: string, row: number, column: number): string {
  const place = `r="${columnName(column)}${row + 1}"`
  if (row > 0 && isNumber(text)) return `<c ${place}><v>${text}</v></c>`
  const inline = `<is><t xml:space="preserve">${escapeXml(text.slice(0, LONGEST_CELL))}</t></is>`
  return `<c ${place} t="inlineStr"${row ? '' : ' s="1"'}>${inline}</c>`
}

function worksheet(table: Table): string {
  const rows = table.map(
    (cells, row) =>
      `<row r="${row + 1}">${cells.map((text, column) => cell(text, row, column)).join('')}</row>`
  )
  const frozen = '<pane ySplit="1" topLeftCell="A2" activePane="bottomLeft" state="frozen"/>'
  return `<worksheet xmlns="${MAIN}"><sheetViews><sheetView workbookViewId="0">${frozen}</sheetView></sheetViews><sheetData>${rows.join('')}</sheetData></worksheet>`
}

/** The first row is the header: bold, and in place while the others scroll. */
export function writeXlsx(table: Table): Uint8Array {
  const parts = {
    '[Content_Types].xml': CONTENT_TYPES,
    '_rels/.rels': relationships({ officeDocument: 'xl/workbook.xml' }),
    'xl/workbook.xml': `<workbook xmlns="${MAIN}" xmlns:r="${RELATIONS}"><sheets><sheet name="Form data" sheetId="1" r:id="rId1"/></sheets></workbook>`,
    'xl/_rels/workbook.xml.rels': relationships({
      worksheet: 'worksheets/sheet1.xml',
      styles: 'styles.xml'
    }),
    'xl/styles.xml': STYLES,
    'xl/worksheets/sheet1.xml': worksheet(table)
  }
  const files = Object.entries(parts).map(([name, xml]) => [name, strToU8(DECLARATION + xml)])
  return zipSync(Object.fromEntries(files))
}
