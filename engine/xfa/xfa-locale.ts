// How a country writes numbers and dates: what an XFA form itself says of its locale (XFA 3.3, "The localeSet
// element"), and what the system knows of it for the rest.
import { byName } from '../../common/by-name'
import type { XfaLocale } from '../../common/forms/xfa/pictures'
import { childNamed, childrenNamed, textIn, type XmlElement } from '../../common/xml-reader'

/** Forms whose locale isn't described in them only lack its currency; the system knows none by country. */
const CURRENCIES: [regions: string, symbol: string, iso: string][] = [
  ['AT BE CY DE EE ES FI FR GR HR IE IT LT LU LV MT NL PT SI SK', '€', 'EUR'],
  ['US', '$', 'USD'],
  ['GB', '£', 'GBP'],
  ['CH LI', 'CHF', 'CHF'],
  ['CA', '$', 'CAD'],
  ['AU', '$', 'AUD'],
  ['JP', '¥', 'JPY'],
  ['CN', '¥', 'CNY'],
  ['IN', '₹', 'INR'],
  ['BR', 'R$', 'BRL'],
  ['DK', 'kr.', 'DKK'],
  ['NO', 'kr', 'NOK'],
  ['SE', 'kr', 'SEK'],
  ['CZ', 'Kč', 'CZK'],
  ['PL', 'zł', 'PLN'],
  ['HU', 'Ft', 'HUF']
]

const STYLES = ['short', 'medium', 'long', 'full'] as const

/** 6 April 2003 was a Sunday. */
const sample = (month: number, day: number, hour = 0) =>
  new Date(Date.UTC(2003, month, day, hour, 7, 9))

const quotedLiteral = (text: string) =>
  text.replace(/\p{L}+/gu, word => `'${word}'`).replace(/[\u200e\u200f]/g, '')

/** A locale's own way of writing a date or time, as picture symbols. */
function pictureOf(format: Intl.DateTimeFormat): string {
  const symbol = ({ type, value }: Intl.DateTimeFormatPart): string => {
    const isNumber = /^\d/.test(value)
    switch (type) {
      case 'day':
        return value === '05' ? 'DD' : 'D'
      case 'month':
        if (isNumber) return value === '04' ? 'MM' : 'M'
        return value.length > 4 ? 'MMMM' : 'MMM'
      case 'year':
        return value.length > 2 ? 'YYYY' : 'YY'
      case 'weekday':
        return 'EEEE'
      case 'hour':
        return { '06': 'HH', '18': 'HH', '6': 'h' }[value] ?? 'H'
      case 'minute':
        return 'MM'
      case 'second':
        return 'SS'
      case 'dayPeriod':
        return 'A'
      default:
        return quotedLiteral(value)
    }
  }
  return format
    .formatToParts(sample(3, 5, 18))
    .map(symbol)
    .join('')
}

/** "de_DE" as the system knows it; undefined, which means its own, for "ambient" and unknown ones. */
function systemName(name: string): string | undefined {
  try {
    return Intl.getCanonicalLocales(name.replaceAll('_', '-'))[0]
  } catch {
    return undefined
  }
}

function systemLocale(name: string): XfaLocale {
  const known = systemName(name)
  const own = known && Intl.NumberFormat.supportedLocalesOf(known).length ? known : undefined
  const usual = { calendar: 'gregory', numberingSystem: 'latn', timeZone: 'UTC' } as const
  const dates = (options: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat(own, { ...usual, ...options })
  const numbers = new Intl.NumberFormat(own, { numberingSystem: 'latn' }).formatToParts(1234567.5)
  const sign = (type: string) => numbers.find(part => part.type === type)?.value ?? ''
  const region = new Intl.Locale(own ?? new Intl.NumberFormat().resolvedOptions().locale).region
  const [, currency = '', isoCurrency = ''] =
    CURRENCIES.find(([regions]) => region && regions.includes(region)) ?? []
  const money = new Intl.NumberFormat(own, { style: 'currency', currency: 'EUR' }).formatToParts(1)
  const isBefore = money.findIndex(({ type }) => type === 'currency') === 0
  const names = (count: number, options: Intl.DateTimeFormatOptions) => {
    const [type] = Object.keys(options)
    // Within a date, some languages inflect the month's name.
    const format = dates({ ...options, ...(type === 'month' && { day: 'numeric' }) })
    return Array.from({ length: count }, (_, i) => {
      const date = type === 'month' ? sample(i, 5) : sample(3, 6 + i)
      return format.formatToParts(date).find(part => part.type === type)?.value ?? ''
    })
  }
  const halves = [6, 18].map(
    hour =>
      dates({ hour: 'numeric', hour12: true })
        .formatToParts(sample(3, 5, hour))
        .find(({ type }) => type === 'dayPeriod')?.value ?? ''
  )
  const patterns = STYLES.flatMap(style => [
    [`date.${style}`, pictureOf(dates({ dateStyle: style }))],
    [`time.${style}`, pictureOf(dates({ timeStyle: style === 'short' ? 'short' : 'medium' }))]
  ])
  return {
    decimal: sign('decimal') || '.',
    grouping: sign('group') || ',',
    currency,
    isoCurrency,
    months: [names(12, { month: 'long' }), names(12, { month: 'short' })],
    days: [names(7, { weekday: 'long' }), names(7, { weekday: 'short' })],
    meridiem: halves,
    patterns: {
      ...Object.fromEntries(patterns),
      'num.integer': 'z,zz9',
      'num.decimal': 'z,zz9.zzz',
      'num.currency': isBefore ? '$z,zz9.99' : 'z,zz9.99 $',
      'num.percent': 'z,zz9%'
    }
  }
}

const PATTERN_NAMES = byName<string>({ med: 'medium', numeric: 'decimal' })

/** `described` is the form's own <locale> element of this name, if it has one. */
export function localeOf(name: string, described?: XmlElement): XfaLocale {
  const system = systemLocale(name)
  if (!described) return system
  const below = (group: string) => childNamed(described, group)
  const named = (group: string, item: string) =>
    new Map(
      childrenNamed(below(group), item).map(one => [one.attributes.get('name') ?? '', textIn(one)])
    )
  const [signs, money] = [
    named('numberSymbols', 'numberSymbol'),
    named('currencySymbols', 'currencySymbol')
  ]
  const calendar = below('calendarSymbols')
  const words = (group: string, item: string, isShort: boolean, otherwise: string[]) => {
    const isMeant = ({ attributes }: XmlElement) => (attributes.get('abbr') === '1') === isShort
    const found = childrenNamed(childrenNamed(calendar, group).find(isMeant), item).map(textIn)
    return found.length === otherwise.length ? found : otherwise
  }
  const patterns = ['date', 'time', 'number'].flatMap(kind =>
    Array.from(named(`${kind}Patterns`, `${kind}Pattern`), ([style, symbols]) => [
      `${kind.replace('number', 'num')}.${PATTERN_NAMES.get(style) ?? style}`,
      symbols
    ])
  )
  return {
    decimal: signs.get('decimal') || system.decimal,
    grouping: signs.get('grouping') || system.grouping,
    currency: money.get('symbol') || system.currency,
    isoCurrency: money.get('isoname') || system.isoCurrency,
    months: [
      words('monthNames', 'month', false, system.months[0]),
      words('monthNames', 'month', true, system.months[1])
    ],
    days: [
      words('dayNames', 'day', false, system.days[0]),
      words('dayNames', 'day', true, system.days[1])
    ],
    meridiem: words('meridiemNames', 'meridiem', false, system.meridiem),
    patterns: { ...system.patterns, ...Object.fromEntries(patterns) }
  }
}
