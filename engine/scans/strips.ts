// Scanners and drivers cut some pages into strips or tiles. Cleaning needs them as one picture.
import { invert, type Matrix, multiply } from '../../common/matrix'
import type { PagePixels, Rect } from '../types'

interface Strip {
  /** In pixels. */
  size: [number, number]
  /** From the image's unit square to the page's user space. */
  matrix: Matrix
}

interface Whole<Part> {
  matrix: Matrix
  /** Each strip with its pixels in the whole picture. */
  parts: (Part & { area: Rect })[]
}

/** By how many pixels a strip may lie beside its place. */
const TOLERANCE_PX = 1.5
/** Strips may overlap a little. A sheet of photographs has gaps. */
const [LEAST_FILLED, MOST_FILLED] = [0.98, 1.1]

/** The picture that these images form side by side; null when they don't. */
export function joined<Part extends Strip>(images: Part[]): Whole<Part> | null {
  const areaOf = ({ size: [w, h] }: Strip) => w * h
  const [largest] = images.toSorted((a, b) => areaOf(b) - areaOf(a))
  if (!largest) return null
  const [a, b, c, d, e, f] = largest.matrix
  const [w, h] = largest.size
  /** From the pixels of the whole picture, whose rows count upwards from the largest strip's last. */
  const grid: Matrix = [a / w, b / w, c / h, d / h, e, f]
  const toGrid = invert(grid)
  if (!toGrid.every(Number.isFinite)) return null
  const placed = images.flatMap(image => {
    const [right, slantX, slantY, up, x, y] = multiply(image.matrix, toGrid)
    const off = [right - image.size[0], slantX, slantY, up - image.size[1]]
    return off.some(length => Math.abs(length) > TOLERANCE_PX) ? [] : { image, x, y }
  })
  const left = Math.min(...placed.map(({ x }) => x))
  const bottom = Math.min(...placed.map(({ y }) => y))
  const top = Math.max(...placed.map(({ image, y }) => y + image.size[1]))
  const parts = placed.map(({ image, x, y }) => {
    const [w, h] = image.size
    return { ...image, area: { x: Math.round(x - left), y: Math.round(top - y - h), w, h } }
  })
  const [width, height] = sizeOf(parts)
  const filled = parts.reduce((sum, part) => sum + areaOf(part), 0) / (width * height)
  if (parts.length < 2 || filled < LEAST_FILLED || filled > MOST_FILLED) return null
  return { matrix: multiply([width, 0, 0, height, left, bottom], grid), parts }
}

export function sizeOf(parts: { area: Rect }[]): [number, number] {
  const end = (from: 'x' | 'y', size: 'w' | 'h') =>
    Math.max(...parts.map(({ area }) => area[from] + area[size]))
  return [end('x', 'w'), end('y', 'h')]
}

/** One picture of the strips' pixels. */
export function join(strips: PagePixels[], parts: { area: Rect }[]): PagePixels {
  const [w, h] = sizeOf(parts)
  const data = new Uint8Array(4 * w * h).fill(255)
  for (const [i, strip] of strips.entries()) {
    const { x, y } = parts[i].area
    for (let row = 0; row < strip.h; row++)
      data.set(
        strip.data.subarray(4 * row * strip.w, 4 * (row + 1) * strip.w),
        4 * ((y + row) * w + x)
      )
  }
  return { w, h, data }
}

/** Pixels may have any number of samples. */
export function cut({ w, h, data }: PagePixels, area: Rect): PagePixels {
  const samples = data.length / (w * h)
  const part = new Uint8Array(samples * area.w * area.h)
  for (let row = 0; row < area.h; row++) {
    const from = samples * ((area.y + row) * w + area.x)
    part.set(data.subarray(from, from + samples * area.w), samples * row * area.w)
  }
  return { w: area.w, h: area.h, data: part }
}
