// Escape closes what was opened last: one dialog, menu or pop-up for each press.

const open: (() => void)[] = []

/** Gives the next Escape to `close`, wherever the focus is; answers the action that ends this. */
export function onEscape(close: () => void): () => void {
  if (open.length === 0) window.addEventListener('keydown', closeLast, true)
  const entry = () => close()
  open.push(entry)
  return () => {
    const at = open.indexOf(entry)
    if (at >= 0) open.splice(at, 1)
    if (open.length === 0) window.removeEventListener('keydown', closeLast, true)
  }
}

function closeLast(event: KeyboardEvent) {
  // Escape also ends the composing of a character; that one belongs to the text field.
  if (event.key !== 'Escape' || event.isComposing) return
  event.preventDefault()
  event.stopImmediatePropagation()
  open.at(-1)?.()
}
