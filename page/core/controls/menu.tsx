// The window's one menu: context menus and the drop-down menus of buttons.
import { useLayoutEffect, useRef, useState } from 'preact/hooks'
import { app, type OpenMenu } from '../app'
import { onEscape } from './escape'
import { useFocusReturn } from './focus'
import { Icon } from './icon'
import type { MenuItem } from './menu-item'
import { onPressOutside } from './press-outside'
import { recordKey } from './record-key'
import './menu.css'

export function ContextMenu() {
  const { menu } = app
  return menu && <Menu key={recordKey(menu)} {...menu} />
}

interface SubMenu {
  at: number
  x: number
  y: number
}

/** Where a sub-menu opens: right of its row, or left of the menu when there is no room. */
export function placeSubMenu(row: DOMRect, menuLeft: number, windowWidth: number) {
  const fits = row.right + 224 <= windowWidth
  return { x: fits ? row.right + 2 : Math.max(4, menuLeft - 224), y: row.top - 4 }
}

function close() {
  app.menu = null
  app.notify()
}

/** At once: the next key is meant for what had the focus before. */
function closeByKey() {
  app.menu = null
  app.now()
}

function Menu({ x, y, items, button }: OpenMenu) {
  const list = useRef<HTMLDivElement>(null)
  const subList = useRef<HTMLDivElement>(null)
  const [sub, setSub] = useState<SubMenu | null>(null)
  useFocusReturn()

  useLayoutEffect(() => {
    if (list.current) moveIntoWindow(list.current, x, y, button)
    if (subList.current && sub) moveIntoWindow(subList.current, sub.x, sub.y)
  })
  // Not after the next frame: keys pressed until then would go to the pages behind.
  useLayoutEffect(() => {
    // Who came with the keyboard goes on with it from the first row.
    const byKeyboard = document.activeElement?.matches('button:focus-visible')
    list.current?.focus({ preventScroll: true })
    if (byKeyboard) stepFocus(list.current, 1)
    const inside = (target: Node) =>
      !!list.current?.contains(target) || !!subList.current?.contains(target)
    const releases = [onPressOutside(inside, close, button), onEscape(closeByKey)]
    return () => {
      for (const release of releases) release()
    }
  }, [])

  const openSub = (at: number) => {
    const row = list.current?.children[at]
    if (!row || !list.current) return
    const left = list.current.getBoundingClientRect().left
    setSub({ at, ...placeSubMenu(row.getBoundingClientRect(), left, window.innerWidth) })
  }
  const goIntoSub = (at: number) => {
    openSub(at)
    setTimeout(() => stepFocus(subList.current, 1))
  }
  const choose = (item: MenuItem) => {
    if (item.sub) return
    app.menu = null
    app.now()
    // After the redraw has given the focus back, so that what runs can take it.
    setTimeout(() => item.run?.())
  }
  const moved = (event: KeyboardEvent) => {
    event.stopPropagation()
    const rows = event.currentTarget as HTMLElement
    const at = [...rows.children].indexOf(document.activeElement as Element)
    // A sub-menu stands open only beside its own row.
    if (rows === list.current && /^(ArrowUp|ArrowDown|Home|End)$/.test(event.key)) setSub(null)
    if (event.key === 'ArrowRight' && rows === list.current && items[at]?.sub) goIntoSub(at)
    else if (event.key === 'ArrowLeft' && rows === subList.current && sub) {
      const row = list.current?.children[sub.at]
      if (row instanceof HTMLElement) row.focus()
      setSub(null)
    } else if (event.key === 'ArrowDown') stepFocus(rows, 1)
    else if (event.key === 'ArrowUp') stepFocus(rows, -1)
    else if (event.key === 'Home') stepFocus(rows, 1, -1)
    else if (event.key === 'End') stepFocus(rows, -1, 0)
    else if (event.key === 'Tab') close()
    else if (event.key.length === 1 && event.key !== ' ' && !event.ctrlKey && !event.metaKey)
      focusLetter(rows, event.key)
    else return
    event.preventDefault()
  }

  const subItems = sub && items[sub.at]?.sub
  return (
    <>
      <div
        class="menu"
        role="menu"
        tabIndex={-1}
        ref={list}
        style={{ left: `${x}px`, top: `${y}px` }}
        onKeyDown={moved}
      >
        {items.map((item, at) => (
          <Row
            item={item}
            open={item.sub && sub?.at === at}
            onEnter={() => (item.sub && !item.disabled ? openSub(at) : setSub(null))}
            onChoose={({ detail }) => {
              if (!item.sub) choose(item)
              // Enter and Space make a click without a press.
              else if (detail === 0) goIntoSub(at)
              else openSub(at)
            }}
          />
        ))}
      </div>
      {subItems && (
        <div
          class="menu"
          role="menu"
          tabIndex={-1}
          ref={subList}
          style={{ left: `${sub.x}px`, top: `${sub.y}px` }}
          onKeyDown={moved}
        >
          {subItems.map(item => (
            <Row item={{ ...item, sub: undefined }} onChoose={() => choose(item)} />
          ))}
        </div>
      )}
    </>
  )
}

interface RowProps {
  item: MenuItem
  open?: boolean
  onEnter?: () => void
  onChoose: (event: MouseEvent) => void
}

function Row({ item, open, onEnter, onChoose }: RowProps) {
  if (item.sep) return <hr class="menu-line" />
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: only rows with the role have the state
    <button
      type="button"
      class={open ? 'menu-row open' : 'menu-row'}
      role={item.checked === undefined ? 'menuitem' : 'menuitemcheckbox'}
      aria-checked={item.checked}
      aria-haspopup={item.sub ? 'menu' : undefined}
      aria-expanded={item.sub ? !!open : undefined}
      disabled={item.disabled}
      onMouseEnter={onEnter}
      onClick={onChoose}
    >
      <span class="menu-mark">
        {item.checked ? <Icon name="check" /> : item.icon && <Icon name={item.icon} />}
      </span>
      <span class="menu-label">{item.label}</span>
      {item.keys && <span class="menu-keys">{item.keys}</span>}
      {item.sub && <Icon name="chevron-right" size={14} />}
    </button>
  )
}

/**
 * Moves a menu that sticks out at the bottom or the right back in, 4 pixels from the edge, but not over
 * the button below it that opened it.
 */
function moveIntoWindow(menu: HTMLElement, x: number, y: number, button?: Element) {
  const { width, height } = menu.getBoundingClientRect()
  const { innerWidth, innerHeight } = window
  const left = x + width > innerWidth ? Math.max(4, innerWidth - width - 4) : x
  let top = y
  if (y + height > innerHeight) {
    const above = (button?.getBoundingClientRect().top ?? 0) - height - 2
    top = above >= 4 ? above : Math.max(4, innerHeight - height - 4)
  }
  menu.style.left = `${left}px`
  menu.style.top = `${top}px`
}

/** Focuses the next row that can be chosen, from the focused one or from `from`, going round. */
function stepFocus(rows: HTMLElement | null, step: 1 | -1, from?: number) {
  const enabled = [...(rows?.querySelectorAll<HTMLElement>('button:enabled') ?? [])]
  const at = from ?? enabled.indexOf(document.activeElement as HTMLElement)
  const next = at < 0 && step < 0 ? enabled.length - 1 : at + step
  enabled.at(next % enabled.length)?.focus()
}

function focusLetter(rows: HTMLElement, letter: string) {
  const enabled = [...rows.querySelectorAll<HTMLElement>('button:enabled')]
  const at = enabled.indexOf(document.activeElement as HTMLElement)
  const starts = (row: HTMLElement) =>
    row.querySelector('.menu-label')?.textContent?.toLowerCase().startsWith(letter.toLowerCase())
  ;[...enabled.slice(at + 1), ...enabled.slice(0, at + 1)].find(starts)?.focus()
}
