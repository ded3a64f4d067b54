// Painting the ink of words out of a page's images, so that they can be set again as text.
import { groupBy } from '../../common/group-by'
import { invert, type Matrix, multiply } from '../../common/matrix'
import { type LoadedPage, objectsOf } from '../content/loaded-page'
import { pageMatrix } from '../content/objects/object-edits'
import { lastFilterOf, pixelSizeOf } from '../content/objects/object-reading'
import { withPage } from '../content/page-edit'
import { losslessStream } from '../images/image-swap'
import { type ImageStream, ImageXObjects } from '../images/image-xobjects'
import { fileOfImage, hasTransparency, readPixels, renderedAt } from '../images/images'
import { readJpeg, writeJpeg } from '../images/jpeg'
import { JpegPlane } from '../images/jpeg-plane'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import { boundsOf, mapped, rectangle } from '../polygons'
import type { PagePixels, Point, Rect } from '../types'
import { drawnImages } from './cleaning'

/** A new stream for an image XObject or for its mask, or a PNG file for the page's object `k`. */
export type Repainted =
  | { num: number; image: ImageStream }
  | { num: number; mask: ImageStream }
  | { num: number; jpeg: Uint8Array }
  | { k: number; png: Uint8Array }

/** The ink of a word. Pixels go by their index in the page's picture. */
export interface Stain {
  letters: number[]
  /** The letters and the blur round them. */
  stain: number[]
}

/** The picture of a page in which the ink was found. */
interface Canvas {
  w: number
  h: number
  /** Pixels for each point of the page. */
  scale: number
}

/** An image, and for each place where the page draws it, the matrix from its unit square to the page. */
interface Picture {
  object: number
  num: number | null
  k: number
  places: Matrix[]
}

/** One channel of an image. */
interface Plane {
  w: number
  h: number
  get(x: number, y: number): number
  set(x: number, y: number, value: number): void
}

/** Smaller images are bullets and icons. */
const LEAST_PIXELS = 100 * 100
const JPEG_QUALITY = 0.88
/** How far from its usual tone paper may be, and ink must be. */
const GRAIN = 16
/** The share of a word's letters that the images must show. */
const HELD = 0.5
/** So many samples show what the paper round a word is like. */
const MOST_OTHERS = 8000
/** How far PDFium may draw an image aside, and the way there. */
const FARTHEST_PX = 8
const STEPS = [
  [1, 0],
  [-1, 0],
  [0, 1],
  [0, -1]
]
/** What a pixel of the page's picture is to become. */
const [KEPT, PAPER, PAPER_OVER_LETTER] = [0, 1, 2]

/**
 * Leaves the document as it is. Answers the images without these words, and for each word how far from
 * the page's picture the images have it, in points: PDFium draws turned images a little aside. Null is
 * for words that no image holds, since letters that the page itself draws can't be painted out.
 */
export async function paintOut(
  doc: OpenDocument,
  page: number,
  words: Stain[],
  canvas: Canvas
): Promise<{ pictures: Repainted[]; places: (Point | null)[] }> {
  const stored = new ImageXObjects(doc)
  const boxes = words.map(({ stain }) => boxOf(stain, canvas))
  const images = withPage(doc, page, ctx =>
    picturesOn(doc, page, ctx, stored).flatMap(picture => {
      const isCovered = boxes.some(box => picture.places.some(place => liesOn(box, place)))
      const image = isCovered ? openImage(doc.engine, ctx, picture, stored) : null
      return image ? { ...image, places: picture.places } : []
    })
  )
  const isTurned = images.some(({ places }) => places.some(isTilted))
  /** By image. */
  const patchesAt = (box: Rect, kinds: Uint8Array, shift: Point) =>
    images.map(({ planes, places }) =>
      places.flatMap(place => {
        // The channels of an image mostly have one size, and then the same samples.
        const sizes = groupBy(planes, ({ w, h }) => `${w} ${h}`)
        return [...sizes.values()].flatMap(some => {
          const spots = spotsOf(some[0], place, box, canvas, kinds, shift)
          return some.map(plane => patchOf(plane, spots))
        })
      })
    )
  const all = kindsOf(words, canvas)
  const shareAt = (box: Rect, shift: Point) =>
    // A word may lie across the strips of a scan, and its colour in any of the channels.
    patchesAt(box, all, shift)
      .map(patches => Math.max(0, ...patches.map(inkShare)))
      .reduce((sum, share) => sum + share, 0)
  let shift = { x: 0, y: 0 }
  const shifts = boxes.map(box => {
    let share = shareAt(box, shift)
    for (let isBetter = isTurned; isBetter; ) {
      isBetter = false
      for (const [dx, dy] of STEPS) {
        const next = { x: shift.x + dx, y: shift.y + dy }
        const nextShare = shareAt(box, next)
        if (nextShare <= share || Math.hypot(next.x, next.y) > FARTHEST_PX) continue
        shift = next
        share = nextShare
        isBetter = true
      }
    }
    return share >= HELD ? shift : null
  })
  const kinds = kindsOf(
    words.filter((_, i) => shifts[i]),
    canvas
  )
  for (const [i, box] of boxes.entries())
    if (shifts[i]) for (const patch of patchesAt(box, kinds, shifts[i]).flat()) layPaper(patch)
  return {
    pictures: await Promise.all(images.map(({ encode }) => encode())),
    places: shifts.map(it => it && { x: it.x / canvas.scale, y: it.y / canvas.scale })
  }
}

/** Whether an image is turned, but not by a quarter. */
const isTilted = ([a, b, c, d]: Matrix) =>
  Math.min(Math.abs(a) + Math.abs(d), Math.abs(b) + Math.abs(c)) > 0.01

function kindsOf(words: Stain[], { w, h }: Canvas): Uint8Array {
  const kinds = new Uint8Array(w * h)
  for (const { stain } of words) for (const pixel of stain) kinds[pixel] = PAPER
  for (const { letters } of words) for (const pixel of letters) kinds[pixel] = PAPER_OVER_LETTER
  return kinds
}

/** The box round these pixels and some paper, in points. */
function boxOf(pixels: number[], { w: width, scale }: Canvas): Rect {
  let [left, right, top, bottom] = [width, 0, Number.POSITIVE_INFINITY, 0]
  for (const pixel of pixels) {
    left = Math.min(left, pixel % width)
    right = Math.max(right, pixel % width)
    top = Math.min(top, Math.floor(pixel / width))
    bottom = Math.max(bottom, Math.floor(pixel / width))
  }
  const [x, y] = [left / scale - 1, top / scale - 1]
  return { x, y, w: (right + 1) / scale + 1 - x, h: (bottom + 1) / scale + 1 - y }
}

function picturesOn(
  doc: OpenDocument,
  page: number,
  ctx: LoadedPage,
  stored: ImageXObjects
): Picture[] {
  const { engine } = doc
  const toPage = invert(pageMatrix(doc.geo(page)))
  const pictures = new Map<number | string, Picture>()
  for (const { object, path, matrix } of drawnImages(engine, objectsOf(engine, ctx))) {
    const num = stored.numberOf(page, object)
    const sizes = [pixelSizeOf(engine, object), num ? stored.maskSize(num) : null]
    if (!sizes.some(size => size && size[0] * size[1] >= LEAST_PIXELS)) continue
    // PDFium doesn't write the content of a form XObject anew.
    if (!num && path.length > 1) continue
    const key = num ?? String(path)
    if (!pictures.has(key)) pictures.set(key, { object, num, k: path[0], places: [] })
    pictures.get(key)!.places.push(multiply(matrix, toPage))
  }
  return [...pictures.values()]
}

function liesOn(box: Rect, place: Matrix): boolean {
  const { left, bottom, right, top } = boundsOf(mapped(cornersOf(box), invert(place)))
  return left < 1 && right > 0 && bottom < 1 && top > 0
}

const cornersOf = ({ x, y, w, h }: Rect) =>
  rectangle({ left: x, bottom: y, right: x + w, top: y + h })

/** An image's channels, and what makes a stream of them again. */
function openImage(
  engine: PdfEngine,
  ctx: LoadedPage,
  { object, num, k }: Picture,
  stored: ImageXObjects
): { planes: Plane[]; encode: () => Promise<Repainted> } | null {
  const isMasked = hasTransparency(engine, ctx, object)
  const file = num && !isMasked ? fileOfImage(engine, ctx, object) : null
  const jpeg = file && 'jpeg' in file ? readJpeg(file.jpeg) : null
  if (num && jpeg) {
    const { width, height, components } = jpeg
    const [h, v] = [
      Math.max(...components.map(({ h }) => h)),
      Math.max(...components.map(({ v }) => v))
    ]
    const planes = components.map(
      it => new JpegPlane(it, Math.ceil((width * it.h) / h), Math.ceil((height * it.v) / v))
    )
    const encode = async () => {
      for (const plane of planes) plane.store()
      return { num, jpeg: writeJpeg(jpeg) }
    }
    return { planes, encode }
  }
  // A masked image comes in the size of its mask, which in a layered scan is much the finer one.
  const maskSize = isMasked && num ? stored.maskSize(num) : null
  const pixels = maskSize
    ? renderedAt(engine, ctx, object, ...maskSize)
    : readPixels(engine, ctx, object)
  if (!pixels) return null
  const filter = lastFilterOf(engine, object)
  // It runs when the page may be closed, and PDFium's object gone with it.
  const encode = async (): Promise<Repainted> => {
    if (!num) return { k, png: await engine.encodePicture(pixels, 'image/png', 1) }
    if (isMasked) return maskOf(num, pixels, stored.isStencilMask(num))
    // What PDFium alone can decode would be many times as large without loss.
    if (!/DCT|JPX/.test(filter)) return { num, image: losslessStream(pixels) }
    const { w, h } = pixels
    const data = await engine.encodePicture(pixels, 'image/jpeg', JPEG_QUALITY)
    return { num, image: { w, h, colorSpace: '/DeviceRGB', filter: '/DCTDecode', data } }
  }
  return { planes: [0, 1, 2, 3].map(channel => planeOf(pixels, channel)), encode }
}

function planeOf({ w, h, data }: PagePixels, channel: number): Plane {
  return {
    w,
    h,
    get: (x, y) => data[4 * (y * w + x) + channel],
    set: (x, y, value) => {
      data[4 * (y * w + x) + channel] = value
    }
  }
}

/** The alpha channel, as a soft mask or as the stencil mask itself, which paints where it is black. */
function maskOf(num: number, { w, h, data }: PagePixels, isStencil: boolean): Repainted {
  for (let at = 0; at < data.length; at += 4) {
    const alpha = data[at + 3]
    data[at] = data[at + 1] = data[at + 2] = isStencil ? (alpha > 127 ? 0 : 255) : alpha
  }
  const stream = losslessStream({ w, h, data })
  return isStencil ? { num, image: stream } : { num, mask: stream }
}

/** The part of a channel round a word. */
interface Patch {
  plane: Plane
  stained: number[]
  /** How many letter pixels there are on the page, and how many of them are no paper here. */
  letters: number
  inked: number
  /** The samples beside the stains that are paper. */
  paper: number[]
}

/** Which samples of a channel lie under a word and round it, by their index. */
interface Spots {
  stained: number[]
  letters: number[]
  others: number[]
  /** With those that lie on the next strip of a scan. */
  count: number
}

function spotsOf(
  size: { w: number; h: number },
  place: Matrix,
  box: Rect,
  canvas: Canvas,
  kinds: Uint8Array,
  shift: Point
): Spots {
  // The first row of an image is at the top of its unit square.
  const toPage = multiply([1 / size.w, 0, 0, -1 / size.h, 0, 1], place)
  const { left, bottom, right, top } = boundsOf(mapped(cornersOf(box), invert(toPage)))
  const [a, b, c, d, e, f] = toPage.map(value => value * canvas.scale)
  const spots: Spots = { stained: [], letters: [], others: [], count: 0 }
  const step = Math.ceil(((right - left) * (top - bottom)) / MOST_OTHERS)
  let seen = 0
  for (let y = Math.floor(bottom); y < top; y++)
    for (let x = Math.floor(left); x < right; x++) {
      const column = Math.floor(a * (x + 0.5) + c * (y + 0.5) + e - shift.x)
      const row = Math.floor(b * (x + 0.5) + d * (y + 0.5) + f - shift.y)
      const isOnPage = column >= 0 && column < canvas.w && row >= 0 && row < canvas.h
      const kind = isOnPage ? kinds[row * canvas.w + column] : KEPT
      if (kind === PAPER_OVER_LETTER) spots.count++
      if (x < 0 || y < 0 || x >= size.w || y >= size.h) continue
      const at = y * size.w + x
      if (kind !== KEPT) spots.stained.push(at)
      else if (seen++ % step === 0) spots.others.push(at)
      if (kind === PAPER_OVER_LETTER) spots.letters.push(at)
    }
  return spots
}

function patchOf(plane: Plane, { stained, letters, others, count }: Spots): Patch {
  const get = (at: number) => plane.get(at % plane.w, Math.floor(at / plane.w))
  const around = others.map(get)
  const usual = usualOf(around)
  const isPaper = (value: number) => Math.abs(value - usual) <= GRAIN
  const inked = letters.filter(at => !isPaper(get(at))).length
  return { plane, stained, letters: count, inked, paper: around.filter(isPaper) }
}

/** The median of 8-bit samples. */
function usualOf(samples: number[]): number {
  const histogram = new Uint32Array(256)
  for (const sample of samples) histogram[Math.min(255, Math.max(0, Math.round(sample)))]++
  let value = 0
  for (let rest = samples.length / 2 - histogram[0]; rest > 0; rest -= histogram[value]) value++
  return value
}

const inkShare = ({ letters, inked }: Patch) => (letters ? inked / letters : 0)

/** Scattered samples of the paper, so that its grain has no pattern. */
function layPaper({ plane, stained, paper }: Patch): void {
  if (!paper.length) return
  for (const [i, at] of stained.entries())
    plane.set(
      at % plane.w,
      Math.floor(at / plane.w),
      paper[(Math.imul(i + 1, 0x9e3779b1) >>> 8) % paper.length]
    )
}
