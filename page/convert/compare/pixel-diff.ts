// Two renderings of a page laid over each other: which ink went, came or changed.
import type { PagePixels } from '../../../engine/types'

export interface MarkedPicture {
  w: number
  h: number
  /** An index into `PALETTE` for each pixel. */
  indices: Uint8Array<ArrayBuffer>
  /** The share of the inked pixels that changed; 0 without ink. */
  changed: number
}

const INK_BELOW = 200
const TOLERANCE = 60
/** How much of its darkness an unchanged pixel keeps. */
const FADE = 0.35

const [GONE, NEW, BOTH] = [0, 1, 2]
const MARK_COLORS = [
  [215, 38, 38],
  [0, 92, 230],
  [150, 60, 180]
]

/** Red, green and blue of each index. A grey is its own index: faded ones are never as dark as the marks'. */
export const PALETTE = Uint8Array.from(
  Array.from({ length: 256 }, (_, index) => MARK_COLORS[index] ?? [index, index, index]).flat()
)

/** Both lie at the top left; a page that is missing or smaller is white there. */
export function markDifferences(older: PagePixels | null, newer: PagePixels | null): MarkedPicture {
  const w = Math.max(older?.w ?? 1, newer?.w ?? 1)
  const h = Math.max(older?.h ?? 1, newer?.h ?? 1)
  const indices = new Uint8Array(w * h)
  const [oldRow, newRow] = [new Int32Array(w), new Int32Array(w)]
  // On a page that only one version has, even the faintest ink is a change.
  const tolerance = older && newer ? TOLERANCE * 1000 : 0
  let [inked, changed] = [0, 0]
  for (let y = 0; y < h; y++) {
    readBrightness(older, y, oldRow)
    readBrightness(newer, y, newRow)
    for (let x = 0; x < w; x++) {
      const was = oldRow[x]!
      const is = newRow[x]!
      const darker = Math.min(was, is)
      const hasInk = darker < INK_BELOW * 1000
      if (hasInk) inked++
      if (hasInk && Math.abs(was - is) > tolerance) {
        changed++
        indices[y * w + x] = is >= INK_BELOW * 1000 ? GONE : was >= INK_BELOW * 1000 ? NEW : BOTH
      } else indices[y * w + x] = 255.5 - (255 - darker / 1000) * FADE
    }
  }
  return { w, h, indices, changed: inked && changed / inked }
}

/** One row's luma (Rec. 601), in thousandths so that the limits hold exactly. */
function readBrightness(page: PagePixels | null, y: number, row: Int32Array): void {
  row.fill(255_000)
  if (!page || y >= page.h) return
  const { w, data } = page
  for (let x = 0, at = 4 * w * y; x < w; x++, at += 4)
    row[x] = 299 * data[at]! + 587 * data[at + 1]! + 114 * data[at + 2]!
}
