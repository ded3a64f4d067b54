// The layout analysis of pages: one pass from phrases to blocks in reading order.
import { bottomOf, clusters, rightOf } from '../rects'
import { isCjk } from '../scripts'
import { isMidSentence } from '../text-lines'
import { withAlignedTables } from './aligned-tables'
import { withSignsAtAmounts } from './apart-signs'
import { type Region, splitColumns } from './columns'
import { type Contents, contentsAmong } from './contents'
import { type FoundInset, findInsets, isInText, setIn, tablesInText, withoutInsets } from './insets'
import { type Jump, narrowestJump } from './jumps'
import { flowsOf } from './line-flow'
import { lineOf, linesOf } from './lines'
import { withMarginNames } from './margin-names'
import {
  isText,
  type PageBlock,
  type PageModel,
  type PictureBlock,
  type TableBlock,
  type TextBlock,
  type TextLine
} from './model'
import { type Setting, settingOf, textBlock } from './paragraphs'
import { ruledTables } from './ruled-tables'
import { rulerFigures } from './rulers'
import type { PageSource, Phrase } from './source-types'
import { noteStretched } from './stretched-lines'

/** The parts of the page in reading order, with the tables that rules show, and the text that stands apart: at an angle, or along a ruler. */
export function pageRegions(page: PageSource, body: number, pictures: PictureBlock[] = []) {
  noteStretched(page.phrases)
  const figures = rulerFigures(page)
  const besideRulers = figures.length
    ? page.phrases.filter(phrase => !figures.includes(phrase))
    : page.phrases
  const source = { ...page, phrases: withSignsAtAmounts({ ...page, phrases: besideRulers }) }
  const jump = narrowestJump(source.phrases)
  const { tables, rest } = ruledTables(source, jump)
  const isVertical = 2 * rest.filter(({ vertical }) => vertical).length > rest.length
  const isLevel = ({ angle }: Phrase) => !angle && !isVertical
  const level = rest.filter(isLevel)
  const set = setIn(level)
  const apart = new Set(set.flatMap(({ phrases }) => phrases))
  const blocks: (PageBlock | FoundInset)[] = [...tables, ...pictures, ...set]
  const boxes = blocks.map(block => ({ ...('bb' in block ? block.bb : block), block }))
  const text = level.filter(phrase => !apart.has(phrase))
  const regions = splitColumns(text, boxes, source.w, body)
  return { regions, asides: [...rest.filter(phrase => !isLevel(phrase)), ...figures], jump }
}

/** The lines of a region with its other tables in their places, and what is set into its text. */
export function regionLines(
  source: PageSource,
  { phrases, boxes, lines: known }: Region<{ block: PageBlock | FoundInset }>,
  body: number,
  jump: Jump
) {
  const blocks = boxes.map(({ block }) => block)
  const insets = findInsets(phrases, blocks, body)
  const apart = new Set(insets.flatMap(inset => inset.phrases))
  const lines = known && !apart.size ? known : linesOf(phrases.filter(phrase => !apart.has(phrase)))
  const named = new Map(withMarginNames(lines).map((line, i) => [lines[i], line]))
  const asNamed = (line: TextLine) => named.get(line) ?? line
  const entries = contentsAmong(lines)
  const tables = blocks.flatMap(block =>
    'kind' in block && block.kind === 'table' ? block.bb : []
  )
  const items = withAlignedTables(source, lines, entries, jump, tables).map(item =>
    'cells' in item ? asNamed(item) : item
  )
  const contents: Contents = new Map(Array.from(entries, ([line, pages]) => [asNamed(line), pages]))
  return { insets, lines, items, contents }
}

export function pageModel(source: PageSource, body: number): PageModel {
  const { i, w, h } = source
  const pictures = source.pictures.map(({ png, labels, behind, ...bb }): PictureBlock => {
    return { kind: 'img', page: i, bb, png, labels, ...(behind && { float: 'behind' }) }
  })
  const backdrops = pictures.filter(({ float }) => float)
  const placed = pictures.filter(({ float }) => !float)
  const { regions, asides, jump } = pageRegions(source, body, placed)
  const blocks = regions.flatMap(region => regionBlocks(source, region, body, jump))
  return { i, w, h, blocks: [...backdrops, ...blocks, ...asideBlocks(source, asides, body)] }
}

/** The share of a page's width up to which a column may be an address or a list of facts. */
const NARROW = 0.35

/** The margins of what stands beside a text. Without sentences its lines have ended, also the widest one. */
function besideText(lines: TextLine[], setting: Setting): Setting {
  const goesOn = ({ text }: TextLine, i: number) =>
    isCjk(text) || (i > 0 && isMidSentence(lines[i - 1].text, text))
  return lines.some(goesOn) ? setting : { ...setting, right: Number.POSITIVE_INFINITY }
}

function regionBlocks(
  source: PageSource,
  region: Region<{ block: PageBlock | FoundInset }>,
  body: number,
  jump: Jump
): PageBlock[] {
  const { boxes, cols } = region
  const blocks = boxes.flatMap(({ block }) => ('kind' in block ? block : []))
  const { insets: candidates, lines, items } = regionLines(source, region, body, jump)
  const setting = settingOf(source, lines, body, cols)
  const isNarrow = cols && cols.right - cols.left < NARROW * source.w
  const flush = lines.filter(line => Math.abs(setting.right - rightOf(line)) < 1)
  const margins = isNarrow && 3 * flush.length < lines.length ? besideText(lines, setting) : setting
  const tables = tablesInText(region.phrases, blocks)
  const around = [...candidates, ...tables]
  const texts: TextLine[][] = [[]]
  for (const item of items)
    if ('cells' in item) texts.at(-1)!.push(item)
    else {
      blocks.push(item)
      texts.push([])
    }
  const flows = texts.flatMap(text => flowsOf(withoutInsets(text, around, setting), margins))
  const paragraphs = flows.map(flow => flow.lines)
  const insets = candidates.filter(inset => inset.phrases.length || isInText(inset, paragraphs))
  const asSet = (line: TextLine) =>
    line.shown && !insets.some(({ beside }) => beside.has(line.shown!)) ? line.shown : line
  for (const flow of flows) blocks.push(textBlock(flow.lines.map(asSet), setting, flow.right))

  // Large type reaches up to the lines above those that it shares a baseline with.
  const top = (block: PageBlock) =>
    isText(block) ? block.base - Math.min(block.size, body) : block.bb.y
  const pictures = new Set<PageBlock | undefined>(insets.map(({ picture }) => picture))
  const inOrder = blocks
    .filter(block => !pictures.has(block))
    .sort((a, b) => top(a) - top(b) || a.bb.x - b.bb.x)
  for (const inset of tables.filter(table => isInText(table, paragraphs))) {
    const at = inOrder.findIndex(({ kind, bb }) => kind === 'table' && bb.y === inset.y)
    const [table] = inOrder.splice(at, 1) as [TableBlock]
    inOrder.splice(placeOf(inset, inOrder), 0, { ...table, isInText: true })
  }
  for (const inset of insets.sort((a, b) => b.y - a.y)) {
    const { phrases, picture, beside, isNote, ...place } = inset
    const within = { ...setting, left: place.x, right: rightOf(place) }
    const lines = linesOf(phrases)
    const flows = flowsOf(lines, picture ? within : besideText(lines, within))
    const parts = [picture ?? [], flows.map(flow => textBlock(flow.lines, within))].flat()
    for (const part of parts) part.inset = place
    inOrder.splice(placeOf(inset, inOrder), 0, ...parts)
  }
  for (const block of inOrder) {
    if (cols) block.cols = cols
    const { y, h } = block.bb
    const isBeside = (other: PageBlock) =>
      other !== block && bottomOf(other.bb) > y + 4 && other.bb.y + 4 < y + h
    if (block.kind === 'img' && !block.inset && inOrder.some(isBeside)) block.float = 'beside'
  }
  return inOrder
}

/** Before which block an inset is read: the first one beside it, or the address that this is a line of. */
function placeOf(inset: FoundInset, blocks: PageBlock[]): number {
  const { picture, phrases, isNote } = inset
  const at = blocks.findIndex(({ bb }) => bottomOf(bb) > inset.y + 1)
  if (at < 0) return blocks.length
  if (picture || isNote || !phrases.length) return at
  // An address follows the title that it stands beside.
  return /^h/.test(blocks[at].kind) ? at + 1 : at
}

/** Text that stands apart, in the file's order. Columns of vertical writing go on where they are full. */
function asideBlocks(source: PageSource, phrases: Phrase[], body: number): TextBlock[] {
  const isVertical = phrases.some(({ vertical }) => vertical)
  const groups = isVertical ? verticalParagraphs(phrases) : phrases.map(phrase => [phrase])
  const setting = settingOf(source, [], body)
  return groups.map(group => {
    const block = textBlock(
      group.map(phrase => lineOf([phrase])),
      // A running head in the margin is no heading, however large.
      isVertical ? setting : { ...setting, body: Number.POSITIVE_INFINITY }
    )
    return { ...block, align: 'left', indent: false, pitch: 0, aside: true }
  })
}

/** Vertical writing is read tier by tier, each from right to left. */
function verticalParagraphs(phrases: Phrase[]): Phrase[][] {
  const tiers = clusters(
    phrases.map(phrase => ({ x: 0, w: 1, y: phrase.y, h: phrase.h, phrase })),
    1
  )
  return tiers
    .sort((a, b) => a.box.y - b.box.y)
    .flatMap(({ box, members }) => {
      const columns = members.map(({ phrase }) => phrase)
      columns.sort((a, b) => (Math.abs(a.x - b.x) < a.size / 2 ? a.y - b.y : b.x - a.x))
      const starts = [...columns.keys()].filter(i => {
        const last = columns[i - 1]
        const isSameColumn = last && Math.abs(last.x - columns[i].x) < last.size / 2
        const isFull = last && bottomOf(last) > bottomOf(box) - last.size
        return !isSameColumn && !isFull
      })
      return starts.map((from, k) => columns.slice(from, starts[k + 1]))
    })
}
