// Corrections of how the engine layer writes and draws annotations.

import type { PdfDocumentObject, PdfPageObject } from '@embedpdf/models'
import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import {
  CARET,
  CIRCLE,
  FREE_TEXT,
  INK,
  LINE,
  NO_ROTATE,
  NOTE,
  POLYGON,
  POLYLINE,
  REDACTION,
  SQUARE,
  STAMP,
  TEXT_MARKUP
} from '../../common/annot-subtypes'
import type { EngineLayer } from '../layer'
import type { Annot, EngineRect } from '../types'
import { correctDrawings, withRoomToDraw } from './layer-drawings'
import { correctTexts } from './layer-texts'
import { aroundWriting, withLayerAnnot } from './layer-writing'

/** Subtypes that the engine draws. */
export const DRAWN: ReadonlySet<number> = new Set([
  ...[NOTE, FREE_TEXT, STAMP, CARET, REDACTION, ...TEXT_MARKUP],
  ...[LINE, SQUARE, CIRCLE, POLYGON, POLYLINE, INK]
])

export function correctAnnotations(layer: EngineLayer, own: WrappedPdfiumModule): void {
  correctTexts(layer, own)
  correctDrawings(layer, own)
  correctRects(layer)
  correctIcons(layer)
  correctInk(layer)
  correctTextColor(layer, own)
  correctRotatedPages(layer, own)
  aroundWriting(layer, (page, annot) => [page, withRoomToDraw(annot)])
  correctUprightRects(layer)
  keepPageContent(layer, own)
}

/** The layer converts the top-left corner only, which is another corner on a rotated page. */
function correctRects(layer: EngineLayer): void {
  layer.convertPageRectToDeviceRect = (doc, page, box) => {
    const a = layer.convertPagePointToDevicePoint(doc, page, { x: box.left, y: box.top })
    const b = layer.convertPagePointToDevicePoint(doc, page, { x: box.right, y: box.bottom })
    return {
      origin: { x: Math.min(a.x, b.x), y: Math.min(a.y, b.y) },
      size: { width: Math.abs(a.x - b.x), height: Math.abs(a.y - b.y) }
    }
  }
}

/** Writing back an icon's name that isn't known (-1) would wipe out a stamp's appearance. */
function correctIcons(layer: EngineLayer): void {
  const write = layer.setAnnotationName
  layer.setAnnotationName = (annot, icon) =>
    icon === -1 || write.call(layer, annot, typeof icon === 'number' ? icon : 0)
}

/** PDFium widens an ink annotation by half its stroke on each side whenever it regenerates its appearance. */
function correctInk(layer: EngineLayer): void {
  aroundWriting(layer, (page, annot) => {
    const half = annot.type === INK ? (annot.strokeWidth || 0) / 2 : 0
    const { origin, size } = annot.rect
    if (!half || size.width <= 2 * half || size.height <= 2 * half) return [page, annot]
    const rect = {
      origin: { x: origin.x + half, y: origin.y + half },
      size: { width: size.width - 2 * half, height: size.height - 2 * half }
    }
    const unrotatedRect = annot.unrotatedRect ?? (annot.rotation ? annot.rect : undefined)
    return [page, { ...annot, rect, unrotatedRect }]
  })
}

/**
 * PDFium draws a text box's text in the colour of its border, except in callouts. So a text box is
 * drawn as a callout whose line lies outside of it.
 */
function correctTextColor(layer: EngineLayer, own: WrappedPdfiumModule): void {
  const concerned = ({ type, intent, strokeColor, fontColor }: Annot) =>
    type === FREE_TEXT &&
    !intent?.startsWith('FreeTextC') &&
    !!strokeColor &&
    strokeColor !== fontColor
  aroundWriting(
    layer,
    (page, annot) => {
      if (!concerned(annot)) return [page, annot]
      const { x, y } = annot.rect.origin
      const outside = { x: x - 100, y: y - 100 }
      return [page, { ...annot, intent: 'FreeTextCallout', calloutLine: [outside, outside] }]
    },
    (doc, page, annot) => {
      if (!concerned(annot)) return
      withLayerAnnot(layer, own, doc, page, annot, ptr => {
        own.EPDFAnnot_SetIntent(ptr, annot.intent ?? 'FreeText')
        own.EPDFAnnot_SetCalloutLine(ptr, 0, 0)
      })
    }
  )
}

/** Where annotations of rotated pages are generated: so far off that PDFium never adapts the /BBox. */
const AWAY = -16_000

/**
 * PDFium draws every annotation as if the page had no /Rotate: text would run sideways, underlines
 * stand upright and images lie elsewhere. On a rotated page the annotation is therefore drawn on an
 * upright stand-in of the page; then its appearance is rotated and its true /Rect written.
 */
function correctRotatedPages(layer: EngineLayer, own: WrappedPdfiumModule): void {
  const concerned = (doc: PdfDocumentObject, page: PdfPageObject, annot: Annot) =>
    page.rotation !== 0 && DRAWN.has(annot.type) && !marksTurnedText(layer, own, doc, page, annot)
  aroundWriting(
    layer,
    (page, annot, doc) => {
      if (!concerned(doc, page, annot)) return [page, annot]
      const { width, height } = page.size
      const box = { left: AWAY, bottom: AWAY, right: AWAY + width, top: AWAY + height }
      return [{ ...page, rotation: 0, boxes: { media: box, crop: box } }, annot]
    },
    (doc, page, annot) => {
      if (!concerned(doc, page, annot)) return
      withLayerAnnot(layer, own, doc, page, annot, ptr => {
        const upright = own.FPDFAnnot_GetFlags(ptr) & NO_ROTATE
        if (!upright) rotateAppearance(own, ptr, page.rotation)
        placePoints(layer, own, doc, page, annot, ptr)
        const rect = upright ? storedRect(annot.rect, page.rotation) : annot.rect
        layer.setPageAnnoRect(doc, page, ptr, rect)
      })
    }
  )
}

/** Whether it is text markup on text that turns with the page, so that its line has to turn too. */
function marksTurnedText(
  layer: EngineLayer,
  own: WrappedPdfiumModule,
  doc: PdfDocumentObject,
  page: PdfPageObject,
  { type, segmentRects: [first] = [] }: Annot
): boolean {
  if (!first || !TEXT_MARKUP.has(type)) return false
  const { origin, size } = first
  const middle = { x: origin.x + size.width / 2, y: origin.y + size.height / 2 }
  const { x, y } = layer.convertDevicePointToPagePoint(doc, page, middle)
  return !!layer.cache.getContext(doc.id)?.borrowPage(page.index, loaded => {
    const text = loaded.getTextPage()
    const char = own.FPDFText_GetCharIndexAtPos(text, x, y, 12, 12)
    return char >= 0 && Math.cos(own.FPDFText_GetCharAngle(text, char)) > 0.9
  })
}

const TURNS = [
  [1, 0, 0, 1],
  [0, 1, -1, 0],
  [-1, 0, 0, -1],
  [0, -1, 1, 0]
]

/** Rotates an appearance's /Matrix so that it is upright on a page rotated by `turns` quarters. */
export function rotateAppearance(own: WrappedPdfiumModule, annot: number, turns: number): void {
  const ptr = own.pdfium.wasmExports.malloc(24)
  if (own.EPDFAnnot_GetAPMatrix(annot, 0, ptr)) {
    const matrix = own.pdfium.HEAPF32.subarray(ptr >> 2, (ptr >> 2) + 6)
    const [a, b, c, d] = TURNS[turns]
    const turned = [0, 2, 4].flatMap(i => [
      matrix[i] * a + matrix[i + 1] * c,
      matrix[i] * b + matrix[i + 1] * d
    ])
    matrix.set(turned)
    own.EPDFAnnot_SetAPMatrix(annot, 0, ptr)
  }
  own.pdfium.wasmExports.free(ptr)
}

function placePoints(
  layer: EngineLayer,
  own: WrappedPdfiumModule,
  doc: PdfDocumentObject,
  page: PdfPageObject,
  annot: Annot,
  ptr: number
): void {
  const { inkList, linePoints, vertices, calloutLine, segmentRects } =
    layer.prepareAnnotationForSave(annot)
  if (annot.type === INK && inkList) {
    own.FPDFAnnot_RemoveInkList(ptr)
    layer.setInkList(doc, page, ptr, inkList)
  }
  if (annot.type === LINE && linePoints)
    layer.setLinePoints(doc, page, ptr, linePoints.start, linePoints.end)
  if (annot.type === FREE_TEXT && calloutLine) layer.setCalloutLine(doc, page, ptr, calloutLine)
  if (vertices) layer.setPdfAnnoVertices(doc, page, ptr, vertices)
  if (segmentRects) layer.syncQuadPointsAnno(doc, page, ptr, segmentRects)
  const unrotated = annot.unrotatedRect ?? (annot.rotation ? annot.rect : undefined)
  if (unrotated) layer.setAnnotUnrotatedRect(doc, page, ptr, unrotated)
}

/**
 * NoRotate annotations on a rotated page are shown beside their /Rect: viewers
 * rotate them about its upper-left corner in the file. This is the rectangle to store for one that is
 * to be shown in `rect`.
 */
export function storedRect({ origin, size }: EngineRect, turns: number): EngineRect {
  const odd = turns === 1 || turns === 3
  const [width, height] = odd ? [size.height, size.width] : [size.width, size.height]
  const x = turns === 1 || turns === 2 ? origin.x - width : origin.x
  const y = turns === 2 || turns === 3 ? origin.y - height : origin.y
  return { origin: { x, y }, size: { width, height } }
}

/** The inverse of `storedRect`. */
export function shownRect({ origin, size }: EngineRect, turns: number): EngineRect {
  const odd = turns === 1 || turns === 3
  const [width, height] = odd ? [size.height, size.width] : [size.width, size.height]
  const x = turns === 1 || turns === 2 ? origin.x + size.width : origin.x
  const y = turns === 2 || turns === 3 ? origin.y + size.height : origin.y
  return { origin: { x, y }, size: { width, height } }
}

function correctUprightRects(layer: EngineLayer): void {
  const read = layer.readPageAnnotation
  layer.readPageAnnotation = (doc, docPtr, page, ptr, form) => {
    const annot = read.call(layer, doc, docPtr, page, ptr, form)
    const beside = annot && page.rotation !== 0 && annot.flags?.includes('noRotate')
    return beside ? { ...annot, rect: shownRect(annot.rect, page.rotation) } : annot
  }
}

/**
 * The layer writes a page's content again for every change of an annotation. The content isn't
 * concerned, and objects that are hidden just then would be missing from it for good.
 */
function keepPageContent(layer: EngineLayer, own: WrappedPdfiumModule): void {
  const write = own.FPDFPage_GenerateContent
  const keeping =
    <Args extends unknown[], Result>(change: (...args: Args) => Result) =>
    (...args: Args): Result => {
      Object.assign(own, { FPDFPage_GenerateContent: () => true })
      try {
        return change.apply(layer, args)
      } finally {
        Object.assign(own, { FPDFPage_GenerateContent: write })
      }
    }
  layer.createPageAnnotation = keeping(
    layer.createPageAnnotation
  ) as typeof layer.createPageAnnotation
  layer.updatePageAnnotation = keeping(layer.updatePageAnnotation)
  layer.removePageAnnotation = keeping(layer.removePageAnnotation)
}
