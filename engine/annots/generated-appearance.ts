// Appearance streams for annotations that came without one, which every viewer makes up as it likes.
import type { EngineHost } from '../host'
import { type AnnotPlace, readAnnot } from './annot-reading'
import { drawAnnot } from './appearance-writing'
import { LOOKS } from './looks/looks'
import { OpenAnnot } from './open-annot'

const NORMAL = 0

/** What PDFium adds to an annotation whose appearance stream it has made up to display it. */
export const MADE_UP = 'PDFIUM_HasGeneratedAP'

export function lacksAppearance({ m }: EngineHost, annot: number): boolean {
  return !m.EPDFAnnot_HasAppearanceStream(annot, NORMAL) || m.FPDFAnnot_HasKey(annot, MADE_UP)
}

/** Draws it as its entries say, if its subtype shows anything. */
export function generateAppearance(host: EngineHost, place: AnnotPlace, ptr: number): void {
  const annot = readAnnot(host, place, ptr)
  const draw = annot && LOOKS[annot.type]
  if (!draw) return
  const open = new OpenAnnot(host, place.geometry, ptr)
  drawAnnot(open, draw, { ...annot, quads: open.quads })
}
