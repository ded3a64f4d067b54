// Dates and times in an XFA form: typed as people write them in the form's country, stored as ISO 8601.
import { literalText, type Picture, type XfaLocale } from './pictures'

export type MomentKind = 'date' | 'time' | 'dateTime'

interface Moment {
  year?: number
  month?: number
  day?: number
  hour?: number
  minute?: number
  second?: number
}

const CANONICAL: Record<MomentKind, RegExp> = {
  date: /^(\d{4})-?(\d\d)-?(\d\d)()()()$/,
  time: /^()()()(\d\d):?(\d\d)(?::?(\d\d)(?:\.\d+)?)?(?:Z|[+-]\d\d:?\d\d)?$/,
  dateTime: /^(\d{4})-?(\d\d)-?(\d\d)T(\d\d):?(\d\d)(?::?(\d\d)(?:\.\d+)?)?(?:Z|[+-]\d\d:?\d\d)?$/
}

function momentIn(value: string, kind: MomentKind): Moment | null {
  const found = CANONICAL[kind].exec(value.trim())
  if (!found) return null
  const [year, month, day, hour, minute, second] = found.slice(1).map(part => Number(part || 0))
  return checked(
    kind === 'time' ? { hour, minute, second } : { year, month, day, hour, minute, second }
  )
}

export const isCanonicalMoment = (value: string, kind: MomentKind): boolean =>
  momentIn(value, kind) !== null

/** Null for a day or a time that no calendar or clock has. */
function checked(moment: Moment): Moment | null {
  const { year = 2000, month = 1, day = 1, hour = 0, minute = 0, second = 0 } = moment
  const date = new Date(Date.UTC(2000, month - 1, day))
  date.setUTCFullYear(year, month - 1, day)
  const isDay = date.getUTCMonth() === month - 1 && date.getUTCDate() === day
  return isDay && hour < 24 && minute < 60 && second < 60 ? moment : null
}

const two = (number = 0) => String(number).padStart(2, '0')

function canonical({ year = 0, month, day, hour, minute, second }: Moment, kind: MomentKind) {
  const date = `${String(year).padStart(4, '0')}-${two(month)}-${two(day)}`
  const time = `${two(hour)}:${two(minute)}:${two(second)}`
  return { date, time, dateTime: `${date}T${time}` }[kind]
}

const TOKEN = /'(?:''|[^'])*'|([DMEYHhKkSA])\1*|[^']/gsu

/** A symbol with its meaning: "M" is a minute once the hour has been written. */
function symbolsOf({ category, symbols }: Picture): string[] {
  let inTime = category === 'time'
  return (symbols.match(TOKEN) ?? []).map(token => {
    inTime ||= /^[HhKk]/.test(token)
    return inTime && /^M+$/.test(token) ? token.toLowerCase() : token
  })
}

export function formatMoment(
  value: string,
  kind: MomentKind,
  pictures: Picture[],
  { months, days, meridiem }: XfaLocale
): string {
  const moment = momentIn(value, kind)
  const picture = pictures.find(({ category }) => !/zero|null|text|num/.test(category))
  if (!moment || !picture) return value
  const { year = 0, month = 1, day = 1, hour = 0, minute, second } = moment
  const numbers: Record<string, number | undefined> = {
    D: day,
    M: month,
    m: minute,
    S: second,
    H: hour,
    h: hour % 12 || 12,
    k: hour % 12,
    K: hour || 24
  }
  const written = (token: string) => {
    const { 0: letter, length } = token
    if (token === 'YYYY') return String(year).padStart(4, '0')
    if (token === 'YY') return two(year % 100)
    if (token === 'MMMM' || token === 'MMM') return months[length === 4 ? 0 : 1][month - 1]
    if (token === 'EEEE' || token === 'EEE')
      return days[length === 4 ? 0 : 1][new Date(Date.UTC(year, month - 1, day)).getUTCDay()]
    if (letter === 'A') return meridiem[hour < 12 ? 0 : 1]
    const number = length < 3 ? numbers[letter] : undefined
    return number === undefined ? literalText(token) : String(number).padStart(length, '0')
  }
  return symbolsOf(picture).map(written).join('')
}

const PARTS: Record<string, keyof Moment> = {
  Y: 'year',
  M: 'month',
  D: 'day',
  H: 'hour',
  h: 'hour',
  k: 'hour',
  K: 'hour',
  m: 'minute',
  S: 'second'
}
/** A picture from a file could be written so that a text matches it in countless ways. */
const MOST_SYMBOLS = 24

const MARKS = '[\\s./,:-]'

const escaped = (text: string) => text.replace(/[^\p{L}\p{N}\s]/gu, '\\$&')

/** Reads a text that follows the picture, but for the marks between its parts. */
function readIn(text: string, picture: Picture, locale: XfaLocale): Moment | null {
  const read: string[] = []
  const symbols = symbolsOf(picture)
  if (symbols.length > MOST_SYMBOLS) return null
  const isWord = (token = '') => /^[AE]/.test(token)
  const source = symbols.map((token, i) => {
    const { 0: letter, length } = token
    if (!/^[DMmYHhKkSEA]+$/.test(token)) {
      const word = literalText(token).trim()
      if (/[\p{L}\p{N}]/u.test(word)) return `(?:\\s*${escaped(word)}\\s*|${MARKS}+)`
      // Several marks in a row may be one.
      if (/^\W$/.test(symbols[i - 1] ?? '')) return `${MARKS}*`
      return MARKS + (isWord(symbols[i - 1]) || isWord(symbols[i + 1]) ? '*' : '+')
    }
    if (letter === 'E') return '\\p{L}*'
    read.push(token)
    if (letter === 'A') return '([\\p{L}.]*)'
    if (letter === 'Y') return length > 2 && read.length === 1 ? '(\\d{4})' : '(\\d{4}|\\d\\d)'
    return length > 2 ? '(\\p{L}[\\p{L}\\p{M}]*|\\d\\d?\\p{L})' : '(\\d\\d?)'
  })
  const found = new RegExp(`^${source.join('')}\\.?$`, 'iu').exec(text)
  if (!found || !read.length) return null
  const moment: Moment = {}
  let isAfternoon: boolean | undefined
  for (const [i, token] of read.entries()) {
    const part = found[i + 1]
    if (token[0] === 'A') isAfternoon = halfOfDay(part, locale)
    else if (/^M{3,4}$/.test(token)) {
      moment.month = monthNamed(part, locale)
      if (!moment.month) return null
    } else moment[PARTS[token[0]]] = Number(part)
  }
  if (moment.year !== undefined && moment.year < 100)
    // Where a century begins for two digits is the standard's own rule.
    moment.year += moment.year < 30 ? 2000 : 1900
  if (isAfternoon !== undefined && moment.hour !== undefined && moment.hour <= 12)
    moment.hour = (moment.hour % 12) + (isAfternoon ? 12 : 0)
  return checked(moment)
}

const simple = (word: string) => word.toLocaleLowerCase().replace(/[.\s]/g, '')

function halfOfDay(typed: string, { meridiem }: XfaLocale): boolean | undefined {
  const word = simple(typed)
  if (!word) return undefined
  return word.startsWith('p') || word === simple(meridiem[1])
}

function monthNamed(typed: string, { months: [full, short] }: XfaLocale): number {
  const word = simple(typed)
  const isMeant = (name: string, i: number) =>
    simple(name) === word ||
    simple(short[i]) === word ||
    (word.length > 2 && simple(name).startsWith(word))
  return full.findIndex(isMeant) + 1
}

/** As ISO 8601; null when it isn't such a moment. */
export function readMoment(
  typed: string,
  kind: MomentKind,
  pictures: Picture[],
  locale: XfaLocale
): string | null {
  const text = typed.normalize('NFKC').trim()
  const own = momentIn(text, kind)
  if (own && /\D/.test(text)) return canonical(own, kind)
  const usual = (category: string, styles: string[]) =>
    styles.map(style => ({ category, symbols: locale.patterns[`${category}.${style}`] ?? style }))
  const dates = usual('date', ['short', 'medium', 'long', 'full', 'YYYY-MM-DD'])
  const times = usual('time', ['HH:MM:SS', 'HH:MM', 'h:MM:SS A', 'h:MM A', 'h A'])
  const both = dates.flatMap(date =>
    [...times, { symbols: '' }].map(time => ({
      category: 'datetime',
      symbols: `${date.symbols} ${time.symbols}`.trim()
    }))
  )
  for (const picture of [...pictures, ...{ date: dates, time: times, dateTime: both }[kind]]) {
    const moment = readIn(text, picture, locale)
    const isWhole =
      moment && (kind === 'time' ? moment.hour : moment.day && moment.month && moment.year)
    if (isWhole !== undefined && isWhole !== null && moment) return canonical(moment, kind)
  }
  return null
}
