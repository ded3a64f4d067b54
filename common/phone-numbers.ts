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
/** As in France. "0221 55 66 78" may go on. */
const FIVE_PAIRS = /^0[1-9](?:[ .-]?\d\d){4}(?!\d|(?<=^\d{4}(?:[ .-]\d\d){3}) \d\d(?!\d))/
/** Behind a word such as "Tel.". */
const LABELLED: Length = { least: 6, enough: 9, most: 12 }

/** What names a phone, a mobile or a fax, as words of their own and as beginnings of words. */
const LABELS =
  'tel|tél|telf|telp|tlf|tlm|tfn|tfno|tlfno|fon|fax|faks|faksi|mob|mobil|mobile|handy|gsm|cell|cellulare|celular|móvil|movil|portable|hotline|call|dial|sms|whatsapp|puh|puhelin|sími|tālr|tālrunis|đt|τηλ|κιν|κινητό|φαξ|тел|тлф|моб|факс|טל|טלפון|נייד|פקס|هاتف|تلفون|تليفون|جوال|موبايل|فاكس|फोन|फ़ोन|मोबाइल|दूरभाष|फैक्स|โทร|โทรศัพท์|โทรสาร|電話|电话|手机|手機|携帯|传真|傳真|전화|팩스|(?:[tmf]|ph)(?=[.:])'
const LABEL_STEMS = 'telef|téléph|telep|telemó|phone|телеф|τηλέφ|điện thoại|☎|☏|✆|📞|📱'
const LABEL = new RegExp(
  `(?:(?<!\\p{L})(?:${LABELS})(?!\\p{L})|(?:ruf|fax|handy|mobil|mobilfunk|notfall)(?:nummer|nr)|${LABEL_STEMS})[^\\d\\n]{0,24}$`,
  'iu'
)
export const isPhoneLabel = (text: string) => LABEL.test(text)

/** Behind these stands another number, even if it begins with a 0. */
const OTHER_LABEL =
  /(?<!\p{L})(?:(?:id|ref|vat|ust|hrb|isbn|issn|ean|gtin|upc|sku|blz|siren|siret|doi)|(?:(?:order|invoice|account|item)(?!s(?!\p{L}))|konto|code|version|arti[ck]|rechnung|auftrag|bestell(?!hot)|factur|commande|pedido|ordine|serial|tracking|passport)\p{L}*)[^\p{L}\d\n]{0,4}$/iu
/** So does a number of something, as in "Policy no.". */
const NUMBERED =
  /(?:№|#|(?<!\p{L})(?:(\p{L}+)['’.]?[ -]{1,2})?(?:(\p{L}*)(?:number|nummer|numéro|número|numero|nr)|no|nº|n°|num))[^\p{L}\d\n]{0,4}$/iu
/** With these, or with no word at all, it is one that can be called. */
const CALLED =
  /^(?:contact|emergency|home|work|office|private|day(?:time)?|evening|direct|help|service|free|local|new|this|that|the|my|your|our|his|her|their|following|kontakt|notruf|notfall|ruf|privat|dienst|büro|die|der|diese|meine|unsere|ihre|neue|fixe|le|ce|mon|notre|votre|el|este|mi|su|il|al|o|meu)$/iu

/** Whether the words before a figure name a number that nobody can call. */
function namesOther(before: string, isLabelled: boolean): boolean {
  if (OTHER_LABEL.test(before)) return true
  const numbered = NUMBERED.exec(before)
  const thing = numbered?.[2] || numbered?.[1]
  if (thing) return !CALLED.test(thing) && !LABEL.test(thing)
  // "Number" alone may be anybody's, "no." hardly.
  return !!numbered && !isLabelled && !/\p{L}{5}/u.test(numbered[0])
}

/** The digits go on from something else. */
const INSIDE = /[\p{L}_=#]$|[\p{L}\d][.,:/-]$/u

/** Brackets may follow a country's code, and an area's in Japan. A 0 in brackets isn't dialled from abroad. */
const RUN =
  /\d+(?:(?:(?<=\+\d{1,3})[ \n]?|(?<=(?<!\d)0\d{1,4})(?:(?<!\d[ .-]\d+) )?)\(\d+)?(?:(?:[ \n]?\(0\) ?|\) ?[-/]?[ \n]?| ?[-/][ \n]?|\.| {1,2}|\n)\d+){0,14}/y

/**
 * Without a 0 and a plus sign, the lengths of the groups tell. N is no 0 or 1, C begins an area code in Russia, and M a
 * mobile number.
 */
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
  ...[
    '(Ndd) ddd dd dd',
    '8 (Ndd) ddd dd dd',
    '8 Ndd ddd dd dd',
    '0 (Ndd) ddd dd dd',
    '0 Ndd ddd dd dd',
    'Ndd ddd dd dd',
    'Nd ddd dd dd'
  ],
  ...['(Cddd) dd dd dd', '(Cdddd) d dd dd', 'Mdd ddd ddd', 'Mdd dd dd dd', 'Mdddd ddddd']
]
/** Without any gaps, those of North America and of Chinese mobiles, which are no date and hour either. */
const UNGROUPED = '(?!20\\d\\d[01]\\d[0-3])[2-9][0-8]\\d[2-9]\\d{6}|1[3-9]\\d{9}'
/** In a line that is stretched, the code looks like a cell of its own. */
const BEHIND_CODE = '\\)(?:…?\\t|[ \\n-])?'
const SIGNS: Record<string, string> = {
  ...{ N: '[2-9]', C: '[348]', M: '[679]', d: '\\d', ' ': '(?:[ .]|-\\n?)', '(': '\\(', ')': '\\)' }
}
const SHAPED = new RegExp(
  `(?<![\\p{L}\\d]|\\d[.,/-])(?:${SHAPES.map(shape => shape.replace(/\) |[NCMd ()]/g, sign => SIGNS[sign] ?? BEHIND_CODE)).join('|')}|${UNGROUPED})(?!\\d|[.,/-]\\d)`,
  'gu'
)
/** In running text, where a number goes on in the next line unless that begins with a year. */
const LINE_END_INSIDE =
  /(?<=\p{L}[,:]? \(?\d[\d ().-]{0,12})(?<!-)\n(?=\d)(?!(?:19|20)\d\d(?!\d))/gu
/** The whole of an answer. In a text it may be any number. */
const BARE = /^\s*[2-9]\d\d[2-9]\d{6}\s*$/

const LONGEST_LABEL = 40

/** Or a second number of the same place. */
const EXTENSION =
  /(?:(?:-|\/(?=\d{1,3}(?!\d| \d{2,4} \d\d))|,? ?(?:ext|extension|x|dw|durchwahl|poste|int|toestel)\.? ?)\d{1,5}| ?\/ ?\d{6,8})(?![\d/-])/iy

const SHORT_DATE = /^\d\d?([-./])\d\d?\1\d\d$/
/** Behind an area code, such figures are the rest of a number. */
const AREA_CODE = /(?:\((?!(?:19|20)\d\d\))\d{3,5}\)|\+\d{1,3}[ -]?\(?\d{2,5}\)?) ?[-/]?$/
const LAST_WORD = /\p{L}+[^\p{L}\d\n]{0,4}$/u

/** Whether what looks like a date is a phone number, or its end: "(8312) 36-02-19", "тел. 12-05-19". */
export function endsPhoneNumber(text: string, [start, end]: Range): boolean {
  const figures = text.slice(start, end)
  if (!SHORT_DATE.test(figures)) return false
  const before = text.slice(Math.max(0, start - LONGEST_LABEL), start)
  const word = figures.includes('-') && LAST_WORD.exec(before)
  return AREA_CODE.test(before) || (!!word && LABEL.test(word[0]))
}

const JOINT = '(?: ?[;,/]|\\s(?:and|or|und|oder|et|ou|y|e|o|i|og|och|ja|en|of|или|и|&)(?=\\s))\\s?'
/** Without an area code. */
const SHORTEST = 5

/** The numbers behind one that are grouped like its end: "(8312) 36-22-21; 36-20-49", "212-555-0102, 0103". */
export function* numbersBehind(text: string, [start, end]: Range): Generator<Range> {
  const groups = text.slice(start, end).split(/(?<=\d)(?=\D)/)
  // Four digits could be anything, unless they begin like those before.
  const alike = /\D(\d\d)\d\d$/.exec(text.slice(start, end))?.[1]
  const endings = groups
    .map((_, i) => groups.slice(i).join('').replace(/^\D+/, ''))
    .filter(ending => ending.replace(/\D/g, '').length >= SHORTEST)
    .map(ending => ending.replace(/[().+]/g, '\\$&').replace(/\d/g, '\\d'))
  if (alike) endings.push(`${alike}\\d\\d`)
  if (!endings.length) return
  const isLabelled = LABEL.test(text.slice(Math.max(0, start - LONGEST_LABEL), start))
  const joint = isLabelled ? `${JOINT}|(?: -)?\\s(?=${endings[0]})` : JOINT
  const next = new RegExp(`(${joint})(?:${endings.join('|')})(?! ?\\d|[.,/-]\\d)`, 'y')
  next.lastIndex = end
  for (let match = next.exec(text); match; match = next.exec(text))
    yield [match.index + match[1]!.length, next.lastIndex]
}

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
  const isLabelled = LABEL.test(before)
  const isOther = namesOther(before, isLabelled)
  const isAbroad = /^00 ?[1-9]/.test(run)
  if (isLabelled && !isOther && isAbroad)
    return { ...abroad(digits.slice(2), 2), least: LABELLED.least }
  if (isLabelled && !isOther)
    return FIVE_PAIRS.test(run) ? { least: 10, enough: 10, most: 10 } : LABELLED
  if (INSIDE.test(before) || isOther) return null
  if (isAbroad) return abroad(digits.slice(2), 2)
  if (/\($/.test(before) && /^0[\d /-]*\)/.test(run)) return { ...NATIONAL, least: 8 }
  if (!/^0(?:[1-9]| [89]\d\d )/.test(run)) return null
  return FIVE_PAIRS.test(run) ? { least: 10, enough: 10, most: 10 } : NATIONAL
}

/** Behind a short number of the same town. */
const ANOTHER = /^\s00?[1-9](?:(?!\/0)\D?\d){7}/

/** Whether what follows in a run, up to the line's end, is grouped like what stands before it. */
function isRepeated(run: string, end: number): boolean {
  const [before, behind] = [run.slice(0, end), run.slice(end)].map(part => part.replace(/\d/g, 'd'))
  return /^(?: ?\/ ?| - |\s)(.*)/.exec(behind!)?.[1] === before
}

/** Where the number ends that a run of groups begins with; 0 when it is none. */
function endOf(run: string, { least, enough, most }: Length): number {
  let [digits, end, next] = [0, 0, 0]
  for (const { 0: part, index } of run.matchAll(/\D*\d+/g)) {
    const more = part.replace(/\(0\)|\D/g, '').length
    if (digits + more > MOST_DIGITS) break
    if (digits >= enough && (digits + more > most || /\n|^ \d$/.test(part))) break
    if (digits >= least && ANOTHER.test(run.slice(index))) next = index
    if (digits >= least && (2 * digits > most || part[0] === '\n') && isRepeated(run, index)) break
    digits += more
    end = index + part.length
  }
  // "36-22-21 0171 2345678" has two. The first must not take half of the second along.
  const isTorn = next && /^[^\n]/.test(run.slice(end)) && !ANOTHER.test(run.slice(end))
  return isTorn ? next : digits >= least ? end : 0
}

/** The number's end, or that of its extension. */
function withExtension(text: string, end: number): number {
  EXTENSION.lastIndex = end
  return end + (EXTENSION.exec(text)?.[0].length ?? 0)
}

/** Where cells begin, and the headings of their columns. Rows of a table have as many cells as its headings. */
function headingsIn(text: string): Map<number, string> {
  const headings = new Map<number, string>()
  const rows = new Map<number, string[]>()
  let start = 0
  for (const line of text.split('\n')) {
    const cells = line.split('\t')
    if (cells.length > 1 && !/\d/.test(line)) rows.set(cells.length, cells)
    const row = rows.get(cells.length)
    for (const [column, cell] of cells.entries()) {
      if (row && /\d/.test(cell)) headings.set(start, row[column]!.slice(-LONGEST_LABEL))
      start += cell.length + 1
    }
  }
  return headings
}

/** The text has plain spaces and hyphens, and tabs between columns. */
export function phoneNumbersIn(text: string): Range[] {
  if (BARE.test(text)) return [[0, text.length]]
  const headings = headingsIn(text)
  /** What is said before a figure: in the first of a cell, by the heading. */
  const wordsBefore = (index: number) => {
    const before = text.slice(Math.max(0, index - LONGEST_LABEL), index)
    const opening = /[+( ]*$/.exec(before)![0]
    const heading = headings.get(index - opening.length)
    const isTelling = (words: string) => LABEL.test(words) || namesOther(words, false)
    return heading && (isTelling(heading) || !isTelling(before)) ? `${heading} ${opening}` : before
  }
  const found: Range[] = []
  for (const { index } of text.matchAll(/\d+/g)) {
    if (index < (found.at(-1)?.[1] ?? 0)) continue
    RUN.lastIndex = index
    const run = RUN.exec(text)![0]
    const before = wordsBefore(index)
    const length = lengthOf(run, before)
    const end = length && endOf(run, length)
    const opening = /[+(][+( ]*$/.exec(before)?.[0] ?? ''
    if (end) found.push([index - opening.length, withExtension(text, index + end)])
  }
  for (const { 0: number, index } of text.replace(LINE_END_INSIDE, ' ').matchAll(SHAPED)) {
    const end = index + number.length
    // Figures in a row of others may have any lengths.
    const isAlone =
      !/\d $/.test(text.slice(Math.max(0, index - 2), index)) &&
      !/^ \d/.test(text.slice(end, end + 2))
    const isKnown = found.some(([from, to]) => from <= index && to >= end)
    const isOther = /^\d+$/.test(number) && namesOther(wordsBefore(index), false)
    if (!isKnown && !isOther && (isAlone || /[.(-]/.test(number)))
      found.push([index, withExtension(text, end)])
  }
  return found
}
