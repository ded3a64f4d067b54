// The picture of a page for text recognition. Letters are lost where a scan is drawn turned, since its
// pixels are resampled, and where lines slant too much to be found.
import { invert, type Matrix, multiply } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { turnRect } from '../../common/rects'
import { objectsOf } from '../content/loaded-page'
import { pageMatrix } from '../content/objects/object-edits'
import { withPage } from '../content/page-edit'
import type { LoadedFile } from '../file/loaded-file'
import type { OpenDocument } from '../open-document'
import { copied, MATRIX_BYTES, paint, RGBA, render } from '../reading/rendering'
import type { EncodedPage, PageGeometry, Rect } from '../types'
import { eraseBrokenRules } from './broken-rules'
import { drawnImages } from './cleaning'
import { brighten, gainsFor } from './light'
import { isBlackAndWhite, lumaOf } from './marks'
import { netpbm } from './netpbm'
import { isTypeset } from './page-makeup'
import { isAsGoodInGray, type Samples, withoutAlpha } from './page-samples'
import { inkOf, skewOfInk } from './skew'
import { lightenStamps } from './stamps'
import { whitenPaper } from './white-paper'

interface PictureToRead extends EncodedPage {
  /** What it shows of the page, in points. */
  area: Rect
  /** Clockwise degrees by which the page is turned from this picture, in which its scan is upright. */
  tilt: number
  /** Clockwise degrees by which the picture is to be levelled before it is read. */
  skew: number
}

/** Lines that slant less, in degrees, are found and read as well as level ones. */
const LEVEL_ENOUGH = 1.1
/** The share of the page that a scan covers at least. */
const SCAN_COVER = 0.5
/** The longer side of a small picture, which shows where ink and shadows lie, and how crooked lines are. */
const SMALL_PX = 1000
/** The paper round the ink, in points. */
const MARGIN = 15
/** The types of objects that PDFium draws in gray as well as in colour. */
const PLAIN = new Set<number>([OBJECT.text, OBJECT.image])

export interface LumaPicture {
  luma: Uint8Array
  w: number
  h: number
  /** A map of its pixels to write in, for whoever looks for dark ones: new memory takes longer than they do. */
  dark?: Uint8Array
}

export interface PagePicture extends LumaPicture {
  /** What it shows of the page, in points. */
  area: Rect
}

interface LastRead extends PagePicture {
  page: number
  loaded: LoadedFile
  /** The picture as it was turned. */
  turned?: PagePicture
}

/** The last pictures of each document that is being read. */
const lastRead = new WeakMap<OpenDocument, LastRead[]>()
/** Some pages are read at the same time, while another one is checked and the next one is drawn. */
const MOST_KEPT = 6

const kept = (doc: OpenDocument, page: number) =>
  lastRead.get(doc)?.find(last => last.page === page && last.loaded === doc.loaded)

function forget(doc: OpenDocument, page: number): LastRead[] {
  const others = (lastRead.get(doc) ?? []).filter(last => last.page !== page)
  lastRead.set(doc, others)
  return others
}

const keep = (doc: OpenDocument, picture: LastRead) =>
  lastRead.set(doc, [...forget(doc, picture.page), picture].slice(-MOST_KEPT))

const PPI = 300
const LONGEST_PX = 4000

/** The page as it was read. Where that was turned, or is gone, it is drawn anew. */
export function pictureOf(doc: OpenDocument, page: number): PagePicture {
  const last = kept(doc, page)
  if (last) return last.turned ?? last
  const { w, h } = doc.geo(page)
  const scale = Math.min(PPI / 72, LONGEST_PX / Math.max(w, h))
  const shown = render(doc, page, { scale, forms: false })
  const area = { x: 0, y: 0, w, h }
  const picture = { luma: lumaOf(shown), w: shown.w, h: shown.h, page, loaded: doc.loaded, area }
  keep(doc, picture)
  return picture
}

/**
 * Turns the picture of a page that lies on its side or upside down, clockwise by quarter turns from how it shows.
 * From now on all places of its words are those of the turned page.
 */
export function turnPicture(doc: OpenDocument, page: number, turns: number): true {
  pictureOf(doc, page)
  const last = kept(doc, page)!
  last.turned = undefined
  if (!turns) return true
  let { luma, w, h } = last
  for (let i = 0; i < turns; i++) {
    const turned = new Uint8Array(w * h)
    for (let y = 0, at = 0; y < h; y++)
      for (let x = 0, to = h - 1 - y; x < w; x++, to += h) turned[to] = luma[at++]
    luma = turned
    ;[w, h] = [h, w]
  }
  last.turned = { luma, w, h, area: turnRect(last.area, doc.geo(page), turns) }
  return true
}

/** The same, for the last time. */
export function takePicture(doc: OpenDocument, page: number): PagePicture {
  const picture = pictureOf(doc, page)
  forget(doc, page)
  return picture
}

export function pictureToRead(doc: OpenDocument, page: number, scale: number): PictureToRead {
  const { engine } = doc
  const { m, mem } = engine
  const geo = doc.geo(page)
  const { w, h } = geo
  const whole: Rect = { x: 0, y: 0, w, h }
  const { tilt, small, ink, area, pixels, hasImages } = withPage(doc, page, ctx => {
    const toPage = invert(pageMatrix(geo))
    const objects = objectsOf(engine, ctx)
    const places = Array.from(drawnImages(engine, objects), ({ matrix }) =>
      multiply(matrix, toPage)
    )
    const tilt = tiltOf(places, w * h)
    // PDFium stretches an image to whole pixels: one that is a trace too wide would be resampled.
    const size = 1 - 0.5 / (scale * Math.max(w, h))
    const upright = turnAbout(-tilt, size, w / 2, h / 2)
    const drawn = <T>(area: Rect, scale: number, gray: boolean, take: (image: Samples) => T) => {
      const draw = (bitmap: number, plain: number, sx: number, sy: number) => {
        const toBitmap: Matrix = [sx, 0, 0, sy, -sx * area.x, -sy * area.y]
        mem.withF32(multiply(upright, toBitmap), matrix => {
          const clip = plain + MATRIX_BYTES
          m.FPDF_RenderPageBitmapWithMatrix(bitmap, ctx.pagePtr, matrix, clip, gray ? 0 : RGBA)
        })
      }
      return paint(engine, { area, scale, gray }, draw, take)
    }
    const small = drawn(whole, Math.min(scale, SMALL_PX / Math.max(w, h)), false, copied)
    const ink = inkOf(small)
    const area = inkedArea(ink, small, geo, scale)
    const isPlain = objects.every(object => PLAIN.has(m.FPDFPageObj_GetType(object)))
    const pixels =
      isPlain && isAsGoodInGray(small)
        ? drawn(area, scale, true, copied)
        : drawn(area, scale, false, withoutAlpha)
    return { tilt, small, ink, area, pixels, hasImages: places.length > 0 }
  })
  const hasTones = hasImages && !isBlackAndWhite(pixels)
  const gains = hasTones ? gainsFor(small) : null
  if (gains) brighten(pixels, gains, { x: area.x / w, y: area.y / h, w: area.w / w, h: area.h / h })
  if (hasTones) {
    lightenStamps(pixels, 72 * scale)
    whitenPaper(pixels)
  }
  const luma = lumaOf(pixels)
  const dark = eraseBrokenRules(pixels, 72 * scale, luma)
  if (tilt) forget(doc, page)
  else keep(doc, { page, loaded: doc.loaded, luma, w: pixels.w, h: pixels.h, dark, area })
  const { angle, sure } = isTypeset(doc, page)
    ? { angle: 0, sure: false }
    : skewOfInk(ink, small, LEVEL_ENOUGH)
  const skew = sure && Math.abs(angle) > LEVEL_ENOUGH ? angle : 0
  return { w: pixels.w, h: pixels.h, data: netpbm(pixels), area, tilt, skew }
}

/** The part of a page that has ink, with a margin, in whole pixels of this scale. Empty paper takes time to read. */
function inkedArea(ink: Uint8Array, small: Samples, { w, h }: PageGeometry, scale: number): Rect {
  const row = small.w
  let [left, right, top, bottom] = [row, 0, small.h, 0]
  for (let y = 0, at = 0; y < small.h; y++)
    for (let x = 0; x < row; x++, at++) {
      // Three pixels beside or below each other are no noise.
      if (!ink[at] || !((ink[at + 1] && ink[at + 2]) || (ink[at + row] && ink[at + 2 * row])))
        continue
      left = Math.min(left, x)
      right = Math.max(right, x + 3)
      top = Math.min(top, y)
      bottom = y + 3
    }
  if (left >= right) return { x: 0, y: 0, w, h }
  const span = (from: number, to: number, count: number, length: number) => {
    const pixels = Math.round(length * scale)
    const pixel = length / pixels
    const start = Math.floor(((from / count) * length - MARGIN) / pixel)
    const end = Math.ceil(((to / count) * length + MARGIN) / pixel)
    const [first, last] = [Math.max(0, start), Math.min(pixels, end)]
    return [first * pixel, (last - first) * pixel]
  }
  const [x, width] = span(left, right, small.w, w)
  const [y, height] = span(top, bottom, small.h, h)
  return { x, y, w: width, h: height }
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
