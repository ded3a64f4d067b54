// The menu of a right click in a text field: other spellings, the clipboard, and "Select all".
import { app } from '../core/app'
import { plainNumber } from '../core/controls/fields'
import type { MenuItem } from '../core/controls/menu-item'
import { velm } from '../core/velm'

// The word list loads while somebody types, and is there when they ask.
window.addEventListener('focusin', ({ target }) => {
  if (isTextField(target) && isSpellChecked(target)) velm.spellWrong('a')
})

window.addEventListener('contextmenu', event => {
  if (event.defaultPrevented) return
  // The browser's own menu would offer to leave the page.
  event.preventDefault()
  const field = event.composedPath().find(isTextField)
  if (!field) return
  // A field that can't be written to may have no focus to keep.
  asking = document.activeElement?.contains(field) ? document.activeElement : null
  app.openMenu(event.clientX, event.clientY, editMenu(field, event))
})

/**
 * The field whose menu is open. The menu needs the focus, but many fields end what is typed in them when they lose it.
 * So this one doesn't hear that it goes, nor that it comes back.
 */
let asking: Element | null = null

const isInMenu = (target: EventTarget | null) =>
  target instanceof Element && !!target.closest('.menu')

function keepFromField(event: FocusEvent): void {
  const { type, target, relatedTarget } = event
  const comesBack = /^focus(in)?$/.test(type)
  if (target === asking && (comesBack || isInMenu(relatedTarget))) event.stopImmediatePropagation()
  if (type === 'focusin' && !isInMenu(target)) asking = null
}
for (const type of ['blur', 'focusout', 'focus', 'focusin'] as const)
  window.addEventListener(type, keepFromField, true)

// A press beside the menu leaves the field as any other does: it has the focus again by then.
window.addEventListener(
  'pointerdown',
  ({ target }) => {
    if (isInMenu(target) || !isInMenu(document.activeElement)) return
    if (asking instanceof HTMLElement) asking.focus({ preventScroll: true })
  },
  true
)

export function isTextField(target: EventTarget | null): target is HTMLElement {
  if (target instanceof HTMLInputElement)
    return /^(text|search|url|tel|email|password|number)$/.test(target.type)
  return (
    target instanceof HTMLTextAreaElement ||
    (target instanceof HTMLElement && target.isContentEditable)
  )
}

export const isSpellChecked = (field: HTMLElement) =>
  field.spellcheck && !(field instanceof HTMLInputElement && field.type !== 'text')

function editMenu(field: HTMLElement, at: MouseEvent): MenuItem[] {
  const word = isSpellChecked(field) ? wordAt(at) : null
  const selected = selectedText(field)
  const fixed = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
  const writable = !fixed || !(field.readOnly || field.disabled)
  const secret = field instanceof HTMLInputElement && field.type === 'password'
  const edit = (command: string, text?: string) => () => {
    field.focus()
    document.execCommand(command, false, text)
  }
  return [
    ...(word && writable && velm.spellWrong(word.text) ? spellings(field, word) : []),
    { label: 'Cut', disabled: !selected || !writable || secret, run: edit('cut') },
    { label: 'Copy', disabled: !selected || secret, run: edit('copy') },
    {
      label: 'Paste',
      disabled: !writable,
      run: async () => {
        const { text = '' } = await velm.readClipboard()
        const isNumber = field instanceof HTMLInputElement && field.type === 'number'
        edit('insertText', isNumber ? plainNumber(text) : text)()
      }
    },
    { sep: true },
    { label: 'Select all', run: edit('selectAll') }
  ]
}

function spellings(field: HTMLElement, { text, select }: Word): MenuItem[] {
  const better = velm.spellSuggest(text)
  const replace = (label: string) => ({
    label,
    run: () => {
      field.focus()
      select()
      document.execCommand('insertText', false, label)
    }
  })
  return [
    ...(better.length
      ? better.map(replace)
      : [{ label: 'No spelling suggestions', disabled: true }]),
    { label: `Add “${text}” to the dictionary`, run: () => void velm.spellAdd(text) },
    { sep: true }
  ]
}

interface Word {
  text: string
  select(): void
}

/** The word under the pointer. */
function wordAt({ clientX, clientY }: MouseEvent): Word | null {
  const place = document.caretPositionFromPoint(clientX, clientY)
  if (!place) return null
  const { offsetNode: node, offset } = place
  const isField = node instanceof HTMLInputElement || node instanceof HTMLTextAreaElement
  const whole = isField ? node.value : (node.nodeValue ?? '')
  for (const { index, 0: text } of whole.matchAll(/[\p{L}\p{M}][\p{L}\p{M}'’]*/gu)) {
    const end = index + text.length
    if (offset < index || offset > end) continue
    const select = () =>
      isField
        ? node.setSelectionRange(index, end)
        : getSelection()?.setBaseAndExtent(node, index, node, end)
    return { text, select }
  }
  return null
}

function selectedText(field: HTMLElement): string {
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)
    return field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
  return String(getSelection())
}
