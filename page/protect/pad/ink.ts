// The pixels of a hand signature: taking the paper away from a picture, and cutting it to its ink.
import type { Rect } from '../../../engine/types'
import { dataUrlBytes, decodePicture } from '../../core/files/pictures'
import type { SavedSignature } from '../../core/settings'
import { clamp } from '../../core/util'

type Pixels = Pick<ImageData, 'width' | 'height' | 'data'>

const FAINTEST_INK = 8
const MARGIN_PX = 6
/** The settings hold the picture, and this is over 1,000 dpi at its usual size. */
const TALLEST_PX = 600
const WIDEST_PICTURE_PX = 1600
/** Luminances: lighter is paper, darker is solid ink. */
const [PAPER, INK] = [215, 150]

export function blankCanvas(widthPx: number, heightPx: number): CanvasRenderingContext2D {
  const canvas = Object.assign(document.createElement('canvas'), {
    width: Math.max(1, Math.round(widthPx)),
    height: Math.max(1, Math.round(heightPx))
  })
  const context = canvas.getContext('2d', { willReadFrequently: true })!
  context.imageSmoothingQuality = 'high'
  return context
}

const pixelsIn = (canvas: HTMLCanvasElement) =>
  canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height)

/** A picture file on a canvas, made smaller if it is very wide. */
export async function pictureCanvas(
  bytes: Uint8Array,
  widestPx = WIDEST_PICTURE_PX
): Promise<HTMLCanvasElement> {
  const bitmap = await decodePicture(bytes)
  const scale = Math.min(1, widestPx / bitmap.width)
  const context = blankCanvas(bitmap.width * scale, bitmap.height * scale)
  context.drawImage(bitmap, 0, 0, context.canvas.width, context.canvas.height)
  bitmap.close()
  return context.canvas
}

export async function pixelsOf(dataUrl: string): Promise<Pixels> {
  return pixelsIn(await pictureCanvas(dataUrlBytes(dataUrl)))
}

export function withoutPaper(picture: HTMLCanvasElement): HTMLCanvasElement {
  const pixels = pixelsIn(picture)
  removePaper(pixels.data)
  const context = blankCanvas(picture.width, picture.height)
  context.putImageData(pixels, 0, 0)
  return context.canvas
}

const luminance = (rgba: Uint8ClampedArray, at: number) =>
  0.3 * rgba[at] + 0.59 * rgba[at + 1] + 0.11 * rgba[at + 2]

export function removePaper(rgba: Uint8ClampedArray): void {
  const level = paperLevel(rgba)
  // In a photo the paper is grey, and would stay as a veil around the ink.
  const [paper, ink] = level > PAPER ? [PAPER, INK] : [level - 25, Math.max(0, level - 70)]
  for (let at = 0; at < rgba.length; at += 4) {
    const cover = clamp((paper - luminance(rgba, at)) / Math.max(1, paper - ink), 0, 1)
    rgba[at + 3] = Math.min(rgba[at + 3], Math.round(cover * 255))
  }
}

/** The median luminance: most of a signature's picture is paper. What is transparent counts as white. */
function paperLevel(rgba: Uint8ClampedArray): number {
  const counts = new Uint32Array(256)
  for (let at = 0; at < rgba.length; at += 4)
    counts[rgba[at + 3] < 128 ? 255 : Math.round(luminance(rgba, at))]++
  let level = 255
  for (let seen = counts[level]; level > 0 && seen <= rgba.length / 8; ) seen += counts[--level]
  return level
}

/** The box around the ink, with a margin; null when there is none. */
export function inkBox({ width, height, data }: Pixels): Rect | null {
  let [left, top, right, bottom] = [width, height, -1, -1]
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) {
      if (data[4 * (y * width + x) + 3] <= FAINTEST_INK) continue
      left = Math.min(left, x)
      right = Math.max(right, x)
      top = Math.min(top, y)
      bottom = y
    }
  if (right < 0) return null
  const [x, y] = [Math.max(0, left - MARGIN_PX), Math.max(0, top - MARGIN_PX)]
  const w = Math.min(width, right + 1 + MARGIN_PX) - x
  return { x, y, w, h: Math.min(height, bottom + 1 + MARGIN_PX) - y }
}

/** The ink as a PNG that is `h` points high; null when there is none. */
export function trimInkCanvas(
  canvas: HTMLCanvasElement,
  h: number
): Pick<SavedSignature, 'data' | 'w' | 'h'> | null {
  const box = inkBox(pixelsIn(canvas))
  if (!box) return null
  const scale = Math.min(1, TALLEST_PX / box.h)
  const context = blankCanvas(box.w * scale, box.h * scale)
  const { width, height } = context.canvas
  context.drawImage(canvas, box.x, box.y, box.w, box.h, 0, 0, width, height)
  return { data: context.canvas.toDataURL(), w: Math.round((10 * h * box.w) / box.h) / 10, h }
}
