// A row of a menu.
import type { IconName } from './icons'

export interface MenuItem {
  label?: string
  /** Shown in the mark column while the row is not checked. */
  icon?: IconName
  /** Shortcut, as shown at the right end. */
  keys?: string
  checked?: boolean
  disabled?: boolean
  /** A separator line; no other field counts. */
  sep?: boolean
  /** A sub-menu; its own rows open nothing further. */
  sub?: MenuItem[]
  /** Called after the menu has closed. */
  run?: () => void
}
