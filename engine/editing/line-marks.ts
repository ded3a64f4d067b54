// Writes the marked content that keeps the lines of an edited block together.
import { writeLineMark } from '../../common/line-marks'
import type { BlockChange, BlockSource } from './editing-types'
import { type OldText, readsFromRight } from './old-text'
import type { PageGlyphs } from './page-glyphs'
import type { NewLine } from './reflow'

/**
 * The operations that open the marked content of a block's new lines; none for text edited line by line. Some
 * readers take the end of an inner sequence for that of a tagged one, and no longer read what follows.
 */
export function openLineMarks(
  page: PageGlyphs,
  old: OldText,
  source: BlockSource,
  change: BlockChange,
  lines: NewLine[]
): (string | undefined)[] {
  const isTagged = source.lines.some(({ ks }) => ks.some(k => page.isTagged(k)))
  if (source.single || isTagged) return []
  const block = Math.random().toString(36).slice(2, 8)
  const align = change.align ?? source.align
  const rtl = readsFromRight(old, change.runs.map(run => run.text).join(''))
  let line = 0
  let end = ''
  return lines.map(({ soft, placed }) => {
    const joined = soft && /[^\s\u00ad]$/.test(end)
    const pieces = placed.map(({ piece }) => piece).sort((a, b) => a.at - b.at)
    const last = pieces.findLast(({ text }) => text.trim())?.text
    end = pieces.at(-1)?.text ?? ''
    if (!last) return undefined
    const compound = last === '-'
    const mark = writeLineMark({ block, line: line++, align, rtl, soft, joined, compound })
    return `/Span <</TCVellumora (${mark})>> BDC`
  })
}
