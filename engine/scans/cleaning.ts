// Cleaning the scanned images of pages. They are found at once, cleaned one by one so that the user can
// cancel, and put back at once, because every change of a stream loads the document anew.
import { apply, IDENTITY, type Matrix, multiply } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { objectsOf, objectsOfForm } from '../content/loaded-page'
import { isActive, matrixOf, pixelSizeOf } from '../content/objects/object-reading'
import { withPage } from '../content/page-edit'
import { pdfRectToPage } from '../geometry'
import { type ImageStream, ImageXObjects, replaceImageStreams } from '../images/image-xobjects'
import { readPixels, replaceImage } from '../images/images'
import { grayJpeg, readJpeg } from '../images/jpeg'
import type { OpenDocument } from '../open-document'
import { changeBoxes, pageRectToPdf } from '../pages/page-boxes'
import type { PdfEngine } from '../pdf-engine'
import { boundsOf, rectangle } from '../polygons'
import type { PageGeometry, PagePixels, Rect } from '../types'
import { bilevelStream } from './bilevel'
import type { CleanScanOptions } from './levels'
import { cleanPicture } from './picture-cleaning'
import { cut, join, joined, sizeOf } from './strips'

/** A picture that covers most of a page. */
interface Scan {
  /** Where it is drawn; a duplicated page shares its scan. */
  places: Place[]
  /** One image, or the strips that it was cut into. */
  parts: Part[]
  /** It has only the ink, and leaves the paper transparent. */
  isStencilMask: boolean
}

interface Place {
  page: number
  /** From the picture's unit square to the page's user space. */
  matrix: Matrix
}

interface Part {
  /** The object numbers of its XObject and of equal ones; none when they can't be replaced. */
  nums: number[]
  /** Object indices: on the first page, then in each form XObject that the image lies in. */
  path: number[]
  /** Its pixels in the whole picture. */
  area: Rect
}

interface CleanedPart extends Part {
  /** A PNG or JPEG file where there is no XObject to take a stream. */
  image: ImageStream | { data: Uint8Array; mime: string }
}

export interface CleanedScan {
  places: Place[]
  parts: CleanedPart[]
  holes: number
  /** The part to crop to, in the picture's unit square. */
  paper: Rect | null
}

const LEAST_SIDE_PX = 200
/** A smaller share of the page is a photo or a figure on it. */
const LEAST_COVER = 0.6
const JPEG_QUALITY = 0.85

/** The part of a rectangle that lies on the page. */
function onPage(geo: PageGeometry, { x, y, w, h }: Rect): Rect {
  const [left, top] = [Math.max(0, x), Math.max(0, y)]
  const [right, bottom] = [Math.min(geo.w, x + w), Math.min(geo.h, y + h)]
  return { x: left, y: top, w: Math.max(0, right - left), h: Math.max(0, bottom - top) }
}

/** The active images among these objects and in their form XObjects. */
export function* drawnImages(
  engine: PdfEngine,
  objects: number[],
  above: number[] = [],
  outer = IDENTITY
): Generator<{ object: number; path: number[]; matrix: Matrix }> {
  const { m } = engine
  for (const [k, object] of objects.entries()) {
    const type = m.FPDFPageObj_GetType(object)
    if ((type !== OBJECT.image && type !== OBJECT.form) || !isActive(engine, object)) continue
    const [path, matrix] = [[...above, k], multiply(matrixOf(engine, object), outer)]
    if (type === OBJECT.image) yield { object, path, matrix }
    else yield* drawnImages(engine, objectsOfForm(engine, object), path, matrix)
  }
}

const WHOLE: Rect = { x: 0, y: 0, w: 1, h: 1 }

function isScan(geo: PageGeometry, [width, height]: [number, number], matrix: Matrix): boolean {
  if (Math.min(width, height) < LEAST_SIDE_PX) return false
  const { w, h } = paperOnPage(geo, WHOLE, matrix)
  return w * h >= LEAST_COVER * geo.w * geo.h
}

export function findScans(doc: OpenDocument, pages: number[]): Scan[] {
  const { engine } = doc
  const stored = new ImageXObjects(doc)
  const scans = new Map<string, Scan>()
  for (const page of new Set(pages))
    withPage(doc, page, ctx => {
      const images = Array.from(drawnImages(engine, objectsOf(engine, ctx)), image => {
        const size = pixelSizeOf(engine, image.object) ?? [0, 0]
        return { ...image, size, area: { x: 0, y: 0, w: size[0], h: size[1] } }
      })
      const covers = ({ size, matrix }: Pick<(typeof images)[0], 'size' | 'matrix'>) =>
        isScan(doc.geo(page), size, matrix)
      const whole = images.filter(covers).map(image => ({ matrix: image.matrix, parts: [image] }))
      const strips = whole.length ? null : joined(images)
      if (strips && covers({ size: sizeOf(strips.parts), matrix: strips.matrix }))
        whole.push(strips)
      for (const { matrix, parts: found } of whole) {
        const parts = found.map(({ object, path, area }) => ({
          nums: stored.numbersOf(page, object),
          path,
          area
        }))
        const numbers = parts.flatMap(({ nums }) => nums)
        // PDFium doesn't write the content of a form XObject anew.
        const isReplaceable = parts.length === 1 && parts[0].path.length === 1
        if (parts.some(({ nums }) => !nums.length) && !isReplaceable) continue
        // Scanners see red, green and blue: inks come from whoever designed the page.
        if (numbers.some(num => stored.isCmyk(num))) continue
        const masks = numbers.filter(num => stored.isStencilMask(num)).length
        if (masks && masks < numbers.length) continue
        const key = numbers.length ? `${numbers}` : `${page} ${parts[0].path}`
        if (!scans.has(key)) scans.set(key, { parts, isStencilMask: masks > 0, places: [] })
        scans.get(key)!.places.push({ page, matrix })
      }
    })
  return [...scans.values()]
}

/** Null for a picture that is transparent or can't be decoded. */
function pixelsOf(doc: OpenDocument, { places, parts, isStencilMask }: Scan): PagePixels | null {
  const images = withPage(doc, places[0].page, ctx =>
    parts.flatMap(({ path }) => {
      const inner = (form: number, k: number) => doc.engine.m.FPDFFormObj_GetObject(form, k)
      const image = path.slice(1).reduce(inner, objectsOf(doc.engine, ctx)[path[0]])
      return readPixels(doc.engine, ctx, image) ?? []
    })
  )
  if (images.length < parts.length) return null
  const pixels = parts.length > 1 ? join(images, parts) : images[0]
  if (!images.some(({ alpha }) => alpha)) return pixels
  return isStencilMask ? inkOnWhite(pixels) : null
}

/** A stencil mask as black on white; null where it paints most of its area, and so is no ink. */
function inkOnWhite({ w, h, data }: PagePixels): PagePixels | null {
  let inked = 0
  for (let at = 0; at < data.length; at += 4) {
    const isInk = data[at + 3] > 127
    if (isInk) inked++
    data[at] = data[at + 1] = data[at + 2] = isInk ? 0 : 255
    data[at + 3] = 255
  }
  return inked < (w * h) / 2 ? { w, h, data } : null
}

/** Leaves the document as it is. Some images can't be cleaned, show no paper, or would lose some of their print. */
export async function cleanScan(
  doc: OpenDocument,
  scan: Scan,
  options: CleanScanOptions
): Promise<CleanedScan | 'no paper' | 'loses print'> {
  const [{ matrix }] = scan.places
  const pixels = pixelsOf(doc, scan)
  if (!pixels) return 'no paper'
  const { w, h } = pixels
  const ppi = w / Math.max(1, Math.hypot(matrix[0], matrix[1]) / 72)
  const cleaned = cleanPicture(pixels, options, ppi)
  if (!cleaned) return 'no paper'
  if (cleaned.losesPrint) return 'loses print'
  const { holes, black, paper: bounds } = cleaned
  const paper = bounds && {
    x: bounds.x / w,
    y: 1 - (bounds.y + bounds.h) / h,
    w: bounds.w / w,
    h: bounds.h / h
  }
  const isGray = !black && !hasColor(pixels)

  const encoded = async (part: Part): Promise<CleanedPart> => {
    const pieceOf = (data: Uint8Array) =>
      scan.parts.length > 1 ? cut({ w, h, data }, part.area) : { w, h, data }
    if (black && part.nums.length) {
      const { w, h, data } = pieceOf(black)
      return { ...part, image: bilevelStream(data, w, h) }
    }
    const piece = pieceOf(pixels.data)
    const mime = black ? 'image/png' : 'image/jpeg'
    const data = await doc.engine.encodePicture(piece, mime, JPEG_QUALITY)
    if (!part.nums.length) return { ...part, image: { data, mime } }
    const jpeg = isGray ? readJpeg(data) : null
    const colors: Pick<ImageStream, 'colorSpace' | 'data'> = jpeg
      ? { colorSpace: '/DeviceGray', data: grayJpeg(jpeg) }
      : { colorSpace: '/DeviceRGB', data }
    return { ...part, image: { w: piece.w, h: piece.h, filter: '/DCTDecode', ...colors } }
  }
  const parts: CleanedPart[] = []
  for (const part of scan.parts) parts.push(await encoded(part))
  return { places: scan.places, parts, holes, paper }
}

function hasColor({ data }: PagePixels): boolean {
  for (let at = 0; at < data.length; at += 4)
    if (data[at] !== data[at + 1] || data[at] !== data[at + 2]) return true
  return false
}

/** Puts cleaned scans in the place of their originals; answers how many pages were cropped. */
export function putScans(doc: OpenDocument, scans: CleanedScan[]): number {
  const streams = new Map<number, ImageStream>()
  const crops = new Map<number, Rect>()
  for (const { parts, paper, places } of scans) {
    for (const { nums, path, image } of parts)
      if ('mime' in image) replaceImage(doc, places[0].page, path[0], image.data, image.mime)
      else for (const num of nums) streams.set(num, image)
    for (const { page, matrix } of places) {
      const crop = paper && paperOnPage(doc.geo(page), paper, matrix)
      if (crop?.w && crop.h) crops.set(page, crop)
    }
  }
  const pages = new Set(scans.flatMap(({ places }) => places.map(({ page }) => page)))
  replaceImageStreams(doc, pages, streams, true)
  if (crops.size)
    changeBoxes(doc, [...crops.keys()], (geo, _, page) => ({
      CropBox: pageRectToPdf(geo, crops.get(page)!)
    }))
  return crops.size
}

/** By the image's matrix, since the scan or its page may be turned. */
function paperOnPage(geo: PageGeometry, { x, y, w, h }: Rect, matrix: Matrix): Rect {
  const corners = rectangle({ left: x, bottom: y, right: x + w, top: y + h })
  const { left, bottom, right, top } = boundsOf(corners.map(corner => apply(matrix, ...corner)))
  return onPage(geo, pdfRectToPage(geo, left, bottom, right, top))
}
