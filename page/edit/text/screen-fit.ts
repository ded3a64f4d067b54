// Makes the text in the open editor run as the page has it.
import { median } from '../../../common/median'
import { needsShaping } from '../../../common/scripts'
import { clamp } from '../../core/util'
import { ALIGN } from '../blocks/paragraphs'
import { screenMetrics } from '../blocks/standard-fonts'
import { editorFont, OWN_FONTS, type TextEdit } from './text-edit'

/** In ems. A font that only stands in for the PDF's mustn't be torn apart. */
const MOST = 0.08

/**
 * The letter spacing with which the lines are as long as on the page, and break at the same words in an
 * editor that is `room` points wide.
 */
export function matchingSpacing(edit: TextEdit, room: number): number {
  const { block, size, touched, align } = edit
  if (!block || edit.family !== OWN_FONTS || needsShaping(block.text)) return 0
  if (touched.size || touched.bold || touched.italic) return 0
  const font = editorFont(edit)
  const widthOf = (text: string) => screenMetrics(text, font, size)
  const exact: number[] = []
  let [least, most] = [Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY]
  for (const [i, line] of block.lines.entries()) {
    const text = line.text.trimEnd()
    const next = block.lines[i + 1]
    const { width, actualBoundingBoxRight } = widthOf(text)
    const isStretched = next?.soft && align === ALIGN.justify
    if (text.length > 4 && !isStretched)
      exact.push((line.right - line.base[0] - actualBoundingBoxRight) / (text.length - 1))
    if (!next?.soft) continue
    const free = room - (align % 3 ? 0 : line.box.x - block.box.x) - width
    const [word] = /^\S*/.exec(next.text)!
    const joined = /-$/.test(text) ? word : ` ${word}`
    most = Math.min(most, free / text.length)
    least = Math.max(least, (free - widthOf(joined).width) / (text.length + joined.length))
  }
  const { ownFonts } = edit
  const usual = ownFonts ? ownFonts.tracking * size : (median(exact) ?? 0)
  const spacing = Math.min(Math.max(usual, least + 0.001 * size), most)
  return ownFonts ? spacing : clamp(spacing, -MOST * size, MOST * size)
}
