// Draws an icon of the table by name.
import { h } from 'preact'
import { ICONS, type IconName } from './icons'

export interface IconProps {
  name: IconName
  /** 24 pixels instead of 16. */
  large?: boolean
  /** Another size in pixels. */
  size?: number
}

export function Icon({ name, large, size = large ? 24 : 16 }: IconProps) {
  return (
    <svg
      class="icon"
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      // The drawing is 24 units wide, so a small icon needs a wider stroke for the same line.
      stroke-width={large ? 1.5 : 1.75}
      stroke-linecap="round"
      stroke-linejoin="round"
      aria-hidden="true"
    >
      {ICONS[name].map(([tag, attributes]) => h(tag, attributes))}
    </svg>
  )
}
