// Finds the lines of a page's text that go on in the next line of the same table cell. A narrow cell breaks
// its lines anywhere, also in the middle of a word, and other columns stand beside them.

import { GENERATED, HAS_BOX } from './text-flags'

/** The characters of a page as they are read, with their boxes. */
interface BoxedText {
  chars: string[]
  /** x, y, w, h of each. */
  boxes: Float32Array
  /** The bits of common/text-flags.ts. */
  flags: Uint8Array
  /** The direction of each character's line, clockwise in radians. */
  angles?: Float32Array
}

/** A part of a line between two columns, or between a column and the line's end. */
interface Piece {
  /** The range of its characters. */
  start: number
  end: number
  text: string
  /** Along its line and across it, as if the line ran level. */
  left: number
  right: number
  top: number
  bottom: number
  firstWidth: number
  turns: number
}

/** A line of a cell, and how the cell goes on before it. */
export interface CellLine {
  start: number
  end: number
  /** The line before it was full, so a word may go on. */
  isBroken: boolean
}

/** In parts of the line's height: no blank between two words is as wide. */
const COLUMN_GAP = 0.9

const isBoxed = ({ flags }: BoxedText, i: number) => ((flags[i] ?? 0) & HAS_BOX) !== 0

const isGenerated = ({ flags }: BoxedText, i: number) => ((flags[i] ?? 0) & GENERATED) !== 0

/** Whether a blank lies between two columns of a table. */
export function partsColumns(text: BoxedText, i: number): boolean {
  const { chars, boxes } = text
  if (!/[ \u00a0]/.test(chars[i]!)) return false
  let [before, after] = [i - 1, i + 1]
  while (chars[before] === ' ') before--
  while (chars[after] === ' ') after++
  if (!isBoxed(text, before) || !isBoxed(text, after)) return false
  const [x1, y1, w1, h1] = boxes.subarray(4 * before) as unknown as number[]
  const [x2, y2, w2, h2] = boxes.subarray(4 * after) as unknown as number[]
  const across = Math.max(x2! - x1! - w1!, x1! - x2! - w2!)
  const down = Math.max(y2! - y1! - h1!, y1! - y2! - h2!)
  const isWide = across > COLUMN_GAP * h1! || down > COLUMN_GAP * w1!
  return isWide && !isJustified(text, i)
}

/** In parts of the line's height: the blanks of a justified line differ by no more. */
const SAME_GAP = 0.1

/** Whether a line is stretched: its words are parted by one typed blank each, all equally wide. */
function isJustified(text: BoxedText, i: number): boolean {
  const { chars, boxes } = text
  let [start, end] = [i, i]
  while (start > 0 && chars[start - 1] !== '\n') start--
  while (end < chars.length && chars[end] !== '\n') end++
  const gaps: number[] = []
  for (let at = start + 1; at < end - 1; at++) {
    if (chars[at] !== ' ') continue
    if (isGenerated(text, at) || !isBoxed(text, at - 1) || !isBoxed(text, at + 1)) return false
    if (chars[at - 1] === ' ' || chars[at + 1] === ' ') return false
    gaps.push(boxes[4 * at + 4]! - boxes[4 * at - 4]! - boxes[4 * at - 2]!)
  }
  const height = boxes[4 * i - 1]!
  return gaps.length > 1 && Math.max(...gaps) - Math.min(...gaps) < SAME_GAP * height
}

function piecesOf(text: BoxedText): Piece[] {
  const { chars, boxes, angles } = text
  const pieces: Piece[] = []
  // Where characters part the words, what PDFium has put between two of them is the way to another cell.
  let blanks = 0
  for (const [i, char] of chars.entries()) if (char === ' ') blanks += isGenerated(text, i) ? -1 : 1
  const hasBlanks = blanks > 0
  let piece: Piece | undefined
  for (let i = 0; i < chars.length; i++) {
    const char = chars[i]!
    const isBlank = piece && char === ' '
    if (
      char === '\n' ||
      (isBlank && ((hasBlanks && isGenerated(text, i)) || partsColumns(text, i)))
    )
      piece = undefined
    if (!char.trim() || !isBoxed(text, i)) continue
    const quarter = (angles?.[i] ?? 0) / (Math.PI / 2)
    const turns = (Math.round(quarter) + 4) % 4
    // Slanted text is in no table.
    if (Math.abs(quarter - Math.round(quarter)) > 0.02) continue
    const at = 4 * i
    const [left, top, right, bottom] = turned(
      boxes[at]!,
      boxes[at + 1]!,
      boxes[at + 2]!,
      boxes[at + 3]!,
      turns
    )
    if (!piece || piece.turns !== turns) {
      piece = {
        start: i,
        end: i,
        text: '',
        left,
        right,
        top,
        bottom,
        firstWidth: right - left,
        turns
      }
      pieces.push(piece)
    }
    piece.text += chars.slice(piece.end, i + 1).join('')
    piece.end = i + 1
    piece.left = Math.min(piece.left, left)
    piece.right = Math.max(piece.right, right)
    piece.top = Math.min(piece.top, top)
    piece.bottom = Math.max(piece.bottom, bottom)
  }
  return pieces
}

/** The sides of a box on a page that is turned until its line runs to the right. */
function turned(x: number, y: number, w: number, h: number, turns: number) {
  if (turns === 0) return [x, y, x + w, y + h] as const
  if (turns === 1) return [y, -x - w, y + h, -x] as const
  if (turns === 2) return [-x - w, -y - h, -x, -y] as const
  return [-y - h, x, -y, x + w] as const
}

const heightOf = ({ top, bottom }: Piece) => bottom - top
const widthOf = ({ left, right }: Piece) => right - left
const middleOf = ({ top, bottom }: Piece) => (top + bottom) / 2
const areStacked = (a: Piece, b: Piece) => a.left < b.right && b.left < a.right
const areLevel = (a: Piece, b: Piece) =>
  Math.abs(middleOf(a) - middleOf(b)) < 0.25 * Math.min(heightOf(a), heightOf(b))

/** In parts of a line's height: the lines of a cell are no farther from each other, from top to top. */
const NEXT_LINE = 1.7
/** So many lines around one tell of its cell, and so many of its column. */
const NEAR = 8
const AROUND = 30
/** The lines of a cell stand closer than its rows. */
const CLOSER = 1.08

/** The cells with several lines, each from its first line to its last. */
export function cellsOf(text: BoxedText): CellLine[][] {
  const pieces = piecesOf(text)
  const sorted = pieces.toSorted((a, b) => a.turns - b.turns || a.top - b.top)
  const next = new Map<Piece, Piece>()
  const before = new Map<Piece, Piece>()
  for (const [i, piece] of sorted.entries()) {
    const below = lineBelow(sorted, i)
    if (!below || before.has(below) || !isSameCell(sorted, i, below)) continue
    next.set(piece, below)
    before.set(below, piece)
  }
  const cells: { lines: Piece[]; isFull: boolean[] }[] = []
  for (const [i, first] of sorted.entries()) {
    if (before.has(first) || !next.has(first)) continue
    const lines = [first]
    for (let line = next.get(first); line; line = next.get(line)) lines.push(line)
    // By the line above each.
    cells.push({
      lines,
      isFull: lines.map((line, n) => n > 0 && isFull(sorted, i, lines[n - 1]!, line))
    })
  }
  return cells.map(({ lines, isFull }) => {
    const column = cells.filter(other => areInColumn(other.lines[0]!, lines[0]!))
    const joints = column.flatMap(other => other.isFull.slice(1))
    const full = joints.filter(Boolean).length
    const breaksAnywhere = full >= FEWEST_FULL && full >= MOST_ARE * joints.length
    return lines.map((line, n) => {
      const above = lines[n - 1]
      const goesOn = () =>
        mayGoOn(above!, line, lines.at(-1)!) ||
        (breaksAnywhere && /\p{L}$/u.test(above!.text) && /^\p{L}/u.test(line.text))
      return { start: line.start, end: line.end, isBroken: isFull[n]! && goesOn() }
    })
  })
}

/** Where words keep together, not so many lines of a column are full by chance, nor such a part of them. */
const FEWEST_FULL = 4
const MOST_ARE = 0.75

const areInColumn = (a: Piece, b: Piece) =>
  a.turns === b.turns && Math.abs(a.left - b.left) < 0.4 * heightOf(b)

/** The pieces whose tops are at most so many lines away from that of the piece at `i`. */
function* around(sorted: Piece[], i: number, lines: number): Generator<Piece> {
  const { top, turns } = sorted[i]!
  const reach = lines * heightOf(sorted[i]!)
  const isNear = (other: Piece | undefined) =>
    other && other.turns === turns && Math.abs(other.top - top) <= reach
  for (let at = i - 1; isNear(sorted[at]); at--) yield sorted[at]!
  for (let at = i + 1; isNear(sorted[at]); at++) yield sorted[at]!
}

/** The only piece of the next line that stands under this one, and under no other. */
function lineBelow(sorted: Piece[], i: number): Piece | undefined {
  const piece = sorted[i]!
  const height = heightOf(piece)
  const near = [...around(sorted, i, 2 * NEXT_LINE)]
  const under = near.filter(
    other => middleOf(other) - middleOf(piece) > 0.5 * height && areStacked(other, piece)
  )
  const below = under[0] && under.reduce((a, b) => (b.top < a.top ? b : a))
  if (!below || below.top - piece.top > NEXT_LINE * height) return undefined
  if (Math.abs(heightOf(below) - height) > 0.15 * height) return undefined
  const isAlone =
    under.every(other => other === below || !areLevel(other, below)) &&
    near.every(other => !areLevel(other, piece) || !areStacked(other, below))
  const edges = [
    piece.left - below.left,
    piece.right - below.right,
    (piece.left + piece.right - below.left - below.right) / 2
  ]
  return isAlone && edges.some(away => Math.abs(away) < 0.4 * height) ? below : undefined
}

/**
 * Whether a line and the one below it are of one cell, and not of two rows. The lines of a cell stand closer
 * than rows, beside fewer columns than a row has, and most programs write them one after the other.
 */
function isSameCell(sorted: Piece[], i: number, below: Piece): boolean {
  const piece = sorted[i]!
  const near = [...around(sorted, i, NEAR)].filter(other => other !== below)
  const beside = near.filter(other => !areStacked(other, piece) && !areStacked(other, below))
  const height = heightOf(piece)
  // A shorter cell stands in the middle of its row.
  const isBetween = ({ top }: Piece) =>
    top > piece.top + 0.2 * height && top < below.top - 0.2 * height
  if (beside.some(isBetween)) return true

  const level = beside.filter(other => areLevel(other, piece))
  const levelBelow = beside.filter(other => areLevel(other, below))
  const lacks = (some: Piece[], others: Piece[]) =>
    some.some(one => !others.some(other => areStacked(one, other)))
  const isUneven = lacks(level, levelBelow) || lacks(levelBelow, level)

  const isWrittenAsOne =
    below.start > piece.end &&
    !beside.some(({ start }) => start > piece.end && start < below.start) &&
    (level.some(({ start }) => start > below.start) ||
      levelBelow.some(({ start }) => start < piece.start))

  const inColumn = near.filter(other => areStacked(other, piece) || areStacked(other, below))
  const others = gapsBeside(piece.top, below.top, inColumn)
  if (others.some(gap => gap < below.top - piece.top)) return false

  // Two rows may have figures that would make a longer one, and a row may lack some.
  const areFigures = /\d$/.test(piece.text) && /^\d/.test(below.text)
  const isCloser = others.length > 0
  const signs = [isUneven, isWrittenAsOne, isCloser].filter(Boolean).length
  return areFigures ? signs > 1 : isUneven || isCloser
}

/** The first distances between lines, above and below these two, that differ from theirs. */
function gapsBeside(top: number, topBelow: number, column: Piece[]): number[] {
  const gap = topBelow - top
  const tops = column.map(piece => piece.top)
  const above = tops.filter(other => other < top - 1).sort((a, b) => b - a)
  const below = tops.filter(other => other > topBelow + 1).sort((a, b) => a - b)
  return [
    [top, ...above],
    [topBelow, ...below]
  ].flatMap(side => {
    const gaps = side.slice(1).map((other, i) => Math.abs(other - side[i]!))
    return gaps.filter(one => one > 1).find(one => one > CLOSER * gap || one * CLOSER < gap) ?? []
  })
}

/** Whether not even one more letter would have had room in the line. */
function isFull(sorted: Piece[], i: number, line: Piece, below: Piece): boolean {
  let [left, right] = [Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY]
  const near = [...around(sorted, i, AROUND)]
  for (const other of near) {
    if (areStacked(other, line) || Math.abs(other.top - line.top) > 2 * heightOf(line)) continue
    if (other.right <= line.left) left = Math.max(left, other.right)
    else right = Math.min(right, other.left)
  }
  const widths = near
    .filter(other => areStacked(other, line) && other.left >= left && other.right <= right)
    .map(widthOf)
  const longer = widthOf(line) + below.firstWidth
  const slack = 0.1 * heightOf(line)
  return longer > Math.max(0, ...widths) - slack && longer > widthOf(below) + slack
}

/** A word that is too long for its cell mostly has the line to itself. */
function mayGoOn(line: Piece, below: Piece, lastOfCell: Piece): boolean {
  const end = /\S+$/.exec(line.text)![0]
  const start = /^\S+/.exec(below.text)![0]
  // Two numbers of a kind may stand under each other. One that was broken ends with a shorter part.
  if (/^\d+$/.test(end) && /^\d+$/.test(start) && end.length === start.length)
    return lastOfCell.text.length < start.length
  const endsSentence = /\.$/.test(end) && /^\p{Lu}/u.test(start)
  if (end === line.text) return !/[,;!?)]$/.test(end) && !endsSentence
  // An address that fills most of its line.
  return 2 * end.length > line.text.length && /\w@|:\/\/|www\./.test(end)
}
