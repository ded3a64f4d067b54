// PDFium keeps the images of every loaded page decoded, and the engine's memory never shrinks again: ten pages of a
// scan that somebody has turned over would fill it with hundreds of megabytes for as long as their tab is open.
import { OBJECT } from '../../common/page-objects'
import { objectsOf, objectsOfForm } from '../content/loaded-page'
import { pixelSizeOf } from '../content/objects/object-reading'
import type { CachedPage, PageCache } from '../pages/page-cache'
import type { PdfEngine } from '../pdf-engine'

/** One page of A4 has 9 million pixels at 300 dpi. */
const MOST_PIXELS = 10_000_000
/** Forms may contain each other. */
const DEEPEST = 3

const counted = new WeakMap<CachedPage, number>()

/** Before a page is drawn: closes others, the oldest first, while their images together are too large. */
export function dropDecodedImages(engine: PdfEngine, { loaded }: PageCache, drawn: number) {
  const others = loaded.map(page => ({
    page,
    pixels: page.pageIdx === drawn ? 0 : pixelsOf(engine, page)
  }))
  let sum = 0
  for (const { pixels } of others) sum += pixels
  for (const { page, pixels } of others) {
    if (sum <= MOST_PIXELS) return
    if (!pixels || page.isInUse) continue
    sum -= pixels
    page.close()
  }
}

function pixelsOf(engine: PdfEngine, page: CachedPage): number {
  const known = counted.get(page)
  if (known !== undefined) return known
  const pixels = pixelsIn(engine, objectsOf(engine, page), DEEPEST)
  counted.set(page, pixels)
  return pixels
}

function pixelsIn(engine: PdfEngine, objects: number[], depth: number): number {
  let pixels = 0
  for (const object of objects) {
    const type = engine.m.FPDFPageObj_GetType(object)
    if (type === OBJECT.image) {
      const [w, h] = pixelSizeOf(engine, object) ?? [0, 0]
      pixels += w * h
    } else if (type === OBJECT.form && depth)
      pixels += pixelsIn(engine, objectsOfForm(engine, object), depth - 1)
  }
  return pixels
}
