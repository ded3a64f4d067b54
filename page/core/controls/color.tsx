// Choosing a colour: the window's one pop-up, and the button that opens it.
import { useLayoutEffect, useRef } from 'preact/hooks'
import { app } from '../app'
import { Button } from './button'
import { onEscape } from './escape'
import { keepFocusInside, useFocusReturn } from './focus'
import { Icon } from './icon'
import type { IconName } from './icons'
import { marks } from './marks'
import { closedByClick, onPressOutside } from './press-outside'
import { recordKey } from './record-key'
import './color.css'

/** Shown in a grid of 8 columns. */
const PALETTE = [
  ...['#000000', '#404040', '#7f7f7f', '#bfbfbf', '#ffffff', '#c00000', '#ff0000', '#ff7a00'],
  ...['#ffc000', '#ffff00', '#92d050', '#00b050', '#00b0f0', '#0070c0', '#002060', '#7030a0'],
  ...['#ffeb3b', '#fff176', '#a5d6a7', '#80deea', '#90caf9', '#f48fb1', '#ffcc80', '#e1bee7']
]
const COLUMNS = 8

/** Gets the colour as text, or null for "No color". */
export type PickColor = (color: string | null) => void

interface OpenPopover {
  x: number
  y: number
  value: string | null
  allowNone: boolean
  onPick: PickColor
  button?: Element
}

let popover: OpenPopover | null = null

export function openColorPopover(
  x: number,
  y: number,
  value: string | null,
  allowNone: boolean,
  onPick: PickColor,
  button?: Element
): void {
  app.menu = null
  popover = { x, y, value, allowNone, onPick, button }
  app.notify()
}

function closePopover() {
  popover = null
  app.notify()
}

export function ColorPopover() {
  return popover && <Popover key={recordKey(popover)} {...popover} />
}

function Popover({ x, y, value, allowNone, onPick, button }: OpenPopover) {
  const box = useRef<HTMLDivElement>(null)
  const system = useRef<HTMLInputElement>(null)
  const current = value?.toLowerCase()
  useFocusReturn()

  const pick = (color: string | null) => {
    closePopover()
    onPick(color)
  }
  // The press that leaves the system's picker can come before the picker's own report.
  const chosen = useRef<string | null>(null)
  const pressedOutside = useRef(() => {})
  pressedOutside.current = () => (chosen.current ? pick(chosen.current) : closePopover())

  useLayoutEffect(() => {
    const swatches = box.current?.querySelectorAll<HTMLElement>('.color-swatch')
    swatches?.[Math.max(0, PALETTE.indexOf(current ?? ''))]?.focus({ preventScroll: true })
    const inside = (target: Node) => !!box.current?.contains(target)
    const releases = [
      onPressOutside(inside, () => pressedOutside.current(), button),
      onEscape(closePopover)
    ]
    return () => {
      for (const release of releases) release()
    }
  }, [current])

  return (
    <div
      class="color-popover"
      role="dialog"
      aria-label="Color"
      ref={box}
      onKeyDown={event => {
        event.stopPropagation()
        keepFocusInside(event)
        moveInGrid(event)
      }}
      style={{
        left: `${Math.max(4, Math.min(x, window.innerWidth - 230))}px`,
        top: `${Math.max(4, Math.min(y, window.innerHeight - 190))}px`
      }}
    >
      <div class="color-grid">
        {PALETTE.map(color => (
          <button
            key={color}
            type="button"
            class={color === current ? 'color-swatch on' : 'color-swatch'}
            style={{ background: color }}
            aria-label={color}
            aria-pressed={color === current}
            onClick={() => pick(color)}
          />
        ))}
      </div>
      <div class="color-more">
        {allowNone && <Button label="No color" onClick={() => pick(null)} />}
        <Button label="More…" onClick={() => system.current?.click()} />
        <input
          type="color"
          tabIndex={-1}
          aria-hidden="true"
          value={current ?? '#000000'}
          ref={system}
          onInput={event => {
            chosen.current = event.currentTarget.value
          }}
          onChange={event => pick(event.currentTarget.value)}
        />
      </div>
    </div>
  )
}

const STEPS: Record<string, number> = {
  ArrowLeft: -1,
  ArrowRight: 1,
  ArrowUp: -COLUMNS,
  ArrowDown: COLUMNS
}

function moveInGrid(event: KeyboardEvent) {
  const from = document.activeElement
  const step = STEPS[event.key]
  if (!step || !from?.classList.contains('color-swatch')) return
  const swatches = [...(from.parentElement?.children ?? [])] as HTMLElement[]
  swatches[swatches.indexOf(from as HTMLElement) + step]?.focus()
  event.preventDefault()
}

interface ColorButtonProps {
  label: string
  value: string | null | undefined
  onPick: PickColor
  allowNone?: boolean
  icon?: IconName
  disabled?: boolean
}

export function ColorButton(props: ColorButtonProps) {
  const { label, value, onPick, allowNone = false, icon, disabled } = props
  return (
    <button
      type="button"
      class="small-button color-button"
      aria-haspopup="dialog"
      disabled={disabled}
      onClick={event => {
        const button = event.currentTarget
        if (closedByClick(button)) return
        const { left, bottom } = button.getBoundingClientRect()
        openColorPopover(left, bottom + 2, value ?? null, allowNone, onPick, button)
      }}
      {...marks(label, {})}
    >
      {icon && <Icon name={icon} />}
      <i
        class={value ? 'color-chip' : 'color-chip color-none'}
        style={value ? { background: value } : undefined}
      />
      <span>{label}</span>
      <span aria-hidden="true">▾</span>
    </button>
  )
}
