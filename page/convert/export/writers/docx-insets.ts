// Pictures with their captions, and titles, beside the text of a Word document, which flows round their frame.

import type { Inset, PageBlock, TextBlock } from '../../../../common/layout/model'
import { bottomOf } from '../../../../common/rects'
import { fitOf, linesOfBlock, paragraphXml, textLayout } from './docx-blocks'
import { naturalLine } from './docx-lines'
import { LINE_SLACK, pictureXml } from './docx-pictures'
import { pictureId, runsXml, styleOf, type Typography, twips } from './docx-text'

/** The share of its width by which a text may be wider in another font. */
const WIDER = 0.05

/** From the page's left edge, and from the top of the paragraph that follows the frame. */
interface Offset {
  x: number
  y: number
}

export function framedXml(
  blocks: Exclude<PageBlock, { kind: 'table' }>[],
  inset: Inset,
  offset: Offset,
  type: Typography
): string {
  // A picture is as wide as it was, but text may be wider in another font.
  const slack = blocks.some(({ kind }) => kind === 'img') ? 0 : WIDER * inset.w + LINE_SLACK
  const frame = frameXml(inset, offset, slack)
  let y = inset.y
  return blocks
    .map(block => {
      const gap = (block.kind === 'img' ? block.bb.y : linesOfBlock(block).top) - y
      const before = Math.max(0, gap)
      y = block.kind === 'img' ? bottomOf(block.bb) : y + gap + heightOf(block)
      if (block.kind === 'img')
        return paragraphXml({
          frame,
          before,
          content: pictureXml(block, pictureId(type, block.png))
        })
      const style = styleOf(block)
      const left = inset.side === 'right' ? inset.x - slack : inset.x
      const edges = { left, right: left + inset.w + slack }
      const { decoration, placing, room } = textLayout(block, edges, block.shade)
      const tightening = room && fitOf(block, room, type.faces).tightening
      const content = runsXml(block.runs, style, !block.shade, type, tightening)
      const { line } = linesOfBlock(block)
      const natural = naturalLine(block.runs, type.faces)
      return paragraphXml({ style, frame, decoration, before, line, natural, placing, content })
    })
    .join('')
}

const heightOf = (block: TextBlock) => linesOfBlock(block).line * block.lines.length

function frameXml({ w, h, gaps, side }: Inset, { x, y }: Offset, slack: number): string {
  const lengths = {
    w: w + slack,
    h: h + gaps.bottom,
    hSpace: Math.max(0, gaps.side - LINE_SLACK),
    x: side === 'right' ? x - slack : x,
    // Word takes 0 for a place in the line.
    y: twips(y) ? y : 0.05
  }
  const attributes = Object.entries(lengths).map(
    ([name, length]) => ` w:${name}="${twips(length)}"`
  )
  return `<w:framePr${attributes.join('')} w:hRule="atLeast" w:wrap="around" w:vAnchor="text" w:hAnchor="page"/>`
}
