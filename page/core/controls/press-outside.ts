// What floats over the window closes when the mouse, a pen or a finger is pressed elsewhere.

/** The button whose press has just closed what it had opened, until its click has been handled. */
let closedButton: Element | undefined

/**
 * Calls `close` for a press that isn't inside; answers the action that ends this. `button` is the one
 * that opened what closes.
 */
export function onPressOutside(
  inside: (target: Node) => boolean,
  close: () => void,
  button?: Element
): () => void {
  // Not "mousedown": the pages keep that one to themselves while some tools are chosen.
  const pressed = ({ target }: PointerEvent) => {
    if (inside(target as Node)) return
    if (button?.contains(target as Node)) {
      closedButton = button
      const forget = () =>
        setTimeout(() => {
          closedButton = undefined
        })
      window.addEventListener('pointerup', forget, { once: true, capture: true })
    }
    close()
  }
  // A tick later: the press that opened it must not close it.
  const timer = setTimeout(() => window.addEventListener('pointerdown', pressed, true))
  return () => {
    clearTimeout(timer)
    window.removeEventListener('pointerdown', pressed, true)
  }
}

/** Whether the click on a button has closed what it had opened, and so must not open it again. */
export function closedByClick(button: Element): boolean {
  return closedButton === button
}
