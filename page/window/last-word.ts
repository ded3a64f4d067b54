// A double click behind the last word of a line selects that word. The browser selects the line's end, and the next
// letter would join the line with the one below.
import { isTextField } from './edit-menu'

window.addEventListener('dblclick', event => {
  const selection = getSelection()
  if (!selection || !event.composedPath().some(isTextField) || !isBlank(selection)) return
  const restore = keep(selection)
  selection.modify('move', 'backward', 'character')
  const toStart = keep(selection)
  selection.modify('extend', 'forward', 'lineboundary')
  // Between two words of a line, the space stays selected.
  if (String(selection).trim()) return restore()
  toStart()
  selection.modify('extend', 'backward', 'word')
  // The line is empty.
  if (/\n/.test(String(selection))) toStart()
})

const isBlank = (selection: Selection) => /^\s+$/.test(String(selection))

/** Answers what selects the same again. */
function keep(selection: Selection): () => void {
  const field = document.activeElement
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) {
    const { selectionStart, selectionEnd } = field
    return () => field.setSelectionRange(selectionStart, selectionEnd)
  }
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection
  return () => selection.setBaseAndExtent(anchorNode!, anchorOffset, focusNode!, focusOffset)
}
