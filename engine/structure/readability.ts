// Whether people can read what a page says: as text instead of a picture of it, and dark enough.
import { type Matrix, multiply } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { meanColor } from '../colour/mean-color'
import { objectsOf } from '../content/loaded-page'
import { eachDrawn, shownBox } from '../content/objects/drawn-objects'
import { fillOf, fontSizeOf, matrixOf } from '../content/objects/object-reading'
import { readFont } from '../content/objects/objects'
import { withPage } from '../content/page-edit'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import { render } from '../reading/rendering'
import type { Rect } from '../types'

export interface Readability {
  /** Pages that are only a picture of text. */
  scanned: number[]
  /** Pages with text that is too pale. */
  pale: number[]
  /** The permission bits for those who open the file without the owner's password. */
  userPermissions: number
}

type Rgb = readonly number[]

/** Text render modes that paint nothing. */
const HIDDEN_MODES = [3, 7]
const LEAST_OPACITY = 0.05
/** A larger share of the page makes a picture a scan. */
const SCAN_SHARE = 0.5
const WHITE: Rgb = [255, 255, 255]

export async function readability(doc: OpenDocument, progress?: number): Promise<Readability> {
  const pace = pacer(doc, progress)
  const userPermissions = doc.engine.m.FPDF_GetDocUserPermissions(doc.forReading().docPtr) >>> 0
  const found: Readability = { scanned: [], pale: [], userPermissions }
  const count = doc.pages.length
  for (let page = 0; page < count; page++) {
    await pace(page, count)
    const { isScan, pale } = readPage(doc, page)
    if (isScan) found.scanned.push(page)
    if (pale.length && isPaleWhereItLies(doc, page, pale)) found.pale.push(page)
  }
  return found
}

interface PaleText {
  color: Rgb
  box: Rect
  needed: number
}

function readPage(doc: OpenDocument, page: number) {
  const { engine } = doc
  const geo = doc.geo(page)
  const { m } = engine
  const bold = new Map<number, boolean>()
  const isBold = (object: number) => {
    const font = m.FPDFTextObj_GetFont(object)
    if (!bold.has(font)) bold.set(font, !!readFont(engine, font).bold)
    return bold.get(font)!
  }
  const pale: PaleText[] = []
  let [hasText, hasHiddenText, hasScan] = [false, false, false]
  const visit = (object: number, type: number, outer: Matrix) => {
    if (type === OBJECT.image) {
      const box = shownBox(engine, geo, object, outer)
      if (box && box.w * box.h > SCAN_SHARE * geo.w * geo.h) hasScan = true
    } else if (type === OBJECT.text) {
      if (HIDDEN_MODES.includes(m.FPDFTextObj_GetTextRenderMode(object))) {
        hasHiddenText = true
        return
      }
      hasText = true
      const fill = fillOf(engine, object)
      if (!fill || fill[3] < 255 * LEAST_OPACITY) return
      const color = fill.slice(0, 3)
      if (contrast(color) >= 4.5) return
      const [, , c, d] = multiply(matrixOf(engine, object), outer)
      const size = fontSizeOf(engine, object, 12) * Math.hypot(c, d)
      const needed = size >= 18 || (size >= 14 && isBold(object)) ? 3 : 4.5
      const box = shownBox(engine, geo, object, outer)
      if (contrast(color) < needed && box) pale.push({ color, box, needed })
    }
  }
  withPage(doc, page, ctx => eachDrawn(engine, objectsOf(engine, ctx), visit))
  return { isScan: hasScan && !hasText && !hasHiddenText, pale }
}

/** White text on a dark heading is easy to read. */
function isPaleWhereItLies(doc: OpenDocument, page: number, pale: PaleText[]): boolean {
  const paper = render(doc, page, { scale: 1, forms: false, hideText: true })
  return pale.some(({ color, box, needed }) => contrast(color, meanColor(paper, box)) < needed)
}

/** The contrast ratio of two colours as WCAG 2 defines it, from 1 to 21. */
function contrast(color: Rgb, background = WHITE): number {
  const [dark, light] = [luminance(color), luminance(background)].sort((a, b) => a - b)
  return (light + 0.05) / (dark + 0.05)
}

function luminance(color: Rgb): number {
  const [r, g, b] = color.map(value => {
    const c = value / 255
    return c <= 0.03928 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4
  })
  return 0.2126 * r + 0.7152 * g + 0.0722 * b
}
