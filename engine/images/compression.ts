// Making a document smaller: images are downsampled to a target resolution and recompressed as
// JPEG.
import type { ImagePixels } from '../content/content-types'
import { ContentWalker, decodedOrNull, resourceOf } from '../content/content-walker'
import { editDocument, readableFile } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pageNumbers } from '../pages/page-order'
import type { PdfEngine } from '../pdf-engine'
import { downsample } from './downsampling'
import {
  type ImageStream,
  ImageXObjects,
  imageXObject,
  isStencilMask,
  newImageStream,
  storedSize,
  withLoneImage
} from './image-xobjects'
import { imagePixels, imagesOn, readPixels, replaceImage, withImage } from './images'

interface CompressResult {
  /** How many images were looked at. */
  images: number
  /** The bytes that the new images take less than their old pixels would. */
  saved: number
}

interface Candidate {
  px: number[]
  /** Where it is drawn largest. */
  ppi: number
  filter: string
  /** The length of its encoded stream. */
  size: number
  pixels(): ImagePixels | null
  put(made: ImageStream): void
}

const IMAGE_CODEC = /DCT|JPX|CCITT|JBIG2/
/** Smaller images aren't worth the work. */
const MIN_PIXELS = 4096
/** JPEGs up to this many times the wanted resolution only gain from a lower quality. */
const CLOSE = 1.1
const GOOD_QUALITY = 0.8
/** Bytes a pixel from which such a JPEG isn't worth another loss. */
const TOO_LARGE = 0.25

/** Reports its progress before each image. Only ending its engine calls it off. */
export async function compress(
  doc: OpenDocument,
  maxPpi: number,
  quality: number,
  progress?: number
): Promise<CompressResult> {
  const { engine } = doc
  const file = readableFile(doc)
  const { resolutions, pagesWithInline } = imageUses(file, pageNumbers(doc))
  const exchanged = new Map<number, ImageStream>()
  const xobjects = [...resolutions].flatMap(([num, ppi]): Candidate[] => {
    const image = imageXObject(file, new Ref(num))
    if (!image || isStencilMask(file, image.dict)) return []
    const { dict, data } = image
    const filter = String(file.items(dict.get('Filter')).map(name => file.resolve(name)))
    // PDFium shows damaged samples as black, other programs as white or not at all.
    const isSound = () =>
      IMAGE_CODEC.test(filter) || !!decodedOrNull(file, { value: dict, data })?.length
    const pixels = () =>
      isSound()
        ? withLoneImage(engine, file, dict, data, (page, object) =>
            readPixels(engine, page, object)
          )
        : null
    const put = (made: ImageStream) => exchanged.set(num, made)
    return [{ px: pixelSize(file, new Ref(num)), ppi, filter, size: data.length, pixels, put }]
  })
  const images = [...xobjects, ...inlineImages(doc, pagesWithInline)]

  let saved = 0
  for (const [i, image] of images.entries()) {
    if (progress) engine.onProgress({ progress, done: i + 1, total: images.length })
    const made = await recompress(engine, image, maxPpi, quality)
    if (!made) continue
    image.put(made)
    saved += image.px[0] * image.px[1] * 3 - made.data.length
  }
  // In place: a copy would leave the old stream to whatever else lists it.
  const exchange = (edited: EditedFile) => {
    for (const [num, made] of exchanged) edited.set(num, ...newImageStream(edited, num, made))
  }
  editDocument(doc, exchange, true)
  return { images: images.length, saved }
}

function pixelSize(file: EditedFile, image: Ref): number[] {
  return ['Width', 'Height'].map(key => Number(file.resolve(file.dict(image).get(key))) || 0)
}

/**
 * The lowest resolution at which each image XObject is painted, by object number. Images in masks,
 * glyphs and appearance streams are left out: their size on the page isn't known.
 */
function imageUses(file: EditedFile, pages: number[]) {
  const resolutions = new Map<number, number>()
  const kept = new Set<number>()
  const pagesWithInline = new Set<number>()
  let [page, unit, isInAnnots] = [0, 1, false]
  const walker = new ContentWalker(file, {
    annots() {
      isInAnnots = true
      return true
    },
    operation(scanner, { ctm: [a, b, c, d] }, content) {
      if (scanner.op === 'BI' && content.kind === 'page') pagesWithInline.add(page)
      const image = scanner.op === 'Do' && resourceOf(file, content, 'XObject', scanner.operand())
      if (!(image instanceof Ref) || file.dict(image).get('Subtype') !== '/Image') return
      if (isInAnnots || content.inMask || content.kind === 'glyph') kept.add(image.num)
      for (const mask of ['SMask', 'Mask'].map(key => file.dict(image).get(key)))
        if (mask instanceof Ref) kept.add(mask.num)
      const [w, h] = pixelSize(file, image)
      const ppi = (72 / unit) * Math.min(w / Math.hypot(a, b), h / Math.hypot(c, d))
      if (ppi < (resolutions.get(image.num) ?? Number.POSITIVE_INFINITY))
        resolutions.set(image.num, ppi)
    }
  })
  for (const [index, num] of pages.entries()) {
    page = index
    unit = Number(file.resolve(file.dict(new Ref(num)).get('UserUnit'))) || 1
    isInAnnots = false
    walker.page(new Ref(num))
  }
  for (const num of kept) resolutions.delete(num)
  return { resolutions, pagesWithInline }
}

function inlineImages(doc: OpenDocument, pages: Set<number>): Candidate[] {
  const stored = new ImageXObjects(doc)
  return [...pages]
    .flatMap(page => imagesOn(doc, page))
    .flatMap(({ page, k, px, ppi, filter }) => {
      const inlineSize = (_: unknown, image: number) =>
        stored.numberOf(page, image) ? 0 : storedSize(doc.engine, image)
      const size = px[0] * px[1] >= MIN_PIXELS && withImage(doc, page, k, inlineSize)
      const pixels = () => imagePixels(doc, page, k)
      const put = ({ data }: ImageStream) => replaceImage(doc, page, k, data, 'image/jpeg')
      return size ? [{ px, ppi, filter, size, pixels, put }] : []
    })
}

/** The image as a new JPEG; null when it is better left as it is. */
async function recompress(
  engine: PdfEngine,
  { px, ppi, filter, size, pixels: read }: Candidate,
  maxPpi: number,
  quality: number
): Promise<ImageStream | null> {
  const isCloseJpeg = filter.includes('DCT') && ppi <= CLOSE * maxPpi
  if (px[0] * px[1] < MIN_PIXELS || (isCloseJpeg && quality >= GOOD_QUALITY)) return null
  const pixels = read()
  if (!pixels || pixels.alpha) return null
  const scale = Math.min(1, maxPpi / ppi)
  const [w, h] = px.map(side => Math.max(1, Math.round(side * scale)))
  // A canvas refuses very large pictures.
  const data = await engine
    .encodePicture(downsample(pixels, w, h), 'image/jpeg', quality)
    .catch(() => null)
  const limit = isCloseJpeg ? Math.min(size, TOO_LARGE * px[0] * px[1]) : size
  if (!data || data.length >= limit) return null
  return { w, h, colorSpace: '/DeviceRGB', filter: '/DCTDecode', data }
}
