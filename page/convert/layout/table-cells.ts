// The content of one cell of a table.
import { bottomOf, rightOf, unionRects } from '../../../common/rects'
import type { PageSource, Phrase } from '../../../engine/layout/source-types'
import type { Rect } from '../../../engine/types'
import { cellText, lineOf, linesOf, readsFromRight, runsOf } from './lines'
import type { Align, TableCell, TextLine } from './model'
import { fillBehind, markerOf } from './paragraphs'

type Content = Pick<TableCell, 'text' | 'content' | 'align' | 'atTop' | 'shade'>

/**
 * Upright phrases are grouped into lines and the lines into paragraphs, while turned phrases are
 * kept aside until the end. Only the upright lines decide `align` and `atTop`, so a cell with
 * nothing but turned text is 'left' and not at the top.
 */
export function tableCell(source: PageSource, phrases: Phrase[], box: Rect): Content {
  const level = linesOf(phrases.filter(({ angle }) => !angle))
  const paragraphs: TextLine[][] = []
  for (const [i, line] of level.entries()) {
    const above = level[i - 1]
    const hasRoom = above && box.w - above.w > line.cells[0].words[0].w + 2 * line.size
    if (!above || hasRoom || line.y - bottomOf(above) > 0.7 * line.size || markerOf(line.text))
      paragraphs.push([line])
    else paragraphs.at(-1)!.push(line)
  }
  const turned = phrases.filter(({ angle }) => angle).map(phrase => lineOf([phrase]))
  const content = [...paragraphs, ...(turned.length ? [turned] : [])].map(runsOf)
  for (const run of content.flat()) run.text = run.text.replaceAll('\t', ' ')
  const text = content.map(cellText).join(' ')
  const atTop =
    level.length > 0 && bottomOf(box) - bottomOf(level.at(-1)!) > level[0].y - box.y + level[0].size
  return {
    text,
    content,
    atTop,
    align: level.length ? alignIn(box, level) : 'left',
    shade: fillBehind(source, box)?.color
  }
}

function alignIn(box: Rect, lines: TextLine[]): Align {
  const extent = unionRects(lines)
  const [before, after] = [extent.x - box.x, rightOf(box) - rightOf(extent)]
  const agree = (share: number) =>
    lines.every(({ x, w }) => Math.abs(x + share * w - extent.x - share * extent.w) < 2)
  // Lines of unlike length show their alignment themselves.
  const isRight = agree(1) || (!agree(0) && readsFromRight(lines[0].text))
  // Shares 0, 1 and 0.5 compare left edges, right edges and middles, each within 2 units.
  if (!agree(0) || !agree(1)) return agree(0.5) ? 'center' : isRight ? 'right' : 'left'
  // Both edges agree, as with a single line, so the margins decide: 40 and 50 differ by less than
  // 18 and give 'center', 10 and 50 give 'left'.
  if (Math.abs(before - after) < Math.max(1.5, 0.2 * (before + after))) return 'center'
  return after < before ? 'right' : 'left'
}
