// Words in pictures on pages that have text, such as a letterhead or a pasted screenshot. No search finds them.
import { HAS_BOX } from '../../common/text-flags'
import { objectsOf } from '../content/loaded-page'
import { pixelSizeOf } from '../content/objects/object-reading'
import { pdfRectToPage } from '../geometry'
import type { OpenDocument } from '../open-document'
import { boundsOf, mapped, rectangle } from '../polygons'
import { drawnImages } from '../scans/cleaning'
import { localInk } from '../scans/local-ink'
import { lumaOf, type Mark, takeMarks } from '../scans/marks'
import { INVISIBLE } from '../text/text-layer'
import type { PagePixels, PageText, Rect } from '../types'
import { render } from './rendering'
import { pageText, withText } from './text-reading'

/** In points and pixels: a smaller picture has no room for words. */
const [LEAST_WIDTH, LEAST_HEIGHT] = [36, 7]
const LEAST_PX = 10
/** Pixels for each point, where the picture has as many. Small print needs them. */
const SCALE = 2.5
const MOST_PIXELS = 3_000_000

/** By what they are and where they stand: a logo may be on each page. */
const known = new WeakMap<OpenDocument, Map<string, boolean>>()

/** Those among these pages with a picture that shows words which are no text. */
export function pagesWithPictureWords(doc: OpenDocument, pages: number[]): number[] {
  const seen = known.get(doc) ?? new Map<string, boolean>()
  known.set(doc, seen)
  return pages.filter(page =>
    picturesOn(doc, page).some(picture => {
      const key = JSON.stringify(picture)
      if (!seen.has(key)) seen.set(key, hasWords(doc, page, picture))
      return seen.get(key)
    })
  )
}

function hasWords(doc: OpenDocument, page: number, { rect, scale }: Picture): boolean {
  const most = Math.sqrt(MOST_PIXELS / (rect.w * rect.h))
  const drawn = render(doc, page, { rect, scale: Math.min(scale, SCALE, most), forms: false })
  return showsWords(drawn, textIn(pageText(doc, page), rect, drawn))
}

interface Picture {
  /** The part of it that is on the page. */
  rect: Rect
  /** How many pixels it has for each point. */
  scale: number
  /** The length of its stream. */
  bytes: number
}

/** The pictures with room for words whose text nobody has recognized. */
function picturesOn(doc: OpenDocument, page: number): Picture[] {
  const { engine } = doc
  const geo = doc.geo(page)
  const found = doc.forReading().pageCache.borrow(page, ctx =>
    Array.from(drawnImages(engine, objectsOf(engine, ctx)), ({ object, matrix }) => {
      const { left, bottom, right, top } = boundsOf(mapped(UNIT, matrix))
      const [width, height] = pixelSizeOf(engine, object) ?? [0, 0]
      const whole = pdfRectToPage(geo, left, bottom, right, top)
      const [x, y] = [Math.max(0, whole.x), Math.max(0, whole.y)]
      const [w, h] = [
        Math.min(geo.w, whole.x + whole.w) - x,
        Math.min(geo.h, whole.y + whole.h) - y
      ]
      const scale = Math.sqrt((width * height) / (whole.w * whole.h || 1))
      const bytes = engine.m.FPDFImageObj_GetImageDataRaw(object, 0, 0)
      return { rect: { x, y, w, h }, scale, bytes }
    })
  )
  const large = found.filter(
    ({ rect: { w, h }, scale }) =>
      w >= LEAST_WIDTH && h >= LEAST_HEIGHT && Math.min(w, h) * scale >= LEAST_PX
  )
  if (!large.length) return []
  const layer = layerSpots(doc, page)
  return large.filter(({ rect }) => !layer.some(spot => isIn(rect, spot)))
}

const UNIT = rectangle({ left: 0, bottom: 0, right: 1, top: 1 })

const isIn = ({ x, y, w, h }: Rect, [px, py]: number[]) =>
  px > x && px < x + w && py > y && py < y + h

/** Where the page has invisible text, which says what its pictures show. */
function layerSpots(doc: OpenDocument, page: number): number[][] {
  const { m, mem } = doc.engine
  return withText(doc, page, (textPage, count, geo) =>
    mem.with(16, ptr => {
      const spots: number[][] = []
      let [last, isHidden] = [0, false]
      for (let i = 0; i < count; i++) {
        const object = m.FPDFText_GetTextObject(textPage, i)
        if (object !== last)
          isHidden = !!object && m.FPDFTextObj_GetTextRenderMode(object) === INVISIBLE
        last = object
        if (!isHidden || !m.FPDFText_GetLooseCharBox(textPage, i, ptr)) continue
        const [left, top, right, bottom] = [0, 1, 2, 3].map(k => mem.f32(ptr, k))
        const { x, y, w, h } = pdfRectToPage(geo, left, bottom, right, top)
        spots.push([x + w / 2, y + h / 2])
      }
      return spots
    })
  )
}

/** The cells of the page's own characters in the drawn part, in its pixels. */
function textIn({ n, boxes, flags }: PageText, rect: Rect, { w }: PagePixels): Rect[] {
  const scale = w / rect.w
  const cells: Rect[] = []
  for (let i = 0; i < n; i++) {
    if (!(flags[i] & HAS_BOX)) continue
    const [x, y, width, height] = boxes.subarray(4 * i, 4 * i + 4)
    if (x > rect.x + rect.w || y > rect.y + rect.h || x + width < rect.x || y + height < rect.y)
      continue
    cells.push({
      x: (x - rect.x) * scale,
      y: (y - rect.y) * scale,
      w: width * scale,
      h: height * scale
    })
  }
  return cells
}

/** How high letters are, in pixels. */
const [LOWEST, HIGHEST] = [4, 80]
/** A row has so many letters. A logo mostly has fewer. */
const LEAST_LETTERS = 10
/** No page has more: these are the specks of a photo. */
const MOST_MARKS = 15_000
/** The part of a row's letters that stand on its baseline, give or take so much of their height. */
const ON_BASE = 0.6
const SAME_BASE = 0.12

function showsWords(picture: PagePixels, text: Rect[]): boolean {
  const { w, h } = picture
  const luma = lumaOf(picture)
  return [1, -1].some(sign => {
    const ink = localInk(luma, w, h, sign)
    for (const { x, y, w: width, h: height } of text)
      for (let row = Math.max(0, Math.floor(y)); row < Math.min(h, y + height); row++) {
        const end = Math.min(w, Math.ceil(x + width))
        ink.fill(0, row * w + Math.min(end, Math.max(0, Math.floor(x))), row * w + Math.max(0, end))
      }
    return hasRowOfLetters(takeMarks(ink, w))
  })
}

const endOf = (row: Mark[]) => row.at(-1)!.x + row.at(-1)!.w
const footOf = ({ y, h }: Mark) => y + h

/** Whether marks of about one height stand close beside each other on one baseline. */
function hasRowOfLetters(marks: Mark[]): boolean {
  const letters = marks.filter(({ h }) => h >= LOWEST && h <= HIGHEST)
  if (letters.length > MOST_MARKS) return false
  const rows: Mark[][] = []
  let open: Mark[][] = []
  for (const letter of letters.sort((a, b) => a.x - b.x)) {
    open = open.filter(row => letter.x - endOf(row) < HIGHEST)
    const own = open.find(row => follows(letter, row.at(-1)!))
    if (own) own.push(letter)
    else {
      open.push([letter])
      rows.push(open.at(-1)!)
    }
  }
  return rows.some(isWords)
}

function follows(letter: Mark, last: Mark): boolean {
  const [low, high] = [Math.min(letter.h, last.h), Math.max(letter.h, last.h)]
  const common = Math.min(footOf(letter), footOf(last)) - Math.max(letter.y, last.y)
  const gap = letter.x - last.x - last.w
  return high < 2.5 * low && common > 0.5 * low && gap < high && gap > -0.5 * high
}

function isWords(row: Mark[]): boolean {
  // Letters of small print touch.
  const count = row.reduce((sum, { w, h }) => sum + Math.max(1, Math.round(w / h)), 0)
  if (count < LEAST_LETTERS || row.length < LEAST_LETTERS / 2) return false
  const feet = row.map(footOf).sort((a, b) => a - b)
  const heights = row.map(({ h }) => h).sort((a, b) => a - b)
  const [foot, height] = [feet[feet.length >> 1], heights[heights.length >> 1]]
  const isOnBase = (mark: Mark) => Math.abs(footOf(mark) - foot) <= Math.max(1, SAME_BASE * height)
  return row.filter(isOnBase).length >= ON_BASE * row.length
}
