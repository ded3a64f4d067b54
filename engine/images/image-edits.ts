// Changing the pixels of an image object: brightness and contrast, and cropping.
import { invert, type Matrix, multiply } from '../../common/matrix'
import type { ImagePixels } from '../content/content-types'
import { moveObject, objectsAt } from '../content/loaded-page'
import { pageMatrix } from '../content/objects/object-edits'
import { lastFilterOf, matrixOf } from '../content/objects/object-reading'
import { editPage } from '../content/page-edit'
import type { OpenDocument } from '../open-document'
import { purgingOriginals, swapPixels } from './image-swap'
import { imagePixels, replaceImage, withImage } from './images'

/** The shares of an image that are cut off at its left, top, right and bottom, as the page shows it. */
export interface ImageCut {
  l: number
  t: number
  r: number
  b: number
}

/** How the rows and columns of an image lie on the page, to the nearest quarter turn. */
interface ImageLie {
  /** Its rows run up or down the page. */
  transposed: boolean
  /** Mirrored across and down the page, after transposing. */
  flipX: boolean
  flipY: boolean
}

const JPEG_QUALITY = 0.92

export function imageLie(doc: OpenDocument, page: number, k: number): ImageLie {
  const matrix = withImage(doc, page, k, (_, image) => matrixOf(doc.engine, image))
  if (!matrix) throw new Error('That is not a picture.')
  // Image space has its first row at the top, where y is 1 (ISO 32000-1, 8.9.4).
  const [a, b, c, d] = multiply(matrix, invert(pageMatrix(doc.geo(page))))
  return Math.abs(b) > Math.abs(a)
    ? { transposed: true, flipX: c > 0, flipY: b < 0 }
    : { transposed: false, flipX: a < 0, flipY: d > 0 }
}

/** An image's own pixels as a PNG file; null when they can't be decoded. */
export async function imagePng(doc: OpenDocument, page: number, k: number) {
  const pixels = imagePixels(doc, page, k)
  return pixels && doc.engine.encodePicture(pixels, 'image/png', 1)
}

/** Brightness and contrast go from -100 to 100. */
export async function adjustImage(
  doc: OpenDocument,
  page: number,
  k: number,
  brightness: number,
  contrast: number
): Promise<true> {
  const pixels = changeablePixels(doc, page, k)
  const levels = Uint8ClampedArray.from(
    { length: 256 },
    (_, level) => ((level - 128) * (100 + contrast)) / 100 + 128 + brightness * 2.55
  )
  const { data } = pixels
  for (let at = 0; at < data.length; at++) if ((at & 3) !== 3) data[at] = levels[data[at]]
  await putPixels(doc, page, k, pixels)
  return true
}

/** Removes the cut-off pixels. The others stay where they are, however the image is turned. */
export async function cropImage(
  doc: OpenDocument,
  page: number,
  k: number,
  cut: ImageCut
): Promise<true> {
  const { engine } = doc
  const { w, h, data } = changeablePixels(doc, page, k)
  const { l, t, r, b } = inImageSpace(cut, imageLie(doc, page, k))
  const [x0, x1, y0, y1] = [w * l, w * (1 - r), h * t, h * (1 - b)].map(Math.round)
  const [keptW, keptH] = [x1 - x0, y1 - y0]
  if (keptW < 2 || keptH < 2) throw new Error('That would leave nothing of the picture.')
  const kept = new Uint8Array(keptW * keptH * 4)
  for (let y = y0; y < y1; y++)
    kept.set(data.subarray((y * w + x0) * 4, (y * w + x1) * 4), (y - y0) * keptW * 4)
  const alpha = kept.some((value, at) => (at & 3) === 3 && value < 255)
  const pixels = { w: keptW, h: keptH, data: kept, alpha }
  const keptPart: Matrix = [keptW / w, 0, 0, keptH / h, x0 / w, 1 - y1 / h]
  await putPixels(doc, page, k, pixels)
  editPage(doc, page, ctx => {
    const [image] = objectsAt(engine, ctx, [k])
    const matrix = matrixOf(engine, image)
    moveObject(engine, ctx, image, multiply(invert(matrix), multiply(keptPart, matrix)), true)
  })
  return true
}

function inImageSpace(cut: ImageCut, { transposed, flipX, flipY }: ImageLie): ImageCut {
  const [l, r] = flipX ? [cut.r, cut.l] : [cut.l, cut.r]
  const [t, b] = flipY ? [cut.b, cut.t] : [cut.t, cut.b]
  return transposed ? { l: t, t: l, r: b, b: r } : { l, t, r, b }
}

function changeablePixels(doc: OpenDocument, page: number, k: number): ImagePixels {
  const pixels = imagePixels(doc, page, k)
  if (!pixels) throw new Error('Vellumora cannot change this kind of picture.')
  return pixels
}

/** An opaque photograph becomes a JPEG again; what was stored without loss stays so. */
async function putPixels(
  doc: OpenDocument,
  page: number,
  k: number,
  pixels: ImagePixels
): Promise<void> {
  const filter = withImage(doc, page, k, (_, image) => lastFilterOf(doc.engine, image))
  const isLossy = filter === 'DCTDecode' || filter === 'JPXDecode'
  const mime = isLossy && !pixels.alpha ? 'image/jpeg' : 'image/png'
  await purgingOriginals(doc, page, async () => {
    if (!isLossy && !pixels.alpha && swapPixels(doc, page, k, pixels)) return
    replaceImage(doc, page, k, await doc.engine.encodePicture(pixels, mime, JPEG_QUALITY), mime)
  })
}
