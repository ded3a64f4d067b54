// Editing a text box in place: which one, and storing what was typed.
import type { Annot } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { fromE, toE } from '../../core/util'

interface EditedTextBox {
  /** Document id. */
  doc: string
  page: number
  a: Annot
  /** Made just now, so that it goes again when nothing is typed. */
  isNew: boolean
}

/** The text box being edited in place, or null. */
export let ftEdit: EditedTextBox | null = null

/** The text that the typewriter's next box starts with. */
export const typewriter = { text: '' }

/** Screen fonts for the standard fonts 0 to 11: Courier, Helvetica and Times, four styles each. */
export function fontOf(standardFont: number): { family: string; bold: boolean; italic: boolean } {
  const families = ['"Courier New", monospace', 'Helvetica, Arial, sans-serif', 'Times, serif']
  return {
    family: families[Math.floor(standardFont / 4)] ?? families[1]!,
    bold: standardFont % 4 === 1 || standardFont % 4 === 2,
    italic: standardFont % 4 === 2 || standardFont % 4 === 3
  }
}

export function editFreeText(doc: Doc, page: number, annot: Annot, isNew = false): void {
  ftEdit = { doc: doc.id, page, a: annot, isNew }
  doc.sel = { kind: 'annots', page, ids: [annot.id] }
  doc.touch()
}

/** Ends the editing; `grow` is the size in points that the text needs. */
export async function finishFreeText(
  doc: Doc,
  text: string,
  grow: { w: number; h: number } | null
): Promise<void> {
  const edited = ftEdit
  ftEdit = null
  if (!edited) return
  const { page, a, isNew } = edited
  try {
    if (isNew && !text.trim()) {
      await doc.deleteAnnots(page, [a], 'Remove empty text box')
    } else if (text === (a.contents ?? '') && !grow) {
      doc.touch()
    } else {
      const { x, y, w, h } = fromE(a.rect)
      const { w: width, h: height } = doc.pages[page]!
      const rect = toE({
        x,
        y,
        w: Math.min(Math.max(w, grow?.w ?? 0), width - x),
        h: Math.min(Math.max(h, grow?.h ?? 0), height - y)
      })
      const after = { ...a, rect, contents: text, modified: new Date() }
      await doc.updateAnnot(page, a, after, 'Edit text box')
    }
  } catch (error) {
    app.error(error)
    doc.touch()
  }
}
