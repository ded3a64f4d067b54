// Corrections of what PDFium draws for lines, clouds and text boxes, and entries that the layer passes over.

import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import * as Subtype from '../../common/annot-subtypes'
import type { EngineLayer } from '../layer'
import type { Annot, EngineRect, Point } from '../types'
import { aroundWriting, withLayerAnnot } from './layer-writing'
import { textBoxStyle } from './text-box-style'

const { CIRCLE, FILE_ATTACHMENT, INK, LINE, POLYGON, POLYLINE, SQUARE } = Subtype

/** The colour type of a text box's /TextColor. */
const TEXT_COLOR = 3

/** These must come first: they are to see the upright stand-in of a rotated page. */
export function correctDrawings(layer: EngineLayer, own: WrappedPdfiumModule): void {
  correctLineEndings(layer, own)
  completeEntries(layer, own)
}

/**
 * PDFium writes the matrix of a level or upright line's ending with numbers like -4.37114e-08. Content
 * streams know no exponents (ISO 32000-1, 7.3.3), so no reader would show that ending.
 */
function correctLineEndings(layer: EngineLayer, own: WrappedPdfiumModule): void {
  aroundWriting(
    layer,
    // Setting a callout's appearance would lose its font, so its leader is slanted imperceptibly.
    (page, annot) => [page, annot.calloutLine ? slanted(annot, annot.calloutLine) : annot],
    (doc, page, annot) => {
      if (!hasEndings(annot) || annot.rotation) return
      withLayerAnnot(layer, own, doc, page, annot, ptr => dropExponents(layer, own, ptr))
    }
  )
}

const hasEndings = ({ lineEndings }: Annot) => !!(lineEndings?.start || lineEndings?.end)

/** The smallest sine that is safe to be written without an exponent. */
const SLANT = 0.0002

function slanted(annot: Annot, [tip, next, ...rest]: Point[]): Annot {
  if (!next) return annot
  const least = SLANT * Math.hypot(next.x - tip.x, next.y - tip.y)
  // Half a hundredth of a point survives the single precision in which PDFium keeps points.
  const off = (at: number, from: number) =>
    Math.abs(at - from) < least ? from + Math.max(2 * least, 0.005) : at
  return {
    ...annot,
    calloutLine: [{ x: off(tip.x, next.x), y: off(tip.y, next.y) }, next, ...rest]
  }
}

function dropExponents(layer: EngineLayer, own: WrappedPdfiumModule, annot: number): void {
  const { pdfium } = own
  const size = own.FPDFAnnot_GetAP(annot, 0, 0, 0)
  const ptr = pdfium.wasmExports.malloc(size)
  own.FPDFAnnot_GetAP(annot, 0, ptr, size)
  const content = pdfium.UTF16ToString(ptr)
  const mended = content.replace(/-?\d(\.\d+)?e-\d+/g, '0')
  if (mended !== content) {
    // A new appearance stream gets the graphics state /GS only when the annotation is translucent.
    const isOpaque = layer.getAnnotationOpacity(annot) === 1
    pdfium.stringToUTF16(isOpaque ? mended.replace('/GS gs', '') : mended, ptr, size)
    own.FPDFAnnot_SetAP(annot, 0, ptr)
  }
  pdfium.wasmExports.free(ptr)
}

function completeEntries(layer: EngineLayer, own: WrappedPdfiumModule): void {
  const { readPageAnnotation: read, applyBaseAnnotationProperties: write } = layer
  layer.readPageAnnotation = (doc, docPtr, page, ptr, form) => {
    const annot = read.call(layer, doc, docPtr, page, ptr, form)
    if (!annot) return annot
    const intent = [LINE, POLYGON, POLYLINE, INK].includes(annot.type) && layer.getAnnotIntent(ptr)
    if (intent) annot.intent = intent
    if (FADED.has(annot.type)) annot.opacity = layer.getAnnotationOpacity(ptr)
    const color = annot.type === FILE_ATTACHMENT && layer.getAnnotationColor(ptr)
    if (color) annot.color = color
    if (annot.type === Subtype.FREE_TEXT)
      Object.assign(annot, textBoxStyle(own, ptr, layer.getAnnotString(ptr, 'DA')))
    if (isBorderless(layer, annot, ptr)) annot.strokeWidth = 0
    if (annot.intent === MISSPELT_TYPEWRITER) annot.intent = 'FreeTextTypeWriter'
    return annot
  }
  layer.applyBaseAnnotationProperties = (doc, page, pagePtr, ptr, annot) => {
    const { type, intent, subject, fontColor } = annot
    if (type === INK && intent) own.EPDFAnnot_SetIntent(ptr, intent)
    // The layer would leave the former values standing.
    if (!subject && layer.getAnnotString(ptr, 'Subj')) layer.setAnnotString(ptr, 'Subj', '')
    if (fontColor && own.FPDFAnnot_HasKey(ptr, 'TextColor'))
      layer.setAnnotationColor(ptr, fontColor, TEXT_COLOR)
    return write.call(layer, doc, page, pagePtr, ptr, annot)
  }
}

/** As many programs write the intent. */
const MISSPELT_TYPEWRITER = 'FreeTextTypewriter'

/** The layer makes up a border for these, which would show once they are drawn again. */
function isBorderless(layer: EngineLayer, { type, intent, color }: Annot, ptr: number): boolean {
  const isFilled = [SQUARE, CIRCLE, POLYGON].includes(type) && !!color && color !== 'transparent'
  return intent === MISSPELT_TYPEWRITER || (isFilled && !layer.getAnnotationColor(ptr))
}

/** Subtypes with an appearance of their own, which is made translucent as a whole. */
export const FADED: ReadonlySet<number> = new Set([Subtype.STAMP, FILE_ATTACHMENT, Subtype.SOUND])

/** The annotation with room for all that is drawn: an appearance is clipped to the /Rect. */
export function withRoomToDraw(annot: Annot): Annot {
  const { type, strokeWidth: width = 1, cloudyBorderIntensity: cloudy = 0 } = annot
  // The curls of a cloud lie outside its outline.
  const curls = cloudy && (type === CIRCLE ? 4.75 : 4) * cloudy + width
  if (type === SQUARE || type === CIRCLE) {
    const { width: across, height: down } = annot.rect.size
    const inset = Math.min(curls, across / 3, down / 3)
    if (!curls || annot.rectangleDifferences?.left) return annot
    const rectangleDifferences = { left: inset, top: inset, right: inset, bottom: inset }
    return { ...annot, rectangleDifferences }
  }
  const points = pointsOf(annot)
  if (!points.length || annot.rotation) return annot
  // An arrowhead reaches 4.5 line widths to each side.
  const margin = hasEndings(annot) ? 5.5 * Math.max(width, 1) : curls || width / 2
  return { ...annot, rect: holding(annot.rect, points, margin) }
}

function pointsOf({ inkList, linePoints, vertices }: Annot): Point[] {
  return inkList?.flatMap(({ points }) => points) ?? vertices ?? Object.values(linePoints ?? {})
}

function holding(rect: EngineRect, points: Point[], margin: number): EngineRect {
  let { x: left, y: top } = rect.origin
  let [right, bottom] = [left + rect.size.width, top + rect.size.height]
  for (const { x, y } of points) {
    left = Math.min(left, x - margin)
    top = Math.min(top, y - margin)
    right = Math.max(right, x + margin)
    bottom = Math.max(bottom, y + margin)
  }
  return { origin: { x: left, y: top }, size: { width: right - left, height: bottom - top } }
}
