// Tables as comma-separated text (RFC 4180).

/** Rows of cell texts; rows may differ in length. */
export type Table = string[][]

/** Spreadsheet programs run a cell that starts like this as a formula, even after white space. */
const FORMULA = /^(\s*[=+\-@]|[\t\r])/
/** A signed amount is no formula: "-1,250.50", "+3 %". */
const AMOUNT = /^[+-][\d.,' ]*%?$/

/** The text with an apostrophe in front when a spreadsheet program would run it. */
function neutralised(cell: string): string {
  return FORMULA.test(cell) && !AMOUNT.test(cell) ? `'${cell}` : cell
}

function csvCell(cell: string): string {
  // Where the list separator is a semicolon or a tab, a new cell begins after each.
  const text = neutralised(cell).replace(/([;\t])(?=\s*[=@]|\s*[+-].*[(|!])/g, "$1'")
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}

/** With a byte-order mark, by which spreadsheet programs know UTF-8. */
export function toCsv(table: Table): string {
  return `\ufeff${table.map(row => `${row.map(csvCell).join(',')}\r\n`).join('')}`
}
