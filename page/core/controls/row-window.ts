// Long lists draw only the rows in view: there can be tens of thousands. Each row is as high as the token
// --row says, and stands at its place by `rowPlace`.
import type { RefObject } from 'preact'
import { useLayoutEffect } from 'preact/hooks'
import { useRedraw } from '../redraw'

/** Rows this far out of view are drawn as well. */
const NEAR_PX = 200
/** Until the list is on the screen. */
const USUAL_ROW_PX = 28
const USUAL_HEIGHT_PX = 900

interface RowWindow {
  /** The indices of the rows to draw, in order. */
  rows: number[]
  /** Scrolls as little as it takes to show this row. */
  show(row: number): void
}

/** `kept` rows are drawn wherever they are, such as the one that is being dragged. */
export function useRowWindow(
  list: RefObject<HTMLElement | null>,
  count: number,
  kept: number[] = []
): RowWindow {
  const redraw = useRedraw()
  useLayoutEffect(() => {
    const box = list.current
    if (!box) return
    const sizes = new ResizeObserver(redraw)
    sizes.observe(box)
    box.addEventListener('scroll', redraw, { passive: true })
    return () => {
      sizes.disconnect()
      box.removeEventListener('scroll', redraw)
    }
  }, [])
  const { scrollTop = 0, clientHeight = USUAL_HEIGHT_PX } = list.current ?? {}
  const rowPx = rowHeight(list.current)
  const from = Math.max(0, Math.floor((scrollTop - NEAR_PX) / rowPx))
  const to = Math.min(count, Math.ceil((scrollTop + clientHeight + NEAR_PX) / rowPx))
  const rows = new Set(kept.filter(row => row >= 0 && row < count))
  for (let row = from; row < to; row++) rows.add(row)
  const show = (row: number) => {
    const box = list.current
    if (!box || row < 0) return
    const height = rowHeight(box)
    const top = row * height
    if (top < box.scrollTop) box.scrollTop = top
    else if (top + height > box.scrollTop + box.clientHeight)
      box.scrollTop = top + height - box.clientHeight
  }
  return { rows: [...rows].sort((a, b) => a - b), show }
}

function rowHeight(list: HTMLElement | null): number {
  const token = list && getComputedStyle(list).getPropertyValue('--row')
  return Number.parseFloat(token || '') || USUAL_ROW_PX
}

export const rowPlace = (row: number) => ({ top: `calc(${row} * var(--row))` })
export const rowsHeight = (count: number) => ({ height: `calc(${count} * var(--row))` })
