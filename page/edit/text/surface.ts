// The editable element of the open edit: reading it, refilling it, and its selection.
import type { RichRun } from './rich-runs'
import {
  editorSelection,
  readRichRuns,
  renderRichRuns,
  selectOffsets,
  shownBreaks
} from './rich-text'
import { baseLook, keepRuns, layoutKey, OWN_FONTS, type TextEdit } from './text-edit'

/** There is none while the edit's page is scrolled out of view. */
export const surface: { element: HTMLElement | null; ppp: number } = { element: null, ppp: 1 }

/** Reads the editor's content into the edit. */
export function syncRich(edit: TextEdit): void {
  if (surface.element) keepRuns(edit, readRichRuns(surface.element, baseLook(edit)))
  // The next recovery copy is due.
  edit.doc.edits++
}

/** In another font than the PDF's, the text on the page breaks where the browser has broken it. */
export function keepBreaks(edit: TextEdit): void {
  if (surface.element && edit.block && edit.family !== OWN_FONTS)
    edit.lines = {
      key: layoutKey(edit),
      breaks: shownBreaks(surface.element, baseLook(edit))
    }
}

/** The selection to act on: the editor's own while it has the focus, else the last known one. */
export function selectionOf(edit: TextEdit): [start: number, end: number] {
  const { element } = surface
  if (element && document.activeElement === element)
    edit.sel = editorSelection(element, baseLook(edit)) ?? edit.sel
  const { length } = edit.text
  const [start, end] = edit.sel ?? [length, length]
  return [Math.min(start, length), Math.min(end, length)]
}

export function select(edit: TextEdit, start: number, end = start): void {
  const { element } = surface
  if (!element) return
  element.focus({ preventScroll: true })
  selectOffsets(element, baseLook(edit), start, end)
  edit.sel = [start, end]
}

/** Gives the focus back to the editor. A caret that is still there keeps the look chosen for it. */
export function refocus(edit: TextEdit): void {
  if (document.activeElement !== surface.element) select(edit, ...selectionOf(edit))
}

export function refill(edit: TextEdit, runs: RichRun[]): void {
  if (!surface.element) return
  const selection = selectionOf(edit)
  renderRichRuns(surface.element, runs, baseLook(edit), surface.ppp)
  keepRuns(edit, runs)
  edit.doc.edits++
  select(edit, ...selection)
}

/** Types over the selection. The browser's own commands keep its undo history whole. */
export function type(text: string): void {
  if (!text) document.execCommand('delete')
  text.split(/\r\n?|[\n\v\f\u2028\u2029]/).forEach((line, i) => {
    // A tab would show wide here, but is set as a space; other control characters have no glyph.
    const shown = line.replaceAll('\t', ' ').replace(/\p{Cc}/gu, '')
    if (i) document.execCommand('insertLineBreak')
    if (shown) document.execCommand('insertText', false, shown)
  })
}
