// Buttons of dialogs, panes and bars.
import type { ComponentChildren } from 'preact'
import { Icon } from './icon'
import type { IconName } from './icons'
import { type Marked, marks } from './marks'
import './button.css'

interface ButtonProps {
  label: string
  onClick: () => void
  /** "main" for the one thing people came for, "danger" where something is lost for good. */
  kind?: 'plain' | 'main' | 'danger'
  icon?: IconName
  disabled?: boolean
  /** Takes the focus when shown. */
  focus?: boolean
}

export function Button({ label, onClick, kind = 'plain', icon, disabled, focus }: ButtonProps) {
  return (
    <button
      type="button"
      class={`button button-${kind}`}
      disabled={disabled}
      onClick={() => onClick()}
      data-focus={focus || undefined}
    >
      {icon && <Icon name={icon} />}
      {label}
    </button>
  )
}

interface IconButtonProps extends Marked {
  icon: IconName
  /** Names the button for screen readers and in its tooltip. */
  label: string
  onClick: (event: MouseEvent) => void
  onContextMenu?: (event: MouseEvent) => void
  /** Drawn pressed; leave it out for a button that has no such state. */
  on?: boolean
  disabled?: boolean
  size?: number
  /** -1 for a button that the Tab key passes over. */
  tabIndex?: number
  /** A class of the caller's for another size. */
  class?: string
  /** Drawn over the icon, such as a badge. */
  children?: ComponentChildren
}

export function IconButton(props: IconButtonProps) {
  const { icon, label, onClick, on, disabled, size } = props
  return (
    <button
      type="button"
      class={`icon-button ${on ? 'on' : ''} ${props.class ?? ''}`}
      aria-label={label}
      aria-pressed={on}
      disabled={disabled}
      tabIndex={props.tabIndex}
      onClick={onClick}
      onContextMenu={props.onContextMenu}
      {...marks(label, props)}
    >
      <Icon name={icon} size={size} />
      {props.children}
    </button>
  )
}
