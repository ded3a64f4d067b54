// Dark marks on paper: luma, maps of dark pixels, and their connected components.
import type { Rect } from '../types'
import { channelsOf, type Samples } from './page-samples'

/** A connected component: its bounding box in pixels, and how many pixels it has. */
export interface Mark extends Rect {
  area: number
}

/** A byte for each pixel: its luma, rounded down. Gray samples are that themselves. */
export function lumaOf({ w, h, data }: Samples): Uint8Array {
  const channels = channelsOf({ w, h, data })
  if (channels === 1) return data
  const luma = new Uint8Array(w * h)
  for (let i = 0, at = 0; i < luma.length; i++, at += channels)
    luma[i] = ((299 * data[at] + 587 * data[at + 1] + 114 * data[at + 2]) / 1000) | 0
  return luma
}

export function isBlackAndWhite(image: Samples): boolean {
  const { data } = image
  const channels = channelsOf(image)
  const [toGreen, toBlue] = channels === 1 ? [0, 0] : [1, 2]
  for (let at = 0; at < data.length; at += channels) {
    const red = data[at]
    if ((red !== 0 && red !== 255) || data[at + toGreen] !== red || data[at + toBlue] !== red)
      return false
  }
  return true
}

/** The highest bit of each of four bytes. */
const HIGH = 0x80808080 | 0

/** 1 for each pixel whose luma is below the limit, from 1 to 255, else 0. `dark` is a map to write in. */
export function darkerThan(
  luma: Uint8Array,
  limit: number,
  dark: Uint8Array = new Uint8Array(luma.length)
): Uint8Array {
  // Four pixels at once. A byte is below the limit's where subtracting them borrows from the next one.
  const isAligned = luma.byteOffset % 4 === 0 && dark.byteOffset % 4 === 0
  const count = isAligned && limit === (limit & 255) ? luma.length >> 2 : 0
  const from = new Int32Array(luma.buffer, isAligned ? luma.byteOffset : 0, count)
  const to = new Int32Array(dark.buffer, isAligned ? dark.byteOffset : 0, count)
  const limits = Math.imul(limit, 0x01010101)
  for (let i = 0; i < count; i++) {
    const tones = from[i]
    const differences = (tones | HIGH) - (limits & ~HIGH)
    to[i] = (((~tones & limits) | (~(tones ^ limits) & ~differences)) & HIGH) >>> 7
  }
  for (let i = 4 * count; i < luma.length; i++) dark[i] = luma[i] < limit ? 1 : 0
  return dark
}

/** How often each value occurs among the samples that lie `step` apart. */
export function histogramOf(samples: Uint8Array, step = 1): Uint32Array {
  const histogram = new Uint32Array(256)
  for (let i = 0; i < samples.length; i += step) histogram[samples[i]]++
  return histogram
}

/** The lowest value that this share of the pixels doesn't exceed. */
export function quantile(histogram: Uint32Array, share: number): number {
  let left = 0
  for (const count of histogram) left += count
  left *= share
  for (let value = 0; value < 255; value++) {
    left -= histogram[value]
    if (left <= 0) return value
  }
  return 255
}

export function whiten(data: Uint8Array, pixel: number): void {
  data[4 * pixel] = data[4 * pixel + 1] = data[4 * pixel + 2] = 255
}

/**
 * The 4-connected components of a map of dark pixels that come within `reach` pixels of its edge.
 * They are erased from the map on the way.
 */
export function takeMarks(dark: Uint8Array, width: number, reach = width): Mark[] {
  const height = dark.length / width
  const marks: Mark[] = []
  if (reach >= width) {
    // Most pixels are paper.
    for (let at = dark.indexOf(1); at >= 0; at = dark.indexOf(1, at + 1))
      marks.push(floodFill(dark, width, at))
    return marks
  }
  for (let y = 0; y < height; y++) {
    const isEdgeRow = y < reach || y >= height - reach
    for (let x = 0; x < width; x++)
      if (dark[y * width + x] && (isEdgeRow || x < reach || x >= width - reach))
        marks.push(floodFill(dark, width, y * width + x))
  }
  return marks
}

/**
 * Erases the component with this pixel, and hands over each run of its pixels before. Filling span by span, a
 * large dark area needs only a short stack.
 */
export function floodFill(
  dark: Uint8Array,
  width: number,
  seed: number,
  take?: (from: number, to: number) => void
): Mark {
  let [left, right, top, bottom, area] = [width, 0, dark.length, 0, 0]
  const stack = [seed]
  for (let pixel = stack.pop(); pixel !== undefined; pixel = stack.pop()) {
    if (!dark[pixel]) continue
    const y = Math.floor(pixel / width)
    const row = y * width
    let [from, to] = [pixel, pixel + 1]
    while (from > row && dark[from - 1]) from--
    while (to < row + width && dark[to]) to++
    take?.(from, to)
    for (let at = from; at < to; at++) dark[at] = 0
    area += to - from
    left = Math.min(left, from - row)
    right = Math.max(right, to - row)
    top = Math.min(top, y)
    bottom = Math.max(bottom, y + 1)
    for (const step of [-width, width]) {
      if (row + step < 0 || row + step >= dark.length) continue
      for (let at = from + step; at < to + step; at++)
        if (dark[at] && (at === from + step || !dark[at - 1])) stack.push(at)
    }
  }
  return { x: left, y: top, w: right - left, h: bottom - top, area }
}
