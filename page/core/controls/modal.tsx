// The frame of every dialog.
import type { ComponentChildren } from 'preact'
import { useId, useLayoutEffect, useRef } from 'preact/hooks'
import { IconButton } from './button'
import { onEscape } from './escape'
import { focusFirst, hasFocus, keepFocusInside, useFocusReturn } from './focus'
import { Icon } from './icon'
import type { IconName } from './icons'
import './modal.css'

export interface ModalProps {
  title: string
  icon?: IconName
  children: ComponentChildren
  /** Buttons at the right end; the main one last. */
  footer?: ComponentChildren
  onClose: () => void
  /** 880 or 620 pixels wide; as wide as its content unless given. */
  size?: 'wide' | 'mid'
}

/**
 * A dialog over a dimmed window. The focus goes to the element with `data-focus`, else to the first
 * field, else to the last button, and back to where it was when the dialog goes.
 */
export function Modal({ title, icon, children, footer, onClose, size }: ModalProps) {
  const box = useRef<HTMLDivElement>(null)
  const titleId = useId()
  const close = useRef(onClose)
  close.current = onClose
  useFocusReturn()
  useLayoutEffect(() => {
    if (box.current)
      focusFirst(
        box.current,
        '.modal-body :is(input, select, textarea):enabled',
        '.modal-footer button:enabled:last-of-type'
      )
    return onEscape(() => close.current())
  }, [])
  useLayoutEffect(() => {
    // When what had the focus has gone, the keys must not go to the window behind the dialog. On its way from
    // one field to the next, the focus is nowhere, too: whether it has gone shows once the browser is done.
    if (hasFocus()) return
    const timer = setTimeout(() => {
      const top = [...document.querySelectorAll('.modal')].at(-1)
      if (!hasFocus() && top === box.current) box.current?.focus()
    })
    return () => clearTimeout(timer)
  })
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a press beside the dialog does nothing
    <div class="modal-cover" onMouseDown={keepFocusHere}>
      <div
        class={`modal ${size ? `modal-${size}` : ''}`}
        role="dialog"
        aria-modal="true"
        aria-labelledby={titleId}
        tabIndex={-1}
        ref={box}
        onKeyDownCapture={ignoreHeldEnter}
        onKeyDown={event => {
          keepFocusInside(event)
          pressMainButton(event)
        }}
      >
        <div class="modal-header">
          {icon && <Icon name={icon} size={18} />}
          <h2 id={titleId}>{title}</h2>
          <IconButton icon="x" label="Close" onClick={() => onClose()} />
        </div>
        <div class="modal-body">{children}</div>
        {footer && (
          <div
            class="modal-footer"
            onMouseDownCapture={stayAtWrongNumber}
            onClickCapture={stayAtWrongNumber}
          >
            {footer}
          </div>
        )}
      </div>
    </div>
  )
}

/** Whoever still holds Enter from before hasn't read the dialog yet. */
function ignoreHeldEnter(event: KeyboardEvent) {
  if (event.key !== 'Enter' || !event.repeat || event.target instanceof HTMLTextAreaElement) return
  event.preventDefault()
  event.stopPropagation()
}

const MAIN_BUTTON = ':is(.button-main, .button-danger)'

/**
 * A number field corrects a wrong number when it loses the focus. The press that takes the focus away must
 * not go on with a number that nobody has typed or seen.
 */
function stayAtWrongNumber(event: MouseEvent) {
  const isWrong = document.activeElement?.matches('input[type=number][aria-invalid=true]')
  if (!isWrong || !(event.target as Element).closest(MAIN_BUTTON)) return
  event.preventDefault()
  event.stopPropagation()
}

/** A click on a dialog's text gives the dialog itself the focus; Enter still means its main button. */
function pressMainButton(event: KeyboardEvent) {
  const box = event.currentTarget as HTMLElement
  if (event.key !== 'Enter' || event.isComposing || event.target !== box) return
  event.preventDefault()
  box.querySelector<HTMLElement>(`.modal-footer ${MAIN_BUTTON}`)?.click()
}

/** A press beside a dialog must not take the focus out of it. */
function keepFocusHere(event: MouseEvent) {
  if (event.target === event.currentTarget) event.preventDefault()
}
