// The columns of a page: gutters from a coverage profile, then bands that are set in columns or not.
import { groupBy } from '../group-by'
import { bottomOf, type Rect, rightOf, unionRects } from '../rects'
import { endsSentence, isMidSentence, type SetLine } from '../text-lines'
import { contentsAmong, listsAmong, middleOf, type Span } from './contents'
import { withWords } from './jumps'
import { fitsAfter, WIDEST_PITCH } from './line-flow'
import { linesOf, readsFromRight, textOfWords } from './lines'
import type { ColumnInfo, TextLine } from './model'
import type { Phrase, Word } from './source-types'
import { overlap } from './table-columns'

/** A part of the page that is read from top to bottom. */
export interface Region<Box> {
  cols?: ColumnInfo
  phrases: Phrase[]
  boxes: Box[]
  /** Those of its phrases, where they have been looked at. */
  lines?: TextLine[]
}

const LEAST_LINES = 8
const MOST_GUTTERS = 3
/** So much more speaks for columns with one more gutter between them. */
const FOR_EACH_GUTTER = 16
/** The share of the fullest place up to which a place counts as empty, also below many centred lines. */
const EMPTY_SHARES = [0.15, 0.35] as const

/** The share of the usual size by which that of a column's text differs at most. */
const LARGER = 0.35

/** The share of the page's width that a column of another kind than the text may have. */
const NARROWEST_SIDEBAR = 0.06

const isPhrase = (item: Rect): item is Phrase => 'words' in item

/** What is looked at for columns. */
interface Page {
  width: number
  /** The size of its text. */
  body: number
  /** So many bands have been found so far. */
  bands: number
}

/** The regions in reading order. Tables and pictures go along as `boxes`. */
export function splitColumns<Box extends Rect>(
  phrases: Phrase[],
  boxes: Box[],
  width: number,
  body: number
): Region<Box>[] {
  const page = { width, body, bands: 0 }
  return listColumns({ phrases, boxes }, page).flatMap(region => textColumns(region, page))
}

/** Contents and indexes may be set in columns of their own, on a part of the page. */
function listColumns<Box extends Rect>({ phrases, boxes }: Region<Box>, page: Page): Region<Box>[] {
  const regions: Region<Box>[] = []
  const lines = linesOf(phrases)
  let rest: Region<Box> = { phrases, boxes, lines }
  for (const { top, bottom, gutters } of listsAmong(lines)) {
    const middles = gutters.map(middleOf).sort((a, b) => a - b)
    const slotOf = ({ x, w }: Rect | Word) => middles.filter(middle => x + w / 2 > middle).length
    const isAbove = ({ y, h }: Rect) => y + h / 2 < top
    const isWithin = ({ y, h }: Rect) => y + h / 2 > top && y + h / 2 < bottom
    const listed = rest.phrases
      .filter(isWithin)
      .flatMap(phrase =>
        Array.from(groupBy(phrase.words, slotOf).values(), words => withWords(phrase, words))
      )
    const columns = groupBy(listed, slotOf)
    const areLists = Array.from(columns.values(), linesOf).every(lines => contentsAmong(lines).size)
    if (!areLists || rest.boxes.some(isWithin)) continue
    const part = (isOwn: (item: Rect) => boolean) => ({
      phrases: rest.phrases.filter(isOwn),
      boxes: rest.boxes.filter(isOwn)
    })
    regions.push(part(isAbove))
    const band = page.bands++
    for (const [col, members] of [...columns].sort((a, b) => a[0] - b[0])) {
      const { x, w } = unionRects(members)
      const cols = { band, n: columns.size, col, left: x, right: x + w }
      regions.push({ cols, phrases: members, boxes: [] })
    }
    rest = part(item => !isAbove(item) && !isWithin(item))
  }
  return [...regions, rest]
}

/** What stands beside each other on one part of the page may be parted elsewhere on the next. */
function textColumns<Box extends Rect>(whole: Region<Box>, page: Page): Region<Box>[] {
  const { phrases, boxes, cols } = whole
  const { body } = page
  if (cols || phrases.length < LEAST_LINES) return [whole]
  const extent = unionRects(phrases)
  if (extent.w < 0.3 * page.width) return [whole]
  const isNarrow = ({ w }: Rect) => w <= 0.7 * extent.w
  const isUsual = ({ size }: Phrase) => Math.abs(size - body) <= LARGER * body
  const narrow = phrases.filter(isNarrow)
  const usual = profileOf(narrow.filter(isUsual), extent)
  const filled = profileOf([...narrow, ...boxes.filter(isNarrow)], extent)
  // A letter's side column is mostly set smaller, beside lines that are nearly as wide as the page.
  const isSmall = ({ size }: Phrase) => size < (1 + LARGER) * body
  const small = profileOf(phrases.filter(isSmall), extent)
  const candidates = [
    ...EMPTY_SHARES.map(share => findGutters(usual, extent, body, share)),
    ...turnsIn(phrases, body).map(gutter => [gutter]),
    findGutters(filled, extent, body, 0.05),
    findGutters(small, extent, body, EMPTY_SHARES[0], NARROWEST_SIDEBAR)
  ].filter(({ length }) => length && length <= MOST_GUTTERS)
  const ways = new Map<string, Span[]>()
  // Those that are candidates in several ways differ in parts of a point.
  for (const gutters of [...candidates, ...candidates.flat().map(gutter => [gutter])])
    ways.set(gutters.flat().map(Math.round).join(), gutters)
  const rtl =
    ways.size > 0 && readsFromRight(phrases.map(({ words }) => textOfWords(words)).join(''))
  const items = [...phrases, ...boxes].sort((a, b) => a.y - b.y || a.x - b.x)
  let best: Band<Box>[] = []
  let most = page.bands ? LEAST_GAIN * FOR_EACH_GUTTER : 0
  for (const gutters of ways.values()) {
    const edges = [extent.x, ...gutters.flat(), rightOf(extent)]
    const bands = bandsOf(items, item => placeOf(item, gutters, rtl), edges, body)
    // Whoever sees fewer gutters takes two columns for one.
    const weight =
      bands.reduce((sum, band) => sum + Math.max(0, band.weight), 0) *
      FOR_EACH_GUTTER ** gutters.length
    if (weight > 1.1 * most) [best, most] = [bands, weight]
  }
  if (!best.length) return [whole]
  return regionsOf(best, rtl, page).flatMap(region => textColumns(region, page))
}

/** The gutters behind which the file goes on further up, as at the top of the next column. */
function turnsIn(phrases: Phrase[], body: number): Span[] {
  const inOrder = phrases.toSorted((a, b) => a.words[0].order - b.words[0].order)
  const turns = inOrder.flatMap((phrase, i): Span[] => {
    const last = inOrder[i - 1]
    if (!last || last.base - phrase.base < 2 * body || phrase.x < last.x) return []
    let right = Number.NEGATIVE_INFINITY
    // Mostly the first few already close the gutter, also on a map with thousands of names.
    for (let at = 0; at < i && phrase.x - right > body; at++)
      if (bottomOf(inOrder[at]) > phrase.y) right = Math.max(right, rightOf(inOrder[at]))
    return phrase.x - right > body ? [[right, phrase.x]] : []
  })
  return turns.slice(0, MOST_GUTTERS)
}

/** How much of the height has text, for each point from left to right. */
function profileOf(items: Rect[], { x: left, w: span }: Rect): Float32Array {
  const heights = new Float32Array(Math.ceil(span) + 2)
  for (const { x, w, h } of items)
    for (let bin = Math.floor(x - left); bin < x + w - left; bin++) heights[bin] += h
  return heights
}

function findGutters(
  heights: Float32Array,
  { x: left, w: span }: Rect,
  body: number,
  share: number,
  narrowest = 0.2
): Span[] {
  const empty = share * heights.reduce((a, b) => Math.max(a, b))
  const gutters: Span[] = []
  for (let from = 0, to = 0; from < heights.length; from = ++to) {
    while (heights[to] <= empty) to++
    // Where text ends within a point, that counts as full.
    const isWide = to - from >= Math.max(7, 0.7 * body - 1)
    const isInside = from > narrowest * span && to < (1 - narrowest) * span
    if (isWide && isInside) gutters.push([left + from, left + to])
  }
  return gutters
}

interface Column<Box = Rect> {
  left: number
  right: number
  boxes: Box[]
  lines: TextLine[]
}

/** What stands between two heights of the page: in columns, unless something lies across them. */
interface Band<Box> {
  items: (Phrase | Box)[]
  columns: Column<Box>[]
  /** How much speaks for columns, with all that it holds. */
  weight: number
}

function bandOf<Box extends Rect>(items: (Phrase | Box)[], columns: Column<Box>[]): Band<Box> {
  return { items, columns, weight: items.length * weightOf(columns) }
}

/** The column in which an item stands, or -1 if it lies across a gutter. */
function placeOf({ x, w }: Rect, gutters: Span[], rtl: boolean): number {
  if (gutters.some(([from, to]) => x < from - 1 && x + w > to + 3)) return -1
  const next = gutters.findIndex(([, to]) => x < to)
  if (next < 0) return gutters.length
  const [from, to] = gutters[next]
  // What stands within a gutter belongs to the column behind it.
  return x < from || (rtl && x + w <= to) ? next : next + 1
}

/** `items`: from top to bottom. `edges`: of the columns. */
function bandsOf<Box extends Rect>(
  items: (Phrase | Box)[],
  placeOf: (item: Rect) => number,
  edges: number[],
  body: number
): Band<Box>[] {
  // What stands on a level with something that lies across belongs to that band too.
  const wide = items.filter(item => placeOf(item) < 0)
  const liesAcross = ({ y, h }: Rect) =>
    wide.some(o => y + h / 2 >= o.y && y + h / 2 <= bottomOf(o))
  const bands: { across: boolean; bottom: number; items: (Phrase | Box)[] }[] = []
  for (const item of items) {
    const across = liesAcross(item)
    const last = bands.at(-1)
    if (last?.across === across && (across || item.y < last.bottom + 6 * body)) {
      last.items.push(item)
      last.bottom = Math.max(last.bottom, bottomOf(item))
    } else {
      const headings = across && last ? takeHeadings(last.items, body) : []
      bands.push({ across, bottom: bottomOf(item), items: [...headings, item] })
    }
  }
  return bands.flatMap(({ across, items }) => {
    if (across) return { items, columns: [], weight: 0 }
    const columns = Array.from({ length: edges.length / 2 }, (_, k): Column<Box> => {
      const { phrases, boxes } = split<Box>(items.filter(item => placeOf(item) === k))
      return { left: edges[2 * k], right: edges[2 * k + 1], boxes, lines: linesOf(phrases) }
    })
    return partsOf(bandOf(items, columns))
  })
}

/** So many gaps between lines are tried, from the widest one on. */
const MOST_CUTS = 2
/** How much has to speak for parting a page once more, of which each point of a gap counts for some. */
const [LEAST_GAIN, LEAST_APART, FOR_EACH_POINT] = [45, 60, 2]

/** A band in columns, and the rows above or below them, such as a page's head or a table that has a gap at their gutter. */
function partsOf<Box extends Rect>(band: Band<Box>): Band<Box>[] {
  const { items } = band
  let bottom = Number.POSITIVE_INFINITY
  const cuts = items.flatMap(({ y, h }, at) => {
    const gap = y + h / 4 - bottom
    bottom = Math.max(at ? bottom : 0, y + 0.75 * h)
    return gap > 0 ? { y, gap } : []
  })
  cuts.sort((a, b) => b.gap - a.gap)
  let best = [band]
  let most = 1.1 * Math.abs(band.weight) + LEAST_GAIN
  for (const { y, gap } of cuts.slice(0, MOST_CUTS)) {
    const part = (isOwn: (item: Rect) => boolean) =>
      bandOf(
        items.filter(isOwn),
        band.columns.map(column => ({
          ...column,
          boxes: column.boxes.filter(isOwn),
          lines: column.lines.filter(isOwn)
        }))
      )
    const parts = [part(item => item.y < y), part(item => item.y >= y)]
    const [rows, columns] = parts.toSorted((a, b) => a.weight - b.weight) as [Band<Box>, Band<Box>]
    // What stands right above rows are the names of their columns.
    const isCut = parts[0].columns.some(({ lines }, i) => {
      const [last, next] = [lines.at(-1), parts[1].columns[i].lines[0]]
      return !!last && !!next && isBelow(next, last, APART)
    })
    if (isCut) continue
    // Cards or entries may be level by chance.
    const apart = FOR_EACH_POINT * gap - rows.weight
    if (rows.weight >= 0 || columns.weight < LEAST_GAIN || apart < LEAST_APART) continue
    if (columns.weight + apart > most) [best, most] = [parts, columns.weight + apart]
  }
  return best.length > 1 ? best.flatMap(partsOf) : best
}

const split = <Box extends Rect>(items: (Phrase | Box)[]) => ({
  phrases: items.filter(item => isPhrase(item)) as Phrase[],
  boxes: items.filter(item => !isPhrase(item)) as Box[]
})

function regionsOf<Box extends Rect>(bands: Band<Box>[], rtl: boolean, page: Page): Region<Box>[] {
  const regions: Region<Box>[] = []
  let ends: Phrase[] = []
  for (const [i, { items, columns, weight }] of bands.entries()) {
    const band = page.bands++
    if (weight > 0) {
      ends = bands[i + 1]?.columns.length === 0 ? endsBelow(columns) : []
      const asRead = rtl ? columns.toReversed() : columns
      for (const [col, { boxes, left, right, lines: all }] of asRead.entries()) {
        const starts = [...all, ...boxes].map(({ x }) => x)
        const cols = { band, n: columns.length, col, left: Math.min(left, ...starts), right }
        const lines = all.filter(({ phrases }) => !ends.includes(phrases[0]))
        regions.push({ cols, phrases: phrasesIn(lines), boxes, lines })
      }
      continue
    }
    const last = regions.at(-1)
    const before = last && !last.cols ? regions.pop()! : { phrases: ends, boxes: [] }
    regions.push(split([...before.phrases, ...before.boxes, ...items]))
  }
  return regions
}

/** In ems: the lines of an address are closer. */
const APART = 1.8

/** What stands below all other columns, as the greeting of a letter does below an address and the facts beside it. */
function endsBelow(columns: Column[]): Phrase[] {
  const bottoms = columns.map(({ lines }) => Math.max(0, ...lines.map(bottomOf)))
  const lowest = bottoms.indexOf(Math.max(...bottoms))
  const { lines } = columns[lowest]
  const others = Math.max(...bottoms.filter((_, i) => i !== lowest))
  // A column of running text may be longer than the next one.
  const isText = lines.some((line, i) => i > 0 && isMidSentence(lines[i - 1].text, line.text))
  // The rest of an address stays with it.
  const goesOn = (line: TextLine, i: number) => i > 0 && isBelow(line, lines[i - 1], APART)
  const from = lines.findIndex((line, i) => line.y > others && !goesOn(line, i))
  return isText || from < 0 ? [] : phrasesIn(lines.slice(from))
}

/** Takes out the headings that stand below all columns: they belong to what lies across under them. */
function takeHeadings<Item extends Rect>(items: Item[], body: number): Item[] {
  let from = items.length
  while (from) {
    const { y } = items[from - 1]
    const start = items.findIndex(item => bottomOf(item) > y)
    const isHeading = (item: Rect) => isPhrase(item) && item.size > 1.15 * body
    if (!items.slice(start, from).every(isHeading)) break
    from = start
  }
  return items.splice(from)
}

/** The lines in which no sentence of the one before goes on. */
const startsOf = (lines: TextLine[]) =>
  lines.filter((line, i) => {
    const above = lines[i - 1]
    const isNext = !!above && line.cells.length < 2 && isBelow(line, above)
    return !isNext || !/^\p{Ll}/u.test(line.text) || endsSentence(above.text)
  })

const isBelow = ({ base, size }: SetLine, above: SetLine, widest = WIDEST_PITCH) =>
  base - above.base < widest * size

/** In ems: cells of one row are no further apart in height. */
const ROW_TOLERANCE = 0.35

/** In ems: lines that are level by chance differ by more. */
const LEVEL = 0.1
/** So many rows does a line speak against that begins where a sentence goes on beside it. */
const IN_SENTENCE = 3

const phrasesIn = (lines: TextLine[]) => lines.flatMap(({ phrases }) => phrases)

/**
 * How a file orders the lines: 1 for one column after the other, -1 for row after row, as it mostly has a table. Some
 * tables are written column by column, and so are the answers behind the labels of a form: their lines are level.
 */
function orderOf(columns: Column[]): number {
  const phrases = columns.flatMap(({ lines }, column) =>
    phrasesIn(lines).map(({ words: [{ look, order }] }) => ({ column, order, look }))
  )
  phrases.sort((a, b) => a.order - b.order)
  const changes = phrases.filter(({ column }, i) => i && column !== phrases[i - 1].column).length
  const [few, ...others] = columns.map(({ lines }) => lines).sort((a, b) => a.length - b.length)
  const further = few!.length - 1
  const most = columns.length * Math.max(1, further)
  const share = Math.min(1, (changes - columns.length + 1) / most)
  const order = Math.min(1, further / 5) * (1 - 2 * share)
  if (order <= 0) return order
  const all = others.flat()
  const starts = new Set(others.flatMap(startsOf))
  // No row begins beside the middle of a sentence, nor between the lines of the others.
  const rows = startsOf(few!).reduce((sum, { base, size }) => {
    const other = all.find(other => Math.abs(other.base - base) < LEVEL * size)
    return sum + (!other ? -1 : starts.has(other) ? 1 : -IN_SENTENCE)
  }, 0)
  const level = Math.max(0, rows) / few!.length
  return phrases.some(({ look }) => look.answer) ? 0 : order * Math.max(0, 1 - 2 * level)
}

/** Cells mostly have fewer characters than a line of text. */
const isLong = ({ text }: { text: string }) => text.length >= 20

/** Whether the last column is no more than an address or the like, which the file writes after the others. */
function endsShort(columns: Column[]): boolean {
  const orders = columns.map(({ lines }) => phrasesIn(lines).map(({ words: [{ order }] }) => order))
  const last = orders.pop()!
  const from = Math.min(...last)
  return orders.every(order => order.length >= 2 * last.length && Math.max(...order) < from)
}

/** How much speaks for columns of text, and for those of a table if it is less than 0. */
function weightOf(columns: Column[]): number {
  const texts = columns.map(({ lines }) => lines)
  if (texts.some(lines => !lines.length)) return 0
  if (columns.length > 2 && endsShort(columns)) return weightOf(columns.slice(0, -1))
  // Sentences go on from line to line,
  const flows = texts.map(lines => {
    const goesOn = (line: TextLine, i: number) =>
      i > 0 && isBelow(line, lines[i - 1]) && isMidSentence(lines[i - 1].text, line.text)
    return lines.filter(goesOn).length / lines.length
  })
  // which are as wide as their column,
  const full = texts.map((lines, i) => {
    const width = columns[i].right - columns[i].left
    const cells = lines.flatMap(line => line.cells)
    const isFull = ({ w }: { w: number }) => w > 0.8 * width && w < 1.2 * width
    return cells.filter(cell => isFull(cell) && isLong(cell)).length
  })
  // and begin at other heights than those beside them.
  const starts = texts.map(startsOf)
  const rows = starts.flatMap((a, i) => starts.slice(i + 1).map(b => rowsAmong(a, b)))
  const cells = texts.map(cellsAmong)
  const centred = cells.flatMap(a => cells.map(b => centredAmong(a, b)))
  const crowd = (a: number, b: number) => besideOneText(starts[a], texts[b], starts[b])
  const crowds = texts.slice(1).map((_, i) => Math.max(crowd(i + 1, i), crowd(i, i + 1)))
  const counts = texts.map(({ length }) => length)
  const all = texts.flat()
  const flow = flows.reduce((sum, share, i) => sum + share * counts[i], 0) / all.length
  // Tables and pictures above each other have nothing to do with those beside them.
  const stacked = columns.flatMap(({ boxes }) => (boxes.length > 1 ? boxes : [])).length
  // Labels beside a text are shorter than it.
  const fullness = full.map((count, i) => count / counts[i])
  return (
    6 * flow +
    5 * Math.min(1, 4 * Math.min(...flows)) +
    1.7 * Math.log(1 + Math.min(...full)) +
    2 * Math.min(...fullness) -
    6 * (Math.max(...fullness) - Math.min(...fullness)) +
    1.3 * Math.log(Math.min(...counts)) -
    3.5 * Math.max(...rows) +
    10 * Math.min(...crowds) +
    (haveSameNames(texts) ? 20 : 0) -
    6 * Math.max(...centred) -
    4 * (all.filter(({ cells }) => cells.length > 1).length / all.length) +
    1.2 * Math.min(4, stacked) +
    7 * orderOf(columns) -
    3.6
  )
}

/** Whether the tables in all columns have the same columns, each with its name. Units in brackets are none. */
const haveSameNames = ([first, ...others]: TextLine[][]) =>
  first!.some(
    ({ text, cells }) =>
      cells.length > 1 &&
      cells.every(cell => /^[^\d(]*\p{L}/u.test(cell.text)) &&
      others.every(lines => lines.some(line => line.text === text))
  )

/**
 * The share of some starts that stand beside a text in whose sentences another one has begun before: no row has several.
 * `begun`: the starts among the lines of that text.
 */
function besideOneText(beside: TextLine[], others: TextLine[], begun: TextLine[]): number {
  const isText = (line: TextLine) => line.cells.length === 1 && isLong(line)
  if (2 * others.filter(isText).length < others.length) return 0
  const right = Math.max(...others.map(rightOf))
  // A cell ends before its column does, whatever the next one begins with.
  const hasEnded = (line: TextLine, i: number) => i > 0 && fitsAfter(others[i - 1], line, right)
  const starts = new Set([...begun, ...others.filter(hasEnded)])
  const texts = beside.map(({ base }) => {
    const at = others.findIndex(other => other.base > base)
    return at < 0 || starts.has(others[at])
      ? undefined
      : others.findLast((line, i) => i < at && starts.has(line))
  })
  return texts.filter((text, i) => text && text === texts[i - 1]).length / texts.length
}

/** The texts that would be cells if these were the lines of a table. */
function cellsAmong(lines: TextLine[]): Phrase[][] {
  const cells: Phrase[][] = []
  for (const phrase of phrasesIn(lines)) {
    const isOwn = (cell: Phrase[]) => isBelow(phrase, cell.at(-1)!) && overlap(phrase, cell[0]) > 0
    const cell = /^\p{Ll}/u.test(phrase.words[0].text) && cells.slice(-9).findLast(isOwn)
    if (cell) cell.push(phrase)
    else cells.push([phrase])
  }
  return cells
}

/** The share of the cells of several lines beside whose middle shorter ones have theirs. One may by chance. */
function centredAmong(cells: Phrase[][], others: Phrase[][]): number {
  const middleAt = (cell: Phrase[]) => middleOf([cell[0].base, cell.at(-1)!.base])
  const isCentred = (cell: Phrase[]) => (few: Phrase[]) =>
    few.length < cell.length && Math.abs(middleAt(few) - middleAt(cell)) < LEVEL * cell[0].size
  const long = cells.filter(({ length }) => length > 1)
  const centred = long.filter(cell => others.some(isCentred(cell)))
  return Math.max(0, centred.length - 1) / Math.max(1, long.length - 1)
}

/** How sure it is that some lines begin at one height with others, as the cells of rows do. The first ones always may. */
function rowsAmong(starts: TextLine[], others: TextLine[]): number {
  const [few, many] = [starts, others].sort((a, b) => a.length - b.length)
  const bases = many!.flatMap(({ phrases }) => phrases.map(phrase => phrase.base))
  const isLevel = ({ base, size }: TextLine) =>
    bases.some(other => Math.abs(other - base) < ROW_TOLERANCE * size)
  const level = few!.filter(isLevel).length - 1
  return Math.max(0, level / few!.length - 0.5) * Math.log(few!.length)
}
