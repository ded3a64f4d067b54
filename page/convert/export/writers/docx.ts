// Pages as a Word document: text that flows and can be edited, set where it stood in the PDF.

import {
  type ColumnInfo,
  type Inset,
  isText,
  type PageBlock,
  type PageModel,
  type TextBlock
} from '../../../../common/layout/model'
import type { PageSource } from '../../../../common/layout/source-types'
import { overlaps } from '../../../../common/rects'
import type { Rect } from '../../../../engine/types'
import { type PackagePart, RELATIONS, SCHEMAS, zipPackage } from '../../../core/tables/ooxml'
import { richModel } from '../../layout/running-lines'
import type { WriterOptions } from '../kinds'
import {
  type Frame,
  fitOf,
  heightOfTable,
  linesOfBlock,
  type Paragraph,
  paragraphXml,
  tableXml,
  textLayout
} from './docx-blocks'
import { HeaderParts, type HeaderRun, planHeaders } from './docx-headers'
import { framedXml } from './docx-insets'
import { emptyLine, growthOf, naturalLine } from './docx-lines'
import { LARGEST_SIDE, type Sheet, sheetsOf } from './docx-margins'
import { pictureXml } from './docx-pictures'
import {
  listOf,
  type Numbering,
  numberingXml,
  pictureId,
  runsXml,
  styleOf,
  stylesXml,
  type Typography,
  twips,
  usualLooks,
  WORD_NAMESPACE
} from './docx-text'
import { TURNED_NAMESPACES, turnedTextXml } from './docx-turned'
import { facesOf } from './fonts'
import { withTablesInRow } from './tables-in-row'

const NAMESPACES = `${WORD_NAMESPACE} xmlns:r="${RELATIONS}" xmlns:wp="${SCHEMAS}/drawingml/2006/wordprocessingDrawing" ${TURNED_NAMESPACES}`
/** Without the compatibility mode Word opens the file in its mode for old documents. */
const settingsXml = (isTwoSided: boolean) =>
  `<w:settings ${WORD_NAMESPACE}>${isTwoSided ? '<w:evenAndOddHeaders/>' : ''}<w:compat><w:compatSetting w:name="compatibilityMode" w:uri="http://schemas.microsoft.com/office/word" w:val="15"/></w:compat></w:settings>`
/** Where pages run on, a gap keeps no more height than this. */
const WIDEST_FLOWING_GAP = 24

interface Section {
  sheet: Sheet
  headers: HeaderRun
  /** The edges of its columns, in reading order; none for one column. */
  columns: ColumnInfo[]
  frame: Frame
  startsPage: boolean
}

/** The document's body while it is written. */
interface Flow {
  type: Typography
  numbering: Numbering
  pageBreaks: boolean
  /** Paragraphs, and tables as XML. */
  items: (Paragraph | string)[]
  /** How far down the PDF's page the items reach. */
  y: number
  /** The next paragraph begins a page. */
  breakPending: boolean
}

export function toDocx(sources: PageSource[], options: WriterOptions): Uint8Array {
  const model = richModel(sources, options.pageBreaks)
  const type: Typography = {
    faces: facesOf(sources),
    styles: usualLooks(model),
    relationships: ['styles', 'numbering', 'settings'].map(name => [name, `${name}.xml`]),
    pictures: []
  }
  const { pageBreaks } = options
  const flow: Flow = {
    type,
    numbering: { lists: [] },
    pageBreaks,
    items: [],
    y: 0,
    breakPending: false
  }
  const plan = planHeaders(model.pages, pageBreaks)
  const sheets = sheetsOf(model.pages, plan)
  const headerParts = new HeaderParts(plan, page => sheets.get(page)!.frame, type, NAMESPACES)

  let section: Section | undefined
  let headers: HeaderRun | undefined
  const endSection = () => {
    const isNew = section!.headers !== headers
    headers = section!.headers
    return sectionXml(section!, isNew ? headerParts.referencesOf(headers) : null)
  }
  const startSection = (next: Section) => {
    if (section) lastParagraph(flow).section = endSection()
    section = next
  }
  for (const page of model.pages) {
    const { sheet, frame } = sheets.get(page)!
    const headers = plan.runs.get(page)!
    const place = { shift: sheet.left - frame.left, margin: Math.min(sheet.left, sheet.right) }
    let lowest = 0
    let cols: ColumnInfo | undefined
    let inset: Inset | undefined
    let bandTop = 0
    const columnsOf = (info?: ColumnInfo) => (info ? columnsOfBand(page, info.band) : [])
    // What has its place on the paper comes first, whatever columns follow.
    const isPlaced = (block: PageBlock) =>
      isText(block)
        ? pageBreaks && isTurned(block)
        : block.kind === 'img' && block.float === 'behind'
    const inFlow = withTablesInRow(page.blocks.filter(block => !isPlaced(block)))
    const opening = inFlow[0]?.cols
    const startsPage = pageBreaks || sheet !== section?.sheet
    if (sheet !== section?.sheet || section.columns.length || opening)
      startSection({ sheet, headers, frame, columns: columnsOf(opening), startsPage })
    else flow.breakPending = pageBreaks
    cols = opening
    flow.y = bandTop = startsPage ? sheet.top : (inFlow[0]?.bb.y ?? 0) - model.body
    const count = flow.items.length
    let columnStart = count
    const endColumn = () => {
      if (pageBreaks) fitItems(flow.items.slice(columnStart), flow.y - (sheet.h - sheet.bottom))
      columnStart = flow.items.length
    }
    for (const block of page.blocks.filter(isPlaced)) addBlock(flow, block, frame, page, place)
    columnStart = flow.items.length
    let bandStart = columnStart
    for (const block of inFlow) {
      if (block.cols?.band !== cols?.band) {
        // Space before a section's first paragraph would move all its columns down in some programs.
        const gap = block.cols ? topOfBand(page, block.cols.band) - Math.max(lowest, flow.y) : 0
        if (gap > 1 && !cols) {
          add(flow, { line: advance(flow, flow.y + gap, 0), content: '' })
          add(flow, { line: 1, content: '' })
          lowest = flow.y
        }
        startSection({ sheet, headers, frame, columns: columnsOf(block.cols), startsPage: false })
        flow.y = bandTop = lowest
        bandStart = flow.items.length
      } else if (block.cols && block.cols.col !== cols?.col) {
        endColumn()
        flow.items.push({ line: 1, content: '<w:r><w:br w:type="column"/></w:r>' })
        flow.y = bandTop + 1
      }
      // Some programs apply the space before a column's first paragraph twice, or to all columns.
      const isColumnStart =
        !block.inset &&
        block.cols &&
        flow.items.length === (block.cols.col ? columnStart + 1 : bandStart)
      if (isColumnStart && topOf(block) - flow.y > 1)
        add(flow, { line: advance(flow, topOf(block), 0), content: '' })
      cols = block.cols
      if (!block.inset) addBlock(flow, block, block.cols ?? frame, page, place)
      else if (block.inset !== inset) addInset(flow, block.inset, page, place)
      inset = block.inset
      lowest = Math.max(lowest, flow.y)
    }
    endColumn()
    if (flow.items.length === count && startsPage) add(flow, { content: '' })
  }
  lastParagraph(flow)
  const ending = endSection()
  const body = flow.items.map(item => (typeof item === 'string' ? item : paragraphXml(item)))
  const data = `<w:document ${NAMESPACES}><w:body>${body.join('')}${ending}</w:body></w:document>`
  return zipPackage(
    [
      {
        path: 'word/document.xml',
        type: 'wordprocessingml.document.main',
        data,
        relationships: type.relationships
      },
      wordPart('styles', stylesXml(type, model.body, options.lang)),
      wordPart('numbering', numberingXml(flow.numbering)),
      wordPart('settings', settingsXml(plan.isTwoSided)),
      ...headerParts.parts,
      ...type.pictures.map((data, i) => ({ path: `word/media/picture${i + 1}.png`, data }))
    ],
    {
      title: options.title,
      creator: options.author || 'Vellumora',
      description: 'Converted from PDF by Vellumora'
    }
  )
}

const wordPart = (name: string, data: string): PackagePart => ({
  path: `word/${name}.xml`,
  type: `wordprocessingml.${name}`,
  data
})

function columnsOfBand({ blocks }: PageModel, band: number): ColumnInfo[] {
  return [...new Set(blocks.flatMap(({ cols }) => (cols?.band === band ? cols : [])))]
}

const isTurned = ({ aside, lines }: TextBlock) => aside && !lines[0].phrases[0].vertical

const topOf = (block: PageBlock) => (isText(block) ? linesOfBlock(block).top : block.bb.y)

function topOfBand({ blocks }: PageModel, band: number): number {
  return Math.min(...blocks.filter(({ cols }) => cols?.band === band).map(topOf))
}

/** How many level lines a vertical text takes. */
function turnedLineCount({ lines }: TextBlock, { left, right }: Frame): number {
  return Math.ceil(lines.reduce((sum, { h }) => sum + h, 0) / (right - left))
}

interface Place {
  /** How far right of its place in the PDF the page's content comes to stand. */
  shift: number
  /** The room beside the text. */
  margin: number
}

function add(flow: Flow, paragraph: Paragraph): void {
  if (!paragraph.content) paragraph.natural = emptyLine(flow.type.styles.Normal, flow.type.faces)
  paragraph.startsPage = flow.breakPending
  flow.items.push(paragraph)
  flow.breakPending = false
}

/** A section, and the document, must end with a paragraph. */
function lastParagraph(flow: Flow): Paragraph {
  if (typeof flow.items.at(-1) !== 'object') add(flow, { line: 1, content: '' })
  return flow.items.at(-1) as Paragraph
}

/** Moves down to a block that begins at `top`; answers the gap before it. */
function advance(flow: Flow, top: number, height: number): number {
  const gap = Math.max(0, top - flow.y)
  flow.y += gap + height
  return flow.pageBreaks ? gap : Math.min(gap, WIDEST_FLOWING_GAP)
}

/** A paragraph may begin lower than in the PDF by this share of a line. */
const MOST_LATE = 0.3

/** At least this much room for a line that breaks earlier than it did, where gaps and lines can spare it. */
const LEAST_RESERVE = 14
const SPARED_SHARE = 0.15
/** Lines that stand so much closer look the same. */
const UNSEEN_SHARE = 0.03
/** They are moved together by no more than this, or they would touch. */
const MOST_SHARE = 0.15

/** Narrows a page or a column that is `excess` points too high, so that no line runs over. */
function fitItems(items: Flow['items'], excess: number): void {
  const lines = items.filter(item => typeof item === 'object').filter(({ content }) => content)
  const reserve = lines.reduce((most, { line = 0 }) => Math.max(most, line), LEAST_RESERVE)
  if (excess <= -reserve) return
  const spared = narrowGaps(items, excess, reserve)
  const sum = lines.reduce((all, { line = 0, lineCount = 1 }) => all + line * lineCount, 0)
  const left = excess - spared
  const forReserve = Math.min(UNSEEN_SHARE * sum, Math.min(0, left) + reserve)
  const share = Math.min(MOST_SHARE, (Math.max(0, left) + forReserve) / sum)
  if (sum && share > 0) for (const item of lines) if (item.line) item.line *= 1 - share
}

/** Answers by how many points the gaps are narrower now. */
function narrowGaps(items: Flow['items'], excess: number, reserve: number): number {
  const paragraphs = items.filter(item => typeof item === 'object')
  const gapOf = ({ before = 0, line = 0, content }: Paragraph) => before + (content ? 0 : line)
  const sum = paragraphs.reduce((all, item) => all + gapOf(item), 0)
  const least = Math.max(0, excess)
  const share = Math.min(1, Math.max(least, Math.min(excess + reserve, SPARED_SHARE * sum)) / sum)
  if (!sum) return 0
  for (const item of paragraphs) {
    if (item.before) item.before *= 1 - share
    if (!item.content && item.line) item.line = Math.max(1, item.line * (1 - share))
  }
  return share * sum
}

/** A picture alone floats beside the text, anything else has a frame. Both move with the paragraph below. */
function addInset(flow: Flow, inset: Inset, page: PageModel, { shift }: Place): void {
  const blocks = page.blocks
    .filter(block => block.inset === inset)
    .filter(block => block.kind !== 'table')
  const offset = { x: inset.x + shift, y: inset.y - flow.y }
  const [first] = blocks
  let content = ''
  if (blocks.length === 1 && first.kind === 'img')
    content = pictureXml(first, pictureId(flow.type, first.png), offset)
  else flow.items.push(framedXml(blocks, inset, offset, flow.type))
  add(flow, { line: 1, content })
  flow.y += 1
}

function addBlock(
  flow: Flow,
  block: PageBlock,
  frame: Frame,
  page: PageModel,
  { shift, margin }: Place
): void {
  const { type, pageBreaks } = flow
  const { bb } = block
  if (pageBreaks && isText(block) && isTurned(block)) {
    add(flow, { line: 1, content: turnedTextXml(block, type, flow.items.length, shift) })
    flow.y += 1
  } else if (isText(block)) {
    const { line, top } = linesOfBlock(block)
    const isOnPicture =
      pageBreaks &&
      page.blocks.some(
        other => other.kind === 'img' && other.float === 'behind' && overlaps(other.bb, bb)
      )
    // Shading would cover a picture that floats beside the paragraph.
    const covers = ({ x, w }: Rect) =>
      page.blocks.some(
        other => other.kind === 'img' && other.float && overlaps(other.bb, { ...bb, x, w })
      )
    const shade = pageBreaks && block.shade && covers(block.shade) ? undefined : block.shade
    const style = styleOf(block)
    let layout = textLayout(block, frame, shade)
    let fit = layout.room && fitOf(block, layout.room, type.faces)
    if (fit?.excess && block.lines.length === 1 && !block.cols) {
      // A line that stands alone reaches into the margin rather than wrap.
      layout = textLayout(block, frame, shade, Math.min(fit.excess + 1, margin))
      fit = fitOf(block, layout.room!, type.faces)
    }
    const { tightening = 0, lineCount = turnedLineCount(block, frame) } = fit ?? {}
    const { decoration, placing } = layout
    // A list's number has the looks of usual text.
    const marker = block.marker ? [{ text: block.marker, look: type.styles.Normal }] : []
    const natural = naturalLine([...block.runs, ...marker], type.faces)
    const growth = growthOf(block.lines, line, natural, type.faces)
    // Where paragraphs follow each other closely, that adds up.
    const isExact = growth > 0 && !natural.hasPicture && flow.y + growth - top > MOST_LATE * line
    const height = line * lineCount + (isExact ? 0 : growth)
    add(flow, {
      style,
      numbering: block.marker ? listOf(flow.numbering, block) : undefined,
      decoration,
      placing,
      line,
      natural: isExact ? undefined : natural,
      lineCount,
      // Text that was vertical follows what stands before it.
      before: advance(flow, block.aside ? flow.y : top, height),
      content: runsXml(block.runs, style, !shade && !isOnPicture, type, tightening)
    })
  } else if (block.kind === 'table' && block.isInText) {
    add(flow, { line: 1, content: '' })
    flow.y += 1
    flow.items.push(tableXml(block, frame, type, { x: bb.x + shift, y: bb.y - flow.y }))
  } else if (block.kind === 'table') {
    // A table has no space before it, and two that touch become one.
    add(flow, { line: Math.max(1, advance(flow, bb.y, heightOfTable(block))), content: '' })
    flow.items.push(tableXml(block, frame, type))
  } else {
    const id = pictureId(type, block.png)
    const isTall = bb.h > 0.8 * page.h
    if (pageBreaks && (block.float || isTall)) {
      const offset = {
        x: bb.x + (isTall ? 0 : shift),
        y: bb.y - (block.float === 'beside' ? flow.y : 0)
      }
      add(flow, { line: 1, content: pictureXml(block, id, offset) })
      flow.y += 1
      return
    }
    const scale = Math.min(1, (frame.right - frame.left) / bb.w)
    const fitted = { ...block, bb: { ...bb, w: bb.w * scale, h: bb.h * scale } }
    const indent = Math.max(0, Math.min(bb.x, frame.right - fitted.bb.w - 1) - frame.left)
    const before = advance(flow, bb.y, fitted.bb.h)
    add(flow, {
      before,
      placing: `<w:ind w:left="${twips(indent)}"/>`,
      content: pictureXml(fitted, id)
    })
  }
}

/** `references`: to the headers and footers that begin here; null where those before go on. */
function sectionXml(
  { sheet, columns, frame, startsPage, headers }: Section,
  references: string | null
): string {
  const [w, h] = [sheet.w, sheet.h].map(side => twips(Math.min(LARGEST_SIDE, side)))
  const fromLeft = columns.toSorted((a, b) => a.left - b.left)
  const edges = { left: sheet.left, right: sheet.right }
  if (columns.length) {
    edges.left = Math.max(0, sheet.left + fromLeft[0].left - frame.left)
    edges.right = Math.max(0, sheet.right + frame.right - fromLeft.at(-1)!.right)
  }
  const margins = Object.entries({
    top: sheet.top,
    bottom: sheet.bottom,
    ...edges,
    header: sheet.header,
    footer: sheet.footer,
    gutter: 0
  })
  const widths = columns.map(({ left, right }, i) => {
    const next = columns[i + 1]
    const gap = next ? Math.max(next.left - right, left - next.right) : 0
    return `<w:col w:w="${twips(right - left)}" w:space="${twips(gap)}"/>`
  })
  const { start, style } = headers
  const numbers = [
    style && style !== 'decimal' && ` w:fmt="${style}"`,
    references !== null && start !== undefined && ` w:start="${start}"`
  ]
    .filter(Boolean)
    .join('')
  const content = [
    references,
    `<w:type w:val="${startsPage ? 'nextPage' : 'continuous'}"/>`,
    `<w:pgSz w:w="${w}" w:h="${h}"${w > h ? ' w:orient="landscape"' : ''}/>`,
    `<w:pgMar${margins.map(([side, length]) => ` w:${side}="${twips(length)}"`).join('')}/>`,
    numbers && `<w:pgNumType${numbers}/>`,
    columns.length &&
      `<w:cols w:num="${columns.length}" w:equalWidth="0">${widths.join('')}</w:cols>`,
    columns[0] !== fromLeft[0] && '<w:bidi/>'
  ]
  return `<w:sectPr>${content.filter(Boolean).join('')}</w:sectPr>`
}
