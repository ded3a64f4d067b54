// Tables as comma-separated text (RFC 4180).

/** Rows of cell texts; rows may differ in length. */
export type Table = string[][]

/** Spreadsheet programs run a cell that starts like this as a formula, even after white space. */
const FORMULA = /^(\s*[=+\-@]|[\t\r])/
/** A signed amount is no formula: "-1,250.50", "+3 %", "-980,50 €", "-5 EUR". */
const AMOUNT = /^[+-]\s?\p{Sc}?\s?[\d.,'’\s]*(?:\s?[%\p{Sc}]|\s[A-Z]{3})?$/u

/** The text with an apostrophe in front when a spreadsheet program would run it. */
export function neutralised(cell: string): string {
  return FORMULA.test(cell) && !AMOUNT.test(cell) ? `'${cell}` : cell
}

/**
 * Whether a sign in the middle of a cell begins a formula; plain signed numbers are common there.
 * The patterns that find them look back from the sign: on from each blank, they would take minutes.
 */
function innerFormulas(cell: string): (sign: string, at: number) => boolean {
  const lastCall = Math.max(...['(', '|', '!'].map(letter => cell.lastIndexOf(letter)))
  return (sign, at) => sign === '=' || sign === '@' || at < lastCall
}

/** Takes off the apostrophes that writing put in front of formulas. */
export function withoutFormulaGuard(cell: string): string {
  const isFormula = innerFormulas(cell)
  const text = cell.replace(/'(?<=[;\t]\s*')(?=\s*([=@+-]))/g, (quote, sign, at) =>
    isFormula(sign, at) ? '' : quote
  )
  return neutralised(text.slice(1)) === text ? text.slice(1) : text
}

function csvCell(cell: string, needsQuotes: RegExp): string {
  // Where the list separator is a semicolon or a tab, a new cell begins after each.
  const isFormula = innerFormulas(cell)
  const text = neutralised(
    cell.replace(/[=@+-](?<=[;\t]\s*.)/g, (sign, at) => (isFormula(sign, at) ? `'${sign}` : sign))
  )
  return needsQuotes.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}

export function separatedText(table: Table, separator: ',' | '\t'): string {
  // A single column has no tab by which a reader could tell that commas don't separate.
  const hasTabs = separator === '\t' && table.some(row => row.length > 1)
  const needsQuotes = hasTabs ? /^"|[\t\r\n]/ : separator === ',' ? /[",\r\n]/ : /[",\t\r\n]/
  const line = (row: string[]) => row.map(cell => csvCell(cell, needsQuotes)).join(separator)
  return table.map(row => `${line(row)}\r\n`).join('')
}

/** With a byte-order mark, by which spreadsheet programs know UTF-8. */
export function toCsv(table: Table): string {
  return `\ufeff${separatedText(table, ',')}`
}

/** Of comma, semicolon and tab, the one that the first line has most of outside its quoted cells. */
function separatorOf(text: string): string {
  const line = /^(?:(?<=^|[,;\t])"(?:[^"]|"")*"|[^\r\n])*/
    .exec(text.slice(0, 65_536).replace(/^[\r\n]+/, ''))?.[0]
    .replace(/(?<=^|[,;\t])"(?:[^"]|"")*"/g, '')
  const parts = (separator: string) => line?.split(separator).length ?? 0
  return [',', ';', '\t'].reduce((best, next) => (parts(next) > parts(best) ? next : best))
}

/** Reads comma-, semicolon- or tab-separated text. Rows without any text are left out. */
export function parseCsv(source: string, knownSeparator?: string): Table {
  const text = source.replace(/^\ufeff/, '')
  const separator = knownSeparator ?? separatorOf(text)
  const table: Table = []
  let row: string[] = []
  for (let at = 0; at <= text.length; at++) {
    let cell = ''
    // Two quotes in a row close a quoted part and open the next, with one quote between them.
    for (let between = ''; text[at] === '"'; between = '"') {
      const closing = text.indexOf('"', at + 1)
      cell += between + text.slice(at + 1, closing < 0 ? undefined : closing)
      at = closing < 0 ? text.length : closing + 1
    }
    const start = at
    while (at < text.length && text[at] !== separator && text[at] !== '\n' && text[at] !== '\r')
      at++
    row.push(cell + text.slice(start, at))
    if (text[at] === separator) continue
    if (row.some(Boolean)) table.push(row)
    row = []
  }
  return table
}
