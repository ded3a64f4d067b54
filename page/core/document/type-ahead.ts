// Keys for a field that opens as soon as the document has what it belongs to. Until then they would get lost,
// or be taken for commands.

/** Out of sight, but in the page, so that it can have the focus. It is made for the first key. */
let waiting: HTMLTextAreaElement | null = null

/**
 * Runs `make`, and takes the keys from now on until the field calls `goOnTyping`; `first` is one that is being
 * pressed. Where no field opens after all, `stopTypingAhead` gives them back.
 */
export async function typingAhead<Result>(
  make: () => Promise<Result>,
  first?: KeyboardEvent
): Promise<Result> {
  stopTypingAhead()
  document.addEventListener('keydown', takeKey, true)
  if (first) takeKey(first)
  try {
    return await make()
  } catch (failure) {
    stopTypingAhead()
    throw failure
  }
}

function takeKey(event: KeyboardEvent): void {
  if (waiting || isShortcut(event) || event.key === 'Escape') return
  event.stopPropagation()
  // The key that leads here may still be held.
  if (event.repeat) return
  waiting = document.createElement('textarea')
  waiting.style.cssText = 'position: fixed; opacity: 0; pointer-events: none'
  waiting.tabIndex = -1
  document.body.append(waiting)
  // The browser gives the letter to what has the focus now.
  waiting.focus({ preventScroll: true })
}

/** Not a letter: AltGr, which types some, counts as Ctrl and Alt on Windows. */
export const isShortcut = (event: KeyboardEvent): boolean =>
  event.metaKey || (event.ctrlKey && !event.getModifierState('AltGraph'))

/** Answers what was typed ahead. */
export function stopTypingAhead(): string {
  document.removeEventListener('keydown', takeKey, true)
  const text = waiting?.value ?? ''
  waiting?.remove()
  waiting = null
  return text
}

/** Gives the field that has opened the focus, and what was typed ahead. */
export function goOnTyping(field: HTMLElement): void {
  const text = stopTypingAhead()
  field.focus()
  // The field learns of it as of any other key.
  if (text) document.execCommand('insertText', false, text)
}
