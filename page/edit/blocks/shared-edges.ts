// A line alone doesn't show how it is aligned, but those above and below it do.
import { groupBy } from '../../../common/group-by'
import { rightOf, unionRects } from '../../../common/rects'
import type { Rect } from '../../../engine/types'
import type { ContentBlock } from './grouping'
import { wordsOf } from './line-breaks'
import type { BlockLine } from './lines'
import { ALIGN } from './paragraphs'

/** How far away, in ems, the lines are that tell, and how exactly they share an edge or their middle. */
const REACH = 8
const SAME_PLACE = 0.15
/** In ems: lines that start so near to each other may be flush left. */
const FLUSH = 0.3
/** In ems: what starts so far from where the page's text does isn't flush with it. */
const INDENT = 0.5
/** A page with more lines that stand alone is a table or a form, and comparing them all takes time. */
const MOST_TITLES = 200
/** A line that stands alone on its page and fills more of it may be running text. */
const MOST_ALONE = 0.7
/** The cells of a table have no more words than this on a line. */
const MAX_CELL_WORDS = 4
const NUMBERS = /^[^\p{L}]*\p{N}[^\p{L}]*$/u
/** With two decimals, as "1,440.00 €" has. A date is none. */
const AMOUNT = /^[^\p{L}\p{N}]*\d{1,3}(?:[.,'’\s]?\d{3})*[.,]\d{2}[^\p{L}\p{N}]*$/u
/** In ems: how far a line that is flush right may end before the widest text of the page. */
const PADDING = 2.5
/** So many lines that start at one place show where a page's left margin is. */
const MARGIN_LINES = 3

/**
 * The blocks with the alignment that other `lines` of the page show, with the `frames` in which they stand, and the
 * `columns` of its text.
 */
export function withSharedEdges(
  blocks: ContentBlock[],
  lines: BlockLine[],
  { frames, columns: bands, pageWidth }: { frames: Rect[]; columns: Rect[][]; pageWidth: number }
): ContentBlock[] {
  const framed = centredInFrames(blocks, lines, frames)
  const columns = cellAlignments(blocks.filter(block => !framed.has(block)))
  const others = blocks.filter(block => !columns.has(block) && !framed.has(block))
  const widths = bands.flatMap(band => evenColumns(band, pageWidth))
  const titled = withCentredLines(withJustifiedLines(others), lines, widths, pageWidth)
  // What is flush left in its column ends where others do only by chance.
  const startTogether = new Set(
    Array.from(columns).flatMap(([cell, align]) => (align === ALIGN.left ? cell.lines : []))
  )
  return [
    ...withRightColumns(titled, lines, startTogether, pageWidth),
    ...Array.from(columns, ([block, align]) => ({ ...block, align })),
    ...Array.from(framed, block => ({ ...block, align: ALIGN.center }))
  ]
}

/** The lines in the middle of a box of their own, as on a slide or in a chart. */
function centredInFrames(
  blocks: ContentBlock[],
  lines: BlockLine[],
  frames: Rect[]
): Set<ContentBlock> {
  const single = blocks.filter(({ lines }) => !lines[0]?.part?.column && mayBeTitle(lines))
  if (single.length > MOST_TITLES) return new Set()
  const isCentred = (block: ContentBlock) => {
    const { box, size } = block
    const around = frames.filter(isAround(box))
    if (!around.length) return false
    const frame = around.reduce((a, b) => (b.w * b.h < a.w * a.h ? b : a))
    const sharesMiddle = ({ x, w }: Rect) =>
      Math.abs(x + w / 2 - frame.x - frame.w / 2) < SAME_PLACE * size
    if (!sharesMiddle(box)) return false
    // The boxes below each other may be the cells of a column.
    const alike = frames.filter(
      ({ x, w }) => Math.abs(x - frame.x) < 1 && Math.abs(w - frame.w) < 1
    )
    const others = lines.filter(line => !block.lines.includes(line) && alike.some(isAround(line)))
    const isBeside = ({ y, h }: Rect) => y < box.y + box.h && y + h > box.y
    const isFlush = ({ x }: Rect) => Math.abs(x - box.x) < FLUSH * size
    return others.every(line => !isBeside(line) && (sharesMiddle(line) || !isFlush(line)))
  }
  return new Set(single.filter(isCentred))
}

const isAround =
  ({ x, y, w, h }: Rect) =>
  (frame: Rect): boolean =>
    frame.x < x + 1 &&
    frame.y < y + 1 &&
    rightOf(frame) > x + w - 1 &&
    frame.y + frame.h > y + h - 1

/** In ems: origins are exact, while ink ends a little before the next letter would begin. */
const [SAME_START, SAME_END, OTHER_WIDTH] = [0.03, 0.12, 0.15]

/** How the cells are aligned whose columns show it: at the edge that lines of different widths share. */
function cellAlignments(blocks: ContentBlock[]): Map<ContentBlock, number> {
  const found = new Map<ContentBlock, number>()
  const columns = groupBy(blocks, ({ lines }) => lines[0]?.part?.column)
  const isEntry = ({ lines }: ContentBlock) =>
    lines.length > 0 && lines.every(({ inRow, soft }) => inRow && !soft)
  const loose = columnsOf((columns.get(undefined) ?? []).filter(isEntry))
  columns.delete(undefined)
  for (const cells of [...columns.values(), ...loose]) {
    const lines = cells.flatMap(cell => cell.lines)
    const votes = new Map<BlockLine, number[]>(lines.map(line => [line, [0, 0, 0]]))
    for (const [i, a] of lines.entries())
      for (const b of lines.slice(i + 1)) {
        const edge = sharedEdge(a, b)
        if (edge !== undefined) for (const line of [a, b]) votes.get(line)![edge]!++
      }
    const sums = [0, 1, 2].map(edge => lines.reduce((sum, one) => sum + votes.get(one)![edge]!, 0))
    const most = Math.max(...sums)
    const areFigures = lines.filter(({ text }) => FIGURE.test(text)).length > lines.length / 2
    const usual = most ? sums.indexOf(most) : areFigures ? ALIGN.right : ALIGN.left
    const end = Math.max(...lines.map(rightOf))
    for (const cell of cells) {
      const own = votes.get(cell.lines[0]!)!
      const isAlone = !own.some(Boolean)
      // Spreadsheets have figures flush right, and their headings flush left.
      const isApart = isAlone && HEADING.test(cell.text) && rightOf(cell.box) < end - cell.size
      // The head of a column may be centred over it.
      if (!most || own[usual] || isAlone)
        found.set(cell, isApart && usual === ALIGN.right ? ALIGN.left : usual)
    }
  }
  return found
}

const HEADING = /^\P{N}*\p{L}\P{N}*$/u

/** Entries that stand below each other, in columns that nothing crosses. */
function columnsOf(entries: ContentBlock[]): ContentBlock[][] {
  const columns: { cells: ContentBlock[]; right: number }[] = []
  for (const cell of entries.toSorted((a, b) => a.box.x - b.box.x)) {
    const last = columns.at(-1)
    if (last && cell.box.x < last.right) {
      last.cells.push(cell)
      last.right = Math.max(last.right, rightOf(cell.box))
    } else columns.push({ cells: [cell], right: rightOf(cell.box) })
  }
  return columns.map(({ cells }) => cells).filter(cells => cells.length > 1)
}

/** A number with its unit. A date or a span of years is none. */
const FIGURE = /^[^\p{L}\p{N}]*\p{N}[\p{N}.,'’\s]*[^\p{N}]{0,4}$/u

function sharedEdge(a: BlockLine, b: BlockLine): number | undefined {
  const isSame = (one: number, other: number, slack: number) =>
    Math.abs(one - other) < slack * a.size
  if (isSame(a.w, b.w, OTHER_WIDTH)) return undefined
  if (isSame(a.start, b.start, SAME_START)) return ALIGN.left
  if (isSame(rightOf(a), rightOf(b), SAME_END)) return ALIGN.right
  return isSame(a.x + a.w / 2, b.x + b.w / 2, SAME_END) ? ALIGN.center : undefined
}

/** In ems: the lines of list items start further in than others of their column. */
const SAME_COLUMN = 4

/** In ems, and how many lines show the edge for sure. */
const [INK_SLACK, SURE_LINES] = [0.3, 3]

/** A paragraph of two lines has only one that can reach its right edge; the others of its column show that edge. */
function withJustifiedLines(blocks: ContentBlock[]): ContentBlock[] {
  const fullLines = ({ lines }: ContentBlock) => lines.filter((_, i) => lines[i + 1]?.soft)
  const all = blocks.flatMap(fullLines)
  return blocks.map(block => {
    const { align, box, size } = block
    const full = align === ALIGN.left ? fullLines(block) : []
    const column = all.filter(({ x }) => Math.abs(x - box.x) < SAME_COLUMN * size)
    const edge = Math.max(...full.map(rightOf))
    // The ink of a full stop or a hyphen ends a little before the edge. A line or two may do so by chance.
    const slack = column.length - full.length >= SURE_LINES ? INK_SLACK : SAME_PLACE
    const isAtEdge = (line: BlockLine) => Math.abs(rightOf(line) - edge) < slack * size
    const isJustified = column.length > full.length && column.every(isAtEdge)
    return full.length && isJustified ? { ...block, align: ALIGN.justify } : block
  })
}

/**
 * Columns as wide as they were set, when all are alike: ragged lines hardly ever fill them. The last ones may have too
 * little text to be known.
 */
export function evenColumns(band: Rect[], pageWidth: number): Rect[] {
  const [first, second] = band as [Rect, Rect]
  const step = second.x - first.x
  const room = pageWidth - 2 * first.x
  const count = Math.ceil(room / step)
  const w = room - (count - 1) * step
  const isEven = band.every(({ x }, i) => Math.abs(x - first.x - i * step) < 1)
  return isEven && w < step && band.slice(0, -1).every(column => column.w < w + 1)
    ? Array.from({ length: count }, (_, i) => ({ ...first, x: first.x + i * step, w }))
    : []
}

/** A title is centred on the page or in its column, over a paragraph, or over other centred text. */
function withCentredLines(
  blocks: ContentBlock[],
  lines: BlockLine[],
  columns: Rect[],
  pageWidth: number
): ContentBlock[] {
  const single = blocks.filter(({ lines, align }) => align === ALIGN.left && mayBeTitle(lines))
  if (single.length > MOST_TITLES) return blocks
  const page = { x: 0, w: pageWidth }
  const running = blocks.filter(
    ({ align, lines }) => align !== ALIGN.center && lines.some(({ soft }) => soft)
  )
  const flush = blocks.flatMap(({ align, lines }) => (align === ALIGN.center ? [] : lines))
  return blocks.map(block => {
    if (!single.includes(block)) return block
    const { box, size } = block
    const near = blocks.filter(
      other =>
        other !== block &&
        other.lines.length > 0 &&
        Math.max(other.box.y - box.y - box.h, box.y - other.box.y - other.box.h) < REACH * size
    )
    const sharesMiddle = (other: { x: number; w: number }) =>
      Math.abs(other.x + other.w / 2 - box.x - box.w / 2) < SAME_PLACE * size
    const startsWith = (other: Rect) => Math.abs(other.x - box.x) < 0.1 * size
    // Lines of one width share all, whether they are centred or not: they tell nothing.
    const sharesLeft = (other: Rect) => startsWith(other) && !sharesMiddle(other)
    const titles = near.filter(other => single.includes(other))
    const others = lines.filter(line => line !== block.lines[0])
    const isOnPage =
      sharesMiddle(page) &&
      (others.length
        ? Math.abs(box.x - leftmost(others).x) > INDENT * size
        : box.w < MOST_ALONE * pageWidth)
    const isIn = ({ x, y, w, h }: Rect) =>
      box.x > x && rightOf(box) < x + w && box.y > y - 1 && box.y < y + h
    const isOverText = [...textAround(block, running), ...columns.filter(isIn)].some(
      text => sharesMiddle(text) && box.x > text.x + 2 * size
    )
    const isOverCentred = near.some(
      ({ align, box: text }) => align === ALIGN.center && sharesMiddle(text)
    )
    const isFlush = flush.some(sharesLeft)
    const isTitle = !block.lines[0].inRow && (isOnPage || isOverText || isOverCentred)
    const centred = titles.filter(({ box }) => sharesMiddle(box))
    // Flush lines of nearly one width share their middle, too.
    const isAmongTitles =
      centred.length > 1 && centred.some(other => Math.abs(other.box.x - box.x) > FLUSH * size)
    return (isTitle || isAmongTitles) && !isFlush ? { ...block, align: ALIGN.center } : block
  })
}

/** Whether lines stand alone, and don't show by themselves how they are aligned. */
function mayBeTitle(lines: BlockLine[]): boolean {
  const middles = lines.map(({ x, w }) => x + w / 2)
  return (
    lines.length > 0 &&
    lines.every(({ leads, soft, isRow }) => !leads && !soft && !isRow) &&
    Math.max(...middles) - Math.min(...middles) < SAME_PLACE * lines[0]!.size
  )
}

/** The running text before and after a block, and the column that both show. */
function textAround({ box }: ContentBlock, running: ContentBlock[]): Rect[] {
  const inColumn = running
    .map(({ box }) => box)
    .filter(({ x, w }) => x < box.x + box.w && x + w > box.x)
  const before = inColumn.filter(({ y, h }) => y + h <= box.y).sort((a, b) => b.y - a.y)
  const after = inColumn.filter(({ y }) => y >= box.y + box.h).sort((a, b) => a.y - b.y)
  const around = [before[0], after[0]].filter(text => text !== undefined)
  return around.length > 1 ? [...around, unionRects(around)] : around
}

const leftmost = (lines: BlockLine[]): Rect => lines.reduce((a, b) => (b.x < a.x ? b : a))

/** The numbers in a column end at one edge, and start anywhere. The header of a letter ends at the margin. */
function withRightColumns(
  blocks: ContentBlock[],
  lines: BlockLine[],
  startTogether: Set<BlockLine>,
  pageWidth: number
): ContentBlock[] {
  const [byLeft, byRight] = [new Map<number, BlockLine[]>(), new Map<number, BlockLine[]>()]
  for (const line of lines) {
    const [left, right] = [line.x, rightOf(line)].map(Math.round)
    if (!byLeft.get(left)?.push(line)) byLeft.set(left, [line])
    if (!startTogether.has(line) && !byRight.get(right)?.push(line)) byRight.set(right, [line])
  }
  const starts = [...byLeft].filter(([, some]) => some.length >= MARGIN_LINES)
  const leftMargin = Math.min(...starts.flatMap(([, some]) => some.map(({ x }) => x)))
  const leftEdge = lines.reduce((edge, line) => Math.min(edge, line.x), pageWidth)
  const rightmost = lines.reduce((edge, line) => Math.max(edge, rightOf(line)), 0)
  const isFull = lines.filter(line => rightmost - rightOf(line) < 1).length >= MARGIN_LINES
  const rightMargins = [pageWidth - leftMargin, ...(isFull ? [rightmost] : [])]
  const flushRight = blocks.filter(({ align }) => align === ALIGN.right)
  /** The first of several lines that are flush right may be in another font. */
  const isOverRight = ({ box, size }: ContentBlock) =>
    flushRight.some(
      ({ box: next }) =>
        Math.abs(rightOf(next) - rightOf(box)) < SAME_PLACE * size &&
        next.y > box.y &&
        next.y - box.y - box.h < size
    )
  return blocks.map(block => {
    const { align, box, size } = block
    const isCell = (line: BlockLine) =>
      !line.soft && wordsOf(line) <= MAX_CELL_WORDS && (!line.leads || !/\p{L}/u.test(line.text))
    const right = box.x + box.w
    const isAt = (one: number, other: number) => Math.abs(one - other) < SAME_PLACE * size
    const isHeader = block.lines.length === 1 && !block.lines[0].leads
    const isFarRight = box.x > Math.min(leftMargin, leftEdge + INDENT * size) + REACH * size
    const isAtMargin = isFarRight && rightMargins.some(margin => isAt(right, margin))
    if (align !== ALIGN.left || block.lines[0]?.isRow) return block
    // Text that starts with others of the page can only end with some by chance.
    const startWith = [-1, 0, 1]
      .flatMap(by => byLeft.get(Math.round(box.x) + by) ?? [])
      .filter(
        ({ start, x, w }) =>
          Math.abs(start - block.lines[0]!.start) < SAME_START * size && !isAt(x + w, right)
      )
    const isAtLeft = isAt(box.x, leftEdge)
    if (startWith.length > (isAtLeft ? 0 : 1) && !NUMBERS.test(block.text)) return block
    if (!block.lines.every(isCell) && !(isHeader && isFarRight)) return block
    const near = (edges: Map<number, BlockLine[]>, edge: number) =>
      [-1, 0, 1]
        .flatMap(by => edges.get(Math.round(edge) + by) ?? [])
        .filter(line => Math.abs(line.y - box.y) < REACH * size)
    const atLeft = near(byLeft, box.x).filter(line => isAt(line.x, box.x))
    const atRight = near(byRight, right).filter(line => isAt(rightOf(line), right))
    // The frame around a notice leaves room beside its text.
    const isInCorner =
      isHeader && isFarRight && rightmost - right < PADDING * size && atLeft.length === 1
    const endTogether = atRight.filter(line => !isAt(line.x, box.x)).length
    const startTogether = atLeft.filter(line => !isAt(rightOf(line), right)).length
    const needed = NUMBERS.test(block.text) ? 1 : 2
    const isAlone = NUMBERS.test(block.text) || atLeft.every(line => block.lines.includes(line))
    // Amounts of one length end and start together.
    const isAligned =
      (endTogether >= needed && endTogether > startTogether) ||
      (!startTogether &&
        ((isAtMargin && isAlone) ||
          isInCorner ||
          isOverRight(block) ||
          (atRight.length > 1 && AMOUNT.test(block.text))))
    return isAligned ? { ...block, align: ALIGN.right } : block
  })
}
