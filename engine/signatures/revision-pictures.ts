// Pictures of a page in one revision of a signed file, with only some of its annotations.
import { HIDDEN } from '../fields/widget-look'
import type { EngineHost } from '../host'
import type { Bounds } from '../polygons'
import { charBox } from '../reading/char-boxes'
import { copied, paint, RGBA } from '../reading/rendering'
import type { PagePixels } from '../types'

const PIXELS_PER_POINT = 1.5
const MAX_PIXELS = 3000
/** In points: enough around an annotation to see the colour of the paper. */
const SURROUNDINGS = 12
const ANNOTATIONS = 1
const BLACK = 0xff000000
/** PDFium gives whole pixels only. Digits are measured in so many parts of a point. */
const FINE = 16

/** From `left` and `top` up to but without `right` and `bottom`. */
export type PixelBox = Bounds

/** Annotations alone, on white and on black: where the two are alike, nothing shows through. */
export type Layer = Record<'onWhite' | 'onBlack', PagePixels>

/** One of the digits that a page shows, with its colour. */
export interface Digit {
  box: PixelBox
  color: number[]
}

export interface PagePictures {
  /** Where a box in user space lies in the pictures. */
  pixelsOf(box: Bounds, withSurroundings: boolean): PixelBox
  /** The page without the annotations of these indices. */
  without(annots: number[]): PagePixels
  /** Takes the content off the page, so it comes last. */
  layerOf(annots: number[]): Layer
  /** Without those in the annotations of these indices. The others become content, so it comes last. */
  digits(without: number[]): Digit[]
}

/** The pictures show `region`, which is in user space, or else the whole page. */
export function withPictures<T>(
  host: EngineHost,
  docPtr: number,
  index: number,
  region: Bounds | undefined,
  use: (pictures: PagePictures) => T
): T {
  const { m } = host
  const page = m.FPDF_LoadPage(docPtr, index)
  if (!page) throw new Error('The page cannot be drawn.')
  const info = m.PDFiumExt_OpenFormFillInfo()
  const form = m.PDFiumExt_InitFormFillEnvironment(docPtr, info)
  try {
    m.FORM_OnAfterLoadPage(page, form)
    return use(picturesOf(host, docPtr, index, page, form, region))
  } finally {
    m.FORM_OnBeforeClosePage(page, form)
    m.PDFiumExt_ExitFormFillEnvironment(form)
    m.PDFiumExt_CloseFormFillInfo(info)
    m.FPDF_ClosePage(page)
  }
}

function picturesOf(
  host: EngineHost,
  docPtr: number,
  index: number,
  page: number,
  form: number,
  region?: Bounds
): PagePictures {
  const { m, mem } = host
  const [w, h] = [m.FPDF_GetPageWidthF(page), m.FPDF_GetPageHeightF(page)].map(Math.ceil)
  const toDevice = (x: number, y: number, parts = 1) =>
    mem.with(8, ptr => {
      m.FPDF_PageToDevice(page, 0, 0, w * parts, h * parts, 0, x, y, ptr, ptr + 4)
      return [mem.i32(ptr), mem.i32(ptr + 4)]
    })
  const shown = ({ left, bottom, right, top }: Bounds, margin: number) => {
    const [[x1, y1], [x2, y2]] = [toDevice(left, bottom), toDevice(right, top)]
    const span = (a: number, b: number, limit: number) =>
      [Math.min(a, b) - margin, Math.max(a, b) + margin].map(n => Math.max(0, Math.min(limit, n)))
    const [[x, xEnd], [y, yEnd]] = [span(x1, x2, w), span(y1, y2, h)]
    return { x, y, w: xEnd - x, h: yEnd - y }
  }
  const seen = region ? shown(region, SURROUNDINGS) : { x: 0, y: 0, w, h }
  const area = { ...seen, w: Math.max(1, seen.w), h: Math.max(1, seen.h) }
  const scale = Math.min(PIXELS_PER_POINT, MAX_PIXELS / Math.max(area.w, area.h))
  const scaled = (...lengths: number[]) => lengths.map(length => Math.round(length * scale))
  const [left, top, width, height] = scaled(-area.x, -area.y, w, h)
  const [pictureW, pictureH] = scaled(area.w, area.h)

  const draw = (background?: number) => {
    const flags = RGBA | ANNOTATIONS
    const drawOn = (bitmap: number) => {
      if (background) m.FPDFBitmap_FillRect(bitmap, 0, 0, pictureW, pictureH, background)
      m.FPDF_RenderPageBitmap(bitmap, page, left, top, width, height, 0, flags)
      m.FPDF_FFLDraw(form, bitmap, page, left, top, width, height, 0, flags)
    }
    return paint(host, { area, scale }, drawOn, copied)
  }
  const hiding = <T>(isHidden: (index: number) => boolean, use: () => T): T => {
    const hidden = Array.from({ length: m.FPDFPage_GetAnnotCount(page) }, (_, i) => i)
      .filter(isHidden)
      .map(i => m.FPDFPage_GetAnnot(page, i))
      .map(annot => ({ annot, flags: m.FPDFAnnot_GetFlags(annot) }))
    try {
      for (const { annot, flags } of hidden) m.FPDFAnnot_SetFlags(annot, flags | HIDDEN)
      return use()
    } finally {
      for (const { annot, flags } of hidden) {
        m.FPDFAnnot_SetFlags(annot, flags)
        m.FPDFPage_CloseAnnot(annot)
      }
    }
  }
  return {
    pixelsOf(box, withSurroundings) {
      const part = shown(box, withSurroundings ? SURROUNDINGS : 1)
      const [x, y] = [part.x - area.x, part.y - area.y]
      const [left, top, right, bottom] = scaled(x, y, x + part.w, y + part.h)
      return { left, top, right, bottom }
    },
    without: annots => hiding(i => annots.includes(i), draw),
    digits(without) {
      // PDFium extracts text from the content only.
      hiding(
        i => without.includes(i),
        () => m.FPDFPage_Flatten(page, 0)
      )
      return digitsOf(host, docPtr, index).map(({ box, color }) => {
        const ends = [toDevice(box.left, box.bottom, FINE), toDevice(box.right, box.top, FINE)]
        const [xs, ys] = [0, 1].map(i => ends.map(end => end[i] / FINE).sort((a, b) => a - b))
        const [left, right] = xs.map(x => (x - area.x) * scale)
        const [top, bottom] = ys.map(y => (y - area.y) * scale)
        return { box: { left, top, right, bottom }, color }
      })
    },
    layerOf(annots) {
      for (let i = m.FPDFPage_CountObjects(page) - 1; i >= 0; i--)
        m.FPDFPageObj_SetIsActive(m.FPDFPage_GetObject(page, i), false)
      return hiding(
        i => !annots.includes(i),
        () => ({ onWhite: draw(), onBlack: draw(BLACK) })
      )
    }
  }
}

/** In user space. */
function digitsOf(
  host: EngineHost,
  docPtr: number,
  index: number
): { box: Bounds; color: number[] }[] {
  const { m, mem } = host
  const page = m.FPDF_LoadPage(docPtr, index)
  const text = m.FPDFText_LoadPage(page)
  try {
    return Array.from({ length: Math.max(0, m.FPDFText_CountChars(text)) }, (_, i) => i)
      .filter(i => /\p{Nd}/u.test(String.fromCharCode(m.FPDFText_GetUnicode(text, i))))
      .flatMap(i => {
        const box = charBox(host, text, i)
        const color = mem.with(16, ptr => {
          const isFilled = m.FPDFText_GetFillColor(text, i, ptr, ptr + 4, ptr + 8, ptr + 12)
          return [0, 1, 2].map(k => (isFilled ? mem.u32(ptr, k) : 0))
        })
        return box ? [{ box, color }] : []
      })
  } finally {
    m.FPDFText_ClosePage(text)
    m.FPDF_ClosePage(page)
  }
}
