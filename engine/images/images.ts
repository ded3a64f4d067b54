// Image objects on a page: adding, replacing, reading and listing them.

import { IDENTITY, invert, multiply } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import type { AddImageSpec, ImageInfo, ImagePixels } from '../content/content-types'
import { type LoadedPage, moveObject, objectsAt, objectsOf } from '../content/loaded-page'
import { fillOf, lastFilterOf, matrixOf, pixelSizeOf } from '../content/objects/object-reading'
import { addToPage, editPage, withPage } from '../content/page-edit'
import { alphaOf, frameMatrix } from '../content/placing'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import { uprightMatrix } from './exif-orientation'

type PagePointers = Pick<LoadedPage, 'docPtr' | 'pagePtr'>
type Bytes = Uint8Array | ArrayBuffer

export function addImage(doc: OpenDocument, page: number, spec: AddImageSpec): true {
  const { engine } = doc
  const { m, mem } = engine
  const frame = frameMatrix(doc.geo(page), spec.rect, spec.angle)
  const matrix = multiply(uprightMatrix(new Uint8Array(spec.data)), frame)
  addToPage(doc, page, spec, inserter => {
    const image = newImageObject(engine, inserter.docPtr, spec.data, spec.mime)
    mem.withF32(matrix, ptr => m.FPDFPageObj_SetMatrix(image, ptr))
    setOpacity(engine, image, spec.opacity)
    inserter.add(image)
  })
  return true
}

/** Sets the constant alpha of an image or form object. */
export function setOpacity({ m }: PdfEngine, object: number, opacity: number | undefined): void {
  if (opacity !== undefined && opacity < 1)
    m.FPDFPageObj_SetFillColor(object, 0, 0, 0, alphaOf(opacity))
}

export function newImageObject(
  engine: PdfEngine,
  docPtr: number,
  data: Bytes,
  mime: string
): number {
  const image = engine.m.FPDFPageObj_NewImageObj(docPtr)
  // PDFium takes any bytes without complaint; an image that it couldn't read has no size.
  if (
    setImageData(engine, image, data, mime) &&
    pixelSizeOf(engine, image)?.every(side => side > 0)
  )
    return image
  engine.m.FPDFPageObj_Destroy(image)
  throw new Error('Vellumora could not read that picture.')
}

function setImageData({ m, mem }: PdfEngine, image: number, data: Bytes, mime: string): boolean {
  const bytes = new Uint8Array(data)
  const set = mime.includes('png') ? m.EPDFImageObj_SetPng : m.EPDFImageObj_SetJpeg
  return mem.withBytes(bytes, ptr => set(0, 0, image, ptr, bytes.length))
}

/** Replaces an image, stretching the new one to the old one's frame. */
export function replaceImage(
  doc: OpenDocument,
  page: number,
  k: number,
  bytes: Bytes,
  mime: string
): true {
  const { engine } = doc
  editPage(doc, page, ctx => {
    const [image] = objectsAt(engine, ctx, [k])
    if (!image || engine.m.FPDFPageObj_GetType(image) !== OBJECT.image)
      throw new Error('That is not a picture.')
    replaceImageData(engine, ctx, image, bytes, mime)
    const turn = uprightMatrix(new Uint8Array(bytes))
    if (turn === IDENTITY) return
    const matrix = matrixOf(engine, image)
    moveObject(engine, ctx, image, multiply(invert(matrix), multiply(turn, matrix)))
  })
  return true
}

function replaceImageData(
  engine: PdfEngine,
  { docPtr, edits }: LoadedPage,
  image: number,
  bytes: Bytes,
  mime: string
): void {
  // Bytes that are no image would leave the old one in place without a word, so try them first.
  engine.m.FPDFPageObj_Destroy(newImageObject(engine, docPtr, bytes, mime))
  setImageData(engine, image, bytes, mime)
  edits?.redrawn.set(image, image)
}

/** An image's own pixels, whatever its matrix and opacity on the page. */
export function imagePixels(doc: OpenDocument, page: number, k: number): ImagePixels | null {
  return withImage(doc, page, k, (ctx, image) => readPixels(doc.engine, ctx, image))
}

/** A JPEG image as the file it is, any other as pixels. */
export function fileOfImage(engine: PdfEngine, page: LoadedPage, image: number) {
  const jpeg = hasTransparency(engine, page, image) ? null : jpegOf(engine, image)
  return jpeg ? { jpeg } : readPixels(engine, page, image)
}

/** Runs `read` on an image object; null when object `k` is not an image. */
export function withImage<T>(
  doc: OpenDocument,
  page: number,
  k: number,
  read: (page: LoadedPage, image: number) => T
): T | null {
  return withPage(doc, page, ctx => {
    const [image] = objectsAt(doc.engine, ctx, [k])
    if (!image || doc.engine.m.FPDFPageObj_GetType(image) !== OBJECT.image) return null
    return read(ctx, image)
  })
}

/** The JPEG file that an image consists of, if it does. */
function jpegOf(engine: PdfEngine, image: number): Uint8Array | null {
  if (lastFilterOf(engine, image) !== 'DCTDecode') return null
  const { m, mem } = engine
  const size = m.FPDFImageObj_GetImageDataDecoded(image, 0, 0)
  if (size < 4) return null
  const bytes = mem.with(size, ptr => {
    m.FPDFImageObj_GetImageDataDecoded(image, ptr, size)
    return mem.read(ptr, size)
  })
  return bytes[0] === 255 && bytes[1] === 216 ? bytes : null
}

export function readPixels(
  engine: PdfEngine,
  page: PagePointers,
  image: number
): ImagePixels | null {
  const [w, h] = pixelSizeOf(engine, image) ?? [0, 0]
  const masked = hasTransparency(engine, page, image) ? renderedAt(engine, page, image, w, h) : null
  return masked ?? readUnmasked(engine, image)
}

/** The pixels without the image's masks. */
export function readUnmasked(engine: PdfEngine, image: number): ImagePixels | null {
  return takeBitmap(engine, engine.m.FPDFImageObj_GetBitmap(image))
}

/** Enough pixels a side to notice the transparent corners of a large image. */
const PROBE_SIZE_PX = 512

/** Whether a mask makes any pixel transparent. PDFium's own answer ignores soft masks. */
export function hasTransparency(engine: PdfEngine, page: PagePointers, image: number): boolean {
  const [w, h] = pixelSizeOf(engine, image) ?? [0, 0]
  if (!w || !h) return false
  return !!renderedAt(engine, page, image, Math.min(w, PROBE_SIZE_PX), Math.min(h, PROBE_SIZE_PX))
    ?.alpha
}

/** The image with its masks, drawn upright and opaque at this size. */
export function renderedAt(
  engine: PdfEngine,
  page: PagePointers,
  image: number,
  w: number,
  h: number
): ImagePixels | null {
  const { m, mem } = engine
  const matrix = matrixOf(engine, image)
  const fill = fillOf(engine, image) ?? [0, 0, 0, 255]
  try {
    mem.withF32([w, 0, 0, h, 0, 0], ptr => m.FPDFPageObj_SetMatrix(image, ptr))
    m.FPDFPageObj_SetFillColor(image, fill[0], fill[1], fill[2], 255)
    return takeBitmap(engine, m.FPDFImageObj_GetRenderedBitmap(page.docPtr, page.pagePtr, image))
  } finally {
    m.FPDFPageObj_SetFillColor(image, ...fill)
    mem.withF32(matrix, ptr => m.FPDFPageObj_SetMatrix(image, ptr))
  }
}

/** PDFium's FPDFBitmap_* formats. */
const GRAY = 1
const BGR = 2
const BGRA = 4

/** Turns a PDFium bitmap into RGBA and frees it. */
function takeBitmap({ m }: PdfEngine, bitmap: number): ImagePixels | null {
  if (!bitmap) return null
  try {
    const w = m.FPDFBitmap_GetWidth(bitmap)
    const h = m.FPDFBitmap_GetHeight(bitmap)
    const stride = m.FPDFBitmap_GetStride(bitmap)
    const format = m.FPDFBitmap_GetFormat(bitmap)
    const buffer = m.FPDFBitmap_GetBuffer(bitmap)
    const source = m.pdfium.HEAPU8.subarray(buffer, buffer + stride * h)
    const step = format === GRAY ? 1 : format === BGR ? 3 : 4
    const data = new Uint8Array(w * h * 4)
    let alpha = false
    for (let y = 0, to = 0; y < h; y++)
      for (let x = 0, from = y * stride; x < w; x++, from += step, to += 4) {
        data[to] = source[format === GRAY ? from : from + 2]
        data[to + 1] = source[format === GRAY ? from : from + 1]
        data[to + 2] = source[from]
        data[to + 3] = format === BGRA ? source[from + 3] : 255
        if (data[to + 3] < 255) alpha = true
      }
    return { w, h, data, alpha }
  } finally {
    m.FPDFBitmap_Destroy(bitmap)
  }
}

/** Every image of a page. */
export function imagesOn(doc: OpenDocument, page: number): ImageInfo[] {
  const { engine } = doc
  return withPage(doc, page, ctx =>
    objectsOf(engine, ctx).flatMap((object, k) => {
      if (engine.m.FPDFPageObj_GetType(object) !== OBJECT.image) return []
      const px = pixelSizeOf(engine, object) ?? [0, 0]
      // Along the image's own edge: its box is no measure when it is turned.
      const [a, b] = matrixOf(engine, object)
      const width = Math.hypot(a, b)
      const ppi = width ? px[0] / (width / 72) : 0
      return [{ page, k, px, ppi, filter: lastFilterOf(engine, object) } satisfies ImageInfo]
    })
  )
}
