// Long lists whose rows differ in height: only the rows near the view are drawn, and each is measured then.
import type { RefObject } from 'preact'
import { useLayoutEffect, useRef } from 'preact/hooks'
import { useRedraw } from '../../core/redraw'

const GUESSED_PX = 84
/** Drawn beyond the view on either side, so that scrolling meets no gap. */
const AHEAD_PX = 600

interface RowWindow {
  /** The rows to draw, the last one excluded. Each one's element has its key in `data-row`. */
  first: number
  end: number
  /** The row at the top of the view. */
  top: number
  beforePx: number
  afterPx: number
  /** Scrolls a row into the view. */
  reveal(row: number): void
}

export function useRowWindow(scroller: RefObject<HTMLElement | null>, keys: string[]): RowWindow {
  const redraw = useRedraw()
  const heights = useRef(new Map<string, number>()).current
  const wanted = useRef<string | null>(null)
  const offsets = [0]
  for (const key of keys) offsets.push(offsets.at(-1)! + (heights.get(key) ?? GUESSED_PX))
  const rowAt = (px: number) =>
    Math.max(
      0,
      offsets.findLastIndex(offset => offset <= px)
    )
  const heightPx = scroller.current?.clientHeight ?? 800
  // After the list has become shorter, the element still tells its former place.
  const scrollPx = Math.min(scroller.current?.scrollTop ?? 0, offsets.at(-1)! - heightPx)
  let first = rowAt(scrollPx - AHEAD_PX)
  let end = Math.min(keys.length, rowAt(scrollPx + heightPx + AHEAD_PX) + 1)
  // A row far away is drawn alone first; scrolling to it then brings its neighbours.
  const sought = wanted.current === null ? -1 : keys.indexOf(wanted.current)
  if (sought >= 0 && (sought < first || sought >= end)) [first, end] = [sought, sought + 1]

  useLayoutEffect(() => {
    const list = scroller.current!
    const sizes = new ResizeObserver(() => redraw())
    sizes.observe(list)
    list.addEventListener('scroll', () => redraw(), { passive: true })
    return () => sizes.disconnect()
  }, [])

  useLayoutEffect(() => {
    const rows = [...scroller.current!.querySelectorAll<HTMLElement>('[data-row]')]
    let changed = false
    for (const row of rows) {
      // Whole pixels, and not scaled by the size of the interface.
      const height = row.offsetHeight
      changed ||= heights.get(row.dataset.row!) !== height
      heights.set(row.dataset.row!, height)
    }
    rows.find(row => row.dataset.row === wanted.current)?.scrollIntoView({ block: 'nearest' })
    if (changed || (rows.length === 1 && wanted.current)) redraw()
    if (!changed) wanted.current = null
  })

  return {
    first,
    end,
    top: rowAt(scrollPx),
    beforePx: offsets[first]!,
    afterPx: offsets.at(-1)! - offsets[end]!,
    reveal(row) {
      wanted.current = keys[row]!
      redraw()
    }
  }
}
