// The editable element of the open edit: reading it, refilling it, and its selection.
import type { RichRun } from './rich-runs'
import {
  editorSelection,
  offsetOf,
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
  select(edit, ...selection)
}

/** Whether the caret stands behind a space at which a line may flow on. */
function isAfterSpace(edit: TextEdit, { focusNode, focusOffset }: Selection): boolean {
  const at = offsetOf(surface.element!, focusNode!, focusOffset, baseLook(edit))
  return /^ [^\n]/.test(edit.text.slice(at - 1, at + 1))
}

/**
 * Moves the caret to the end of its line. Where the text flows on, that is before the space: what is typed there
 * goes on with the line's last word, not with the first one of the next line.
 */
export function goToLineEnd(edit: TextEdit, keepsStart: boolean): void {
  const selection = getSelection()
  if (!selection?.focusNode) return
  const how = keepsStart ? 'extend' : 'move'
  selection.modify(how, 'forward', 'lineboundary')
  if (isAfterSpace(edit, selection)) selection.modify(how, 'backward', 'character')
}

/** Does the same for a caret that a click has put at the end of a line. */
export function settleCaret(edit: TextEdit): void {
  const selection = getSelection()
  if (!selection?.isCollapsed || !selection.focusNode || !isAfterSpace(edit, selection)) return
  const { focusNode, focusOffset } = selection
  selection.modify('move', 'forward', 'lineboundary')
  const wasAtEnd = selection.focusNode === focusNode && selection.focusOffset === focusOffset
  if (wasAtEnd) selection.modify('move', 'backward', 'character')
  else selection.collapse(focusNode, focusOffset)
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
