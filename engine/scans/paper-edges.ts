// What a scan shows around the writing: the scanner's bed, dark edges and punch holes.
import { grayAt } from '../pages/page-measures'
import type { PagePixels, Rect } from '../types'
import { darkerThan, lumaOf, type Mark, takeMarks, whiten } from './marks'

export const MM_PER_INCH = 25.4

const PAPER_LUMA = 165

/** Where the paper lies, in pixels; null when so little is around it that cropping isn't worth it. */
export function paperBounds({ w, h, data }: PagePixels): Rect | null {
  /** Looks at every second one of `count` pixels that lie `step` apart. */
  const isPaper = (first: number, step: number, count: number) => {
    let light = 0
    for (let i = 0; i < count; i += 2) if (grayAt(data, first + i * step) > PAPER_LUMA) light++
    return count > 0 && light >= Math.ceil(count / 2) / 2
  }
  const [top, bottom] = paperSpan(h, y => isPaper(y * w, 1, w))
  const [left, right] = paperSpan(w, x => isPaper(top * w + x, w, bottom - top))
  const margins = [left / w, top / h, (w - 1 - right) / w, (h - 1 - bottom) / h]
  if (margins.filter(margin => margin > 0.01).length < 3 && Math.max(...margins) <= 0.08)
    return null
  return { x: left, y: top, w: right - left + 1, h: bottom - top + 1 }
}

/** The first and last row or column of paper; the middle fifth always counts. */
function paperSpan(size: number, isPaper: (at: number) => boolean): [number, number] {
  let [first, last] = [0, size - 1]
  while (first < 0.4 * size && !isPaper(first)) first++
  while (last > 0.6 * size && !isPaper(last)) last--
  return [first, last]
}

const EDGE_LUMA = 110
const EDGE_BAND = 0.12
/** Between a dark edge and the paper there is a blurred rim, so many pixels wide at most. */
const RIM_PX = 4
const RIM_LUMA = 220

/** Whitens the dark runs that start at the image's edges; answers how many pixels they had. */
export function whitenEdges(image: PagePixels): number {
  const { w, h, data } = image
  const [bandX, bandY] = [Math.round(EDGE_BAND * w), Math.round(EDGE_BAND * h)]
  const isEdge = new Uint8Array(w * h)
  let count = 0
  const whitenRun = (first: number, step: number, longest: number) => {
    for (let i = 0, pixel = first; i < longest; i++, pixel += step) {
      // Rows have whitened what columns begin with.
      if (isEdge[pixel]) continue
      if (grayAt(data, pixel) >= EDGE_LUMA) return
      whiten(data, pixel)
      isEdge[pixel] = 1
      count++
    }
  }
  for (let y = 0; y < h; y++) {
    whitenRun(y * w, 1, bandX)
    whitenRun(y * w + w - 1, -1, bandX)
  }
  for (let x = 0; x < w; x++) {
    whitenRun(x, w, bandY)
    whitenRun((h - 1) * w + x, -w, bandY)
  }
  if (count) whitenRim(image, isEdge)
  return count
}

/** Else a dashed line would stay round the paper. */
function whitenRim({ w, data }: PagePixels, isEdge: Uint8Array): void {
  const isRim = (pixel: number) => isEdge[pixel] === 0 && grayAt(data, pixel) < RIM_LUMA
  const beside = (pixel: number) => [pixel - 1, pixel + 1, pixel - w, pixel + w].filter(isRim)
  let rim: number[] = []
  for (let pixel = 0; pixel < isEdge.length; pixel++)
    if (
      isEdge[pixel] &&
      !(isEdge[pixel - 1] && isEdge[pixel + 1] && isEdge[pixel - w] && isEdge[pixel + w])
    )
      for (const next of beside(pixel)) rim.push(next)
  for (let step = 0; step < RIM_PX; step++) {
    for (const pixel of rim) {
      whiten(data, pixel)
      isEdge[pixel] = 1
    }
    rim = rim.flatMap(beside)
  }
}

const HOLE_LUMA = 120
const HOLE_MM = { least: 3, most: 10 }
/** Holes lie within this share of the shorter side from an edge. */
const HOLE_ZONE = 0.14

/** Whitens the punch holes; answers how many. */
export function removeHoles(image: PagePixels, ppi: number): number {
  const { w, h } = image
  const dark = darkerThan(lumaOf(image), HOLE_LUMA)
  const marks = takeMarks(dark, w, Math.round(HOLE_ZONE * Math.min(w, h)))
  const holes = marks.filter(mark => hasHoleSize(mark, ppi) && isDisc(image, mark))
  for (const hole of holes) whitenDisc(image, hole, Math.max(2, ppi / 100))
  return holes.length
}

/** A disc fills 79% of its bounding box. */
function hasHoleSize({ w, h, area }: Mark, ppi: number): boolean {
  const [mm, aspect, fill] = [(w / ppi) * MM_PER_INCH, w / h, area / (w * h)]
  const isRound = aspect > 0.75 && aspect < 1.33 && fill > 0.6 && fill < 0.9
  return isRound && mm >= HOLE_MM.least && mm <= HOLE_MM.most
}

/** The least share of its inscribed ellipse that a hole fills. */
const DISC_FILL = 0.92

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

function whitenDisc({ w, h, data }: PagePixels, box: Rect, rimPx: number): void {
  const [cx, cy] = [box.x + (box.w - 1) / 2, box.y + (box.h - 1) / 2]
  const radius = Math.max(box.w, box.h) / 2 + rimPx
  for (let y = Math.max(0, Math.ceil(cy - radius)); y <= Math.min(h - 1, cy + radius); y++)
    for (let x = Math.max(0, Math.ceil(cx - radius)); x <= Math.min(w - 1, cx + radius); x++)
      if (Math.hypot(x - cx, y - cy) <= radius) whiten(data, y * w + x)
}
