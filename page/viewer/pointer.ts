// What the pointer, the wheel and the Space bar do in a view: tools, panning, zooming, turning pages.
import type { ViewerCtl } from './controller'
import { isOn, type PointerState, Presses, pageEvent } from './presses'
import { currentTool, waitsForTool } from './tools/tools'
import { listenToWheel } from './wheel'

const TYPING = 'input, textarea, select, [contenteditable]'

/**
 * Listens on the view's scrolling element until the answered function is called. `changed` hears of
 * a new state.
 */
export function listenToPointer(
  vc: ViewerCtl,
  isActive: () => boolean,
  changed: (state: PointerState) => void
): () => void {
  const el = vc.el!
  const ended = new AbortController()
  const { signal } = ended
  const presses = new Presses(vc, changed, signal)
  const focus = focusByPress(el, signal)
  el.addEventListener('pointerdown', e => presses.press(e, focus), { signal })
  el.addEventListener('pointermove', e => presses.move(e), { signal })
  el.addEventListener('pointerup', e => presses.release(e), { signal })
  el.addEventListener('pointercancel', e => presses.release(e), { signal })

  // The browser keeps the release of the scroll bar to itself.
  const letGoOfBar = (e: PointerEvent) => {
    if (!e.buttons) vc.dragsBar = false
  }
  addEventListener('pointermove', letGoOfBar, { signal })
  addEventListener('pointerup', letGoOfBar, { signal })

  const doubleClick = (e: MouseEvent) => {
    if (waitsForTool(() => doubleClick(e))) return
    const event = pageEvent(vc, e)
    if (event) currentTool()?.dbl?.(event)
  }
  const openMenu = (e: MouseEvent) => {
    // A text field on a page has the menu of all text fields.
    if (isOn(e, TYPING)) return
    e.preventDefault()
    const event = pageEvent(vc, e)
    if (event) currentTool()?.context?.(event)
  }
  // Without this the system would scroll with both fingers of a pinch.
  const secondFinger = (e: TouchEvent) => {
    if (e.touches.length > 1 && e.cancelable) e.preventDefault()
  }
  el.addEventListener('dblclick', doubleClick, { signal })
  el.addEventListener('contextmenu', openMenu, { signal })
  el.addEventListener('touchstart', secondFinger, { signal, passive: false })

  listenToWheel(vc, signal)
  listenToSpaceBar(el, presses, isActive, signal)
  return () => ended.abort()
}

/** While the Space bar is held, every press pans. */
function listenToSpaceBar(
  el: HTMLElement,
  presses: Presses,
  isActive: () => boolean,
  signal: AbortSignal
): void {
  const hold = (e: KeyboardEvent) => {
    if (e.code !== 'Space' || e.repeat || !isActive()) return
    const focus = document.activeElement
    if (focus?.closest(TYPING) || focus?.matches('.page-field:focus-visible')) return
    // On the pages the key would scroll; a focused button still gets its click.
    if (el.contains(focus) || focus === document.body) e.preventDefault()
    presses.set({ space: true })
  }
  const letGo = () => presses.state.space && presses.set({ space: false })
  addEventListener('keydown', hold, { signal })
  addEventListener('keyup', e => e.code === 'Space' && letGo(), { signal })
  addEventListener('blur', letGo, { signal })
}

/**
 * Answers what a press does to focus the view. The focus ring is for those who step through the window's parts, not
 * for those who read on.
 */
function focusByPress(el: HTMLElement, signal: AbortSignal): () => void {
  let steps = false
  const noteKey = (e: KeyboardEvent) => {
    steps = e.key === 'Tab' || e.key === 'F6'
  }
  addEventListener('keydown', noteKey, { signal, capture: true })
  el.addEventListener('focus', () => el.toggleAttribute('data-ring', steps), { signal })
  return () => {
    steps = false
    el.removeAttribute('data-ring')
    el.focus({ preventScroll: true })
  }
}
