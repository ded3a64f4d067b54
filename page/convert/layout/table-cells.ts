// The content of one cell of a table.
import { bottomOf, rightOf, unionRects } from '../../../common/rects'
import type { PageSource, Phrase } from '../../../engine/layout/source-types'
import type { Rect } from '../../../engine/types'
import { cellText, lineOf, linesOf, runsOf } from './lines'
import type { Align, TableCell, TextLine } from './model'
import { fillBehind, markerOf } from './paragraphs'

type Content = Pick<TableCell, 'text' | 'content' | 'align' | 'atTop' | 'shade'>

export function tableCell(source: PageSource, phrases: Phrase[], box: Rect): Content {
  const level = linesOf(phrases.filter(({ angle }) => !angle))
  const paragraphs: TextLine[][] = []
  for (const [i, line] of level.entries()) {
    const above = level[i - 1]
    const hasRoom = above && box.w - above.w > line.cells[0].words[0].w + 2 * line.size
    if (!above || hasRoom || markerOf(line.text)) paragraphs.push([line])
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
  const isRagged = lines.length > 1 && lines.every(({ x }) => x - extent.x < 1)
  if (isRagged) return 'left'
  if (Math.abs(before - after) < Math.max(1.5, 0.2 * (before + after))) return 'center'
  return after < before ? 'right' : 'left'
}
