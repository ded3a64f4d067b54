// Finds the phone numbers of every country in a text. There are too many ways to write them for one pattern: a
// sign, a word or a shape says that a number begins, and the groups of digits behind it belong to it as long as
// they fit in.

type Range = [start: number, end: number]

/** How many digits a number has. From `enough` on, it needn't go on. */
interface Length {
  least: number
  enough: number
  most: number
}

/** ITU-T E.164. */
const MOST_DIGITS = 15
const ABROAD: Length = { least: 8, enough: 10, most: MOST_DIGITS }
/** Where all numbers of a country are equally long: their digits, with those of its code. */
const LENGTHS: Record<string, number> = {
  ...{ 1: 11, 7: 11, 31: 11, 33: 11, 34: 11, 41: 11, 44: 12, 45: 10, 47: 10, 48: 11, 52: 12 },
  ...{ 61: 11, 65: 10, 90: 12, 91: 12, 351: 12, 380: 12, 420: 12, 421: 12 }
}
/** With the 0 that is dialled first within most countries. */
const NATIONAL: Length = { least: 9, enough: 9, most: 12 }
const FIVE_PAIRS = /^0[1-9](?:[ .-]?\d\d){4}(?!\d)/
/** Behind a word such as "Tel.". */
const LABELLED: Length = { least: 6, enough: 9, most: 12 }

const LABEL =
  /(?:(?<!\p{L})(?:tel|tlf|fon|fax|mobil|mobile|handy|gsm|cell|móvil|movil|portable|whatsapp|тел|моб|факс|[tmf](?=[.:])|電話|电话|전화)(?!\p{L})|telef|téléph|phone|☎|☏|✆|📞|📱)[^\d\n]{0,24}$/iu
/** Behind these stands another number, even if it begins with a 0. */
const OTHER_LABEL =
  /(?:(?<!\p{L})(?:no|nº|n°|num|id|ref|vat|ust|hrb|isbn|issn|ean|gtin|blz|siren|siret|doi)|№|#|nr|(?:number|nummer|numéro|número|order|invoice|account|konto|code|version|item|arti[ck]|rechnung|auftrag|bestell|factur)\p{L}*)[^\p{L}\d\n]{0,4}$/iu
/** The digits go on from something else. */
const INSIDE = /[\p{L}_=#]$|[\p{L}\d][.,:/-]$/u

/** A group in brackets may follow the country's code, and a 0 that isn't dialled from abroad. */
const RUN =
  /\d+(?:(?<=\+\d{1,3}) ?\(\d+)?(?:(?: ?\(0\) ?|\) ?[-/]? ?| ?[-/] ?|\.| {1,2}|-?\n)\d+){0,9}/y

/** Without a 0 and a plus sign, the lengths of the groups tell. N is no 0 or 1, M begins a mobile number. */
const SHAPES = [
  ...[
    'Ndd ddd dddd',
    '(Ndd) ddd dddd',
    '(Ndd) ddddddd',
    'Mdd ddddddd',
    'Ndd-ddddddd',
    '1 Ndd ddd dddd',
    '1 (Ndd) ddd dddd',
    '1d00 ddd ddd'
  ],
  ...['(Nd) ddd dd dd', '(dd) dddd dddd', '(dd) Mdddd dddd', 'Nd dddd dddd', '1dd dddd dddd'],
  ...['(Ndd) ddd dd dd', '8 (Ndd) ddd dd dd', '8 Ndd ddd dd dd', 'Ndd ddd dd dd', 'Nd ddd dd dd'],
  ...['Mdd ddd ddd', 'Mdd dd dd dd', 'Mdddd ddddd']
]
const SIGNS: Record<string, string> = {
  ...{ N: '[2-9]', M: '[679]', d: '\\d', ' ': '[ .-]', '(': '\\(', ')': '\\)' }
}
const SHAPED = new RegExp(
  `(?<![\\p{L}\\d(]|\\d[.,/-])(?:${SHAPES.map(shape => shape.replace(/\) |[NMd ()]/g, sign => SIGNS[sign] ?? '\\)[ -]?')).join('|')})(?!\\d|[.,/-]\\d)`,
  'gu'
)
/** The whole of an answer. In a text it may be any number. */
const BARE = /^\s*[2-9]\d\d[2-9]\d{6}\s*$/

const EXTENSION =
  /(?:-|\/(?=\d{1,3}(?!\d))|,? ?(?:ext|extension|x|dw|durchwahl|poste|int|toestel)\.? ?)\d{1,5}(?![\d/-])/iy

function lengthOf(run: string, before: string): Length | null {
  const digits = run.replace(/\(0\)|\D/g, '')
  const abroad = (code: string, prefix = 0) => {
    const known = [1, 2, 3].map(length => LENGTHS[code.slice(0, length)]).find(Boolean)
    const length = (known ?? 0) + prefix
    return known ? { least: length - 1, enough: length, most: length } : ABROAD
  }
  if (/\+ ?\(?$/.test(before)) {
    // "+49 500 000" is a growth.
    return digits.length < 10 && /^\d{1,3}(?: \d{3})+$/.test(run) ? null : abroad(digits)
  }
  if (LABEL.test(before))
    return FIVE_PAIRS.test(run) ? { least: 10, enough: 10, most: 10 } : LABELLED
  if (INSIDE.test(before) || OTHER_LABEL.test(before)) return null
  if (/^00 ?[1-9]/.test(run)) return abroad(digits.slice(2), 2)
  if (/\($/.test(before) && /^0[\d /-]*\)/.test(run)) return { ...NATIONAL, least: 8 }
  if (!/^0(?:[1-9]| [89]\d\d )/.test(run)) return null
  return FIVE_PAIRS.test(run) ? { least: 10, enough: 10, most: 10 } : NATIONAL
}

/** Where the number ends that a run of groups begins with; 0 when it is none. */
function endOf(run: string, { least, enough, most }: Length): number {
  let [digits, end] = [0, 0]
  for (const { 0: part, index } of run.matchAll(/\D*\d+/g)) {
    const more = part.replace(/\(0\)|\D/g, '').length
    if (digits + more > MOST_DIGITS) break
    if (digits >= enough && (digits + more > most || part.includes('\n'))) break
    digits += more
    end = index + part.length
  }
  return digits >= least ? end : 0
}

/** The number's end, or that of its extension. */
function withExtension(text: string, end: number): number {
  EXTENSION.lastIndex = end
  return end + (EXTENSION.exec(text)?.[0].length ?? 0)
}

/** The text has plain spaces and hyphens, and tabs between columns. */
export function phoneNumbersIn(text: string): Range[] {
  if (BARE.test(text)) return [[0, text.length]]
  const found: Range[] = []
  for (const { index } of text.matchAll(/\d+/g)) {
    if (index < (found.at(-1)?.[1] ?? 0)) continue
    RUN.lastIndex = index
    const run = RUN.exec(text)![0]
    const before = text.slice(Math.max(0, index - 40), index)
    const length = lengthOf(run, before)
    const end = length && endOf(run, length)
    const opening = /[+(][+( ]*$/.exec(before)?.[0] ?? ''
    if (end) found.push([index - opening.length, withExtension(text, index + end)])
  }
  for (const { 0: number, index } of text.matchAll(SHAPED)) {
    const end = index + number.length
    // Figures in a row of others may have any lengths.
    const isAlone =
      !/\d $/.test(text.slice(Math.max(0, index - 2), index)) &&
      !/^ \d/.test(text.slice(end, end + 2))
    const isKnown = found.some(([from, to]) => index < to && end > from)
    if (!isKnown && (isAlone || /[.(-]/.test(number))) found.push([index, withExtension(text, end)])
  }
  return found
}
