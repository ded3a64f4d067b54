// Finds kinds of personal information in a text, as people of all countries write them.
import { CURRENCY } from './currencies'
import { monthNames } from './month-names'
import { endsPhoneNumber, isPhoneLabel, numbersBehind, phoneNumbersIn } from './phone-numbers'

type Range = [start: number, end: number]

/** Other blanks, hyphens and digits stand for the plain ones. Every character keeps its place. */
const ALIKE: [RegExp, string][] = [
  [/[\u00a0\u2000-\u200a\u202f\u3000]/g, ' '],
  [/[‐‑‒–—−]/g, '-']
]

function plain(text: string): string {
  const simple = ALIKE.reduce((text, [signs, sign]) => text.replace(signs, sign), text)
  return /[^\0-\u02ff]/.test(simple) ? simple.replace(/(?!\d)\p{Nd}/gu, digitOf) : simple
}

/** The digits of each script are ten in a row. */
function digitOf(digit: string): string {
  let value = 0
  const code = digit.codePointAt(0)!
  while (value < 9 && /\p{Nd}/u.test(String.fromCodePoint(code - value - 1))) value++
  return digit.length === 1 ? String(value) : digit
}

const rangesOf = (text: string, pattern: RegExp, isOne: (found: string) => unknown = () => true) =>
  Array.from(
    text.matchAll(pattern),
    ({ 0: found, index }): Range => [index, index + found.length]
  ).filter(range => isOne(text.slice(...range)))

const isWithin = (ranges: Range[], [start, end]: Range) =>
  ranges.some(([from, to]) => from <= start && to >= end)

/** A text in which what was found is no number any more, and no currency. */
function without(text: string, ranges: Range[]): string {
  const parts: string[] = []
  let done = 0
  for (const [start, end] of ranges.toSorted(([a], [b]) => a - b)) {
    if (end <= done) continue
    parts.push(text.slice(done, start), '*'.repeat(end - Math.max(start, done)))
    done = end
  }
  return parts.join('') + text.slice(done)
}

/** By country, how long its IBANs are (ISO 13616). */
const IBAN_LENGTHS =
  'AD24AE23AL28AT20AZ28BA20BE16BG22BH22BI27BR29BY28CH21CR22CY28CZ24DE22DJ27DK18DO28EE20EG29ES24FI18FK18FO18FR27GB22GE22GI23GL18GR27GT28HN28HR21HU28IE22IL23IQ23IS26IT27JO30KW30KZ20LB28LC32LI21LT20LU20LV21LY25MC27MD24ME22MK19MN20MR27MT31MU30NI28NL18NO15OM23PK24PL28PS29PT25QA29RO24RS22RU33SA24SC31SD18SE24SI19SK24SM27SO23ST25SV28TL23TN24TR26UA29VA22VG24XK20YE30'
/** Words in capitals have more, and so have the accounts of a few countries. */
const MOST_LETTERS = 8

/** Behind an ellipsis, or before one, a text is cut off. */
const CUT_IBAN = /^[A-Z]{2} ?\d\d(?: ?[A-Z\d]){4,} ?…/

/** In a line that is stretched, its groups look like the cells of a table. Its check digits tell that they are none. */
function provenIban(text: string, start: number, length: number): string | undefined {
  const wide = new RegExp(
    `^(?:[A-Z\\d](?:…?[ \\t\\n-])?){${length - 1}}[A-Z\\d](?![\\p{L}\\d])`,
    'u'
  )
  const found = wide.exec(text.slice(start, start + 3 * length))?.[0]
  return found && hasCheckDigits(found.replace(/[^A-Z\d]/g, '')) ? found : undefined
}

/** ISO 13616: the letters count from 10, and all is 1 modulo 97. */
function hasCheckDigits(iban: string): boolean {
  const digits = Array.from(iban.slice(4) + iban.slice(0, 4), sign => Number.parseInt(sign, 36))
  return BigInt(digits.join('')) % 97n === 1n
}

function ibansIn(text: string): Range[] {
  const found: Range[] = []
  for (const { 0: country, index } of text.matchAll(/(?<![\p{L}\d])[A-Z]{2}(?= ?\d\d)/gu)) {
    const length = Number(new RegExp(`${country}(\\d\\d)`).exec(IBAN_LENGTHS)?.[1])
    if (!length) continue
    const iban = new RegExp(`^(?:[A-Z\\d][ \\n-]?){${length - 1}}[A-Z\\d](?![\\p{L}\\d])`, 'u')
    const near = text.slice(index, index + 2 * length)
    const own = iban.exec(near)?.[0] ?? provenIban(text, index, length) ?? CUT_IBAN.exec(near)?.[0]
    const signs = own?.replace(/[^A-Z\d]/g, '') ?? ''
    if (own && (signs.replace(/\d/g, '').length <= MOST_LETTERS || hasCheckDigits(signs)))
      found.push([index, index + own.length])
  }
  return found
}

/** The check digit of card numbers (ISO/IEC 7812-1). */
function passesLuhn(digits: string): boolean {
  const sum = Array.from(digits, Number)
    .reverse()
    .reduce((sum, digit, i) => sum + (i % 2 ? (2 * digit) % 9 || digit : digit), 0)
  return sum % 10 === 0
}

/** Three more digits may belong to it, or be another figure. */
const cardPatterns = (gaps: string[]) =>
  [
    ...gaps.flatMap(gap =>
      [`(?:${gap}\\d{4}){3}${gap}\\d{3}`, `(?:${gap}\\d{4}){3}`, `${gap}\\d{6}${gap}\\d{4,5}`].map(
        groups => `\\d{4}${groups}`
      )
    ),
    '\\d{13,19}'
  ].map(card => new RegExp(`${card}(?!\\d|[.,-]\\d)`, 'y'))
const CARDS = cardPatterns(['-', '[ \\n]'])
const MIXED_CARDS = cardPatterns(['[ \\n-]'])
/** Two phone numbers may look the same. */
const TWO_HALVES = /^\d{4}-\d{4}\s\d{4}-\d{4}$/
const CARD_LABEL =
  /(?:card|karte|carte|tarjeta|carta|cart[ãa]o|kaart|kort|visa|amex)[^\d\n]{0,24}$/i

function cardsIn(text: string, patterns = CARDS): Range[] {
  const left = without(text, ibansIn(text))
  const found: Range[] = []
  const isCard = (card: string, start: number) => {
    const digits = card.replace(/\D/g, '')
    // Years, and other figures in a row, look the same.
    return (
      (/^(?:2[2-7]|[3-6])/.test(digits) && (passesLuhn(digits) || TWO_HALVES.test(card))) ||
      /^\d{4}-[\d-]+$/.test(card) ||
      CARD_LABEL.test(text.slice(Math.max(0, start - 40), start))
    )
  }
  for (const { index } of left.matchAll(/(?<!\d|\d[.,-])\d{4}/g)) {
    if (index < (found.at(-1)?.[1] ?? 0)) continue
    const cards = patterns.map(pattern => {
      pattern.lastIndex = index
      return pattern.exec(left)?.[0] ?? ''
    })
    const card = cards.find(card => card && isCard(card, index))
    if (card) found.push([index, index + card.length])
  }
  return found
}

const YEAR = '(?:1[5-9]|2[01])\\d\\d'
const NUMERIC_DATE = [
  ...['/', '-', '\\.'].map(sign => `\\d{1,2}${sign}\\d{1,2}${sign}(?:\\d{4}|\\d\\d)`),
  ...['/', '-', '\\.'].map(sign => `${YEAR}${sign}\\d{1,2}${sign}\\d{1,2}`),
  `\\d{1,2}\\. \\d{1,2}\\. ?${YEAR}`,
  '\\d{1,2} / \\d{1,2} / (?:\\d{4}|\\d\\d)',
  `${YEAR}\\. \\d{1,2}\\. \\d{1,2}`,
  `(?:${YEAR}|\\d\\d) ?[年년] ?\\d{1,2} ?[月월](?: ?\\d{1,2} ?[日일])?`
].join('|')
/** "78\nmars 2024" has the end of a phone number. */
const DAY = '(?:[0-2]?\\d|3[01])'
const ORDINAL = '(?:\\.|st|nd|rd|th|er|re|[ºª°])?'

/** Two of them may be joined, as in "01.02.2024-05.02.2024" and "2024-02-01/2024-02-05". */
const asDate = (source: string) =>
  new RegExp(
    `(?:(?=\\p{L})|(?<!\\d|\\d\\.|\\d(?<!\\d[.-]\\d\\d?[.-](?:\\d\\d|\\d{4}))/|\\d(?<![./](?:\\d\\d|\\d{4}))-))(?:${source})(?!\\d|\\.\\d|/\\d(?!\\d{0,3}[.-]\\d\\d?[.-]\\d)|-\\d(?!\\d?[./]\\d))`,
    'giu'
  )
const NUMERIC_DATES = asDate(NUMERIC_DATE)

let dates: RegExp | undefined

function datePattern(): RegExp {
  const month = `(?:${monthNames().join('|')})(?!\\p{L})\\.?`
  // In a line that is stretched, its parts look like cells.
  const gap = '(?:…?\\s)'
  const named = [
    `${DAY}${ORDINAL}(?:\\s(?:de|of|di|d'))?${gap}?${month},?(?:\\s(?:de|del))?${gap}${YEAR}`,
    `\\d{1,2}[-/.]${month}[-/.](?:\\d{4}|\\d\\d)`,
    // "At 20:00 March 30, 2022" has another date.
    `(?<!:)${DAY} ${month} ['’]?\\d\\d(?!,? \\d{4})`,
    `(?<!\\p{L})${month}${gap}?\\d{1,2}${ORDINAL}(?:,${gap}?|${gap})${YEAR}`,
    `${YEAR}\\.?\\s${month}\\s\\d{1,2}`
  ].join('|')
  return asDate(`${NUMERIC_DATE}|${named}`)
}

const isDate = (text: string) => {
  const parts = text.split(/\D+/).filter(Boolean).map(Number)
  const small = parts.filter(part => part <= 31)
  return /\p{L}/u.test(text) || (parts.some(part => part && part <= 12) && small.length > 1)
}

/** No day of a month. */
const VERSION = /(?<!\p{L})v\d\.\d\d?\.\d\d$/iu

const datesIn = (text: string) => [
  ...rangesOf(text, (dates ??= datePattern()), isDate).filter(
    ([start, end]) => !VERSION.test(text.slice(Math.max(0, start - 2), end))
  ),
  ...(text.includes('…') ? rangesOf(text, (cutDates ??= cutDatePattern())) : [])
]

let cutDates: RegExp | undefined

function cutDatePattern(): RegExp {
  const month = `(?<!\\p{L})(?:${monthNames().join('|')})(?!\\p{L})\\.?`
  const ways = [
    `(?<![\\d./-])\\d{1,2}([/-])\\d{1,2}\\1\\d{0,3}…`,
    // "2.2.1" is the number of a section.
    `(?<![\\d./-])(?:\\d{1,2}\\.\\d{1,2}\\.(?:19|20)\\d?|\\d\\d\\.\\d\\d\\.[12]?)…`,
    `${month} \\d{1,2}(?:, ?\\d{0,3})?…`,
    `(?<!\\d)\\d{1,2}${ORDINAL} ${month} ?\\d{0,3}…`,
    `…(?:\\d?\\d?[./-])?\\d{1,2}[./-]${YEAR}(?![\\d./-])`,
    `…\\p{Ll}* ?\\d{1,2}, ${YEAR}(?!\\d)`,
    `…\\p{L}*\\p{Ll} ${YEAR}(?!\\d)`
  ]
  return new RegExp(ways.join('|'), 'giu')
}

/** Five digits, and the postcodes that can be told from other numbers. */
const POSTCODES = [
  '(?<!\\d[.,-])\\d{5}(?:-\\d{4}|-\\d{3})?(?![.,]\\d|-\\d)',
  '(?:GIR|[A-Z]{1,2}\\d[A-Z\\d]?) ?\\d[ABD-HJLNP-UW-Z]{2}',
  '[ABCEGHJ-NPR-TVXY]\\d[A-Z] ?\\d[A-Z]\\d',
  '(?!(?:19|20)\\d\\d )[1-9]\\d{3} ?(?!S[ADS])[A-Z]{2}(?=\\s+\\p{Lu}|\\s*$)',
  '(?:A|AT|B|BE|CH|DK|H|HU|L|LV|N|NO|SI)-\\d{4}',
  '(?:CZ|D|DE|E|ES|F|FR|FI|FIN|GR|HR|I|IT|LT|PL|RO|S|SE|SK)-(?:\\d{3} ?\\d{2}|\\d{2}-\\d{3}|\\d{6})',
  '\\d\\d-\\d{3}(?=\\s\\p{Lu}\\p{Ll})',
  '\\d{4}-\\d{3}(?=\\s\\p{Lu})',
  '(?<!\\d )\\d{3} \\d\\d(?=\\s\\p{Lu}\\p{Ll})',
  '(?:(?:A[CL6]|D6W)|[AC-FHKNPRTV-Y]\\d[\\dW]) [AC-FHKNPRTV-Y\\d]{4}',
  '〒 ?\\d{3}-\\d{4}',
  // A line of running text may end inside.
  '(?<=\\p{L},? )(?:[A-Z]{1,2}\\d[A-Z\\d]?\\n\\d[ABD-HJLNP-UW-Z]{2}|[A-Z]\\d[A-Z]\\n\\d[A-Z]\\d)'
]
const POSTCODE = new RegExp(`(?<![\\p{L}\\d])(?:${POSTCODES.join('|')})(?![\\p{L}\\d])`, 'gu')

/** One sign parts all groups of a figure. */
const GROUPED = ['\\.', ',', ' ', "['’]"].map(sign => `\\d{1,3}(?:${sign}\\d{3}(?!-?\\d))+`)
const INDIAN = '\\d{1,2}(?:,\\d\\d)+,\\d{3}(?!\\d)'
/** As in "1,2 Mio. €" and "$5k". */
const SCALE =
  ' ?(?:(?:Tsd|Mio|Mrd)\\.?|[Mm]illion(?:en|s)?|[Mm]illiarden?|milliards?|thousand|billion|trillion|[kM](?=€))|[kKmM]|bn'
const FIGURE = `[-+]?(?:${[...GROUPED, INDIAN, '\\d+'].join('|')})(?:[.,](?:\\d+|-))?(?:(?:${SCALE})(?!\\p{L}))?`
/** Behind a figure, many currencies are written out. */
const MONEY = `(?:${CURRENCY}|(?:US[ -])?[Dd]ollars?|[Ee]uros?|EUROS?|[Ff]ranken|[Ff]rancs?|[Cc]ents?)`
/** In running text a figure that ends so is no year and no number of a standard. */
const FULL_FIGURE = `${FIGURE}(?<=[.,]\\d\\d|[., ]\\d{3})(?!\\d)`
/** "45.000-55.000 €" is two amounts. */
const FROM = `(?:\\d[\\d.,]*-(?=\\d)|${FULL_FIGURE} - )?`
const TO = `(?:-\\d+(?:[.,]\\d+)*| - ${FULL_FIGURE})?`
/**
 * A currency belongs to the figure that it stands nearest to: "12 $500" is twelve pieces. What parts them is
 * nothing, else a blank, else the way to another column.
 */
const AMOUNTS = ['', ' ', '\\t'].map(gap => {
  // In "3 $ 12.50" the sign belongs to the second figure, and so it does in a row that ends with a figure.
  const toEnd =
    gap === '\\t' ? '\\d[^\\n]*\\d(?!.)' : '\\d{1,3}(?:[.,]\\d{3})+(?:[^\\n]*[\\d*])?(?!.)'
  const goesOn = `${gap}(?:(?!\\d{1,2}\\.\\d{1,2}\\.\\d|\\d{4}\\.)\\d[\\d.,'’]*[.,]\\d\\d(?!\\d)|${toEnd})`
  const amounts = [
    `(?<!\\p{L})[-+]?${CURRENCY}${gap}${FIGURE}${TO}`,
    `(?<!\\p{L})[Ee]uro${gap}${FULL_FIGURE}`,
    `(?<![\\d.,])${FROM}${FIGURE}(?<=[.,]\\d\\d)${gap}${MONEY}(?!\\p{L})`,
    `(?<![\\d.,])(?!${YEAR} \\$)${FROM}${FIGURE}${gap}${MONEY}(?!\\p{L}|${goesOn})`
  ]
  return new RegExp(amounts.join('|'), 'gu')
})

/** In running text a line may end inside of an amount: "of 1.250,00\n€ and", "for EUR\n1,250.00 each". */
const BROKEN_AMOUNT = new RegExp(
  `(?<=\\p{L} )(?:${FULL_FIGURE}\\n${MONEY}(?!\\p{L}|\\s?\\d)|${CURRENCY}\\n${FULL_FIGURE}(?=[),;]* \\p{Ll}|\\.(?:\\s\\p{Lu}|$)))`,
  'gu'
)

const PRICED_LINE = new RegExp(`^.*?${MONEY}.*`, 'gmu')

/** Its currency is cut off. */
const CUT_AMOUNT = /…(?:\d{0,3}(?:[.,]\d{3})+(?:[.,]\d\d)?|[.,]?\d+[.,]\d\d)(?![\d.,]*\d)/g

/** Where TeX has no euro sign, it draws two lines through a "C". Beside other letters, that is a grade. */
const DRAWN_EURO = new RegExp(
  `(?<![\\d.,])${FIGURE}(?<=[.,]\\d\\d)[ \\t]?C(?![\\p{L}\\p{N}.°'’])`,
  'gu'
)
const GRADE = /[.,]\d\d[ \t]?[ABDEF](?![\p{L}\p{N}])/u

const drawnEurosIn = (text: string) => (GRADE.test(text) ? [] : rangesOf(text, DRAWN_EURO))

function moneyIn(text: string): Range[] {
  const found = rangesOf(text, PRICED_LINE).flatMap(([start, end]) => {
    const line = text.slice(start, end)
    const found: Range[] = []
    for (const amounts of AMOUNTS) found.push(...rangesOf(without(line, found), amounts))
    return found.map(([from, to]): Range => [start + from, start + to])
  })
  found.push(...rangesOf(without(text, found), BROKEN_AMOUNT), ...drawnEurosIn(text))
  return found.length && text.includes('…') ? [...found, ...rangesOf(text, CUT_AMOUNT)] : found
}

/** With decimals a figure is no part of a phone number, nor are a month of a year and a time of day. */
const OTHER_FIGURES =
  /(?<![\d.,])\d{1,3}(?:[.']?\d{3})*[.,]\d\d(?![\d]|[.,/-]\d)|(?<!\d|\d[./-])(?:\d\d?[./-](?:19|20)\d\d|(?:19|20)\d\d[./-]\d\d?)(?!\d|[./-]\d{3})|(?<!\d)\d\d?:\d\d(?::\d\d)?(?!\d)/g

const SSN =
  /\b\d{3}-\d{2}-\d{4}\b|(?<=(?:\bSSN|[Ss]ocial [Ss]ecurity)[^\d\n]{0,24})\d{3} ?\d\d ?\d{4}\b/g
const ssnsIn = (text: string) => rangesOf(text, SSN)

/** Too few digits for a phone number. */
const BEGUN_PHONE = /(?<!\d[ .,-]?)0\d(?: ?\d){0,6} $/

/** In "06 12 34 56 78 100 €", only the last group is the amount. */
const moneyBehindPhones = (text: string) =>
  moneyIn(text).map(([start, end]): Range => {
    if (!BEGUN_PHONE.test(text.slice(Math.max(0, start - 20), start))) return [start, end]
    return [start + Math.max(0, text.slice(start, end).search(/\d{3}(?! ?\d)/)), end]
  })

/** As in "Tlf. 5300 6889\n2826 9248". A card may begin with the first one's end. */
const areTwoPhones = (text: string, [start, end]: Range) =>
  /^(?:\d{4} )?\d{4}\n/.test(text.slice(start, end)) &&
  isPhoneLabel(text.slice(Math.max(0, start - 40), start).replace(/\d{4} $/, ''))

/** What has digits like those of a phone number, beside dates. */
const OTHERS = [
  ibansIn,
  (text: string) => cardsIn(text).filter(card => !areTwoPhones(text, card)),
  ...[ssnsIn, moneyBehindPhones],
  (text: string) => rangesOf(text, OTHER_FIGURES)
]

/** Its beginning, with a sign that it is a phone number, or the end of one that is written as in North America. */
const CUT_PHONE =
  /(?<![\p{L}\d])(?:(?:\+ ?|\(\+?|0)(?=(?:[ ().-]*\d){6})[\d ().-]*|\(?[2-9]\d\d(?:\) ?|-)\d{2,3}[ -]?\d{0,3})…|…(?:\d*\)? ?|[ .-])\d{3}[.-]\d{4}(?!\d)/gu

/**
 * Where a day with a month's name begins behind a phone number. "12\nmars 2024" may have the number's last figures, and so
 * may "29 12 März 2024".
 */
const BEGUN_DAY = /(?=\p{L})|(?<!\D\d{2,3} |\d[./-])\d\d?(?=[^\d\n\t]*\p{L})/uy

function isBegunDay(text: string, [start]: Range): boolean {
  BEGUN_DAY.lastIndex = start
  return BEGUN_DAY.test(text)
}

/** Finds out which ranges of a text overlap any of some others. */
function overlapping(text: string, others: Range[]): (range: Range) => boolean {
  const left = without(text, others)
  return range => left.slice(...range) !== text.slice(...range)
}

/** What looks like a date may end a phone number. The next number is found either way. */
function phonesIn(text: string): Range[] {
  const dates = rangesOf(text, NUMERIC_DATES, isDate)
  const sure = dates.filter(date => !endsPhoneNumber(text, date))
  const found = phonesBeside(text, sure)
  if (sure.length === dates.length) return found
  return [...found, ...phonesBeside(text, dates).filter(number => !isWithin(found, number))]
}

function phonesBeside(text: string, dates: Range[]): Range[] {
  const figures = OTHERS.reduce((left, find) => without(left, find(left)), without(text, dates))
  let found = phoneNumbersIn(figures)
  // A day with a name may follow: "555 0147\n12 March 2024".
  const days = found.length
    ? datesIn(figures)
        .filter(overlapping(figures, found))
        .filter(day => isBegunDay(figures, day))
    : []
  const left = without(figures, days)
  if (days.length) {
    const apart = phoneNumbersIn(left)
    // Without the day, some have too few digits: "0221 555-2 12 May 2024".
    const isFound = overlapping(figures, apart)
    const isDay = ([start]: Range) => left[start] === '*'
    found = [...apart, ...found.filter(number => !isFound(number) && !isDay(number))]
  }
  for (const number of found)
    for (const next of numbersBehind(text, number)) {
      // What stands behind that one is found with it.
      if (isWithin(found, next)) break
      found.push(next)
    }
  return left.includes('…') ? [...found, ...rangesOf(without(left, found), CUT_PHONE)] : found
}

/** What the kinds have at least, wherever a narrow cell breaks them. */
const FIVE_DIGITS = /\d(?:[\s().+/-]*\d){4}/
const NEEDED: Partial<Record<string, RegExp>> = {
  phone: /\d(?:[\s().+/-]*\d){7}/,
  email: /@|[([]at[)\]]|[._]\p{L}+ at /iu,
  url: /https?:|www\./i,
  money: new RegExp(
    `\\d(?:${SCALE})?\\s*${MONEY}|${MONEY}\\s*\\d|[.,]\\d\\d\\s?C(?!\\p{L})|\\d\\s?\ufffd|\ufffd\\s?\\d`,
    'u'
  )
}

const DOMAIN = '[\\p{L}\\p{M}\\w.-]+\\.[A-Za-z]{2,}\\b'
const EMAIL = new RegExp(
  [
    // Letters of any script, and "o'neil": half of "josé.núñez@" must not stay beside the box.
    `[\\p{L}\\d_](?:[\\p{L}\\p{M}\\w.%+-]|(?<=(?<!\\p{L})[oO])['’]){0,99}@(?:[\\p{L}\\p{M}\\w.-]*…|${DOMAIN})`,
    `…@${DOMAIN}`,
    // Papers name several authors of one place, and people hide their addresses from programs.
    `\\{[^{}@\\0]{1,200}\\}@${DOMAIN}`,
    '[\\p{L}\\d_][\\p{L}\\p{M}\\w.%+-]{0,99}(?: ?[([](?:at|AT)[)\\]] ?|(?= at )(?<=\\p{L}[._]\\p{L}{1,40}) at (?!www))[\\p{L}\\w-]+(?: ?(?:\\.|[([](?:dot|DOT|punkt)[)\\]]) ?[\\w-]+)+'
  ].join('|'),
  'gu'
)

const FINDERS = {
  phone: phonesIn,
  email: text => rangesOf(text, EMAIL),
  ssn: ssnsIn,
  card: text => {
    const found = cardsIn(text)
    return [...found, ...cardsIn(text, MIXED_CARDS).filter(card => !isWithin(found, card))]
  },
  iban: ibansIn,
  date: datesIn,
  // Five digits may be an amount.
  zip: text => rangesOf(without(text, moneyIn(text)), POSTCODE),
  // What ends a part of the page is no blank.
  url: text => rangesOf(text, /(?:https?:\/\/|(?<!\p{L})www\.)[^\s\0]+/giu),
  // A sign that nobody can read beside a figure is most likely a currency's.
  money: text => moneyIn(text.replaceAll('\ufffd', '¤'))
} satisfies Record<string, (text: string) => Range[]>

export type PersonalKind = keyof typeof FINDERS

/** Whether it is worth looking for these kinds in a text. */
export const mayHavePersonalData = (text: string, kinds: PersonalKind[]) =>
  kinds.some(kind => (NEEDED[kind] ?? FIVE_DIGITS).test(text))

/** Where a text has information of these kinds. Blanks may be line ends, and tabs part columns. */
export function personalDataIn(text: string, kinds: PersonalKind[]): Range[] {
  const own = plain(text)
  return kinds.flatMap(kind => FINDERS[kind](own))
}
