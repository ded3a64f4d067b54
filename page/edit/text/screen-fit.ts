// Makes the text in the open editor run as the page has it.

import { median } from '../../../common/median'
import { rightOf } from '../../../common/rects'
import { needsShaping } from '../../../common/scripts'
import { clamp } from '../../core/util'
import { ALIGN } from '../blocks/paragraphs'
import { screenMetrics } from '../blocks/standard-fonts'
import { editorFont, OWN_FONTS, type TextEdit } from './text-edit'

/** In ems. A font that only stands in for the PDF's mustn't be torn apart. */
const MOST = 0.08

/** The letter spacing with which the lines are as long as on the page. */
export function matchingSpacing(edit: TextEdit): number {
  const { block, size, touched, align, ownFonts } = edit
  if (!block || edit.family !== OWN_FONTS || needsShaping(block.text)) return 0
  if (touched.size || touched.bold || touched.italic) return 0
  if (ownFonts) return ownFonts.tracking * size
  const font = editorFont(edit)
  const exact = block.lines.flatMap((line, i) => {
    const shown = line.text.trimEnd()
    const isStretched = block.lines[i + 1]?.soft && align === ALIGN.justify
    if (shown.length <= 4 || isStretched) return []
    const { actualBoundingBoxRight } = screenMetrics(shown, font, size)
    return (rightOf(line) - line.start - actualBoundingBoxRight) / (shown.length - 1)
  })
  return clamp(median(exact) ?? 0, -MOST * size, MOST * size)
}
