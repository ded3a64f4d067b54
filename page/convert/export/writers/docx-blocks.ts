// Paragraphs, tables and pictures of a Word document, placed between the edges of their column.

import { isDivided, readsFromRight, textOfRuns } from '../../../../common/layout/lines'
import type {
  Align,
  StyledRun,
  TableBlock,
  TableCell,
  TabStop,
  TextBlock
} from '../../../../common/layout/model'
import type { Fill, Word } from '../../../../common/layout/source-types'
import { rightOf, unionRects } from '../../../../common/rects'
import { isCjk } from '../../../../common/scripts'
import { emptyLine, lineXml, type NaturalLine, naturalLine } from './docx-lines'
import { LINE_SLACK } from './docx-pictures'
import { hangsMarker, runsXml, type Typography, twips } from './docx-text'
import type { Faces } from './fonts'

/** The edges of the text on the PDF's page that the margins, or a column's edges, stand for. */
export interface Frame {
  left: number
  right: number
}

/** A paragraph whose place in the flow may still change. */
export interface Paragraph {
  style?: string
  startsPage?: boolean
  numbering?: number
  /** The properties of the frame that it stands in, apart from the text. */
  frame?: string
  /** Borders, shading, tabs and direction. */
  decoration?: string
  before?: number
  line?: number
  /** Without it, lines have an exact height. */
  natural?: NaturalLine
  /** How many lines it probably takes. */
  lineCount?: number
  /** Indents and alignment. */
  placing?: string
  /** It is the last one of this section. */
  section?: string
  content: string
}

export function paragraphXml(paragraph: Paragraph): string {
  const {
    style,
    startsPage,
    frame,
    numbering,
    decoration,
    before = 0,
    line,
    natural,
    placing,
    section
  } = paragraph
  const height = line ? lineXml(line, natural) : ''
  const properties = [
    style && style !== 'Normal' && `<w:pStyle w:val="${style}"/>`,
    startsPage && '<w:pageBreakBefore/>',
    frame,
    numbering && `<w:numPr><w:ilvl w:val="0"/><w:numId w:val="${numbering}"/></w:numPr>`,
    decoration,
    `<w:spacing w:before="${twips(before)}"${height}/>`,
    placing,
    // A formula in a line is centred on it, as on the page.
    natural?.hasPicture && '<w:textAlignment w:val="center"/>',
    section
  ]
  return `<w:p><w:pPr>${properties.filter(Boolean).join('')}</w:pPr>${paragraph.content}</w:p>`
}

/** The share of a line's height that lies above its baseline. */
const ABOVE_BASELINE = 0.8

/** In ems: the height of a line that stands alone. */
const ALONE = 1.17

/** The height of a text's lines, and where the first one's top would be on the page. */
export function linesOfBlock({ pitch, size, base, runs }: TextBlock): {
  line: number
  top: number
} {
  const largest = runs.reduce((most, { look }) => Math.max(most, look.size), size)
  const line = pitch || ALONE * Math.min(largest, 1.5 * size)
  return { line, top: base - ABOVE_BASELINE * line }
}

/** In a right-to-left paragraph "left" means where the lines begin. */
function alignXml(align: Align, rtl: boolean): string {
  const sides = {
    left: rtl ? 'right' : '',
    right: rtl ? '' : 'right',
    center: 'center',
    justify: 'both'
  }
  return sides[align] && `<w:jc w:val="${sides[align]}"/>`
}

const shadeXml = (color?: string) =>
  color ? `<w:shd w:val="clear" w:color="auto" w:fill="${color}"/>` : ''

function tabsXml(stops: TabStop[], left: number): string {
  const tabs = stops.map(
    ({ x, align, dotted }) =>
      `<w:tab w:val="${align}"${dotted ? ' w:leader="dot"' : ''} w:pos="${twips(x - left)}"/>`
  )
  return tabs.length ? `<w:tabs>${tabs.join('')}</w:tabs>` : ''
}

/**
 * All of a text block's paragraph but its content and its place in the flow, and the width of its lines.
 * `shade` is what to paint behind it, and `reach` how far its lines go beyond their usual room.
 */
export function textLayout(
  block: TextBlock,
  frame: Frame,
  shade: Fill | undefined,
  reach = 0
): Pick<Paragraph, 'decoration' | 'placing'> & { room?: Room } {
  const { align, rtl, size, lines, marker } = block
  const bb = unionRects(lines)
  const lineCount = lines.length
  const bidi = rtl ? '<w:bidi/>' : ''
  if (block.aside) return { decoration: bidi }
  const [before, after] = [bb.x - frame.left, frame.right - rightOf(bb)]
  let [start, end, first] = [block.left - frame.left, 0, block.x - block.left]
  if (align === 'center') {
    // A title that fills its room reaches into the margins rather than wrap.
    const spare = Math.min(0, Math.min(before, after) - (lineCount > 1 ? 0.01 : 0.04) * bb.w)
    start = Math.max(0, before - after) + spare
    end = Math.max(0, after - before) + spare
    first = 0
  } else if (rtl) {
    ;[start, first] = marker ? [after + size, -size] : [align === 'left' ? 0 : after, 0]
    if (align === 'right') end = Math.min(0, before - 0.03 * bb.w)
  } else if (align === 'right') [start, end, first] = [0, after, 0]
  else if (align === 'justify') end = after
  else if (lineCount > 1 && after > 8 * size) end = after - 2 * size
  // Sizes are rounded and fonts differ, so a line that fills its room gets a little more.
  else end = Math.min(0, after - (lineCount > 1 ? 0.01 : 0.03) * bb.w)
  // Shading runs from indent to indent.
  if (shade && shade.w > bb.w + size) {
    end = Math.max(end, frame.right - rightOf(shade))
    if (align === 'center') start = end + before - after
  } else if (shade && align === 'center') [start, end] = [before - size, after - size]
  const hangs = marker && hangsMarker(block)
  if (hangs && first > -size / 2) [start, first] = [start + first + 1.5 * size, -1.5 * size]
  if (align === 'center') {
    start -= reach / 2
    end -= reach / 2
  } else if (align === 'right' && !rtl) start -= reach
  else end -= reach
  const width = frame.right - frame.left - start - end
  const indents = Object.entries({
    left: start,
    right: end,
    [first < 0 ? 'hanging' : 'firstLine']: Math.abs(first)
  })
    .filter(([name, length]) => Math.abs(length) >= 1 || (marker && name !== 'right'))
    .map(([name, length]) => ` w:${name}="${twips(length)}"`)
  return {
    decoration: shadeXml(shade?.color) + tabsXml(rtl ? [] : block.tabs, frame.left) + bidi,
    placing: (indents.length ? `<w:ind${indents.join('')}/>` : '') + alignXml(align, rtl),
    room: { first: width - Math.max(first, 0), others: width }
  }
}

/** How wide a paragraph's lines may get. */
interface Room {
  first: number
  others: number
}

/** The most that characters are moved together, in ems, before a line had better break elsewhere. */
const TIGHTEST = 0.04

/** The share of a line's width by which programs that round each advance may set it wider. */
const ROUNDING = 0.004

/** How a paragraph fits into its room. */
interface Fit {
  /**
   * How much closer its characters must stand for each line to fit, in points below 0: programs that set
   * PDFs squeeze the spaces of full lines, which word processors don't.
   */
  tightening: number
  /** By how much its widest line is too long all the same. */
  excess: number
  /** How many lines it probably takes. */
  lineCount: number
}

export function fitOf(block: TextBlock, room: Room, faces: Faces): Fit {
  const { lines, marker, left, size, rtl } = block
  const hangs = marker && hangsMarker(block)
  const hasTabs = lines.some(({ cells }) => cells.length > 1) && !marker
  const set = lines.map(({ cells }, i) => {
    const start = hangs && !i ? left - size / 4 : Number.NEGATIVE_INFINITY
    return cells.flatMap(({ words }) => words.filter(({ x }) => x > start))
  })
  const full: { spare: number; count: number }[] = []
  for (const [i, { cells, w }] of lines.entries()) {
    if (rtl || (cells.length > 1 && !marker)) continue
    // A short line fits in any font.
    if (w < 0.85 * (i ? room.others : room.first)) continue
    let [width, count] = [0, 0]
    for (const word of set[i]) {
      const hasSpace = count > 0 && word.spaced
      const length = word.text.length + (hasSpace ? 1 : 0)
      width += faces.widthOf(word) + (hasSpace ? faces.spaceOf(word.look) : 0)
      width += length * faces.of(word.look).spacing
      count += length
    }
    const spare = (i ? room.others : room.first) - (1 + ROUNDING) * width
    if (count) full.push({ spare, count })
  }
  const wanted = full.reduce((least, { spare, count }) => Math.min(least, spare / count), 0)
  const tightening = Math.max(-TIGHTEST * size, Math.floor(20 * wanted) / 20)
  const over = full.filter(({ spare, count }) => spare < count * tightening)
  // Other lines take no more room than they have.
  const mayGrow =
    over.length || set.some((words, i) => set[i + 1] && words.at(-1)?.text.endsWith('-'))
  return {
    tightening,
    excess: over.reduce((most, { spare, count }) => Math.max(most, count * tightening - spare), 0),
    lineCount:
      rtl || hasTabs || !full.length || !mayGrow
        ? lines.length
        : Math.max(lines.length, lineCountOf(set, room, faces, tightening))
  }
}

/** How many lines the words of a paragraph take in a word processor, which divides none of them. */
function lineCountOf(lines: Word[][], room: Room, faces: Faces, tightening: number): number {
  const parts: { width: number; space: number }[] = []
  for (const [i, words] of lines.entries())
    for (const [k, word] of words.entries()) {
      const { text, look } = word
      const between = faces.of(look).spacing + tightening
      const width = (1 + ROUNDING) * (faces.widthOf(word) + text.length * between)
      const before = k ? undefined : lines[i - 1]?.at(-1)
      const last = parts.at(-1)
      if (last && before && isDivided(before, word)) {
        const hyphen = { ...before, text: '-', advance: before.advance / before.text.length }
        last.width += width - faces.widthOf(hyphen)
      } else if (last && k && !word.spaced && !isCjk(text[0])) last.width += width
      else parts.push({ width, space: k && !word.spaced ? 0 : faces.spaceOf(look) + between })
    }
  let [count, end] = [1, 0]
  for (const { width, space } of parts) {
    const isFull = end > 0 && end + space + width > (count > 1 ? room.others : room.first)
    if (isFull) count++
    end = isFull || !end ? width : end + space + width
  }
  return count
}

/** The exact height of each line in a row of this height. */
const cellLine = (runs: StyledRun[], smallest: number, height: number) => {
  const size = runs.reduce((most, { look }) => Math.max(most, look.size), smallest)
  return Math.max(runs.length ? 0.9 * size : 1, Math.min(1.15 * size, height - 0.5))
}

const smallestSize = ({ rows }: TableBlock) =>
  rows
    .flat()
    .flatMap(({ content }) => content.flat().map(({ look }) => look.size))
    .reduce((a, b) => Math.min(a, b), 12)

/** How high a table gets: its rows grow with what is in their cells. */
export function heightOfTable(table: TableBlock): number {
  const { ys, rows } = table
  const smallest = smallestSize(table)
  return rows.reduce((sum, cells, r) => {
    const height = ys[r + 1] - ys[r]
    const contents = cells
      .filter(({ rowSpan, covered }) => rowSpan === 1 && !covered)
      .map(({ content, gaps }) =>
        content.reduce(
          (all, runs, i) => all + (gaps?.[i] ?? 0) + cellLine(runs, smallest, height),
          0
        )
      )
    return sum + Math.max(height, ...contents)
  }, 0)
}

/** `place`: where a table that text flows round lies, from the page's left edge and from the next paragraph's top. */
export function tableXml(
  table: TableBlock,
  frame: Frame,
  type: Typography,
  place?: { x: number; y: number }
): string {
  const { xs, ys, rows, bb } = table
  const widthOf = (from: number, to: number) => twips(xs[to]) - twips(xs[from])
  const smallest = smallestSize(table)
  const margin = (side: string) => `<w:${side} w:w="${twips(smallest / 4)}" w:type="dxa"/>`
  const cellXml = (cell: TableCell, height: number) => {
    const { column, colSpan, rowSpan, covered, borders, shade, align, widest } = cell
    const sides = Object.entries(borders)
      .filter(([, isDrawn]) => isDrawn)
      .map(([side]) => side)
    const lines = ['top', 'left', 'bottom', 'right'].map(side =>
      sides.includes(side) ? `<w:${side} w:val="single" w:sz="4" w:color="auto"/>` : ''
    )
    // Without room between its margins, even an empty cell gets higher in some programs.
    const width = xs[column + colSpan] - xs[column]
    const isNarrow = width < smallest
    // Nor may a word be divided that fits between the edges on the page.
    const isTight = width - widest < smallest / 2 + LINE_SLACK
    const free = ['left', 'right'].filter(side => isNarrow || (isTight && side !== align))
    const properties = [
      `<w:tcW w:w="${widthOf(column, column + colSpan)}" w:type="dxa"/>`,
      colSpan > 1 ? `<w:gridSpan w:val="${colSpan}"/>` : '',
      rowSpan > 1 ? `<w:vMerge w:val="${covered ? 'continue' : 'restart'}"/>` : '',
      sides.length ? `<w:tcBorders>${lines.join('')}</w:tcBorders>` : '',
      shadeXml(shade),
      free.length
        ? `<w:tcMar>${free.map(side => `<w:${side} w:w="0" w:type="dxa"/>`).join('')}</w:tcMar>`
        : '',
      `<w:vAlign w:val="${cell.gaps ? 'top' : 'center'}"/>`
    ]
    const paragraphs = (cell.content.length ? cell.content : [[]]).map((runs, i) => {
      const rtl = readsFromRight(textOfRuns(runs))
      const [start = 0, ...stops] = cell.stops[i] ?? []
      const indent = `<w:ind w:left="${twips(Math.max(0, start - smallest / 2))}"/>`
      // What somebody types into an empty cell is as large as the text around it.
      const empty = { ...type.styles.Normal, size: Math.floor(2 * smallest) / 2 }
      const mark = `<w:rPr><w:sz w:val="${2 * empty.size}"/><w:szCs w:val="${2 * empty.size}"/></w:rPr>`
      return paragraphXml({
        decoration:
          tabsXml(
            stops.map(x => ({ x, align: 'left' })),
            smallest / 4
          ) + (rtl ? '<w:bidi/>' : ''),
        before: covered ? 0 : cell.gaps?.[i],
        line: cellLine(runs, smallest, height),
        natural: runs.length ? naturalLine(runs, type.faces) : emptyLine(empty, type.faces),
        placing: (stops.length ? indent : alignXml(cell.align, rtl)) + (runs.length ? '' : mark),
        content: runsXml(runs, 'Normal', !shade, type)
      })
    })
    return `<w:tc><w:tcPr>${properties.join('')}</w:tcPr>${paragraphs.join('')}</w:tc>`
  }
  const body = rows.map((cells, r) => {
    const height = ys[r + 1] - ys[r]
    // A rule adds its own thickness to the row.
    const least = twips(Math.max(1, height - (cells.some(({ borders }) => borders.top) ? 0.5 : 0)))
    return `<w:tr><w:trPr><w:trHeight w:val="${least}"/>${r ? '' : '<w:tblHeader/>'}</w:trPr>${cells.map(cell => cellXml(cell, height)).join('')}</w:tr>`
  })
  const grid = xs.slice(1).map((_, c) => `<w:gridCol w:w="${widthOf(c, c + 1)}"/>`)
  // Cells are written from the left. Without a word on it, some programs mirror a table of right-to-left text.
  const room = twips(smallest / 2)
  const floating = place
    ? `<w:tblpPr w:leftFromText="${room}" w:rightFromText="${room}" w:vertAnchor="text" w:horzAnchor="page" w:tblpX="${twips(place.x)}" w:tblpY="${Math.max(1, twips(place.y))}"/>`
    : ''
  return `<w:tbl><w:tblPr>${floating}<w:bidiVisual w:val="off"/><w:tblW w:w="${widthOf(0, xs.length - 1)}" w:type="dxa"/><w:tblInd w:w="${twips(bb.x - frame.left)}" w:type="dxa"/><w:tblLayout w:type="fixed"/><w:tblCellMar>${margin('left')}${margin('right')}</w:tblCellMar></w:tblPr><w:tblGrid>${grid.join('')}</w:tblGrid>${body.join('')}</w:tbl>`
}
