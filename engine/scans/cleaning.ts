// Cleaning the scanned images of pages. They are found at once, cleaned one by one so that the user can
// cancel, and put back at once, because every change of a stream loads the document anew.
import { apply, type Matrix } from '../../common/matrix'
import { OBJECT } from '../content/content-types'
import { objectsOf } from '../content/loaded-page'
import { boxOf, isActive, matrixOf, pixelSizeOf } from '../content/object-reading'
import { withPage } from '../content/page-edit'
import { pdfRectToPage } from '../geometry'
import type { EngineHost } from '../host'
import { type ImageStream, ImageXObjects, replaceImageStreams } from '../images/image-xobjects'
import { imagePixels, replaceImage } from '../images/images'
import { changeBoxes, pageRectToPdf } from '../pages/page-boxes'
import { boundsOf, rectangle } from '../polygons'
import type { PageGeometry, Rect } from '../types'
import { bilevelOf, bilevelStream } from './bilevel'
import { type CleanScanOptions, cleanPixels } from './levels'
import { paperBounds, removeHoles, whitenEdges } from './paper-edges'

/** An image that covers most of a page. */
export interface Scan {
  /** Where it is drawn; a duplicated page shares its scan. */
  places: { page: number; k: number; matrix: Matrix }[]
  /** The object number of its XObject; null when it has none that can be replaced. */
  num: number | null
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

function isScan(host: EngineHost, geo: PageGeometry, object: number): boolean {
  if (host.m.FPDFPageObj_GetType(object) !== OBJECT.image || !isActive(host, object)) return false
  const box = boxOf(host, geo, object)
  if (!box || !pixelSizeOf(host, object)?.every(side => side >= LEAST_SIDE_PX)) return false
  const { w, h } = onPage(geo, box)
  return w * h >= LEAST_COVER * geo.w * geo.h
}

export function findScans(host: EngineHost, id: string, pages: number[]): Scan[] {
  const stored = new ImageXObjects(host, id)
  const scans = new Map<number | string, Scan>()
  for (const page of new Set(pages))
    withPage(host, id, page, ctx => {
      for (const [k, object] of objectsOf(host, ctx).entries()) {
        if (!isScan(host, host.geo(id, page), object)) continue
        const num = stored.numberOf(page, object)
        const key = num ?? `${page} ${k}`
        if (!scans.has(key)) scans.set(key, { num, places: [] })
        scans.get(key)!.places.push({ page, k, matrix: matrixOf(host, object) })
      }
    })
  return [...scans.values()]
}

/** Leaves the document as it is. Null for an image that is transparent or can't be decoded. */
export async function cleanScan(
  host: EngineHost,
  id: string,
  scan: Scan,
  options: CleanScanOptions
): Promise<CleanedScan | null> {
  const [{ page, k, matrix }] = scan.places
  const pixels = imagePixels(host, id, page, k)
  if (!pixels || pixels.alpha) return null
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
  const data = await host.encodePicture(pixels, mime, JPEG_QUALITY)
  const stream: ImageStream = { w, h, colorSpace: '/DeviceRGB', filter: '/DCTDecode', data }
  return { ...cleaned, image: scan.num ? stream : { data, mime } }
}

/** Puts cleaned scans in the place of their originals; answers how many pages were cropped. */
export function putScans(host: EngineHost, id: string, scans: CleanedScan[]): number {
  const streams = new Map<number, ImageStream>()
  const crops = new Map<number, Rect>()
  for (const { num, image, paper, places } of scans)
    for (const { page, k, matrix } of places) {
      if ('mime' in image) replaceImage(host, id, page, k, image.data, image.mime)
      else streams.set(num!, image)
      const crop = paper && paperOnPage(host.geo(id, page), paper, matrix)
      if (crop?.w && crop.h) crops.set(page, crop)
    }
  const pages = new Set(scans.flatMap(({ places }) => places.map(({ page }) => page)))
  replaceImageStreams(host, id, pages, streams)
  if (crops.size)
    changeBoxes(host, id, [...crops.keys()], (geo, _, page) => ({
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
