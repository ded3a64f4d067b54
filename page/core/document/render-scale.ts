// How large a page may be drawn as one picture.
import type { PageInfo } from '../../../engine/types'
import { unitOf } from '../util'

/** What the engine's memory and a canvas hold. */
const MOST_PIXELS = 100_000_000
const LONGEST_PX = 16_000

/** Pixels for a length of 1 on the page at this resolution; posters and plans get fewer dots per inch. */
export function scaleFor(
  page: Pick<PageInfo, 'w' | 'h' | 'unit'>,
  dpi: number,
  mostPixels = MOST_PIXELS
): number {
  const { w, h } = page
  return Math.min(
    (dpi / 72) * unitOf(page),
    Math.sqrt(mostPixels / (w * h)),
    LONGEST_PX / Math.max(w, h)
  )
}
