// Painting words out of a page's images, so that they can be set again as text.
import { apply, invert, type Matrix, multiply } from '../../common/matrix'
import { median } from '../../common/median'
import { type LoadedPage, objectsOf } from '../content/loaded-page'
import { pageMatrix } from '../content/objects/object-edits'
import { lastFilterOf, pixelSizeOf } from '../content/objects/object-reading'
import { withPage } from '../content/page-edit'
import type { EngineHost } from '../host'
import { losslessStream } from '../images/image-swap'
import { type ImageStream, ImageXObjects } from '../images/image-xobjects'
import { hasTransparency, readPixels, renderedAt } from '../images/images'
import { boundsOf, mapped, rectangle } from '../polygons'
import { render } from '../reading/rendering'
import type { PagePixels, Rect } from '../types'
import { drawnImages } from './cleaning'

export type Color = [r: number, g: number, b: number]

/** A new stream for an image XObject or for its mask, or a PNG file for the page's object `k`. */
export type Repainted =
  | { num: number; image: ImageStream }
  | { num: number; mask: ImageStream }
  | { k: number; png: Uint8Array }

/** An image, and for each place where the page draws it, the matrix from its unit square to the page. */
interface Picture {
  object: number
  num: number | null
  k: number
  places: Matrix[]
}

/** Smaller images are bullets and icons. */
const LEAST_PIXELS = 100 * 100
const JPEG_QUALITY = 0.88
/** The share of a word's box that is surely ink. */
const INK_SHARE = 0.06
/** A scanner blurs ink with paper. */
const INK_DEPTH = 0.75
const LONGEST_PX = 4000
const CLEAR = [0, 0, 0, 0]

/**
 * Leaves the document as it is, and answers the images without these words. The margin round a word
 * keeps clear of the `spared` boxes. A word's ink is null when it lies on no image that can be changed.
 */
export async function paintOut(
  host: EngineHost,
  id: string,
  page: number,
  words: Rect[],
  spared: Rect[]
): Promise<{ pictures: Repainted[]; inks: (Color | null)[] }> {
  const stored = new ImageXObjects(host, id)
  const painted = new Set<Rect>()
  const changed = withPage(host, id, page, ctx =>
    picturesOn(host, id, page, ctx, stored).flatMap(picture => {
      const covered = words.filter(word => picture.places.some(place => liesOn(word, place)))
      const read = covered.length ? pixelsOf(host, ctx, picture, stored) : null
      if (!read) return []
      const { w, h } = read.pixels
      for (const place of picture.places) {
        // The first row of an image is at the top of its unit square.
        const toPage = multiply([1 / w, 0, 0, -1 / h, 0, 1], place)
        // The margin of a word may reach into the next strip of a scan.
        for (const word of words) paintBox(read.pixels, toPage, word, spared, read.isMasked)
      }
      for (const word of covered) painted.add(word)
      return { ...picture, ...read }
    })
  )

  const pictures: Repainted[] = []
  for (const { num, k, pixels, isMasked, isLossy } of changed) {
    if (!num) pictures.push({ k, png: await host.encodePicture(pixels, 'image/png', 1) })
    else if (isMasked) pictures.push(maskOf(num, pixels, stored.isStencilMask(num)))
    else if (!isLossy) pictures.push({ num, image: losslessStream(pixels) })
    else {
      const { w, h } = pixels
      const data = await host.encodePicture(pixels, 'image/jpeg', JPEG_QUALITY)
      pictures.push({ num, image: { w, h, colorSpace: '/DeviceRGB', filter: '/DCTDecode', data } })
    }
  }
  if (!painted.size) return { pictures, inks: words.map(() => null) }
  // From the page as it shows: the ink of a layered scan is in no single image.
  const { w, h } = host.geo(id, page)
  const scale = Math.min(300 / 72, LONGEST_PX / Math.max(w, h))
  const shown = render(host, id, page, { scale, forms: false })
  return {
    pictures,
    inks: words.map(word => (painted.has(word) ? inkOf(shown, scale, word) : null))
  }
}

function picturesOn(
  host: EngineHost,
  id: string,
  page: number,
  ctx: LoadedPage,
  stored: ImageXObjects
): Picture[] {
  const toPage = invert(pageMatrix(host.geo(id, page)))
  const pictures = new Map<number | string, Picture>()
  for (const { object, path, matrix } of drawnImages(host, objectsOf(host, ctx))) {
    const num = stored.numberOf(page, object)
    const sizes = [pixelSizeOf(host, object), num ? stored.maskSize(num) : null]
    if (!sizes.some(size => size && size[0] * size[1] >= LEAST_PIXELS)) continue
    // PDFium doesn't write the content of a form XObject anew.
    if (!num && path.length > 1) continue
    const key = num ?? String(path)
    if (!pictures.has(key)) pictures.set(key, { object, num, k: path[0], places: [] })
    pictures.get(key)!.places.push(multiply(matrix, toPage))
  }
  return [...pictures.values()]
}

function liesOn({ x, y, w, h }: Rect, place: Matrix): boolean {
  const onImage = mapped(rectangle({ left: x, bottom: y, right: x + w, top: y + h }), invert(place))
  const { left, bottom, right, top } = boundsOf(onImage)
  return left < 1 && right > 0 && bottom < 1 && top > 0
}

/** A masked image comes in the size of its mask, which in a layered scan is much the finer one. */
function pixelsOf(host: EngineHost, ctx: LoadedPage, picture: Picture, stored: ImageXObjects) {
  const { object, num } = picture
  const isMasked = hasTransparency(host, ctx, object)
  const maskSize = isMasked && num ? stored.maskSize(num) : null
  const pixels = maskSize
    ? renderedAt(host, ctx, object, ...maskSize)
    : readPixels(host, ctx, object)
  return pixels && { pixels, isMasked, isLossy: /DCT|JPX/.test(lastFilterOf(host, object)) }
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

const holds = (box: Rect, x: number, y: number) =>
  x >= box.x && x <= box.x + box.w && y >= box.y && y <= box.y + box.h

/** Fills the word's box and its margin with the colour of the paper round it. */
function paintBox(
  image: PagePixels,
  toPage: Matrix,
  word: Rect,
  spared: Rect[],
  isMasked: boolean
): void {
  const margin = Math.max(1, 0.12 * Math.min(word.w, word.h))
  const { x, y, w, h } = word
  const area = { x: x - margin, y: y - margin, w: w + 2 * margin, h: h + 2 * margin }
  const edges = { left: area.x, bottom: area.y, right: area.x + area.w, top: area.y + area.h }
  const bounds = boundsOf(mapped(rectangle(edges), invert(toPage)))
  const [left, right] = [Math.floor(bounds.left), Math.ceil(bounds.right)]
  const [top, bottom] = [Math.floor(bounds.bottom), Math.ceil(bounds.top)]
  if (right <= 0 || left >= image.w || bottom <= 0 || top >= image.h) return

  const around = paperAround(image, left - 2, top - 2, right + 1, bottom + 1)
  // Where the ink is a layer of its own, the paper is what shows through it.
  const paper = isMasked && around[3] < 128 ? CLEAR : around
  const near = spared.filter(
    box =>
      box.x < edges.right && box.x + box.w > area.x && box.y < edges.top && box.y + box.h > area.y
  )
  for (let row = Math.max(0, top); row < Math.min(image.h, bottom); row++)
    for (let column = Math.max(0, left); column < Math.min(image.w, right); column++) {
      const at = apply(toPage, column + 0.5, row + 0.5)
      if (holds(word, ...at) || (holds(area, ...at) && !near.some(box => holds(box, ...at))))
        image.data.set(paper, 4 * (row * image.w + column))
    }
}

/** The median RGBA of the pixels on this frame; the mean would be greyed by the neighbouring words. */
function paperAround(
  { w, h, data }: PagePixels,
  left: number,
  top: number,
  right: number,
  bottom: number
): number[] {
  const frame: number[] = []
  const take = (x: number, y: number) => {
    if (x >= 0 && x < w && y >= 0 && y < h) frame.push(4 * (y * w + x))
  }
  for (let x = left; x <= right; x++) for (const y of [top, bottom]) take(x, y)
  for (let y = top; y <= bottom; y++) for (const x of [left, right]) take(x, y)
  return [0, 1, 2, 3].map(channel => median(frame.map(at => data[at + channel])) ?? 255)
}

/** The mean of the box's darkest pixels, or of its lightest where it is light on dark. */
function inkOf(shown: PagePixels, scale: number, { x, y, w, h }: Rect): Color {
  const { data } = shown
  const [left, top, right, bottom] = [x, y, x + w, y + h].map(edge => Math.round(edge * scale))
  const lightness = (rgb: ArrayLike<number>, at = 0) =>
    0.3 * rgb[at] + 0.59 * rgb[at + 1] + 0.11 * rgb[at + 2]
  const inside: number[] = []
  for (let row = Math.max(0, top); row <= Math.min(shown.h - 1, bottom); row++)
    for (let column = Math.max(0, left); column <= Math.min(shown.w - 1, right); column++)
      inside.push(4 * (row * shown.w + column))
  if (!inside.length) return [0, 0, 0]
  const levels = Float32Array.from(inside, at => lightness(data, at)).sort()
  const share = Math.floor(INK_SHARE * levels.length)
  const [dark, light] = [levels[share], levels[levels.length - 1 - share]]
  const paper = lightness(paperAround(shown, left - 3, top - 3, right + 3, bottom + 3))
  const isLight = light - paper > paper - dark
  const ink = inside.filter(at => {
    const level = Math.fround(lightness(data, at))
    return isLight ? level >= light : level <= dark
  })
  const mean = (channel: number) =>
    ink.reduce((sum, at) => sum + data[at + channel], 0) / ink.length
  return [0, 1, 2].map(channel => Math.round(mean(channel) * (isLight ? 1 : INK_DEPTH))) as Color
}
