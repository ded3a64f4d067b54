// Pictures of a page in one revision of a signed file: without some of its annotations, or of these alone.
import { FILE_ATTACHMENT, NOTE, SOUND } from '../../common/annot-subtypes'
import { withAnnots } from '../annots/layered-annots'
import { HIDDEN } from '../fields/widget-look'
import type { PdfEngine } from '../pdf-engine'
import type { Spot } from '../polygons'
import { charBox } from '../reading/char-boxes'
import { copied, NORMAL_APPEARANCE, paint, RGBA } from '../reading/rendering'
import type { PagePixels } from '../types'
import type { PixelBox } from './shapes'

const PIXELS_PER_POINT = 1.5
/** So many points in these pictures' pixels. */
export const points = (length: number) => Math.round(length * PIXELS_PER_POINT)
const MAX_PIXELS = 3000
const ANNOTATIONS = 1
const [WHITE, BLACK] = [0xffffffff, 0xff000000]
/** The annotation flags Print, NoZoom and NoRotate: those that leave an annotation in sight. */
const NO_ROTATE = 16
const SHOWN = 4 | 8 | NO_ROTATE

/** In points. */
const SYMBOL = 20
const SYMBOL_COLOR = [255, 255, 0, 255]

/**
 * Annotations on white and on black paper. Together they tell how these look on any other: PDFium would draw
 * all fields above all comments, where other readers go by their order.
 */
export interface Layer {
  onWhite: PagePixels
  onBlack: PagePixels
}

/** Where one annotation may draw something. */
interface AnnotArea extends PixelBox {
  annot: number
}

/** A page of one revision. Annotations go by their places in its /Annots. */
export interface RevisionPage {
  /** How the page, or a part of it, looks without these annotations. */
  without(annots: number[], part?: PixelBox): PagePixels
  /** A part with only these annotations, even those that are hidden for now. */
  layerOf(annots: number[], part: PixelBox): Layer
  /** Where these annotations may draw something, with this much around it. */
  areasOf(annots: number[], margin: number): AnnotArea[]
  /** Where the page's text has characters that match the pattern. */
  characters(wanted: RegExp): PixelBox[]
}

export function withRevisionPage<T>(
  engine: PdfEngine,
  docPtr: number,
  index: number,
  use: (page: RevisionPage) => T
): T {
  const { m } = engine
  const page = m.FPDF_LoadPage(docPtr, index)
  if (!page) throw new Error('The page cannot be drawn.')
  const info = m.PDFiumExt_OpenFormFillInfo()
  const form = m.PDFiumExt_InitFormFillEnvironment(docPtr, info)
  try {
    m.FORM_OnAfterLoadPage(page, form)
    return use(picturesOf(engine, page, form))
  } finally {
    m.FORM_OnBeforeClosePage(page, form)
    m.PDFiumExt_ExitFormFillEnvironment(form)
    m.PDFiumExt_CloseFormFillInfo(info)
    m.FPDF_ClosePage(page)
  }
}

function picturesOf(engine: PdfEngine, page: number, form: number): RevisionPage {
  const { m, mem } = engine
  const [w, h] = [m.FPDF_GetPageWidthF(page), m.FPDF_GetPageHeightF(page)]
  const scale = Math.min(PIXELS_PER_POINT, MAX_PIXELS / Math.max(w, h))
  const [width, height] = [w, h].map(length => Math.max(1, Math.round(length * scale)))
  const whole = { left: 0, top: 0, right: width, bottom: height }
  const draw = (paper: number, { left, top, right, bottom } = whole) => {
    const flags = RGBA | ANNOTATIONS
    const area = { x: left, y: top, w: right - left, h: bottom - top }
    const drawOn = (bitmap: number) => {
      if (paper !== WHITE) m.FPDFBitmap_FillRect(bitmap, 0, 0, area.w, area.h, paper)
      m.FPDF_RenderPageBitmap(bitmap, page, -left, -top, width, height, 0, flags)
      m.FPDF_FFLDraw(form, bitmap, page, -left, -top, width, height, 0, flags)
    }
    return paint(engine, { area, scale: 1 }, drawOn, copied)
  }
  const alone = <T>(annots: number[], use: () => T): T => {
    const content = Array.from({ length: m.FPDFPage_CountObjects(page) }, (_, i) =>
      m.FPDFPage_GetObject(page, i)
    )
    for (const object of content) m.FPDFPageObj_SetIsActive(object, false)
    try {
      const flagsOf = (at: number, flags: number) =>
        annots.includes(at) ? flags & SHOWN : flags | HIDDEN
      return withFlags(engine, page, flagsOf, use)
    } finally {
      for (const object of content) m.FPDFPageObj_SetIsActive(object, true)
    }
  }
  const toPixel = ([x, y]: Spot): Spot =>
    mem.with(8, ptr => {
      m.FPDF_PageToDevice(page, 0, 0, width, height, 0, x, y, ptr, ptr + 4)
      return [mem.i32(ptr), mem.i32(ptr + 4)]
    })
  const boxesOf = (annots: number[], isWanted = (_: number) => true) => {
    const boxes: AnnotArea[] = []
    withAnnots(engine, page, all => {
      for (const annot of annots.filter(at => all[at] && isWanted(all[at]))) {
        const spots = spotsOf(engine, all[annot]).map(toPixel)
        const [xs, ys] = [0, 1].map(i => spots.map(spot => spot[i]))
        const [left, top] = [xs, ys].map(sides => Math.min(...sides))
        boxes.push({ annot, left, top, right: Math.max(...xs), bottom: Math.max(...ys) })
      }
    })
    return boxes
  }
  return {
    without: (annots, part) =>
      withFlags(
        engine,
        page,
        (at, flags) => (annots.includes(at) ? flags | HIDDEN : flags),
        () => draw(WHITE, part)
      ),
    layerOf(annots, part) {
      const [onWhite, onBlack] = alone(annots, () => [draw(WHITE, part), draw(BLACK, part)])
      const symbols = boxesOf(annots, annot => isSymbolOfReaders(engine, annot))
      for (const { left, top } of symbols)
        for (const picture of [onWhite, onBlack])
          paintSymbol(picture, left - part.left, top - part.top, Math.round(SYMBOL * scale))
      return { onWhite, onBlack }
    },
    areasOf(annots, margin) {
      const areas = boxesOf(annots).map(({ annot, left, top, right, bottom }) => ({
        annot,
        left: Math.max(0, left - margin),
        top: Math.max(0, top - margin),
        right: Math.min(width, right + margin),
        bottom: Math.min(height, bottom + margin)
      }))
      return areas.filter(({ left, top, right, bottom }) => left < right && top < bottom)
    },
    characters(wanted) {
      const textPage = m.FPDFText_LoadPage(page)
      const boxes: PixelBox[] = []
      for (let i = m.FPDFText_CountChars(textPage) - 1; i >= 0; i--) {
        const char = String.fromCodePoint(m.FPDFText_GetUnicode(textPage, i))
        const box = wanted.test(char) && charBox(engine, textPage, i)
        if (!box) continue
        const [a, b] = [toPixel([box.left, box.top]), toPixel([box.right, box.bottom])]
        boxes.push({
          ...{ left: Math.min(a[0], b[0]), top: Math.min(a[1], b[1]) },
          ...{ right: Math.max(a[0], b[0]) + 1, bottom: Math.max(a[1], b[1]) + 1 }
        })
      }
      m.FPDFText_ClosePage(textPage)
      return boxes
    }
  }
}

/** Of notes and attachments without an appearance, readers show a symbol of their own, which PDFium leaves out. */
function isSymbolOfReaders({ m }: PdfEngine, annot: number): boolean {
  const isSymbol = [NOTE, FILE_ATTACHMENT, SOUND].includes(m.FPDFAnnot_GetSubtype(annot))
  const isReply = m.FPDFAnnot_HasKey(annot, 'IRT')
  return isSymbol && !isReply && !m.EPDFAnnot_HasAppearanceStream(annot, NORMAL_APPEARANCE)
}

function paintSymbol({ w, h, data }: PagePixels, left: number, top: number, size: number): void {
  for (let y = Math.max(0, top); y < Math.min(h, top + size); y++)
    for (let x = Math.max(0, left); x < Math.min(w, left + size); x++)
      data.set(SYMBOL_COLOR, 4 * (y * w + x))
}

/** In user space: the corners between which an annotation shows. */
function spotsOf(engine: PdfEngine, annot: number): Spot[] {
  const { m, mem } = engine
  const [left, top, right, bottom] = mem.with(16, ptr => {
    m.FPDFAnnot_GetRect(annot, ptr)
    return [0, 1, 2, 3].map(side => mem.f32(ptr, side))
  })
  const corners: Spot[] = [
    [left, top],
    [right, bottom]
  ]
  // On a turned page it stays upright by swinging round its top left corner (ISO 32000-1, 12.5.3).
  if (m.FPDFAnnot_GetFlags(annot) & NO_ROTATE) {
    const size = Math.max(Math.abs(right - left), Math.abs(top - bottom))
    corners.push([left - size, top - size], [left + size, top + size])
  }
  // Readers draw a text markup at its quadrilaterals, wherever its rectangle may be.
  for (let quad = m.FPDFAnnot_CountAttachmentPoints(annot) - 1; quad >= 0; quad--)
    mem.with(32, ptr => {
      m.FPDFAnnot_GetAttachmentPoints(annot, quad, ptr)
      for (const i of [0, 2, 4, 6]) corners.push([mem.f32(ptr, i), mem.f32(ptr, i + 1)])
    })
  return corners
}

/** Runs `draw` while the page's annotations have other flags. */
function withFlags<T>(
  engine: PdfEngine,
  page: number,
  flagsOf: (at: number, flags: number) => number,
  draw: () => T
): T {
  const { m } = engine
  let drawn: T
  withAnnots(engine, page, annots => {
    const flags = annots.map(annot => (annot ? m.FPDFAnnot_GetFlags(annot) : 0))
    const set = (flagOf: (at: number) => number) =>
      annots.forEach((annot, at) => void (annot && m.FPDFAnnot_SetFlags(annot, flagOf(at))))
    try {
      set(at => flagsOf(at, flags[at]))
      drawn = draw()
    } finally {
      set(at => flags[at])
    }
  })
  return drawn!
}
