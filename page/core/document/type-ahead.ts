// Keys for a field that opens as soon as the document has what it belongs to. Until then they would get lost,
// or be taken for commands.
import { app } from '../app'

/** Out of sight, but in the page, so that it can have the focus. It is made for the first key. */
let waiting: HTMLTextAreaElement | null = null
let isTaking = false
let isForm = false
let overtaken: Ahead['overtaken']

/** The keys that lead from one field of a form to the next, as they stand in what was typed ahead. */
const LEAVING_KEYS: Record<string, KeyboardEventInit> = {
  '\n': { key: 'Enter' },
  '\t': { key: 'Tab' },
  '\v': { key: 'Tab', shiftKey: true }
}

interface Ahead {
  /** The key that is being pressed. */
  first?: KeyboardEvent
  /** Several fields may be filled in by then: Tab belongs to the text. */
  inForm?: boolean
  /** Gets what was typed for the field when another one is awaited before this has opened. */
  overtaken?(text: string): void
}

/** Takes the keys from now on until the field calls `goOnTyping`, or somebody `stopTypingAhead`. */
export function typeAhead({ first, inForm = false, ...ahead }: Ahead = {}): void {
  // On the way from one field to the next, more keys may have come than the first.
  if (isTaking && isForm && inForm) {
    waiting?.focus({ preventScroll: true })
    return
  }
  const former = overtaken
  const typed = stopTypingAhead()
  former?.(typed)
  overtaken = ahead.overtaken
  isTaking = true
  isForm = inForm
  document.addEventListener('keydown', takeKey, true)
  if (first) takeKey(first)
}

/**
 * Runs `make`, and takes the keys from now on until the field calls `goOnTyping`. Where no field opens after
 * all, `stopTypingAhead` gives them back.
 */
export async function typingAhead<Result>(
  make: () => Promise<Result>,
  ahead?: Ahead
): Promise<Result> {
  typeAhead(ahead)
  try {
    return await make()
  } catch (failure) {
    stopTypingAhead()
    throw failure
  }
}

function wait(): HTMLTextAreaElement {
  if (waiting) return waiting
  waiting = document.createElement('textarea')
  waiting.style.cssText = 'position: fixed; opacity: 0; pointer-events: none'
  waiting.tabIndex = -1
  document.body.append(waiting)
  // The browser gives the letter to what has the focus now.
  waiting.focus({ preventScroll: true })
  return waiting
}

function takeKey(event: KeyboardEvent): void {
  if (isShortcut(event) || event.key === 'Escape' || app.dialogs.length) return
  if (!waiting) {
    event.stopPropagation()
    // The key that leads here may still be held.
    if (event.repeat) return
  } else if (event.target !== waiting) return
  const { value } = wait()
  // `pressAhead` makes such events, for which the browser types nothing.
  if (!event.isTrusted) waiting!.value += event.key
  if (!isForm) return
  const isTab = event.key === 'Tab'
  if (isTab) waiting!.value += event.shiftKey ? '\v' : '\t'
  // What was typed into one field doesn't go on in the next.
  if (isTab || (event.key === 'Backspace' && value.at(-1)! in LEAVING_KEYS)) event.preventDefault()
}

/** Not a letter: AltGr, which types some, counts as Ctrl and Alt on Windows. */
export const isShortcut = (event: KeyboardEvent): boolean =>
  event.metaKey || (event.ctrlKey && !event.getModifierState('AltGraph'))

/** Answers what was typed ahead. */
export function stopTypingAhead(): string {
  document.removeEventListener('keydown', takeKey, true)
  isTaking = false
  overtaken = undefined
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

/**
 * Types what was typed ahead into the field of a form that has the focus, and from Tab or Enter on into the next
 * one. `opensNext` tells whether the key has just opened another, which takes the rest when it is there.
 */
export function pressAhead(text: string, opensNext: () => boolean): void {
  let rest = text
  while (rest) {
    const field = document.activeElement ?? document.body
    const isArea = field instanceof HTMLTextAreaElement
    const isOpen = isArea || (field instanceof HTMLInputElement && !field.readOnly)
    const [own] = isOpen ? (isArea ? /^[^\t\v]*/ : /^[^\t\v\n]*/).exec(rest)! : ['']
    if (own) document.execCommand('insertText', false, own)
    const [key] = rest.slice(own.length)
    rest = rest.slice(own.length + 1)
    if (!key) return
    const init = { bubbles: true, cancelable: true, ...(LEAVING_KEYS[key] ?? { key }) }
    const isUnused = field.dispatchEvent(new KeyboardEvent('keydown', init))
    if (isUnused && /[ \n]/.test(key)) (field as HTMLElement).click()
    if (!isTaking && !opensNext()) continue
    if (!isTaking) typeAhead({ inForm: true })
    if (rest) wait().value += rest
    return
  }
}
