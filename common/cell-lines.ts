// Finds the lines in which a word may go on from the line before. A narrow cell breaks its lines anywhere, also in the
// middle of a word.
import { type BoxedText, isBoxed, isGenerated, partsColumns } from './column-gaps'
import { groupBy } from './group-by'
import type { ColumnInfo } from './layout/model'
import { isPhoneLabel } from './phone-numbers'
import type { Rect } from './rects'
import { HYPHEN } from './text-flags'

export type Range = [start: number, end: number]

/** The ranges of its characters in the page's text (`PageText`), from left to right. */
export interface PartLine extends Rect {
  ranges: Range[]
  /** Whether a word of the line before goes on, where that is known. */
  isBroken?: boolean
}

/** Its box is that of the cell, as far as that is known, or of its lines. */
export interface TextPart extends Rect {
  /** Of a cell: its table's number on the page, and its place there. */
  cell?: { table: number; row: number; column: number }
  /** The column of running text in which it stands, where the page has several. */
  cols?: ColumnInfo
  /** From top to bottom. */
  lines: PartLine[]
}

/** A line of a cell or a paragraph. */
export interface CellLine {
  ranges: Range[]
  /** The line before it was full, so a word may go on. */
  isBroken: boolean
}

/** A line, or a part of one between two columns. */
interface Piece {
  ranges: Range[]
  text: string
  /** Along its line and across it, as if the line ran level. */
  left: number
  right: number
  top: number
  bottom: number
  firstWidth: number
  turns: number
}

/** Null for slanted text, which is in no table. */
function pieceOf(text: BoxedText, ranges: Range[]): Piece | null {
  const piece: Piece = {
    ranges,
    text: ranges
      .map(range => text.chars.slice(...range).join(''))
      .join(' ')
      .trim(),
    left: Number.POSITIVE_INFINITY,
    right: Number.NEGATIVE_INFINITY,
    top: Number.POSITIVE_INFINITY,
    bottom: Number.NEGATIVE_INFINITY,
    firstWidth: 0,
    turns: 0
  }
  for (const [start, end] of ranges)
    for (let i = start; i < end; i++) {
      if (!text.chars[i]!.trim() || !isBoxed(text, i)) continue
      const turns = turnsAt(text, i)
      if (turns === null) return null
      const [x, y, w, h] = text.boxes.subarray(4 * i, 4 * i + 4) as unknown as [
        number,
        number,
        number,
        number
      ]
      const [left, top, right, bottom] = turned(x, y, w, h, turns)
      piece.turns = turns
      piece.firstWidth ||= right - left
      piece.left = Math.min(piece.left, left)
      piece.right = Math.max(piece.right, right)
      piece.top = Math.min(piece.top, top)
      piece.bottom = Math.max(piece.bottom, bottom)
    }
  return piece.firstWidth ? piece : null
}

/** The quarters by which a character's line is turned; null where it is slanted. */
function turnsAt({ angles }: BoxedText, i: number): number | null {
  const quarter = (angles?.[i] ?? 0) / (Math.PI / 2)
  return Math.abs(quarter - Math.round(quarter)) > 0.02 ? null : (Math.round(quarter) + 4) % 4
}

/** The sides of a box on a page that is turned until its line runs to the right. */
function turned(x: number, y: number, w: number, h: number, turns: number) {
  if (turns === 0) return [x, y, x + w, y + h] as const
  if (turns === 1) return [y, -x - w, y + h, -x] as const
  if (turns === 2) return [-x - w, -y - h, -x, -y] as const
  return [-y - h, x, -y, x + w] as const
}

function partsByCharacter(parts: TextPart[]): Map<number, TextPart> {
  const partAt = new Map<number, TextPart>()
  for (const part of parts)
    for (const { ranges } of part.lines)
      for (const [start, end] of ranges) for (let i = start; i < end; i++) partAt.set(i, part)
  return partAt
}

/** The blanks that part two cells. One that was typed stands between words. */
export function blanksBetweenParts(text: BoxedText, parts: TextPart[]): Set<number> {
  const partAt = partsByCharacter(parts)
  const found = new Set<number>()
  let last: TextPart | undefined
  let blanks: number[] = []
  for (const [i, char] of text.chars.entries()) {
    if (!char.trim()) {
      blanks.push(i)
      continue
    }
    const part = partAt.get(i)
    if (part !== last && blanks.some(blank => isGenerated(text, blank)))
      for (const blank of blanks) found.add(blank)
    last = part
    blanks = []
  }
  return found
}

/** The page's lines, cut between columns, in the order in which they were written. */
function piecesOf(text: BoxedText, parts: TextPart[]): Piece[] {
  const { chars } = text
  const between = blanksBetweenParts(text, parts)
  // Where characters part the words, what PDFium has put between two of them is the way to another cell.
  let blanks = 0
  for (const [i, char] of chars.entries()) if (char === ' ') blanks += isGenerated(text, i) ? -1 : 1
  const isApart = (i: number) =>
    chars[i] === '\n' ||
    chars[i] === '\t' ||
    (chars[i] === ' ' &&
      (between.has(i) || (blanks > 0 && isGenerated(text, i)) || partsColumns(text, i)))
  const ranges: Range[] = []
  let isOpen = false
  for (let i = 0; i < chars.length; i++) {
    // A hyphen at a line's end reads as a blank, and no line break need follow it.
    const isHyphen = (text.flags[i]! & HYPHEN) !== 0
    if (!isHyphen && isApart(i)) isOpen = false
    if (!isHyphen && (!chars[i]!.trim() || !isBoxed(text, i))) continue
    if (isOpen && turnsAt(text, i) === turnsAt(text, ranges.at(-1)![0])) ranges.at(-1)![1] = i + 1
    else ranges.push([i, i + 1])
    isOpen = !isHyphen
  }
  return ranges.flatMap(range => pieceOf(text, [range]) ?? [])
}

const heightOf = ({ top, bottom }: Piece) => bottom - top
const widthOf = ({ left, right }: Piece) => right - left
const middleOf = ({ top, bottom }: Piece) => (top + bottom) / 2
const haveOneHeight = (a: Piece, b: Piece) =>
  Math.abs(heightOf(a) - heightOf(b)) <= 0.15 * heightOf(a)
const areStacked = (a: Piece, b: Piece) => a.left < b.right && b.left < a.right

/** In parts of a line's height: the lines of a cell are no farther from each other, from top to top. */
const NEXT_LINE = 1.7
/** So many lines around one tell of its column. */
const AROUND = 30
/** Where words keep together, not so many lines of a column are full by chance, nor such a part of them. */
const FEWEST_FULL = 4
const MOST_ARE = 0.75

/**
 * The cells and paragraphs with several lines. `parts` are those that the page's layout or its tags tell. Most
 * programs write a table cell by cell, so that its cells are known, too, by what goes on below itself.
 */
export function cellLines(
  text: BoxedText,
  parts: TextPart[]
): { cells: CellLine[][]; phoneColumns: CellLine[][] } {
  const isKnown = ({ lines }: TextPart) => lines.some(({ isBroken }) => isBroken !== undefined)
  const known = parts
    .filter(isKnown)
    .map(({ lines }) => lines.map(({ ranges, isBroken = false }) => ({ ranges, isBroken })))
  const pieces = piecesOf(text, parts)
  const sorted = pieces.toSorted((a, b) => a.turns - b.turns || a.top - b.top)
  const told = [...parts, ...continuedCells(text, parts)]
    .filter(part => part.lines.length > 1 && !isKnown(part))
    .map(({ cell, lines }) => ({
      isCell: !!cell,
      lines: lines.flatMap(({ ranges }) => pieceOf(text, ranges) ?? [])
    }))
  const written = cellsAsWritten(pieces, sorted, partsByCharacter(parts)).map(lines => ({
    isCell: true,
    lines
  }))
  const cells = [...told, ...written]
    .filter(({ lines }) => lines.length)
    .map(({ isCell, lines }) => ({
      lines,
      isFull: lines.map((line, i) => {
        const above = lines[i - 1]
        return !!above && (isCell || breaksAddress(above, line)) && isFull(sorted, above, line)
      })
    }))
  const found = cells.map(({ lines, isFull }) => {
    const column = cells.filter(other => areInColumn(other.lines[0]!, lines[0]!))
    const joints = column.flatMap(other => other.isFull.slice(1))
    const full = joints.filter(Boolean).length
    const breaksAnywhere = full >= FEWEST_FULL && full >= MOST_ARE * joints.length
    return lines.map((line, i) => {
      const above = lines[i - 1]
      const goesOn = () =>
        mayGoOn(above!, line, lines.at(-1)!) ||
        (breaksAnywhere && /\p{L}$/u.test(above!.text) && /^\p{L}/u.test(line.text))
      return { ranges: line.ranges, isBroken: isFull[i]! && !beginsAnew(above!, line) && goesOn() }
    })
  })
  return { cells: [...known, ...found], phoneColumns: phoneColumnsIn(text, sorted) }
}

/** A phone number, or one line of it. */
const PHONE_LINE = /^[+(\d][-+()\d /.]*$/

/**
 * The lines under headings such as "Phone". A narrow cell breaks a number into so many lines that a scan's rows can't
 * always be told; but in such a column, each number ends where it has enough digits.
 */
function phoneColumnsIn(text: BoxedText, pieces: Piece[]): CellLine[][] {
  if (pieces.filter(({ text }) => PHONE_LINE.test(text)).length < 2) return []
  const columns: CellLine[][] = []
  const sorted = withWholeLines(pieces)
  for (const [i, heading] of sorted.entries()) {
    if (/\d/.test(heading.text) || heading.text.length > LONGEST_HEADING) continue
    let last = heading
    let words = heading.text
    const lines: Piece[] = []
    for (const piece of sorted.slice(i + 1)) {
      if (piece.turns !== heading.turns) break
      if (piece.top - last.bottom > FARTHEST_LINE * heightOf(heading)) break
      if (!areStacked(piece, lines[0] ?? heading) || piece.top < middleOf(last)) continue
      if (PHONE_LINE.test(piece.text)) lines.push(piece)
      // The heading itself may be broken.
      else if (!lines.length) words += piece.text
      last = piece
      if (!lines.length && words.length > LONGEST_HEADING) break
    }
    if (lines.length > 1 && isPhoneLabel(words))
      columns.push(
        lines.map(({ ranges }) => ({ ranges: withoutBlanks(text, ranges), isBroken: false }))
      )
  }
  return columns
}

/** Its words: a blank may count as the way to another column. */
const withoutBlanks = ({ chars }: BoxedText, ranges: Range[]): Range[] =>
  ranges.flatMap(([start, end]) => {
    const words: Range[] = []
    for (let i = start; i < end; i++)
      if (chars[i]!.trim()) {
        if (i > start && words.at(-1)?.[1] === i) words.at(-1)![1]++
        else words.push([i, i + 1])
      }
    return words
  })

/** Digits of one line that are no farther apart than words, though a scan's layout may have parted them. */
function withWholeLines(pieces: Piece[]): Piece[] {
  const whole: Piece[] = []
  for (const piece of pieces) {
    const beside = PHONE_LINE.test(piece.text)
      ? whole.findIndex(
          other =>
            PHONE_LINE.test(other.text) &&
            other.turns === piece.turns &&
            Math.abs(middleOf(other) - middleOf(piece)) < 0.4 * heightOf(piece) &&
            Math.max(other.left - piece.right, piece.left - other.right) < heightOf(piece)
        )
      : -1
    if (beside < 0) {
      whole.push(piece)
      continue
    }
    const [first, second] = [whole[beside]!, piece].sort((a, b) => a.left - b.left) as [
      Piece,
      Piece
    ]
    whole[beside] = {
      ...first,
      ranges: [...first.ranges, ...second.ranges],
      text: `${first.text} ${second.text}`,
      right: second.right,
      top: Math.min(first.top, second.top),
      bottom: Math.max(first.bottom, second.bottom)
    }
  }
  return whole
}

const LONGEST_HEADING = 20
/** In heights of a line: what stands farther below belongs to another table. */
const FARTHEST_LINE = 6

/** The lines of a cell stand closer than its rows. */
const CLOSER = 1.08

/** Behind the "@" of an address a dot must follow. */
const CUT_ADDRESS = /\w@[\w-]*\s*$/

/** In a table without rules, a second line of some of its cells may be taken for a row. */
function continuedCells({ chars }: BoxedText, parts: TextPart[]): TextPart[] {
  const continued: TextPart[] = []
  const tables = groupBy(
    parts.filter(({ cell }) => cell),
    ({ cell }) => cell!.table
  )
  for (const cells of tables.values()) {
    const rows = [...groupBy(cells, ({ cell }) => cell!.row).values()]
    const tops = rows.map(row => Math.min(...row.map(({ lines }) => lines[0]!.y)))
    const gapAt = (row: number) => (tops[row] ?? Number.NaN) - tops[row - 1]!
    const isCut = ({ lines }: TextPart) =>
      CUT_ADDRESS.test(chars.slice(...lines.at(-1)!.ranges.at(-1)!).join(''))
    for (const [i, row] of rows.entries()) {
      const above = rows[i - 1]
      if (!above || (row.length >= above.length && !above.some(isCut))) continue
      if (!(CLOSER * gapAt(i) < (gapAt(i + 1) || gapAt(i - 1)))) continue
      rows[i] = above.map(first => {
        const part = row.find(({ cell }) => cell!.column === first.cell!.column)
        return part ? { ...first, lines: [...first.lines, ...part.lines] } : first
      })
      continued.push(...rows[i].filter(part => !above.includes(part)))
    }
  }
  return continued
}

/** The pieces that go on right below themselves while others stand beside them. */
function cellsAsWritten(
  pieces: Piece[],
  sorted: Piece[],
  partAt: Map<number, TextPart>
): Piece[][] {
  const partOf = ({ ranges }: Piece) => partAt.get(ranges[0]![0])
  // The end of a stretched line is no cell.
  const areInParagraph = (piece: Piece, below: Piece) => {
    const part = partOf(piece)
    return !!part && !part.cell && part === partOf(below)
  }
  const cells: Piece[][] = []
  let cell: Piece[] = []
  for (const [i, piece] of pieces.entries()) {
    const above = pieces[i - 1]
    const goesOn = above && goesOnBelow(above, piece) && !areInParagraph(above, piece)
    if (goesOn && isBesideOthers(sorted, above, piece)) {
      if (!cell.length) cells.push((cell = [above]))
      cell.push(piece)
    } else cell = []
  }
  return cells
}

function goesOnBelow(piece: Piece, below: Piece): boolean {
  const height = heightOf(piece)
  const edges = [
    piece.left - below.left,
    piece.right - below.right,
    (piece.left + piece.right - below.left - below.right) / 2
  ]
  return (
    piece.turns === below.turns &&
    middleOf(below) - middleOf(piece) > 0.5 * height &&
    below.top - piece.top <= NEXT_LINE * height &&
    haveOneHeight(piece, below) &&
    areStacked(piece, below) &&
    edges.some(away => Math.abs(away) < 0.4 * height)
  )
}

const isBesideOthers = (sorted: Piece[], piece: Piece, below: Piece) =>
  around(sorted, piece, 2).some(
    other =>
      other !== below &&
      !areStacked(other, piece) &&
      !areStacked(other, below) &&
      other.top < below.bottom &&
      other.bottom > piece.top
  )

const areInColumn = (a: Piece, b: Piece) =>
  a.turns === b.turns && Math.abs(a.left - b.left) < 0.4 * heightOf(b)

/** The pieces whose tops are at most so many lines away. `sorted` goes by them. */
function around(sorted: Piece[], { top, bottom, turns }: Piece, lines: number): Piece[] {
  const reach = lines * (bottom - top)
  const placeOf = (y: number) => {
    let [from, to] = [0, sorted.length]
    while (from < to) {
      const middle = (from + to) >> 1
      const other = sorted[middle]!
      if (other.turns < turns || (other.turns === turns && other.top < y)) from = middle + 1
      else to = middle
    }
    return from
  }
  return sorted.slice(placeOf(top - reach), placeOf(top + reach))
}

/** Whether not even one more letter would have had room in the line. */
function isFull(sorted: Piece[], line: Piece, below: Piece): boolean {
  let [left, right] = [Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY]
  const near = around(sorted, line, AROUND)
  for (const other of near) {
    if (areStacked(other, line) || Math.abs(other.top - line.top) > 2 * heightOf(line)) continue
    if (other.right <= line.left) left = Math.max(left, other.right)
    else right = Math.min(right, other.left)
  }
  const widths = near
    .filter(other => areStacked(other, line) && other.left >= left && other.right <= right)
    // A heading is no line of the column.
    .filter(other => haveOneHeight(other, line))
    .map(widthOf)
  return widthOf(line) + below.firstWidth > Math.max(0, ...widths) - 0.1 * heightOf(line)
}

/** At a line's end, which may break it anywhere. */
const ADDRESS = /(?:\w@|:\/\/|www\.)\S*$/

/** Whether the second line may go on with an address, whose beginning has the first one to itself. */
const breaksAddress = (line: Piece, below: Piece) =>
  ADDRESS.test(line.text) || (/^[\p{Ll}\d._+-]+$/u.test(line.text) && /^\S*@/.test(below.text))

/** No word goes on with a capital behind a small letter. Behind half an address, it is an "l" that was misread. */
const beginsAnew = (line: Piece, below: Piece) =>
  /[\p{Ll}.]$/u.test(line.text) && /^\p{Lu}/u.test(below.text) && !CUT_ADDRESS.test(line.text)

/** A word that is too long for its cell mostly has the line to itself. */
function mayGoOn(line: Piece, below: Piece, lastOfCell: Piece): boolean {
  const end = /\S+$/.exec(line.text)![0]
  const start = /^\S+/.exec(below.text)![0]
  // Two numbers of a kind may stand under each other. One that was broken ends with a shorter part.
  if (/^\d+$/.test(end) && /^\d+$/.test(start) && end.length === start.length)
    return lastOfCell.text.length < start.length
  // No column is too narrow for a short one.
  if (end === line.text && /^\d{1,4}$/.test(end) && /^\d/.test(start)) return false
  // An amount and its currency.
  if (/\d$/.test(end) && /^\p{Sc}$/u.test(below.text)) return true
  if (/[,;!?)}\]>]$/.test(end)) return false
  // An address fills most of its line, or goes on with a part that is no word.
  const isAddress = 2 * end.length > line.text.length || /[./@]\w/.test(start)
  return end === line.text || (isAddress && ADDRESS.test(end))
}
