// Tables without a grid, whose columns show only in how their cells line up.
import { isMarker } from '../list-markers'
import { bottomOf, type Rect, rightOf, unionRects } from '../rects'
import { hasSentence, isMidSentence } from '../text-lines'
import { hasAxis } from './charts'
import type { Contents } from './contents'
import { type Jump, NARROWEST_GAP, partedBefore, withAllCells, withCells } from './jumps'
import { hasMarker, isFixedPitch, isNumberedCode, isOneNumber } from './lines'
import type { TableBlock, TextCell, TextLine } from './model'
import { FIGURE } from './row-signs'
import type { PageSource, Phrase, Word } from './source-types'
import { MOST_COLUMNS } from './table-cells'
import {
  type Column,
  columnAt,
  findColumns,
  hasAmounts,
  headsOf,
  inLine,
  isAmount,
  overlap,
  type Stretch
} from './table-columns'
import { OVERLAP, rowsOf, TIGHT } from './table-rows'
import { textTable } from './text-table'

export const hasCells = ({ cells }: TextLine) => cells.length > 1

const hasFigure = ({ cells }: TextLine) => cells.slice(1).some(({ text }) => FIGURE.test(text))

/** Whether a line is certainly a part of a table. */
const isRuled = ({ slab }: TextLine) => slab !== undefined

/** Whether a line has cells, and is none of a list or a program. */
export const isRow = (line: TextLine) =>
  hasCells(line) && !isFixedPitch(line) && !isNumberedCode(line) && !hasMarker(line)

/** How much larger than the rows of a table nothing in it is set. */
const LARGER = 1.3
interface Reach {
  /** In ems: the lines are no further apart. */
  room: number
  /** So many lines of one cell may follow each other. */
  lines: number
}

/** How far a table reaches, and how far where the cells of another row stand in its columns. */
const [NEAR, FAR]: [Reach, Reach] = [
  { room: 1.8, lines: 4 },
  { room: 7, lines: 8 }
]

const isWithin = ({ room }: Reach, above: TextLine, line: TextLine) =>
  line.y - bottomOf(above) < room * line.size

/**
 * Lines from top to bottom, of which those that form tables are replaced by them. Entries of `contents` form none, and no
 * table reaches across one of the `others`.
 */
export function withAlignedTables(
  source: PageSource,
  lines: TextLine[],
  contents: Contents,
  jump: Jump,
  others: Rect[] = []
): (TextLine | TableBlock)[] {
  const parts: TextLine[][] = []
  const middle = ({ y, h }: Rect) => y + h / 2
  const areParted = (above: TextLine, line: TextLine) =>
    contents.has(line) !== contents.has(above) ||
    others.some(
      other =>
        other.y > middle(above) &&
        bottomOf(other) < middle(line) &&
        overlap(other, unionRects([above, line])) > 0
    )
  for (const [i, line] of lines.entries())
    if (i && !areParted(lines[i - 1]!, line)) parts.at(-1)!.push(line)
    else parts.push([line])
  return parts.flatMap(part => (contents.has(part[0]!) ? part : withTables(source, part, jump)))
}

function withTables(source: PageSource, lines: TextLine[], jump: Jump): (TextLine | TableBlock)[] {
  // Text may have gaps as wide below each other.
  const whole = jump || lines.some(hasFigure) ? withAllCells(lines, jump) : lines
  const parted = lines.map((line, i) => (jump || hasFigure(line) ? whole[i]! : line))
  const items: (TextLine | TableBlock)[] = []
  for (let from = 0; from < lines.length; ) {
    const run = runFrom(parted, from)
    if (!run.length) {
      items.push(lines[from++]!)
      continue
    }
    const isFree = (at: number) => at >= 0 && items.at(at - from) === lines[at]
    // The columns' names may stand closer to each other than their figures, and the title of some rows below them.
    const asNames = (line: TextLine, rows: TextLine[]) =>
      likeRow(line, () => findColumns(rows.filter(hasCells)), jump)
    for (let at = from - 1; isFree(at) && from - at < NEAR.lines; at--) {
      const names = isWithin(FAR, lines[at]!, lines[at + 1]!) && asNames(lines[at]!, run)
      if (names) {
        items.splice(at - from)
        run.unshift(names, ...parted.slice(at + 1, from))
        from = at
      } else if (hasCells(parted[at]!)) break
    }
    const heads = headsOf(run)
    const others = run.slice(heads.length)
    for (const [i, head] of heads.entries())
      if (others.some(({ cells }) => cells.length > head.cells.length))
        run[i] = asNames(head, others) ?? head
    while (isFree(from - 1) && beginsRow(parted[from - 1]!, run)) {
      items.pop()
      run.unshift(parted[--from]!)
    }
    items.push(...tablesIn(source, lines.slice(from, from + run.length), run, jump))
    from += run.length
  }
  return items
}

/** Whether a line is the beginning of a name that goes on beside the other cells of the first row, or below them. */
function beginsRow(line: TextLine, [row]: TextLine[]): boolean {
  const [under, other] = inLine(line, row!.cells)
  const room = (row!.y - bottomOf(line)) / line.size
  const goesOn = room < -OVERLAP || (room < TIGHT && /^[\p{Ll}(]/u.test(under?.text ?? ''))
  return !hasCells(line) && !other && goesOn
}

/** A line with the cells of those that reach into it: the figures beside a name of two lines. */
function levelWith(lines: TextLine[], at: number): TextLine {
  const line = lines[at]!
  const cells = [...line.cells]
  for (let i = at + 1; lines[i] && lines[i]!.y - bottomOf(line) < -OVERLAP * line.size; i++)
    cells.push(...lines[i]!.cells.filter(cell => isAmount(cell) && !inLine(cell, cells).length))
  return cells.length > line.cells.length ? { ...line, cells } : line
}

/** So much further than usual below the last row stands the title of another table. */
const APART = 1.2

/** Whether lines name the columns of another table than the rows above, whose title stands apart from those. */
function areNewHead(lines: TextLine[], rows: TextLine[]): boolean {
  const [above, row] = rows.slice(-2)
  if (lines.length < 2 || !row || hasAmounts(lines.at(-1)!) || !rows.some(hasAmounts)) return false
  return lines[0]!.base - row.base > APART * (row.base - above!.base)
}

/** Whether most cells of a row stand in a column of their own. */
function isInColumns({ cells }: TextLine, columns: Stretch[]): boolean {
  const taken = cells.flatMap(cell => inLine(cell, columns))
  const isApart = taken.length <= cells.length && new Set(taken).size === taken.length
  return isApart && taken.length > cells.length / 2
}

/** Whether lines, of which the last one is a row, go on with the table: the better it fits, the further apart they may be. */
function goOn(
  lines: TextLine[],
  run: TextLine[],
  rows: TextLine[],
  columnsOfRows: () => Stretch[]
) {
  const [row, last] = [lines.at(-1)!, rows.at(-1)!]
  const isAcross = (cell: TextCell) => hasSentence(cell.text) && inLine(cell, last.cells).length > 1
  if (row.cells.some(isAcross) || areNewHead(lines, rows)) return false
  const areWithin = (reach: Reach) =>
    lines.length <= reach.lines + 1 &&
    lines.every((line, i) => isWithin(reach, lines[i - 1] ?? run.at(-1)!, line))
  return areWithin(NEAR) || (areWithin(FAR) && isInColumns(row, columnsOfRows()))
}

/** Whether a line is the bold title of the next rows, which may be longer than their names. */
const isTitle = (line: TextLine, { cells }: TextLine, next = line) =>
  line.phrases[0]!.words[0]!.look.b && hasFigure(next) && !inLine(line, cells.slice(-1)).length

/** The lines with their cells that may be rows of one table, from the first one on. */
function runFrom(lines: TextLine[], from: number): TextLine[] {
  const first = levelWith(lines, from)
  if (!isRow(first) && !isRuled(first)) return []
  const run = [lines[from]!]
  const rows = [first]
  let known: Stretch[] | undefined
  const columnsOfRows = () => (known ??= findColumns(rows))
  /** What follows the last row, and goes on with it, or with the next one. */
  let open: TextLine[] = []
  for (let to = from + 1; to < lines.length; to++) {
    const line = levelWith(lines, to)
    const last = rows.at(-1)!
    if (line.size > LARGER * last.size) break
    const isSure = isRuled(line) && isRuled(lines[to - 1]!)
    const row = isRow(line) ? line : (likeRow(line, columnsOfRows) ?? (isSure ? line : undefined))
    const isAcross = inLine(line, last.cells).length > 1 && !isTitle(line, last, lines[to + 1])
    if (!row && (hasCells(line) || isAcross)) break
    open.push(row && row !== line ? row : lines[to]!)
    if (!row) continue
    if (!isSure && !goOn([...open.slice(0, -1), row], run, rows, columnsOfRows)) {
      open.pop()
      break
    }
    run.push(...open)
    open = []
    if (hasCells(row)) rows.push(row)
    known = undefined
  }
  // A gap may be as wide by chance, once.
  if (rows.filter(row => isRuled(row) || isRow(row)).length < 2) return []
  // What begins further left than all rows is a text below them.
  const left = Math.min(...rows.map(({ x }) => x)) - 1
  for (const line of open.slice(0, NEAR.lines))
    if (isWithin(NEAR, run.at(-1)!, line) && line.x > left) run.push(line)
    else break
  return run
}

/** In ems: no text is stretched so far that most of its spaces are wider. */
const WIDEST_SPACE = 0.8
/** So much wider than the other gaps of a line is one between cells. */
const WIDER = 1.3

/** The line with a cell in each column of the rows, if it has them, however close they are to each other. */
export function likeRow(line: TextLine, columnsOfRows: () => Stretch[], jump?: Jump) {
  if (isNumberedCode(line) || !(hasCells(line) || isRuled(line) || hasGap(line))) return undefined
  const columns = columnsOfRows()
  const parts = inColumns(line.phrases, columns, jump, isRuled(line))?.sort((a, b) => a.x - b.x)
  return parts && bySlots(line, columns, parts)
}

/** The line with a cell for what it has in each column. */
const bySlots = (line: TextLine, columns: Stretch[], parts = line.phrases) =>
  withCells(line, parts, (a, b) => columnAt(columns, a) === columnAt(columns, b))

/** The phrases in parts that stand in one column each, if all have some. Any gap parts them where the file has its spaces. */
export function inColumns(phrases: Phrase[], columns: Stretch[], jump?: Jump, isSure = false) {
  /** The end of a long name may be nearer to the figures beside it. */
  const isOther = (word: Word, last: Word) => {
    const at = columnAt(columns, word)
    return columnAt(columns, last) !== at || (isAmount(word) && overlap(columns[at]!, last) <= 0)
  }
  const isFirst = (word: Word, last: Word) =>
    (word.x - rightOf(last) > NARROWEST_GAP * word.look.size || (!!jump?.blank && !word.typed)) &&
    isOther(word, last) &&
    !isOneNumber(last, word)
  const parts = phrases.flatMap(phrase => partedBefore(phrase, isFirst))
  const slots = new Set(parts.map(part => columnAt(columns, part)))
  const isInOne = (part: Phrase) => inLine(part, columns).length === 1
  // The names of the rows may have no heading.
  const least = isSure ? 2 : Math.max(2, columns.length - (slots.has(0) ? 0 : 1))
  return slots.size < least || !parts.every(isInOne) ? undefined : parts
}

/** Whether a line has a gap that no sentence has: in one that is justified, all are alike. */
function hasGap({ cells, size, text }: TextLine): boolean {
  const gaps = cells.flatMap(({ words }) =>
    words.slice(1).flatMap((word, i) => (word.spaced ? word.x - rightOf(words[i]!) : []))
  )
  gaps.sort((a, b) => a - b)
  const [widest, usual] = [gaps.at(-1) ?? 0, gaps[Math.floor((gaps.length - 1) / 2)]!]
  const isAlone =
    gaps.length < 2 || widest > WIDER * usual || usual > WIDEST_SPACE * size || !hasSentence(text)
  return widest > NARROWEST_GAP * size && isAlone
}

/** Whether a row is a heading within a table, or a name without figures: it stands in the column of names, and figures follow. */
function isHeading(row: TextLine[], columns: Stretch[], next: TextLine[] = []): boolean {
  const isNumbered = next.some(({ cells }) => inLine(columns[0]!, cells).some(isAmount))
  const names = columns.slice(0, isNumbered ? 2 : 1)
  const isFirst = (line: TextLine) =>
    inLine(line, names).length > 0 &&
    overlap(columns.at(-1)!, line) <= 0 &&
    !/[.!?]$/.test(line.text)
  return row.every(isFirst) && next.some(hasFigure)
}

function tablesIn(
  source: PageSource,
  lines: TextLine[],
  parted: TextLine[],
  jump: Jump
): (TextLine | TableBlock)[] {
  const cells = jump ? parted : withAllCells(parted)
  const columns = findColumns(cells)
  const { x, w } = unionRects(cells)
  const isAcross = (rule: Stretch) => overlap(rule, { x, w }) > 0.9 * w
  const levels = source.rules.filter(isAcross).map(({ y }) => y)
  // What stands below the last rule is none of the rows, unless it has cells.
  const end = cells.findLastIndex(hasCells) + 1
  const isBelow = ({ base }: TextLine) => levels.some(y => y > cells[end - 1]!.base && y < base)
  if (end && cells[end] && isBelow(cells[end]!)) {
    const table = tablesIn(source, lines.slice(0, end), parted.slice(0, end), jump)
    return [...table, ...lines.slice(end)]
  }
  const inSlots = (line: TextLine) => (hasFigure(line) ? bySlots(line, columns) : line)
  const rows = rowsOf(cells.map(inSlots), columns, levels)
  const items: (TextLine | TableBlock)[] = []
  let open: TextLine[][] = []
  let at = 0
  const finish = () => {
    const count = open.flat().length
    const table = tableOf(source, open, count === cells.length ? columns : undefined)
    items.push(...(table ? [table] : lines.slice(at, at + count)))
    at += count
    open = []
  }
  const isFull = (row: TextLine[]) =>
    new Set(row.flatMap(line => line.cells.map(cell => columnAt(columns, cell)))).size > 1
  for (const [i, row] of rows.entries()) {
    const isOwn = row.every(isRuled)
    const next = rows.slice(i + 1).find(isFull)
    if (isFull(row) || isOwn || (open.length && isHeading(row, columns, next))) {
      open.push(row)
      continue
    }
    finish()
    items.push(...lines.slice(at, at + row.length))
    at += row.length
  }
  finish()
  return items
}

/** A list has its markers in a column, and the contents of a book the numbers of its sections. */
const isNumber = ({ text }: TextCell) => isMarker(text) || /^\p{N}+(\.\p{N}+)+$/u.test(text)

/** Running text may have notes and the numbers of its lines beside it. */
function isAnnotated(rows: TextLine[][]): boolean {
  // An amount between the lines of its text is no note.
  const isAmount = (line: TextLine) => !hasCells(line) && FIGURE.test(line.text)
  const lines = rows.filter(row => !row.some(isAmount)).flat()
  const notes = lines.filter(hasCells)
  const left = Math.max(...notes.map(({ cells }) => rightOf(cells[0]!)))
  const isText = (line: TextLine) => !hasCells(line) && line.x < left && hasSentence(line.text)
  return lines.filter(isText).length > notes.length
}

/** Whether the lines of a running text have their numbers before them. */
function isNumbered(rows: TextLine[][]): boolean {
  const lines = rows.flat().filter(({ cells }) => cells.length === 2)
  const numberOf = ({ cells }: TextLine) => Number(cells[0]!.text)
  const next = lines.slice(1).filter((line, i) => numberOf(line) === numberOf(lines[i]!) + 1)
  const rests = lines
    .slice(1)
    .filter((line, i) => isMidSentence(lines[i]!.cells[1]!.text, line.cells[1]!.text))
  return next.length > 0 && next.length === lines.length - 1 && 2 * rests.length > next.length
}

/** In ems: the spaces of a stretched line differ by less, as far as ink shows it. */
const EVEN = 0.2

/** Whether the gaps of each line are alike, as no table has them whose cells differ. A single gap tells nothing. */
function areEven(lines: TextLine[]): boolean {
  const differences = lines.flatMap(({ cells, size }) => {
    const words = cells.flatMap(cell => cell.words)
    const gaps = words.slice(1).map((word, i) => word.x - rightOf(words[i]!))
    return gaps.length > 1 ? (Math.max(...gaps) - Math.min(...gaps)) / size : []
  })
  return 2 * differences.length > lines.length && differences.every(difference => difference < EVEN)
}

/** Whether these are lines of a narrow column that were stretched until every space is as wide as a gutter. */
function isStretched(rows: TextLine[][]): boolean {
  const lines = rows.flat()
  const cells = lines.flatMap(line => line.cells)
  const words = cells.flatMap(({ text }) => text.trim().split(/\s+/))
  const { w } = unionRects(lines)
  // A single word can't be stretched.
  const isFull = (line: TextLine) =>
    w - line.w < line.size / 2 || (line.cells.length === 1 && line.cells[0]!.words.length === 1)
  const rests = lines.slice(1).filter((line, i) => isMidSentence(lines[i]!.text, line.text))
  // On a scan, some spaces of justified text are as wide as gutters.
  const isScanned = cells.every(({ words }) => words[0]!.look.invisible)
  const isText = isScanned && rests.length > 0 && rests.length === lines.length - 1
  return (
    lines.slice(0, -1).every(isFull) &&
    (rests.length > 0 || isFull(lines.at(-1)!)) &&
    (isText || words.length < 1.7 * cells.length) &&
    (!words.some(word => /\d/.test(word)) || areEven(lines))
  )
}

function tableOf(source: PageSource, rows: TextLine[][], known?: Column[]): TableBlock | null {
  const areRuled = rows.flat().some(isRuled)
  if (!rows.length) return null
  if (!areRuled && [isAnnotated, isNumbered, isStretched].some(test => test(rows))) return null
  const phrases = rows.flatMap(lines => lines.flatMap(line => line.phrases))
  if (hasAxis(source.rules, phrases)) return null
  const columns = known ?? findColumns(rows.flat())
  const shared = columns.filter(({ lines }) => lines.size > 1 || rows.length === 2).length
  // Texts of several lines may stand beside each other in one row, but no figures.
  const fewest = columns.length - (rows.flat().some(hasFigure) ? 0 : 1)
  const least = rows.length > 1 ? columns.length / 2 : fewest
  const areShared = areRuled ? columns.length > 1 : shared > 1 && shared > least
  const isTable = areShared && columns.length <= MOST_COLUMNS
  const cells = rows.flatMap(([line]) => line!.cells)
  const isList = [0, -1].some(at => rows.every(([line]) => isNumber(line!.cells.at(at)!)))
  // Signs alone are a drawing.
  const says = cells.filter(({ text }) => /[\p{L}\p{N}]/u.test(text))
  const isText = (columns.length > 2 || !isList) && 2 * says.length >= cells.length
  return isTable && (isText || areRuled) ? textTable(source, rows, columns) : null
}
