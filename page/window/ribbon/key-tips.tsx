// The ribbon by keyboard: Alt shows a letter on every tab, a tab's letter opens it and shows keys on
// its buttons, and typing a button's key presses it.
import { useLayoutEffect } from 'preact/hooks'
import { useRedraw } from '../../core/redraw'
import './key-tips.css'

const TAB_KEY_LETTERS: Record<string, string> = {
  file: 'F',
  home: 'H',
  comment: 'C',
  edit: 'E',
  pages: 'P',
  forms: 'R',
  protect: 'T',
  sign: 'S',
  convert: 'V',
  view: 'W',
  help: 'Y',
  format: 'J'
}

/** Keys of buttons when there are few. */
export const KEY_LETTERS = [...'ABCDEGIKLMNOQRTUVXZ123456789']

const PAIR_LETTERS = [...'ABCDEGIKLMNOQRTUVXZ']

/** Keys of buttons when there are many. */
export const KEY_PAIRS = PAIR_LETTERS.flatMap(first => PAIR_LETTERS.map(second => first + second))

interface KeyTipState {
  mode: 'tabs' | 'buttons'
  /** The letters typed so far towards a key of two. */
  typed: string
}

interface KeyTip {
  key: string
  x: number
  y: number
  button: HTMLButtonElement
}

let state: KeyTipState | null = null
/** The buttons that have keys, kept until they change. */
let buttons: KeyTip[] = []
let redrawLayer = () => {}
/** Gives the ribbon time to draw what a key opened. */
const OPENING_MS = 60

export function keyTipsOn(): boolean {
  return state !== null
}

function show(next: KeyTipState | null): void {
  state = next
  buttons = []
  redrawLayer()
}

export function showKeyTips(): void {
  show({ mode: 'tabs', typed: '' })
}

export function hideKeyTips(): void {
  show(null)
}

/** Call when the ribbon has drawn other buttons, or the same ones elsewhere. */
export function moveKeyTips(): void {
  if (state) redrawLayer()
}

/**
 * The keys of buttons, in order. A button keeps the key that it had before, if it still can: an
 * identity that both lists hold is the same button.
 */
export function assignKeys(identities: string[], before: Map<string, string>): string[] {
  const few = Math.max(identities.length, before.size) <= KEY_LETTERS.length
  const alphabet = few ? KEY_LETTERS : KEY_PAIRS
  const free = new Set(alphabet)
  const kept = identities.map(identity => {
    const key = before.get(identity)
    return key !== undefined && free.delete(key) ? key : null
  })
  const rest = free.values()
  return kept.map(key => key ?? rest.next().value ?? '?')
}

/** A button's command and text; two buttons of one command differ in their text. */
function identityOf(button: HTMLButtonElement): string {
  return `${button.dataset.cmd ?? ''} ${button.textContent?.trim() || button.dataset.tip}`
}

function shownButtons(): HTMLButtonElement[] {
  const within = document.querySelector('.ribbon-fly')
    ? '.ribbon-fly'
    : '.ribbon-body .ribbon-group'
  return [...document.querySelectorAll<HTMLButtonElement>(`${within} button`)].filter(button => {
    const { width, left, right } = button.getBoundingClientRect()
    return width > 0 && left >= -1 && right <= innerWidth + 1
  })
}

function place(button: HTMLButtonElement): { x: number; y: number } {
  const { left, width, top, height, bottom } = button.getBoundingClientRect()
  if (height > 34) return { x: left + width / 2, y: bottom - 8 }
  return { x: left + 9, y: top + height / 2 - 2 }
}

function buttonTips(): KeyTip[] {
  const shown = shownButtons()
  const same = buttons.length > 0 && buttons.every(({ button }) => shown.includes(button))
  if (same) buttons = buttons.map(tip => ({ ...tip, ...place(tip.button) }))
  else {
    const before = new Map(buttons.map(({ button, key }) => [identityOf(button), key]))
    const keys = assignKeys(shown.map(identityOf), before)
    buttons = shown.map((button, at) => ({ key: keys[at]!, button, ...place(button) }))
  }
  return buttons
}

function tabTips(): KeyTip[] {
  return [...document.querySelectorAll<HTMLButtonElement>('.ribbon-strip [data-tab]')].map(
    button => {
      const { left, width, bottom } = button.getBoundingClientRect()
      const key = TAB_KEY_LETTERS[button.dataset.tab!] ?? '?'
      return { key, button, x: left + width / 2, y: bottom - 4 }
    }
  )
}

/** Takes a key press while key tips show; false leaves it to everything else. */
export function keyTipKey(event: KeyboardEvent): boolean {
  if (!state) return false
  const { key } = event
  if (key === 'Escape') {
    if (state.mode === 'buttons') showKeyTips()
    else hideKeyTips()
    return true
  }
  if (key === 'Alt' || key === 'Shift' || key === 'Control') return true
  // A shortcut is none of the keys that show.
  if (key.length !== 1 || event.ctrlKey || event.metaKey) {
    hideKeyTips()
    return false
  }
  if (state.mode === 'tabs') pressTab(key.toUpperCase())
  else pressButton(key.toUpperCase(), state)
  return true
}

function pressTab(key: string): void {
  const tip = tabTips().find(tab => tab.key === key)
  if (!tip) return
  if (tip.button.dataset.tab === 'file') hideKeyTips()
  else openButtons()
  tip.button.click()
}

function openButtons(): void {
  show({ mode: 'buttons', typed: '' })
  setTimeout(() => redrawLayer(), OPENING_MS)
}

function pressButton(key: string, now: KeyTipState): void {
  const tips = buttonTips()
  const starts = (typed: string) => tips.some(tip => tip.key.startsWith(typed))
  const wanted = (starts(now.typed) ? now.typed : '') + key
  const tip = tips.find(({ key }) => key === wanted)
  if (tip?.button.disabled) now.typed = ''
  else if (tip) {
    const opensGroup =
      tip.button.closest('.ribbon-group-folded') && !tip.button.closest('.ribbon-fly')
    if (opensGroup) openButtons()
    else hideKeyTips()
    tip.button.click()
    return
  } else if (starts(wanted)) now.typed = wanted
  redrawLayer()
}

/** Draws the keys over the ribbon, which must be drawn before it. */
export function KeyTipLayer() {
  const redraw = useRedraw()
  useLayoutEffect(() => {
    redrawLayer = redraw
    // Seen before anything else: pointing with the mouse ends the keys.
    const end = () => state && hideKeyTips()
    window.addEventListener('pointerdown', end, true)
    window.addEventListener('blur', end)
    return () => {
      window.removeEventListener('pointerdown', end, true)
      window.removeEventListener('blur', end)
    }
  }, [])
  return (
    state && (
      <div class="key-tips" aria-hidden="true">
        {shownTips(state).map(label)}
      </div>
    )
  )
}

function shownTips({ mode, typed }: KeyTipState): KeyTip[] {
  return mode === 'tabs' ? tabTips() : buttonTips().filter(({ key }) => key.startsWith(typed))
}

function label({ key, x, y, button }: KeyTip) {
  return (
    <span
      class={button.disabled ? 'key-tip key-tip-off' : 'key-tip'}
      style={{ left: `${x}px`, top: `${y}px` }}
    >
      {key}
    </span>
  )
}
