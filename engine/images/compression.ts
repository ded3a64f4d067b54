// Making a document smaller: images are downsampled to a target resolution and recompressed as
// JPEG.
import type { ImageInfo } from '../content/content-types'
import type { EngineHost } from '../host'
import { pacer } from '../pacing'
import { downsample } from './downsampling'
import { type ImageStream, ImageXObjects, replaceImageStreams, storedSize } from './image-xobjects'
import { imageList, imagePixels, replaceImage, withImage } from './images'

interface CompressResult {
  /** How many images the document shows. */
  images: number
  /** The bytes that the new images take less than their old pixels would. */
  saved: number
}

/** Smaller images aren't worth the work. */
const MIN_PIXELS = 4096
/** JPEGs up to this many times the wanted resolution only gain from a lower quality. */
const CLOSE = 1.1
const GOOD_QUALITY = 0.8
/** Bytes a pixel from which such a JPEG isn't worth another loss. */
const TOO_LARGE = 0.25

/** Reports its progress before each image. */
export async function compress(
  host: EngineHost,
  id: string,
  maxPpi: number,
  quality: number,
  progress?: number
): Promise<CompressResult> {
  const pace = pacer(host, id)
  const images = imageList(host, id)
  const stored = new ImageXObjects(host, id)
  const numbers = images.map(({ page, k, px: [w, h] }) =>
    w * h < MIN_PIXELS
      ? null
      : withImage(host, id, page, k, (_, image) => stored.numberOf(page, image))
  )
  // An image drawn several times must keep enough resolution where it is drawn largest.
  const lowest = new Map<number, number>()
  images.forEach(({ ppi }, i) => {
    const num = numbers[i]
    if (num) lowest.set(num, Math.min(ppi, lowest.get(num) ?? ppi))
  })

  const done = new Set<number>()
  const exchanged = new Map<number, ImageStream>()
  let saved = 0
  for (const [i, image] of images.entries()) {
    if (progress) host.onProgress({ progress, done: i + 1, total: images.length })
    await pace(i, images.length)
    const num = numbers[i]
    if (num && done.has(num)) continue
    if (num) done.add(num)
    const ppi = num ? lowest.get(num)! : image.ppi
    const made = await recompress(host, id, { ...image, ppi }, maxPpi, quality)
    if (!made) continue
    if (num) exchanged.set(num, made)
    else replaceImage(host, id, image.page, image.k, made.data, 'image/jpeg')
    saved += image.px[0] * image.px[1] * 3 - made.data.length
  }
  replaceImageStreams(host, id, host.st(id).pages.keys(), exchanged)
  return { images: images.length, saved }
}

/** The image as a new JPEG; null when it is better left as it is. */
async function recompress(
  host: EngineHost,
  id: string,
  { page, k, px, ppi, filter }: ImageInfo,
  maxPpi: number,
  quality: number
): Promise<ImageStream | null> {
  const isCloseJpeg = filter.includes('DCT') && ppi <= CLOSE * maxPpi
  if (px[0] * px[1] < MIN_PIXELS || (isCloseJpeg && quality >= GOOD_QUALITY)) return null
  const pixels = imagePixels(host, id, page, k)
  if (!pixels || pixels.alpha) return null
  const scale = Math.min(1, maxPpi / ppi)
  const [w, h] = px.map(side => Math.max(1, Math.round(side * scale)))
  const data = await host.encodePicture(downsample(pixels, w, h), 'image/jpeg', quality)
  const size = withImage(host, id, page, k, (_, image) => storedSize(host, image)) ?? 0
  const limit = isCloseJpeg ? Math.min(size, TOO_LARGE * px[0] * px[1]) : size
  return data.length < limit ? { w, h, colorSpace: '/DeviceRGB', filter: '/DCTDecode', data } : null
}
