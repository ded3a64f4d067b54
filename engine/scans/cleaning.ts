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
import type { OpenDocument } from '../open-document'
import { changeBoxes, pageRectToPdf } from '../pages/page-boxes'
import type { PdfEngine } from '../pdf-engine'
import { boundsOf, rectangle } from '../polygons'
import type { PageGeometry, PagePixels, Rect } from '../types'
import { bilevelOf, bilevelStream } from './bilevel'
import { type CleanScanOptions, cleanPixels } from './levels'
import { isPaper } from './paper'
import { paperBounds, removeHoles, whitenEdges } from './paper-edges'

/** An image that covers most of a page. */
interface Scan {
  /** Where it is drawn; a duplicated page shares its scan. */
  places: Place[]
  /** The object number of its XObject; null when it has none that can be replaced. */
  num: number | null
  /** It has only the ink, and leaves the paper transparent. */
  isStencilMask: boolean
}

interface Place {
  page: number
  /** Object indices: on the page, then in each form XObject that the image lies in. */
  path: number[]
  /** From the image's unit square to the page's user space. */
  matrix: Matrix
}

export interface CleanedScan extends Scan {
  /** A PNG or JPEG file where there is no XObject to take a stream. */
  image: ImageStream | { data: Uint8Array; mime: string }
  holes: number
  /** The part to crop to, in the image's unit square. */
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

function isScan(engine: PdfEngine, geo: PageGeometry, image: number, matrix: Matrix): boolean {
  if (!pixelSizeOf(engine, image)?.every(side => side >= LEAST_SIDE_PX)) return false
  const { w, h } = paperOnPage(geo, WHOLE, matrix)
  return w * h >= LEAST_COVER * geo.w * geo.h
}

export function findScans(doc: OpenDocument, pages: number[]): Scan[] {
  const { engine } = doc
  const stored = new ImageXObjects(doc)
  const scans = new Map<number | string, Scan>()
  for (const page of new Set(pages))
    withPage(doc, page, ctx => {
      for (const { object, path, matrix } of drawnImages(engine, objectsOf(engine, ctx))) {
        if (!isScan(engine, doc.geo(page), object, matrix)) continue
        const num = stored.numberOf(page, object)
        // PDFium doesn't write the content of a form XObject anew.
        if (!num && path.length > 1) continue
        // Scanners see red, green and blue: inks come from whoever designed the page.
        if (num && stored.isCmyk(num)) continue
        const key = num ?? `${page} ${path}`
        const isStencilMask = num !== null && stored.isStencilMask(num)
        if (!scans.has(key)) scans.set(key, { num, isStencilMask, places: [] })
        scans.get(key)!.places.push({ page, path, matrix })
      }
    })
  return [...scans.values()]
}

/** Null for an image that is transparent or can't be decoded. */
function pixelsOf(doc: OpenDocument, scan: Scan): PagePixels | null {
  const { engine } = doc
  const { page, path } = scan.places[0]
  const pixels = withPage(doc, page, ctx => {
    const inner = (form: number, k: number) => engine.m.FPDFFormObj_GetObject(form, k)
    return readPixels(engine, ctx, path.slice(1).reduce(inner, objectsOf(engine, ctx)[path[0]]))
  })
  if (!pixels?.alpha) return pixels
  return scan.isStencilMask ? inkOnWhite(pixels) : null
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

/** Leaves the document as it is. Null for an image that can't be cleaned, or shows no paper. */
export async function cleanScan(
  doc: OpenDocument,
  scan: Scan,
  options: CleanScanOptions
): Promise<CleanedScan | null> {
  const [{ matrix }] = scan.places
  const pixels = pixelsOf(doc, scan)
  if (!pixels || !isPaper(pixels)) return null
  const { w, h } = pixels
  const bits = () => bilevelOf(pixels.data, w * h, 4)
  const bounds = options.crop ? paperBounds(pixels) : null
  const paper = bounds && {
    x: bounds.x / w,
    y: 1 - (bounds.y + bounds.h) / h,
    w: bounds.w / w,
    h: bounds.h / h
  }
  if (options.edges) whitenEdges(pixels)
  const ppi = w / Math.max(1, Math.hypot(matrix[0], matrix[1]) / 72)
  const holes = options.holes ? removeHoles(pixels, ppi) : 0
  // A bilevel scan would be many times as large as a JPEG.
  const isBilevel = cleanPixels(pixels, { ...options, bw: options.bw || bits() !== null })

  const cleaned = { ...scan, holes, paper }
  if (isBilevel && scan.num) return { ...cleaned, image: bilevelStream(bits()!, w, h) }
  const mime = isBilevel ? 'image/png' : 'image/jpeg'
  const data = await doc.engine.encodePicture(pixels, mime, JPEG_QUALITY)
  const stream: ImageStream = { w, h, colorSpace: '/DeviceRGB', filter: '/DCTDecode', data }
  return { ...cleaned, image: scan.num ? stream : { data, mime } }
}

/** Puts cleaned scans in the place of their originals; answers how many pages were cropped. */
export function putScans(doc: OpenDocument, scans: CleanedScan[]): number {
  const streams = new Map<number, ImageStream>()
  const crops = new Map<number, Rect>()
  for (const { num, image, paper, places } of scans)
    for (const { page, path, matrix } of places) {
      if ('mime' in image) replaceImage(doc, page, path[0], image.data, image.mime)
      else streams.set(num!, image)
      const crop = paper && paperOnPage(doc.geo(page), paper, matrix)
      if (crop?.w && crop.h) crops.set(page, crop)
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
