// Appearance streams for annotations that came without one, which every viewer makes up as it likes.

import {
  CARET,
  CIRCLE,
  FREE_TEXT,
  LINK,
  POPUP,
  SQUARE,
  STAMP,
  WIDGET
} from '../../common/annot-subtypes'
import type { PdfEngine } from '../pdf-engine'
import type { Annot, EngineRect } from '../types'
import { type AnnotPlace, readAnnot } from './annot-reading'
import { drawAnnot } from './appearance-writing'
import { BARE_LOOKS } from './looks/looks'
import { MADE_UP, NORMAL, OpenAnnot } from './open-annot'

/** Draws it as its entries say, if its subtype shows anything. */
export function generateAppearance(
  engine: PdfEngine,
  place: AnnotPlace,
  ptr: number
): Annot | undefined {
  const annot = readAnnot(engine, place, ptr)
  const draw = annot && BARE_LOOKS[annot.type]
  if (!draw || (BOXES.has(annot.type) && !hasArea(annot.rect))) return undefined
  const open = new OpenAnnot(engine, place.geometry, ptr)
  const { quads } = open
  // The record of a stamp has no colour, since its picture has its own.
  const strokeColor = annot.strokeColor ?? open.color()
  // The words of a stamp run along the page's own axes, as other readers have them.
  const turns = annot.type === STAMP && !open.isUpright ? place.geometry.rot : annot.textTurns
  drawAnnot(open, draw, { ...annot, strokeColor, quads, iconName: open.text('Name') }, turns)
  return annot
}

/** Drawn in their /Rect alone. */
const BOXES = new Set([FREE_TEXT, STAMP, SQUARE, CIRCLE, CARET])
const hasArea = ({ size }: EngineRect) => size.width > 0 && size.height > 0

/** The same, to be stored with the document. A text box then has to mention the border that readers gave it. */
export function storeAppearance(engine: PdfEngine, place: AnnotPlace, ptr: number): void {
  engine.touch(ptr)
  const annot = generateAppearance(engine, place, ptr)
  const { type, strokeWidth: width, strokeStyle: style = 1, strokeDashArray: dashes } = annot ?? {}
  if (type === FREE_TEXT && width)
    new OpenAnnot(engine, place.geometry, ptr).border = { style, width, dashes }
}

/** PDFium draws the borders of links itself, and fields have their form. */
const NOT_DRAWN = new Set([LINK, WIDGET, POPUP])

/**
 * Draws what came without an appearance stream. PDFium would leave out stamps and icons, text beyond Latin,
 * lines that a wrong /Rect doesn't hold, and markup whose corners it takes for others. None of this is saved: no change has touched it. */
export function showBareAnnots(engine: PdfEngine, place: AnnotPlace, annots: number[]): void {
  const { m, mem, inUse } = engine
  for (const annot of annots) {
    if (!annot || NOT_DRAWN.has(m.FPDFAnnot_GetSubtype(annot))) continue
    if (m.EPDFAnnot_HasAppearanceStream(annot, NORMAL)) continue
    // The /Rect of a direct object, which this may change, is part of its id.
    if (!inUse?.isStored(m.EPDFAnnot_GetObjectNumber(annot))) continue
    try {
      generateAppearance(engine, place, annot)
    } catch {
      // A damaged comment must not keep its page from being shown.
    }
    mem.withUtf16('true', text => m.FPDFAnnot_SetStringValue(annot, MADE_UP, text))
  }
}
