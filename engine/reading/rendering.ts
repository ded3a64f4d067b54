// Rendering pages: to RGBA pixels, to ImageBitmaps, or to image files.

import { OBJECT } from '../../common/page-objects'
import { annotsAboveFields } from '../annots/annots-above-fields'
import { withAnnots, withHidden, withLayers } from '../annots/layered-annots'
import { dropSpoilt, objectsOf, objectsOfForm } from '../content/loaded-page'
import { isActive } from '../content/objects/object-reading'
import { drawnFields } from '../fields/drawn-fields'
import { withForm } from '../fields/form-session'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import { release } from '../transfer'
import type { EncodedPage, PageBitmap, PagePixels, Rect, RenderOptions } from '../types'
import { toImageData } from './canvas'
import { dropDecodedImages } from './decoded-images'
import { hasWidgets, withBarePage } from './hard-pages'

/** PDFium's render flags. */
export const ANNOTATIONS = 1
export const RGBA = 16
export const PRINTING = 0x800

/** Annotation flags (ISO 32000-1, 12.5.3): Hidden and NoView. */
const UNSEEN = 2 | 32
export const NORMAL_APPEARANCE = 0

export const BGRA_FORMAT = 4
const GRAY_FORMAT = 1
export const MATRIX_BYTES = 24

/** Takes an image whose pixels lie in PDFium's memory only until it returns. */
type Take<T> = (image: PagePixels) => T

export function render(doc: OpenDocument, page: number, options: RenderOptions): PagePixels {
  return draw(doc, page, options, copied)
}

function draw<T>(doc: OpenDocument, page: number, options: RenderOptions, take: Take<T>): T {
  doc.page(page)
  const showText = options.hideText ? hideObjects(doc, page) : undefined
  try {
    return drawPage(doc, page, options, take)
  } finally {
    showText?.()
  }
}

function drawPage<T>(doc: OpenDocument, page: number, options: RenderOptions, take: Take<T>): T {
  const { engine, hardPages } = doc
  const { m } = engine
  const { w: pageW, h: pageH } = doc.geo(page)
  const scale = Math.max(0.01, options.scale || 0)
  const { rect: area = { x: 0, y: 0, w: pageW, h: pageH }, transparent } = options
  const flags = RGBA | (options.annots ? ANNOTATIONS : 0)
  const mayBeHard = !transparent && !options.hideText
  if (mayBeHard && hardPages.has(doc, page)) {
    const drawn = drawOnContent(doc, page, { area, scale }, flags, take)
    if (drawn) return drawn.result
  }
  const begun = performance.now()
  const { pageCache } = doc.forReading()
  dropDecodedImages(engine, pageCache, page)
  const ctx = pageCache.acquire(page)
  const drawOn: Draw = (bitmap, matrix, sx, sy) => {
    const paintPage = (pagePtr: number, how: number) =>
      m.FPDF_RenderPageBitmapWithMatrix(bitmap, pagePtr, matrix, matrix + MATRIX_BYTES, how)
    const drawPage = () => paintPage(ctx.pagePtr, flags)
    if (options.forms === false || !hasWidgets(engine, ctx.pagePtr)) {
      drawPage()
      return
    }
    const [x, y] = [-Math.round(area.x * sx), -Math.round(area.y * sy)]
    const w = Math.max(1, Math.round(pageW * sx))
    const h = Math.max(1, Math.round(pageH * sy))
    withAnnots(engine, ctx.pagePtr, annots => {
      const isShown = (annot: number) => annot && !(m.FPDFAnnot_GetFlags(annot) & UNSEEN)
      const above = options.annots ? annotsAboveFields(engine, annots.filter(isShown)) : []
      const drawn = drawnFields(doc, page)
      withHidden(engine, above, drawPage)
      withHidden(engine, drawn?.among(annots) ?? [], () =>
        withForm(doc, ({ form, onPage }) =>
          onPage(page, pagePtr => m.FPDF_FFLDraw(form, bitmap, pagePtr, x, y, w, h, 0, flags))
        )
      )
      drawn?.paint(annots, pagePtr => paintPage(pagePtr, RGBA | ANNOTATIONS))
      for (const annot of above)
        m.EPDF_RenderAnnotBitmap(bitmap, ctx.pagePtr, annot, NORMAL_APPEARANCE, matrix, RGBA)
    })
  }
  const drawShown: Draw = (...target) =>
    withLayers(doc, { index: page, ptr: ctx.pagePtr }, 'View', () => drawOn(...target))
  const drawsAnnots = options.annots || options.forms !== false
  const finish: Take<T> = ({ w, h, data: { byteOffset, length } }) => {
    const isHard = mayBeHard && hardPages.note(doc, page, performance.now() - begun)
    // That may have written the file, for which PDFium's memory grows and moves.
    const image = { w, h, data: m.pdfium.HEAPU8.subarray(byteOffset, byteOffset + length) }
    if (isHard && !engine.m.FPDFPage_GetAnnotCount(ctx.pagePtr))
      hardPages.keep(page, lookOf({ area, scale }), image.data)
    return take(image)
  }
  try {
    return paint(engine, { area, scale, transparent }, drawsAnnots ? drawShown : drawOn, finish)
  } finally {
    ctx.release()
  }
}

export const lookOf = ({ area: { x, y, w, h }, scale }: Canvas) => [x, y, w, h, scale].join()

/** Draws the annotations of a hard page on the kept picture of its content; null when it has form fields. */
function drawOnContent<T>(
  doc: OpenDocument,
  page: number,
  canvas: Canvas,
  flags: number,
  take: Take<T>
): { result: T } | null {
  const { m } = doc.engine
  const { hardPages } = doc
  let isDone = false
  const draw: Draw = (bitmap, matrix) => {
    const paintPage = (pagePtr: number, how: number) =>
      m.FPDF_RenderPageBitmapWithMatrix(bitmap, pagePtr, matrix, matrix + MATRIX_BYTES, how)
    isDone = withBarePage(doc, page, bare => {
      const content = hardPages.picture(page, lookOf(canvas))
      const from = m.FPDFBitmap_GetBuffer(bitmap)
      if (content) m.pdfium.HEAPU8.set(content, from)
      else {
        doc.forReading().pageCache.borrow(page, ctx => paintPage(ctx.pagePtr, RGBA))
        const size = 4 * m.FPDFBitmap_GetWidth(bitmap) * m.FPDFBitmap_GetHeight(bitmap)
        hardPages.keep(page, lookOf(canvas), m.pdfium.HEAPU8.subarray(from, from + size))
      }
      withLayers(doc, { index: page, ptr: bare }, 'View', () => paintPage(bare, flags))
    })
  }
  const result = paint(doc.engine, canvas, draw, image => (isDone ? { result: take(image) } : null))
  if (!result) hardPages.forget(page)
  return result
}

/**
 * Gets PDFium's bitmap, the address of the matrix from page space to it with the clip rectangle
 * behind, and the exact scales.
 */
type Draw = (bitmap: number, matrix: number, sx: number, sy: number) => void

export interface Canvas {
  /** The part of the page that is rendered. */
  area: Rect
  scale: number
  transparent?: boolean
  /** In one byte a pixel. PDFium draws nothing then if it is asked for RGBA as well. */
  gray?: boolean
}

/** Renders an image and answers what `take` makes of it. */
export function paint<T>(
  engine: PdfEngine,
  { area, scale, transparent, gray }: Canvas,
  draw: Draw,
  take: Take<T>
): T {
  const { m, mem } = engine
  const w = Math.max(1, Math.round(area.w * scale))
  const h = Math.max(1, Math.round(area.h * scale))
  const [sx, sy] = [w / area.w, h / area.h]
  const [format, row] = gray ? [GRAY_FORMAT, w] : [BGRA_FORMAT, 4 * w]
  const pixels = mem.alloc(row * h)
  const bitmap = m.FPDFBitmap_CreateEx(w, h, format, pixels, row)
  try {
    if (!bitmap) throw new Error('This picture would be too large.')
    // White and transparent are each one byte repeated, which the platform fills natively.
    m.pdfium.HEAPU8.fill(transparent ? 0 : 0xff, pixels, pixels + row * h)
    mem.withF32([sx, 0, 0, sy, -area.x * sx, -area.y * sy, 0, 0, w, h], matrix =>
      draw(bitmap, matrix, sx, sy)
    )
    return take({ w, h, data: m.pdfium.HEAPU8.subarray(pixels, pixels + row * h) })
  } finally {
    if (bitmap) m.FPDFBitmap_Destroy(bitmap)
    mem.free(pixels)
  }
}

/**
 * The same in a buffer of its own, with the page as the isolated group that it is (ISO 32000-1, 11.4.7):
 * what blends with nothing keeps its colour, and paper comes in at the end.
 */
export function paintOnPaper(engine: PdfEngine, canvas: Canvas, draw: Draw): PagePixels {
  const pixels = paint(engine, { ...canvas, transparent: true }, draw, copied)
  const { data } = pixels
  for (let at = 0; at < data.length; at += 4) {
    const alpha = data[at + 3]
    if (alpha === 255) continue
    for (let i = at; i < at + 3; i++) data[i] = 255 + ((data[i] - 255) * alpha) / 255
    data[at + 3] = 255
  }
  return pixels
}

/** The pixels in a buffer of their own. */
export function copied({ w, h, data }: PagePixels): PagePixels {
  return { w, h, data: data.slice() }
}

/** Hides the page's text objects, or those of other types, and answers what shows them again. */
export function hideObjects(
  doc: OpenDocument,
  page: number,
  types: number[] = [OBJECT.text]
): () => void {
  const { engine } = doc
  const { m } = engine
  const ctx = doc.forReading().pageCache.acquire(page)
  const changed: number[] = []
  const visit = (object: number) => {
    const type = m.FPDFPageObj_GetType(object)
    if (type === OBJECT.form) objectsOfForm(engine, object).forEach(visit)
    if (!types.includes(type) || !isActive(engine, object)) return
    m.FPDFPageObj_SetIsActive(object, false)
    changed.push(object)
  }
  objectsOf(engine, ctx).forEach(visit)
  return () => {
    for (const object of changed) m.FPDFPageObj_SetIsActive(object, true)
    ctx.release()
    if (changed.length) ctx.isSpoilt = true
    dropSpoilt(ctx)
  }
}

export function bitmap(
  doc: OpenDocument,
  page: number,
  options: RenderOptions
): Promise<PageBitmap> {
  return draw(doc, page, options, toBitmap)
}

/**
 * Renders into the start of a buffer that the page lends and gets back, or into a new one where that
 * is too small: fresh memory costs more than the rendering.
 */
export function renderInto(
  doc: OpenDocument,
  page: number,
  options: RenderOptions,
  lent?: ArrayBuffer
): { w: number; h: number; buffer: ArrayBuffer } {
  return draw(doc, page, options, ({ w, h, data }) => {
    const buffer = lent && lent.byteLength >= data.length ? lent : new ArrayBuffer(data.length)
    if (lent && lent !== buffer) release(lent)
    new Uint8Array(buffer).set(data)
    return { w, h, buffer }
  })
}

/** The browser copies the pixels before it returns the promise. */
async function toBitmap(image: PagePixels): Promise<PageBitmap> {
  const { w, h } = image
  // Premultiplying alpha would take as long as drawing a page of text.
  const bmp = await createImageBitmap(toImageData(image), { premultiplyAlpha: 'none' })
  return { w, h, bmp }
}

export async function encodePage(
  doc: OpenDocument,
  page: number,
  options: RenderOptions,
  type = 'image/png',
  quality = 0.9
): Promise<EncodedPage> {
  const image = render(doc, page, options)
  if (options.gray) toGrayscale(image.data)
  return { w: image.w, h: image.h, data: await doc.engine.encodePicture(image, type, quality) }
}

/** Converts RGBA pixels to luma in place; answers whether there was any colour. */
function toGrayscale(rgba: Uint8Array): boolean {
  let changed = false
  for (let i = 0; i < rgba.length; i += 4) {
    const gray = Math.round((299 * rgba[i] + 587 * rgba[i + 1] + 114 * rgba[i + 2]) / 1000)
    if (rgba[i] !== gray || rgba[i + 1] !== gray) changed = true
    rgba[i] = rgba[i + 1] = rgba[i + 2] = gray
  }
  return changed
}
