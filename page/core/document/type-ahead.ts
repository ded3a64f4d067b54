// Keys for a field that opens as soon as the document has what it belongs to. Until then they would get lost,
// or be taken for commands.

/** Out of sight, but in the page, so that it can have the focus. */
let waiting: HTMLTextAreaElement | null = null
let starting: ReturnType<typeof setTimeout> | undefined

/** Runs `make`, and takes the keys from now on until the field calls `goOnTyping`. */
export async function typingAhead<Result>(make: () => Promise<Result>): Promise<Result> {
  stop()
  // The press of the mouse that leads here still takes the focus from whatever has it.
  starting = setTimeout(() => {
    waiting = document.createElement('textarea')
    waiting.style.cssText = 'position: fixed; opacity: 0; pointer-events: none'
    waiting.tabIndex = -1
    document.body.append(waiting)
    waiting.focus({ preventScroll: true })
  })
  try {
    return await make()
  } catch (failure) {
    stop()
    throw failure
  }
}

function stop(): string {
  clearTimeout(starting)
  const text = waiting?.value ?? ''
  waiting?.remove()
  waiting = null
  return text
}

/** Gives the field that has opened the focus, and what was typed ahead. */
export function goOnTyping(field: HTMLElement): void {
  const text = stop()
  field.focus()
  // The field learns of it as of any other key.
  if (text) document.execCommand('insertText', false, text)
}
