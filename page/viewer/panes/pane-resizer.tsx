// The edge of a side pane that the user drags, or moves with the arrow keys, to change its width.
import { clamp } from '../../core/util'

interface PaneResizerProps {
  width: number
  min: number
  max: number
  /** The edge of the pane that moves. */
  edge: 'left' | 'right'
  onResize: (width: number) => void
  /** The width is settled. */
  onEnd?: () => void
}

export function PaneResizer({ width, min, max, edge, onResize, onEnd }: PaneResizerProps) {
  const outwards = edge === 'right' ? 1 : -1
  const moveBy = (px: number) => onResize(clamp(width + px * outwards, min, max))
  return (
    // biome-ignore lint/a11y/useSemanticElements: a line can't be dragged
    <div
      class={`pane-resizer pane-resizer-${edge}`}
      role="separator"
      tabIndex={0}
      aria-label="Width of the side pane"
      aria-orientation="vertical"
      aria-valuenow={width}
      aria-valuemin={min}
      aria-valuemax={max}
      onKeyDown={event => {
        const step = event.key === 'ArrowRight' ? 20 : event.key === 'ArrowLeft' ? -20 : 0
        if (!step) return
        event.preventDefault()
        event.stopPropagation()
        moveBy(step)
        onEnd?.()
      }}
      onPointerDown={event => {
        const bar = event.currentTarget
        const start = event.clientX
        event.preventDefault()
        bar.setPointerCapture(event.pointerId)
        const move = (to: PointerEvent) => moveBy(to.clientX - start)
        bar.addEventListener('pointermove', move)
        const end = () => {
          bar.removeEventListener('pointermove', move)
          onEnd?.()
        }
        bar.addEventListener('lostpointercapture', end, { once: true })
      }}
    />
  )
}
