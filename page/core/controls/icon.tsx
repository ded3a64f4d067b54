// An icon by name: 16 pixels with a 1.75 stroke, or 24 pixels with a 1.5 stroke.
import { ICONS, type IconName } from './icons'
import './icon.css'

interface IconProps {
  name: IconName
  /** 24 pixels instead of 16. */
  large?: boolean
  /** Another size in pixels. */
  size?: number
}

// Drawn as text once: hundreds of icons are compared on every redraw of the window.
const drawn = new Map<IconName, { __html: string }>()

function drawing(name: IconName): { __html: string } {
  let html = drawn.get(name)
  if (!html) {
    const shapes = (ICONS[name] ?? ICONS.file).map(
      ([tag, attributes]) =>
        `<${tag} ${Object.entries(attributes)
          .map(([key, value]) => `${key}="${value}"`)
          .join(' ')}/>`
    )
    html = { __html: shapes.join('') }
    drawn.set(name, html)
  }
  return html
}

export function Icon({ name, large, size = large ? 24 : 16 }: IconProps) {
  return (
    <svg
      class={large ? 'icon icon-large' : 'icon'}
      width={size}
      height={size}
      viewBox="0 0 24 24"
      aria-hidden="true"
      dangerouslySetInnerHTML={drawing(name)}
    />
  )
}
