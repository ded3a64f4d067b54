// The ribbon's buttons: big, small, and split into an action and its menu.
import type { ComponentChildren } from 'preact'
import { app } from '../app'
import { Icon } from './icon'
import type { IconName } from './icons'
import { type Marked, marks } from './marks'
import type { MenuItem } from './menu-item'
import { closedByClick } from './press-outside'
import './ribbon-button.css'

/** Says that a button opens a menu or a group. The label stays a text of its own, for translation. */
const ARROW = <i aria-hidden="true">{'\u00a0▾'}</i>

interface RibbonButtonProps extends Marked {
  icon: IconName
  label: string
  onClick?: (event: MouseEvent) => void
  /** Drawn pressed. */
  on?: boolean
  disabled?: boolean
  /** Opened by a click when there is no `onClick`; built when it opens. */
  menu?: () => MenuItem[]
  /** For a button that opens something of its own: whether it is open. */
  expanded?: boolean
}

interface SmallButtonProps extends Omit<RibbonButtonProps, 'icon'> {
  icon?: IconName
  iconOnly?: boolean
  /** Drawn between icon and label, such as a colour swatch. */
  children?: ComponentChildren
}

/** Opens a menu 2 pixels below the element that was clicked, at its left edge. */
export function openMenuBelow(element: Element, items: MenuItem[]): void {
  if (closedByClick(element)) return
  const box = element.getBoundingClientRect()
  app.openMenu(box.left, box.bottom + 2, items, element)
}

function press({ onClick, menu }: Pick<RibbonButtonProps, 'onClick' | 'menu'>) {
  if (onClick) return onClick
  return (event: MouseEvent) => menu && openMenuBelow(event.currentTarget as Element, menu())
}

export function BigButton(props: RibbonButtonProps) {
  const { icon, label, onClick, on, disabled, menu, expanded } = props
  const opensMenu = !!menu && !onClick
  return (
    <button
      type="button"
      class={on ? 'big-button on' : 'big-button'}
      aria-pressed={on}
      aria-haspopup={opensMenu ? 'menu' : expanded === undefined ? undefined : 'true'}
      aria-expanded={expanded}
      disabled={disabled}
      onClick={press(props)}
      {...marks(label, props)}
    >
      <Icon name={icon} large />
      <span>
        {label}
        {(opensMenu || expanded !== undefined) && ARROW}
      </span>
    </button>
  )
}

export function SmallButton(props: SmallButtonProps) {
  const { icon, label, onClick, on, disabled, menu, iconOnly, children } = props
  const opensMenu = !!menu && !onClick
  return (
    <button
      type="button"
      class={`small-button ${on ? 'on' : ''} ${iconOnly ? 'small-button-bare' : ''}`}
      aria-label={iconOnly ? label : undefined}
      aria-pressed={on}
      aria-haspopup={opensMenu ? 'menu' : undefined}
      disabled={disabled}
      onClick={press(props)}
      {...marks(label, props)}
    >
      {icon && <Icon name={icon} />}
      {children}
      {!iconOnly && <span>{label}</span>}
      {opensMenu && <span aria-hidden="true">▾</span>}
    </button>
  )
}
