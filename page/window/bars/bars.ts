// The keyboard and the window's bars of buttons: arrow keys go from button to button, and a click
// leaves the focus where it was, so that the keys go on moving the pages.

const BARS = '.title-bar, .ribbon, .doc-tabs, .pane-rail, .status-bar'
const ARROW_BARS = '.ribbon-fly, .ribbon-body, [role="toolbar"]'

/** What had the focus before the mouse was pressed. */
let before: Element | null = null

export function installBars(): void {
  window.addEventListener('mousedown', rememberFocus, true)
  // Before the button does its work, which may need the focus.
  window.addEventListener('click', returnFocus, true)
  window.addEventListener('dragend', returnFocus, true)
  window.addEventListener('keydown', step)
}

function rememberFocus(event: MouseEvent): void {
  before = document.activeElement
  // The other buttons open menus, and no click follows.
  if (event.button && (event.target as Element).closest(BARS)) event.preventDefault()
}

function returnFocus({ type, detail }: MouseEvent): void {
  const pressed = document.activeElement
  // The keyboard's own clicks have no count.
  if (type === 'click' && !detail) return
  if (!pressed?.matches('button, [type="range"]') || !pressed.closest(BARS)) return
  ;(pressed as HTMLElement).blur()
  if (before instanceof HTMLElement && !before.closest(BARS)) before.focus({ preventScroll: true })
}

function step(event: KeyboardEvent): void {
  const from = event.target as HTMLElement
  if (event.defaultPrevented || event.ctrlKey || event.altKey || event.metaKey) return
  const bar = from.matches?.('button') && from.closest(ARROW_BARS)
  if (!bar) return
  const buttons = [...bar.querySelectorAll<HTMLElement>('button:enabled:not([tabindex="-1"])')]
  const to =
    event.key === 'Home'
      ? buttons[0]
      : event.key === 'End'
        ? buttons.at(-1)
        : nextButton(from, buttons, event.key)
  if (to) {
    to.focus()
    event.preventDefault()
  } else if (event.key === 'ArrowUp' && bar.matches('.ribbon-body')) {
    document.querySelector<HTMLElement>('.ribbon-tab[aria-selected="true"]')?.focus()
    event.preventDefault()
  }
}

/** The nearest button in the direction of an arrow key. */
function nextButton(from: Element, buttons: HTMLElement[], key: string): HTMLElement | undefined {
  const ahead = DIRECTIONS[key]
  if (!ahead) return
  const here = from.getBoundingClientRect()
  let nearest: HTMLElement | undefined
  let least = Infinity
  for (const button of buttons) {
    const there = button.getBoundingClientRect()
    const distance = ahead(here, there)
    const aside = /Up|Down/.test(key)
      ? gap(here.left, here.right, there.left, there.right) && Infinity
      : gap(here.top, here.bottom, there.top, there.bottom)
    // Of several that are equally near, the upper left one.
    const cost = distance + 3 * aside + (there.top + there.left) / 1e5
    if (button === from || distance < -1 || cost >= least) continue
    nearest = button
    least = cost
  }
  return nearest
}

const DIRECTIONS: Record<string, (here: DOMRect, there: DOMRect) => number> = {
  ArrowRight: (here, there) => there.left - here.right,
  ArrowLeft: (here, there) => here.left - there.right,
  ArrowDown: (here, there) => there.top - here.bottom,
  ArrowUp: (here, there) => here.top - there.bottom
}

/** The room between two stretches, 0 when they overlap. */
function gap(from: number, to: number, otherFrom: number, otherTo: number): number {
  return Math.max(0, otherFrom - to, from - otherTo)
}
