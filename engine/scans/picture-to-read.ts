// The picture of a page for text recognition. Letters are lost where a scan is drawn turned, since its
// pixels are resampled, and where lines slant too much to be found.
import { invert, type Matrix, multiply } from '../../common/matrix'
import { objectsOf } from '../content/loaded-page'
import { pageMatrix } from '../content/objects/object-edits'
import { withPage } from '../content/page-edit'
import type { LoadedFile } from '../file/loaded-file'
import type { OpenDocument } from '../open-document'
import { copied, MATRIX_BYTES, paint, RGBA, render } from '../reading/rendering'
import type { EncodedPage, PagePixels } from '../types'
import { eraseBrokenRules } from './broken-rules'
import { drawnImages } from './cleaning'
import { evenLight } from './light'
import { isBlackAndWhite, lumaOf } from './marks'
import { netpbm } from './netpbm'
import { isTypeset } from './page-makeup'
import { skewOf } from './skew'

interface PictureToRead extends EncodedPage {
  /** Clockwise degrees by which the page is turned from this picture, in which its scan is upright. */
  tilt: number
  /** Clockwise degrees by which the picture is to be levelled before it is read. */
  skew: number
}

/** Lines that slant less, in degrees, are found and read as well as level ones. */
const LEVEL_ENOUGH = 1.1
/** The share of the page that a scan covers at least. */
const SCAN_COVER = 0.5
/** The pixels of the longer side in which the skew is measured. */
const SKEW_PX = 1000

export interface LumaPicture {
  luma: Uint8Array
  w: number
  h: number
}

/** The picture of each document that is being read: rendering it takes as long as finding its lines. */
const lastRead = new WeakMap<OpenDocument, LumaPicture & { page: number; loaded: LoadedFile }>()

const PPI = 300
const LONGEST_PX = 4000

/** The page as it was read. Where that was turned, or is gone, it is drawn anew. */
export function pictureOf(doc: OpenDocument, page: number): LumaPicture {
  const last = lastRead.get(doc)
  if (last?.page === page && last.loaded === doc.loaded) return last
  const { w, h } = doc.geo(page)
  const scale = Math.min(PPI / 72, LONGEST_PX / Math.max(w, h))
  const shown = render(doc, page, { scale, forms: false })
  const picture = { luma: lumaOf(shown), w: shown.w, h: shown.h, page, loaded: doc.loaded }
  lastRead.set(doc, picture)
  return picture
}

/** The same, for the last time. */
export function takePicture(doc: OpenDocument, page: number): LumaPicture {
  const picture = pictureOf(doc, page)
  lastRead.delete(doc)
  return picture
}

export function pictureToRead(doc: OpenDocument, page: number, scale: number): PictureToRead {
  const { engine } = doc
  const { m, mem } = engine
  const geo = doc.geo(page)
  const { w, h } = geo
  const image = withPage(doc, page, ctx => {
    const toPage = invert(pageMatrix(geo))
    const places = Array.from(drawnImages(engine, objectsOf(engine, ctx)), ({ matrix }) =>
      multiply(matrix, toPage)
    )
    const tilt = tiltOf(places, w * h)
    // PDFium stretches an image to whole pixels: one that is a trace too wide would be resampled.
    const size = tilt ? 1 - 0.5 / (scale * Math.max(w, h)) : 1
    const upright = turnAbout(-tilt, size, w / 2, h / 2)
    const draw = (bitmap: number, plain: number, sx: number, sy: number) =>
      mem.withF32(multiply(upright, [sx, 0, 0, sy, 0, 0]), matrix =>
        m.FPDF_RenderPageBitmapWithMatrix(bitmap, ctx.pagePtr, matrix, plain + MATRIX_BYTES, RGBA)
      )
    const pixels = paint(engine, { area: { x: 0, y: 0, w, h }, scale }, draw, copied)
    return { tilt, pixels, hasImages: places.length > 0 }
  })
  const { tilt, pixels, hasImages } = image
  if (hasImages && !isBlackAndWhite(pixels)) evenLight(pixels)
  const luma = lumaOf(pixels)
  eraseBrokenRules(pixels, 72 * scale, luma)
  if (tilt) lastRead.delete(doc)
  else lastRead.set(doc, { page, loaded: doc.loaded, luma, w: pixels.w, h: pixels.h })
  const { angle, sure } = isTypeset(doc, page)
    ? { angle: 0, sure: false }
    : skewOf(thumbnailOf(pixels))
  const skew = sure && Math.abs(angle) > LEVEL_ENOUGH ? angle : 0
  return { w: pixels.w, h: pixels.h, data: netpbm(pixels, luma), tilt, skew }
}

/** How far the page's scan is turned clockwise; 0 unless its lines are about level all the same. */
function tiltOf(places: Matrix[], pageArea: number): number {
  const areaOf = ([a, b, c, d]: Matrix) => Math.abs(a * d - b * c)
  const [largest] = places.toSorted((a, b) => areaOf(b) - areaOf(a))
  if (!largest || areaOf(largest) < SCAN_COVER * pageArea) return 0
  const angle = (Math.atan2(largest[1], largest[0]) * 180) / Math.PI
  const tilt = angle - 90 * Math.round(angle / 90)
  return Math.abs(tilt) > LEVEL_ENOUGH ? 0 : tilt
}

/** Turns clockwise about a point and resizes, where y runs downwards. */
function turnAbout(degrees: number, size: number, x: number, y: number): Matrix {
  const radians = (degrees * Math.PI) / 180
  const [cos, sin] = [size * Math.cos(radians), size * Math.sin(radians)]
  return [cos, sin, -sin, cos, x - x * cos + y * sin, y - x * sin - y * cos]
}

function thumbnailOf({ w, h, data }: PagePixels): PagePixels {
  const step = Math.max(1, Math.ceil(Math.max(w, h) / SKEW_PX))
  const [width, height] = [Math.floor(w / step), Math.floor(h / step)]
  const pixels = new Uint32Array(data.buffer, data.byteOffset, w * h)
  const small = new Uint32Array(width * height)
  for (let y = 0, to = 0; y < height; y++)
    for (let x = 0; x < width; x++) small[to++] = pixels[y * step * w + x * step]
  return { w: width, h: height, data: new Uint8Array(small.buffer) }
}
