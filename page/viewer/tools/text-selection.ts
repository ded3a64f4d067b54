// The document's text selection: its part on each page, its text, and where it was released.
import type { Doc, Selection, TextSelection } from '../../core/document/doc'
import { type TextRange, textOf } from '../../core/document/text-geometry'

/** Where a selection was released; the small toolbar stands there while that selection lasts. */
export const miniBar: {
  at: { doc: string; page: number; x: number; y: number; sel: Selection } | null
} = { at: null }

/** The characters of a page that a selection covers; `length` is the page's character count. */
export function rangeOnPage(sel: TextSelection, page: number, length: number): TextRange | null {
  const { page: begins, start, end, page2: ends = begins, end2 = end } = sel
  if (page < Math.min(begins, ends) || page > Math.max(begins, ends)) return null
  if (begins === ends) return [Math.min(start, end), Math.max(start, end)]
  const forwards = begins < ends
  if (page === begins) return forwards ? [start, length] : [0, start]
  if (page === ends) return forwards ? [0, end2] : [end2, length]
  return [0, length]
}

/** The text of the document's text selection, empty when something else is selected. */
export async function selectedText(doc: Doc): Promise<string> {
  const { sel } = doc
  if (sel?.kind !== 'text') return ''
  const { page, page2 = page } = sel
  const parts: string[] = []
  for (let i = Math.min(page, page2); i <= Math.max(page, page2); i++) {
    const text = await doc.text(i)
    const range = rangeOnPage(sel, i, text.n)
    if (range) parts.push(textOf(text, ...range))
  }
  return parts.join('\n')
}
