// Columns whose figures only tell one thing from another, or a time: sections, versions, days, postcodes, grades.
import { MAY_BE_TIME } from './decimal-signs'
import { isIdentifier, isNameOfNumbers, looksLikeIdentifier } from './identifiers'
import type { DecimalSign, PrintedAmount } from './printed-amounts'
import type { Cell } from './table-columns'

/** A heading of what is counted in two parts: 1.10 follows 1.9. */
const IN_PARTS =
  /^(?:version|release|rev(?:ision)?|section|chapter|clause|room|abschnitt|kapitel|ziffer|raum|zimmer|chapitre|salle|sala|stanza|huone|rum|rom|kamer|pokój|místnost|capítulo|sección|capitolo|sezione|hoofdstuk|avsnitt|kapitola|rozdział)\.?:?$/iu
/** Above days of a month and times of a day. */
const OF_TIME =
  /(?<!\p{L})(?:date|day|month|time|start|end|begin|from|to|until|break|departs?|departure|arrives?|arrival|datum|tag|monat|zeit|uhrzeit|beginn|anfang|ende|von|bis|kommen|gehen|pause|abfahrt|ankunft|début|fin|heure|jour|départ|arrivée|inizio|fine|orario|giorno|fecha|inicio|fin|día|hora|data|início|fim|tijd|begin|einde|godz|czas|tid|slutt?)(?!\p{L})/iu
/** A section, a version, a postcode or a time with a 0. */
const CODE = /^(?:\d+(?:\.\d{1,2}){2,}\.?|0\d+(?:\.\d+)?|\d{1,2}\.)$/
/** "12a", "A-1023", "12-3". */
const MIXED = /^(?:(?=[^\d]*\d)(?=[^\p{L}]*\p{L})[\p{L}\d]+(?:[-/.][\p{L}\d]+)*|\d+(?:[-/]\d+)+)$/u
const TIME = /^(?:[01]\d|2[0-4])\.[0-5]\d$/
/** How long something took. Of 7.45 and 8.30 hours these are minutes, of 7.75 and 8.50 they aren't. */
const HOURS =
  /(?<!\p{L})(?:hours|hrs|stunden|std|arbeitszeit|heures|ore|horas|uren|godziny|timer|timmar|hodiny)(?!\p{L})/iu
const MINUTES = /^\d\d?[.,](?:00|15|30|45)$/
const HIGHEST_GRADE = 15

const isWhole = ({ decimals, isGrouped }: PrintedAmount) => !decimals && !isGrouped

/** Whether the cells count on as sections do: 1.1, 1.2, 2.1, or 1.9, 1.10. */
function isOutline(cells: string[]): boolean {
  if (cells.some((cell, i) => /^\d\d?$/.test(cell) && cells[i + 1] === `${cell}.1`)) return true
  const parts = cells
    .filter(cell => /^\d{1,3}\.(?:0|[1-9]\d?)$/.test(cell))
    .map(cell => cell.split('.').map(Number) as [number, number])
  const steps = parts.slice(1).map(([major, minor], i) => {
    const [last, lastMinor] = parts[i]!
    if (major === last && minor === lastMinor + 1) return minor === 10 ? 'past nine' : 'next'
    return major === last + 1 && minor === 1 ? 'new part' : 'none'
  })
  return (
    steps.includes('past nine') ||
    (steps.length > 1 && steps.includes('new part') && !steps.includes('none'))
  )
}

/** Whether a time stands beside them that a 0 gives away, such as 09.45 before 10.45. */
function isTimetable(figures: Cell[]): boolean {
  const isTime = (row: string[], at: number) => TIME.test(row[at] ?? '')
  const times = figures.filter(({ text }) => /^\d+\.\d/.test(text))
  if (!times.every(({ text }) => TIME.test(text))) return false
  return times.some(({ row: { cells }, column }) => {
    let at = column
    while (isTime(cells, at - 1) && cells[at - 1]! < cells[at]!) at--
    return cells[at]!.startsWith('0')
  })
}

/** Whether they are days of a month or times of a day. */
function areTimes(figures: Cell[], head: string, sign?: DecimalSign): boolean {
  const parts = figures.filter(({ amount }) => !isWhole(amount!))
  if (!parts.length) return false
  if (HOURS.test(head))
    return (
      parts.every(({ text }) => MINUTES.test(text)) &&
      parts.some(({ text }) => /[134]5|30$/.test(text))
    )
  // Where commas stand before decimals, "12.03" is a day, and a run may take 38.41 minutes.
  if (OF_TIME.test(head) && parts.every(({ text }) => /^\d\d?\.[0-5]\d$/.test(text))) return true
  const areShort = parts.every(({ text }) => MAY_BE_TIME.test(text))
  return areShort && (sign === ',' || isTimetable(figures))
}

/** "2-" below "3" is a grade, "(1)", "(2)" are numbers, and "(0.12)" below a row's 0.35 is its error. */
function areMarked(figures: Cell[]): boolean {
  const odd = figures.filter(({ amount }) => amount!.hasOddMinus)
  // A column may have a single one, as it may have a loss: only an error is below 1.
  const small = odd.flatMap(({ row }) =>
    row.amounts.filter(amount => amount?.hasOddMinus && !Number(amount.whole))
  )
  if (
    (odd.length > 1 || small.length > 1) &&
    odd.every(({ row, column }) => column > 0 && !row.cells[0])
  )
    return true
  if (!odd.length || !figures.every(({ amount }) => isWhole(amount!))) return false
  const isGrade = ({ amount }: Cell) => Number(amount!.whole) <= HIGHEST_GRADE
  return (
    odd.length === figures.length ||
    (odd.some(({ text }) => /\d[-+]$/.test(text)) && figures.every(isGrade))
  )
}

/** `sign`: what stands before the decimals of the table's amounts. */
export function hasCodes(heads: string[], cells: Cell[], sign?: DecimalSign): boolean {
  const figures = cells.filter(({ amount }) => amount && !amount.unit)
  const [head = ''] = heads
  if (!figures.length) return false
  if (IN_PARTS.test(head) || areTimes(figures, head, sign) || areMarked(figures)) return true
  // Amounts may share their column with a date or a page's number.
  if (figures.some(({ amount }) => amount!.isGrouped && !amount!.isAmbiguous)) return false
  const texts = cells.map(({ text }) => text)
  return texts.some(text => CODE.test(text)) || isOutline(texts)
}

/** Whether the numbers of a column name something: by its head, or because some of them show it. */
export function hasIdentifiers([head = '']: string[], cells: Cell[]): boolean {
  const figures = cells.filter(({ amount }) => amount && !amount.unit)
  if (!figures.length) return false
  if (figures.some(({ amount }) => !amount!.decimals && isIdentifier(amount!.digits, head)))
    return true
  // Amounts differ in how many digits they have, and phones don't.
  const isPhone = ({ text }: Cell) => /^\d{3}\s\d{3}\s\d{3}$/.test(text)
  if (!head && cells.length > 1 && cells.every(isPhone)) return true
  // "No. 1.3" is a part of the first, and "2026.118" an invoice.
  if (isNameOfNumbers(head) && figures.some(({ text }) => /^\d+\.\d+$/.test(text))) return true
  const texts = cells.map(({ text }) => text)
  if (texts.some(looksLikeIdentifier) && figures.every(({ text }) => /^\+?[\d ]+$/.test(text)))
    return true
  const mixed = cells.filter(({ amount, text }) => !amount && MIXED.test(text)).length
  return figures.every(({ amount }) => isWhole(amount!)) && 3 * mixed >= figures.length
}
