// What a scan shows around the writing: the scanner's bed, dark edges and punch holes.
import { grayAt } from '../pages/page-measures'
import type { PagePixels, Rect } from '../types'
import { type Mark, takeMarks, whiten } from './marks'
import { boundsOfSheet, type Sheet } from './sheet'

export const MM_PER_INCH = 25.4

/** Where to crop a scan to its sheet; null when so little is around it that cropping isn't worth it. */
export function paperBounds({ w, h }: PagePixels, sheet: Sheet): Rect | null {
  const bounds = boundsOfSheet(sheet)
  const margins = [
    bounds.x / w,
    bounds.y / h,
    (w - bounds.x - bounds.w) / w,
    (h - bounds.y - bounds.h) / h
  ]
  const isWorthIt =
    margins.filter(margin => margin > 0.01).length > 2 || Math.max(...margins) > 0.08
  return isWorthIt ? bounds : null
}

/** The sheet's edge may run this share of the longer side beside its line. */
const RIM = 0.006
const PAPER_LUMA = 200

/** Whitens what lies beyond the sheet, with the dark rim along its edge. */
export function whitenEdges({ w, h, data }: PagePixels, { left, right, top, bottom }: Sheet): void {
  const rim = Math.max(4, Math.round(RIM * Math.max(w, h)))
  /** Where the paper begins; the line itself where print does. */
  const paperFrom = (first: number, step: number, from: number, length: number) => {
    const start = Math.max(0, Math.ceil(from))
    if (!start) return 0
    for (let i = start; i < Math.min(length, start + rim); i++)
      if (grayAt(data, first + i * step) >= PAPER_LUMA) return i
    return start
  }
  const rows = Array.from({ length: h }, (_, y) => [
    paperFrom(y * w, 1, left[y], w),
    w - paperFrom(y * w + w - 1, -1, w - right[y], w)
  ])
  const columns = Array.from({ length: w }, (_, x) => [
    paperFrom(x, w, top[x], h),
    h - paperFrom((h - 1) * w + x, -w, h - bottom[x], h)
  ])
  for (let y = 0, pixel = 0; y < h; y++)
    for (let x = 0; x < w; x++, pixel++)
      if (x < rows[y][0] || x >= rows[y][1] || y < columns[x][0] || y >= columns[x][1])
        whiten(data, pixel)
}

const HOLE_LUMA = 120
const HOLE_MM = { least: 3, most: 10 }
/** Holes lie within this share of the shorter side from an edge. */
const HOLE_ZONE = 0.14
/** They are large enough to be found at this resolution. */
const HOLE_PPI = 150

/** Whitens the punch holes; answers where they were. */
export function removeHoles(image: PagePixels, ppi: number): Rect[] {
  const { w, h, data } = image
  const step = Math.max(1, Math.floor(ppi / HOLE_PPI))
  const [columns, rows] = [Math.floor(w / step), Math.floor(h / step)]
  const dark = new Uint8Array(columns * rows)
  for (let y = 0, to = 0; y < rows; y++)
    for (let x = 0; x < columns; x++, to++)
      if (grayAt(data, (y * w + x) * step) < HOLE_LUMA) dark[to] = 1
  const found = takeMarks(dark, columns, Math.round(HOLE_ZONE * Math.min(columns, rows)))
  const marks = found.map(({ x, y, w, h, area }) => ({
    x: x * step,
    y: y * step,
    w: w * step,
    h: h * step,
    area: area * step ** 2
  }))
  const holes = marks.filter(
    mark => hasHoleSize(mark, ppi) && isDisc(image, mark) && isOnPaper(image, mark)
  )
  for (const hole of holes) whitenDisc(image, hole, Math.max(2, ppi / 100))
  return holes
}

/** A disc fills 79% of its bounding box. */
function hasHoleSize({ w, h, area }: Mark, ppi: number): boolean {
  const [mm, aspect, fill] = [(w / ppi) * MM_PER_INCH, w / h, area / (w * h)]
  const isRound = aspect > 0.75 && aspect < 1.33 && fill > 0.6 && fill < 0.9
  return isRound && mm >= HOLE_MM.least && mm <= HOLE_MM.most
}

/** The least share of its inscribed ellipse that a hole fills. */
const DISC_FILL = 0.92
/** The most that is dark around a hole. */
const MOST_BESIDE = 0.1

/** A bold "n" in a headline has the size and the weight of a hole, but is not solid. */
function isDisc({ w, data }: PagePixels, box: Rect): boolean {
  let [inside, dark] = [0, 0]
  for (let y = 0; y < box.h; y++)
    for (let x = 0; x < box.w; x++) {
      if (Math.hypot((x + 0.5) / box.w - 0.5, (y + 0.5) / box.h - 0.5) > 0.47) continue
      inside++
      if (grayAt(data, (box.y + y) * w + box.x + x) < HOLE_LUMA) dark++
    }
  return dark >= DISC_FILL * inside
}

/** The counter of a white letter on a dark band is a disc too, but not in the middle of paper. */
function isOnPaper({ w, h, data }: PagePixels, box: Rect): boolean {
  const [cx, cy, size] = [box.x + box.w / 2, box.y + box.h / 2, Math.max(box.w, box.h)]
  let [around, dark] = [0, 0]
  for (let y = Math.max(0, Math.floor(cy - size)); y < Math.min(h, cy + size); y++)
    for (let x = Math.max(0, Math.floor(cx - size)); x < Math.min(w, cx + size); x++) {
      const away = Math.hypot(x + 0.5 - cx, y + 0.5 - cy) / size
      if (away < 0.65 || away > 1) continue
      around++
      if (grayAt(data, y * w + x) < HOLE_LUMA) dark++
    }
  return dark <= MOST_BESIDE * around
}

function whitenDisc({ w, h, data }: PagePixels, box: Rect, rimPx: number): void {
  const [cx, cy] = [box.x + (box.w - 1) / 2, box.y + (box.h - 1) / 2]
  const radius = Math.max(box.w, box.h) / 2 + rimPx
  for (let y = Math.max(0, Math.ceil(cy - radius)); y <= Math.min(h - 1, cy + radius); y++)
    for (let x = Math.max(0, Math.ceil(cx - radius)); x <= Math.min(w - 1, cx + radius); x++)
      if (Math.hypot(x - cx, y - cy) <= radius) whiten(data, y * w + x)
}
