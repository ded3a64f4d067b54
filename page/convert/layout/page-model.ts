// The layout analysis of pages: one pass from phrases to blocks in reading order.
import { bottomOf, clusters } from '../../../common/rects'
import type { PageSource, Phrase } from '../../../engine/layout/source-types'
import { withAlignedTables } from './aligned-tables'
import { type Region, splitColumns } from './columns'
import { lineOf, linesOf, withStretchedLines } from './lines'
import type { PageBlock, PageModel, PictureBlock, TextBlock, TextLine } from './model'
import { paragraphsOf, settingOf, textBlock } from './paragraphs'
import { ruledTables } from './ruled-tables'

export function pageModel(source: PageSource, body: number): PageModel {
  const { i, w, h } = source
  const { tables, rest } = ruledTables(source)
  const pictures = source.pictures.map(({ png, labels, behind, ...bb }): PictureBlock => {
    return { kind: 'img', page: i, bb, png, labels, ...(behind && { float: 'behind' }) }
  })
  const backdrops = pictures.filter(({ float }) => float)
  const boxes = [...tables, ...pictures.filter(({ float }) => !float)].map(block => ({
    ...block.bb,
    block
  }))
  const isVertical = 2 * rest.filter(({ vertical }) => vertical).length > rest.length
  const isLevel = ({ angle }: Phrase) => !angle && !isVertical
  const regions = splitColumns(rest.filter(isLevel), boxes, w, body)
  const blocks = regions.flatMap(region => regionBlocks(source, region, body))
  const asides = asideBlocks(
    source,
    rest.filter(phrase => !isLevel(phrase)),
    body
  )
  return { i, w, h, blocks: [...backdrops, ...blocks, ...asides] }
}

function regionBlocks(
  source: PageSource,
  { phrases, boxes, cols }: Region<{ block: PageBlock }>,
  body: number
): PageBlock[] {
  const lines = withStretchedLines(linesOf(phrases))
  const setting = settingOf(source, lines, body, cols)
  const blocks = boxes.map(({ block }) => block)
  let flow: TextLine[] = []
  for (const item of withAlignedTables(source, lines)) {
    if ('cells' in item) flow.push(item)
    else {
      blocks.push(...paragraphsOf(flow, setting), item)
      flow = []
    }
  }
  blocks.push(...paragraphsOf(flow, setting))
  for (const block of blocks) {
    if (cols) block.cols = cols
    if (block.kind === 'img' && blocks.some(other => isBeside(block, other))) block.float = 'beside'
  }
  const top = (block: PageBlock) => ('runs' in block ? block.base - block.size : block.bb.y)
  return blocks.sort((a, b) => top(a) - top(b) || a.bb.x - b.bb.x)
}

function isBeside(block: PageBlock, other: PageBlock): boolean {
  const [a, b] = [block.bb, other.bb]
  return other !== block && Math.min(bottomOf(a), bottomOf(b)) - Math.max(a.y, b.y) > 4
}

/** Text at an angle, in the file's order. Columns of vertical writing go on where they are full. */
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
      const groups: Phrase[][] = []
      for (const [i, column] of columns.entries()) {
        const last = columns[i - 1]
        const isSameColumn = last && Math.abs(last.x - column.x) < last.size / 2
        if (isSameColumn || (last && bottomOf(last) > bottomOf(box) - last.size))
          groups.at(-1)!.push(column)
        else groups.push([column])
      }
      return groups
    })
}
