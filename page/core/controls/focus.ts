// Keeping the keyboard's focus inside what is on top, and giving it back afterwards.
import { useLayoutEffect, useState } from 'preact/hooks'

const FOCUSABLE =
  'a[href], button:enabled, input:enabled, select:enabled, textarea:enabled, [tabindex]:not([tabindex="-1"])'

/**
 * Gives the focus back, when the component goes, to what had it when the component came. A focus that
 * the user has put elsewhere meanwhile stays there.
 */
export function useFocusReturn(): void {
  const [before] = useState(() => globalThis.document?.activeElement)
  useLayoutEffect(
    () => () =>
      // Once the component's elements have gone, and the focus with them.
      queueMicrotask(() => {
        if (hasFocus()) return
        if (before instanceof HTMLElement) before.focus({ preventScroll: true })
        // What had the focus may lie under a dialog that opened in the same moment.
        const dialog = [...document.querySelectorAll<HTMLElement>('.modal')].at(-1)
        if (dialog && !hasFocus()) focusFirst(dialog, 'button:enabled')
      }),
    [before]
  )
}

/** Whether anything in the window has the keyboard's focus. */
export function hasFocus(): boolean {
  return document.activeElement !== null && document.activeElement !== document.body
}

/** Tab and Shift+Tab go round inside the element that listens with this. */
export function keepFocusInside(event: KeyboardEvent): void {
  if (event.key !== 'Tab') return
  const box = event.currentTarget as HTMLElement
  const stops = [...box.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    stop => stop.tabIndex >= 0 && stop.getClientRects().length > 0
  )
  const [first, last] = [stops[0], stops.at(-1)]
  const from = document.activeElement
  if (event.shiftKey && (from === first || from === box)) last?.focus()
  else if (!event.shiftKey && from === last) first?.focus()
  else if (stops.length > 0) return
  event.preventDefault()
}

/** Focuses what asks for it (`data-focus`), else the first of the given choices that is there. */
export function focusFirst(box: HTMLElement, ...choices: string[]): void {
  if (box.contains(document.activeElement)) return
  for (const choice of ['[data-focus]', ...choices]) {
    const found = box.querySelector<HTMLElement>(choice)
    if (found) {
      found.focus()
      // Typing is to replace a proposed name or number, not to add to it.
      if (found instanceof HTMLInputElement) found.select()
      return
    }
  }
  box.focus()
}

/** For the rows of a list, which are elements of one kind: the arrow keys, Home and End. False for any other key. */
export function goThroughRows(event: KeyboardEvent): boolean {
  const row = event.currentTarget as HTMLElement
  const rows = Array.from(row.parentElement!.children).filter(
    ({ tagName }) => tagName === row.tagName
  ) as HTMLElement[]
  const at = rows.indexOf(row)
  const to = { ArrowUp: at - 1, ArrowDown: at + 1, Home: 0, End: rows.length - 1 }[event.key]
  if (to === undefined) return false
  rows[to]?.focus()
  event.preventDefault()
  event.stopPropagation()
  return true
}
