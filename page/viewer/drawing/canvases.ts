// The way of a page's pixels from the engine onto a canvas. Memory that is fresh from the system costs
// ten times as much as drawing a page of text, so buffers and canvases are used again while pages are
// being drawn, and given back soon after the last one.
import type { RenderOptions } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import type { PageCanvas } from '../../core/document/doc-view'
import { freeBytes } from '../../core/free-bytes'

/** One for each picture that can be on its way: the queue's two, and a detail tile. */
const SPARE_BUFFERS = 3
const SPARE_CANVASES = 2
/** A smaller canvas is cheap to make, and would push out one that is worth keeping. */
const WORTH_KEEPING_PX = 300_000
const IDLE_MS = 5000

const spareBuffers: ArrayBuffer[] = []
const spareCanvases: HTMLCanvasElement[] = []
let idle: ReturnType<typeof setTimeout> | undefined

/** Renders a page and answers what `take` makes of its pixels, which last only until it returns. */
export async function withPixels<Result>(
  doc: Doc,
  page: number,
  options: RenderOptions,
  take: (pixels: ImageData) => Result
): Promise<Result> {
  const lent = spareBuffers.splice(-1)
  const { engine, id } = doc
  const { w, h, buffer } = await engine.callT('renderInto', lent, id, page, options, lent[0])
  try {
    return take(new ImageData(new Uint8ClampedArray(buffer, 0, w * h * 4), w, h))
  } finally {
    spareBuffers.push(buffer)
    trimSpares(SPARE_BUFFERS, SPARE_CANVASES)
  }
}

/** Makes a canvas show these pixels. It keeps its memory when it has their size already. */
export function putPixels(canvas: HTMLCanvasElement, pixels: ImageData): void {
  if (canvas.width !== pixels.width) canvas.width = pixels.width
  if (canvas.height !== pixels.height) canvas.height = pixels.height
  // Opaque, so that the screen needs no blending.
  canvas.getContext('2d', { alpha: false })!.putImageData(pixels, 0, 0)
}

/** A canvas that shows these pixels. Once closed, it may show another page: close it only once. */
export function pageCanvas(pixels: ImageData): PageCanvas {
  const { width, height } = pixels
  const at = spareCanvases.findLastIndex(spare => spare.width === width && spare.height === height)
  const canvas = at < 0 ? document.createElement('canvas') : spareCanvases.splice(at, 1)[0]!
  putPixels(canvas, pixels)
  const close = () => {
    canvas.remove()
    if (width * height < WORTH_KEEPING_PX) freeCanvas(canvas)
    else spareCanvases.push(canvas)
    trimSpares(SPARE_BUFFERS, SPARE_CANVASES)
  }
  return Object.assign(canvas, { close })
}

/** Gives a canvas's memory back now, not when the garbage collector comes by. */
export function freeCanvas(canvas: HTMLCanvasElement): void {
  canvas.width = canvas.height = 0
}

function trimSpares(buffers: number, canvases: number): void {
  while (spareBuffers.length > buffers) freeBytes(new Uint8Array(spareBuffers.shift()!))
  while (spareCanvases.length > canvases) freeCanvas(spareCanvases.shift()!)
  clearTimeout(idle)
  if (spareBuffers.length || spareCanvases.length) idle = setTimeout(trimSpares, IDLE_MS, 0, 0)
}
