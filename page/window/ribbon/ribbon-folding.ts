// Which groups of the ribbon fold into single buttons when the window is too narrow for them all.
import { useLayoutEffect, useRef } from 'preact/hooks'
import { useRedraw } from '../../core/redraw'

interface MeasuredGroup {
  label: string
  width: number
}

/** What a group will take up as a single button. */
function foldedWidth(label: string): number {
  return 20 + Math.max(46, 6.6 * label.length)
}

/** The indexes of the groups to fold so that the rest fits into `room` pixels. */
export function foldGroups(groups: MeasuredGroup[], room: number): Set<number> {
  const folded = new Set<number>()
  let total = groups.reduce((sum, { width }) => sum + width, 0)
  const saved = groups.map(({ label, width }) => width - foldedWidth(label))
  // From the right: the first group, which is the main one, folds only if nothing else helps.
  for (let at = groups.length - 1; at >= 0 && total > room; at--) {
    folded.add(at)
    total -= saved[at]!
  }
  // The last one folded may have freed more than was needed.
  for (const at of [...folded].sort((a, b) => a - b)) {
    if (total + saved[at]! > room) continue
    folded.delete(at)
    total += saved[at]!
  }
  return folded
}

const NONE: Set<number> = new Set()
/** Enough for every tab at one width. */
const MOST_KNOWN = 20

/**
 * The folded groups of the body in `body`, which must be drawn with them. For each new `measureFor`, all
 * groups are drawn open once and measured.
 */
export function useFolding(measureFor: string) {
  const body = useRef<HTMLDivElement>(null)
  const known = useRef(new Map<string, Set<number>>()).current
  const redraw = useRedraw()
  const folded = known.get(measureFor)

  // The interface's own face may arrive after the first measuring.
  useLayoutEffect(() => {
    const measureAnew = () => {
      known.clear()
      redraw()
    }
    document.fonts.addEventListener('loadingdone', measureAnew)
    return () => document.fonts.removeEventListener('loadingdone', measureAnew)
  }, [])

  // Other redraws don't change the groups' widths, and measuring costs more than they do.
  useLayoutEffect(() => {
    const el = body.current
    if (!el) return
    const fold = (groups: Set<number>) => {
      if (known.size > MOST_KNOWN) known.clear()
      known.set(measureFor, groups)
      redraw()
    }
    const groups = [...el.querySelectorAll<HTMLElement>(':scope > .ribbon-group')]
    if (!folded) {
      const widths = groups.map(group => ({
        label: group.getAttribute('aria-label') ?? '',
        width: group.getBoundingClientRect().width
      }))
      const style = getComputedStyle(el)
      const inner =
        el.clientWidth -
        Number.parseFloat(style.paddingLeft) -
        Number.parseFloat(style.paddingRight)
      fold(foldGroups(widths, inner - 8))
    } else if (el.scrollWidth > el.clientWidth + 1) {
      const last = groups.findLastIndex((_, at) => !folded.has(at))
      if (last >= 0) fold(new Set(folded).add(last))
    }
  }, [measureFor, folded])
  return { body, folded: folded ?? NONE }
}
