// Dates and times in the patterns of form scripts, where "m" is a month and "M" a minute.

const MONTH_NAMES = [
  ...['January', 'February', 'March', 'April', 'May', 'June', 'July', 'August'],
  ...['September', 'October', 'November', 'December']
]
const DAY_NAMES = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday']

const TOKEN = /yyyy|yy|m{1,4}|d{1,4}|HH?|hh?|MM?|ss?|tt?/g

export function fmtDate(date: Date, pattern: string): string {
  const hour = date.getHours()
  const numbers: Record<string, number> = {
    y: date.getFullYear() % 100,
    m: date.getMonth() + 1,
    d: date.getDate(),
    H: hour,
    h: hour % 12 || 12,
    M: date.getMinutes(),
    s: date.getSeconds()
  }
  return pattern.replace(TOKEN, token => {
    const { 0: letter, length } = token
    if (token === 'yyyy') return String(date.getFullYear())
    if (letter === 't') return (hour < 12 ? 'am' : 'pm').slice(0, length)
    if (length < 3) return String(numbers[letter]).padStart(length, '0')
    const name = letter === 'm' ? MONTH_NAMES[date.getMonth()] : DAY_NAMES[date.getDay()]
    return length === 3 ? name.slice(0, 3) : name
  })
}

const LETTERS: Partial<Record<string, string>> = { day: 'dd', month: 'mm', year: 'yyyy' }

/** How dates are written where a locale is spoken: "dd/mm/yyyy". */
export function datePatternOf(locale?: string): string {
  const digits = '2-digit'
  const format = new Intl.DateTimeFormat(locale, { day: digits, month: digits, year: 'numeric' })
  return format
    .formatToParts()
    .map(({ type, value }) => LETTERS[type] ?? value.replace(/[^ ./-]/g, ''))
    .join('')
    .trim()
}

const PRINTED = /\b(?:dd|mm|yy(?:yy)?)([./-])(?:dd|mm)\1(?:dd|yy(?:yy)?)\b/i

/** The pattern that a form prints beside a blank: "Date of birth (DD/MM/YYYY)". */
export function printedPattern(label: string): string | undefined {
  const pattern = PRINTED.exec(label)?.[0].toLowerCase()
  return pattern && ['d', 'm', 'y'].every(letter => pattern.includes(letter)) ? pattern : undefined
}

/** The parts of a date as they were typed, by pattern letter. */
type Parts = Partial<Record<'y' | 'm' | 'd' | 'H' | 'M' | 's' | 't', string>>

const ISO = /^(?<y>\d{4})-(?<m>\d\d?)-(?<d>\d\d?)(?!\d)(?:[T ](?<H>\d\d?):(?<M>\d\d))?/
const DAY_FIRST = /^(?<d>\d\d?)[/.-]\s*(?<m>\d\d?)(?:[/.-]\s*(?<y>\d{2,4}))?$/
const MONTH_FIRST = /^(?<m>\d\d?)[/.-]\s*(?<d>\d\d?)(?:[/.-]\s*(?<y>\d{2,4}))?$/
const OTHER_FORMS = [
  /^(?<d>\d\d?)[\s-]+(?<m>[a-z]{3,})\.?[\s,-]+(?<y>\d{2,4})$/i,
  /^(?<m>[a-z]{3,})\.?\s+(?<d>\d\d?)(?:st|nd|rd|th)?,?\s+(?<y>\d{2,4})$/i,
  /^(?<m>\d\d?)\/(?<y>\d{3,4})$/
]
/** For dates without a day, such as when a card expires. */
const MONTH_YEAR = /^(?<m>\d\d?|[a-z]{3,})\.?[\s/.,-]+(?<y>\d{4}|\d\d)$/i
const YEAR_MONTH = /^(?<y>\d{4}|\d\d)[\s/.,-]+(?<m>\d\d?|[a-z]{3,})$/i

/** Reads a date in the pattern itself or in one of the usual forms; null when it is none. */
export function parseDate(text: string, pattern = 'mm/dd/yyyy'): Date | null {
  const typed = text.trim()
  const first = /[dmy]/.exec(pattern)?.[0]
  // Where dates begin with the year, "5.3.2026" comes from someone who writes the day first.
  const isDayFirst = first === 'd' || (first === 'y' && typed.includes('.'))
  const numeric = isDayFirst ? DAY_FIRST : MONTH_FIRST
  const partsIn = (form: RegExp): Parts | undefined => form.exec(typed)?.groups
  if (!pattern.includes('d')) {
    const forms = first === 'y' ? [YEAR_MONTH, MONTH_YEAR] : [MONTH_YEAR, YEAR_MONTH]
    // "28/04" can only be meant in one way.
    const [date] = forms.map(partsIn).flatMap(parts => (parts && dateOf(parts)) || [])
    if (date) return date
  }
  const parts =
    partsIn(ISO) ??
    inPattern(typed, pattern) ??
    [numeric, ...OTHER_FORMS].map(partsIn).find(Boolean)
  if (!parts) return null
  // "29/02" is a day, if not in every year.
  const isOfAnyYear = !parts.y && !pattern.includes('y')
  return dateOf(parts) ?? (isOfAnyYear ? dateOf({ ...parts, y: '2000' }) : null)
}

/** The usual forms would misread "03/26" of "mm/yy", and know no time of day. */
function inPattern(typed: string, pattern: string): Parts | undefined {
  const letters: string[] = []
  const source = pattern.replace(/[^\w\s]/g, '\\$&').replace(TOKEN, token => {
    const letter = token[0].replace('h', 'H')
    if (token.startsWith('ddd')) return '[a-z]{3,9}'
    letters.push(letter)
    if (letter === 't') return '([ap])m?'
    if (token.startsWith('mmm')) return '([a-z]{3,9})'
    return token === 'yyyy' ? '(\\d{4})' : token === 'yy' ? '(\\d\\d)' : '(\\d\\d?)'
  })
  // The pattern comes from the file; a long run of tokens could be matched in countless ways.
  if (!letters.length || pattern.length > 40 || letters.length > 8) return undefined
  const found = new RegExp(`^${source}$`, 'i').exec(typed)
  return found ? Object.fromEntries(letters.map((letter, i) => [letter, found[i + 1]])) : undefined
}

function dateOf({ y, m = '1', d = '1', H = '0', M = '0', s = '0', t }: Parts): Date | null {
  const short = y ? Number(y) : new Date().getFullYear()
  const year = short >= 100 ? short : short + (short < 70 ? 2000 : 1900)
  const isMeant = (name: string) => name.toLowerCase().startsWith(m.slice(0, 3).toLowerCase())
  const month = /^\d/.test(m) ? Number(m) - 1 : MONTH_NAMES.findIndex(isMeant)
  const hour = hourOfDay(Number(H), t)
  if (hour > 23 || Number(M) > 59 || Number(s) > 59) return null
  const date = new Date(year, month, Number(d), hour, Number(M), Number(s))
  return date.getMonth() === month && date.getDate() === Number(d) ? date : null
}

/** `half` is the "a" of am or the "p" of pm. */
export function hourOfDay(hour: number, half?: string): number {
  if (!half) return hour
  return (hour === 12 ? 0 : hour) + (half.toLowerCase() === 'p' ? 12 : 0)
}
