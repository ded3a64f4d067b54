// Keys for a field that opens as soon as the document has what it belongs to. Until then they would get lost,
// or be taken for commands.

/** Out of sight, but in the page, so that it can have the focus. */
let waiting: HTMLTextAreaElement | null = null
let starting: ReturnType<typeof setTimeout> | undefined

/**
 * Runs `make`, and takes the keys from now on until the field calls `goOnTyping`. Where no field opens after
 * all, `stopTypingAhead` gives them back.
 */
export async function typingAhead<Result>(make: () => Promise<Result>): Promise<Result> {
  stopTypingAhead()
  const field = document.createElement('textarea')
  field.style.cssText = 'position: fixed; opacity: 0; pointer-events: none'
  field.tabIndex = -1
  document.body.append(field)
  waiting = field
  const focus = () => field.focus({ preventScroll: true })
  focus()
  // The press of the mouse that leads here may still take the focus.
  starting = setTimeout(focus)
  try {
    return await make()
  } catch (failure) {
    stopTypingAhead()
    throw failure
  }
}

/** Answers what was typed ahead. */
export function stopTypingAhead(): string {
  clearTimeout(starting)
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
