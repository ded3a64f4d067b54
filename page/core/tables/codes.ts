// Columns whose figures only tell one thing from another, or a time: sections, versions, days, postcodes, grades.
import { MAY_BE_TIME } from './decimal-signs'
import { isIdentifier, isNameOfNumbers, looksLikeIdentifier } from './identifiers'
import { type DecimalSign, type PrintedAmount, plain } from './printed-amounts'
import type { Cell, Figure } from './table-columns'

/** A heading of what is counted in two parts: 1.10 follows 1.9. */
const IN_PARTS =
  /^(?:version|release|rev(?:ision)?|section|chapter|clause|room|abschnitt|kapitel|ziffer|raum|zimmer|chapitre|salle|sala|stanza|huone|rum|rom|kamer|pokój|místnost|capítulo|sección|capitolo|sezione|hoofdstuk|avsnitt|kapitola|rozdział)\.?:?$/iu
/** Above days of a month and times of a day. */
const OF_TIME =
  /(?<!\p{L})(?:date|day|month|time|start|end|begin|from|to|until|break|departs?|departure|arrives?|arrival|datum|tag|monat|zeit|uhrzeit|beginn|anfang|ende|von|bis|kommen|gehen|pause|abfahrt|ankunft|début|fin|heure|jour|départ|arrivée|inizio|fine|orario|giorno|fecha|inicio|fin|día|hora|data|início|fim|tijd|begin|einde|godz|czas|tid|slutt?)(?!\p{L})/iu
/** A section, a version, a postcode or a time with a 0. */
const CODE = /^(?:\d+(?:\.\d{1,2}){2,}\.?|0\d+(?:\.\d+)?|\d{1,2}\.)$/
const DAY = /^\d\d\.\d\d\.(?:\d\d)?$/
/** "12a", "A-1023", "12-3". */
const MIXED = /^(?:(?=[^\d]*\d)(?=[^\p{L}]*\p{L})[\p{L}\d]+(?:[-/.][\p{L}\d]+)*|\d+(?:[-/]\d+)+)$/u
const TIME = /^(?:[01]\d|2[0-4])\.[0-5]\d$/
/** How long something took. Of 7.45 and 8.30 hours these are minutes, of 7.75 and 8.50 they aren't. */
const HOURS =
  /(?<!\p{L})(?:hours|hrs|stunden|std|arbeitszeit|heures|ore|horas|uren|godziny|timer|timmar|hodiny)(?!\p{L})/iu
const MINUTES = /^\d\d?[.,](?:00|15|30|45)$/
const HIGHEST_GRADE = 15
/** A single digit with its minus behind it is no loss. */
const MARK = /^\d-$/

const isWhole = ({ amount: { decimals, isGrouped } }: Figure) => !decimals && !isGrouped

/** Whether the cells count on as sections do: 1.1, 1.2, 2.1, or 1.9, 1.10. */
function isOutline(cells: string[]): boolean {
  if (cells.some((cell, i) => /^\d\d?$/.test(cell) && cells[i + 1] === `${cell}.1`)) return true
  const sections = cells
    .filter(cell => /^\d{1,3}\.(?:0|[1-9]\d?)$/.test(cell))
    .map(cell => cell.split('.').map(Number) as [number, number])
  const steps = sections.slice(1).map(([part, section], i) => {
    const [lastPart, last] = sections[i]!
    if (part === lastPart && section === last + 1) return section === 10 ? 'past nine' : 'next'
    return part === lastPart + 1 && section === 1 ? 'new part' : 'none'
  })
  return (
    steps.includes('past nine') ||
    (steps.length > 1 && steps.includes('new part') && !steps.includes('none'))
  )
}

/** Whether a time stands before them that a 0 gives away, such as 09.45 before 10.45. */
function isTimetable(figures: Figure[]): boolean {
  const times = figures.filter(({ text }) => /^\d+\.\d/.test(text))
  const isEarly = (text: string) => TIME.test(text) && text.startsWith('0')
  return (
    times.every(({ text }) => TIME.test(text)) &&
    times.some(({ row, column }) => row.cells.slice(0, column + 1).some(isEarly))
  )
}

/** Whether they are days of a month or times of a day. */
function areTimes(figures: Figure[], head: string, sign?: DecimalSign): boolean {
  const times = figures.filter(figure => !isWhole(figure))
  const areAll = (pattern: RegExp) => times.every(({ text }) => pattern.test(text))
  if (!times.length) return false
  if (HOURS.test(head)) return areAll(MINUTES) && !areAll(/00$/)
  // Where commas stand before decimals, "12.03" is a day, and a run may take 38.41 minutes.
  if (OF_TIME.test(head) && areAll(/^\d\d?\.[0-5]\d$/)) return true
  return areAll(MAY_BE_TIME) && (sign === ',' || isTimetable(figures))
}

/** "2-" below "3" is a grade, "(1)", "(2)" are numbers, and "(0.12)" below a row's 0.35 is its error. */
function areMarked(figures: Figure[]): boolean {
  const odd = figures.filter(({ amount }) => amount.hasOddMinus)
  if (!odd.length) return false
  // Not even above an average with decimals, or a total.
  if (odd.every(({ text }) => MARK.test(plain(text)))) return true
  // A column may have a single one, as it may have a loss: only an error is below 1.
  const isError = (amount: PrintedAmount | null) => !!amount?.hasOddMinus && !Number(amount.whole)
  const areErrors = odd.length > 1 || odd[0]!.row.amounts.filter(isError).length > 1
  if (areErrors && odd.every(({ row, column }) => column > 0 && !row.cells[0])) return true
  const isGrade = ({ amount }: Figure) => Number(amount.whole) <= HIGHEST_GRADE
  const areGrades = odd.some(({ text }) => /\d[-+]$/.test(text)) && figures.every(isGrade)
  return figures.every(isWhole) && (odd.length === figures.length || areGrades)
}

/**
 * Whether the numbers of a column only tell things from each other: by its head, or because some of them show it.
 * `sign`: what stands before the decimals of the table's amounts.
 */
export function hasCodes([head = '']: string[], cells: Cell[], sign?: DecimalSign): boolean {
  const figures = cells.filter((cell): cell is Figure => !!cell.amount && !cell.amount.unit)
  if (!figures.length) return false
  if (IN_PARTS.test(head) || areTimes(figures, head, sign) || areMarked(figures)) return true
  const texts = cells.map(({ text }) => text)
  // Amounts may share their column with a date or a page's number.
  const areAmounts = figures.some(({ amount }) => amount.isGrouped && !amount.isAmbiguous)
  if (!areAmounts && (texts.some(text => CODE.test(text) && !DAY.test(text)) || isOutline(texts)))
    return true
  const isNamed = ({ amount }: Figure) =>
    !amount.decimals && isIdentifier(amount.digits, head, true)
  // Amounts differ in how many digits they have, and phones don't.
  const isPhone = (text: string) => /^\d{3}\s\d{3}\s\d{3}$/.test(text)
  const mixed = cells.filter(({ amount, text }) => !amount && MIXED.test(text)).length
  return (
    figures.some(isNamed) ||
    (!head && cells.length > 1 && texts.every(isPhone)) ||
    // "No. 1.3" is a part of the first, and "2026.118" an invoice.
    (isNameOfNumbers(head) && figures.some(({ text }) => /^\d+\.\d+$/.test(text))) ||
    (texts.some(looksLikeIdentifier) && figures.every(({ text }) => /^\+?[\d ]+$/.test(text))) ||
    (figures.every(isWhole) && 3 * mixed >= figures.length)
  )
}
