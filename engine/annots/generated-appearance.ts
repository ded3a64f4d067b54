// Appearance streams for annotations that came without one, which every viewer makes up as it likes.
import { TEXT_MARKUP } from '../../common/annot-subtypes'
import type { EngineHost } from '../host'
import { boundsOf, rectangle, type Spot } from '../polygons'
import type { Annot, Point } from '../types'
import { type AnnotPlace, readAnnot } from './annot-reading'
import { drawAnnot } from './appearance-writing'
import { LOOKS } from './looks/looks'
import { OpenAnnot } from './open-annot'
import { storedPoint } from './stored-geometry'

const NORMAL = 0
const TOLERANCE = 2
const SIDES = ['left', 'top', 'right', 'bottom'] as const

/** Whether it has none, or one that was made up while the page was drawn and doesn't suit its /Rect. */
export function needsAppearance(host: EngineHost, place: AnnotPlace, ptr: number): boolean {
  if (!host.m.EPDFAnnot_HasAppearanceStream(ptr, NORMAL)) return true
  const open = new OpenAnnot(host, place.geometry, ptr)
  if (!open.has('PDFIUM_HasGeneratedAP')) return false
  const isMarkup = TEXT_MARKUP.has(open.type)
  const points = isMarkup ? open.quads.flat() : pointsOf(readAnnot(host, place, ptr))
  if (!points.length) return false
  const rect = open.bounds
  const stored = points.map(point => storedPoint(place.geometry, point))
  // Text markup is stretched to /Rect; a drawing only has to lie within it.
  const shown = boundsOf(isMarkup ? stored : ([...stored, ...rectangle(rect)] as Spot[]))
  return SIDES.some(side => Math.abs(shown[side] - rect[side]) > TOLERANCE)
}

function pointsOf({ inkList = [], linePoints, vertices = [] }: Partial<Annot> = {}): Point[] {
  const ends = linePoints ? [linePoints.start, linePoints.end] : []
  return [...inkList.flatMap(({ points }) => points), ...ends, ...vertices]
}

/** Draws it as its entries say, if its subtype shows anything. */
export function generateAppearance(host: EngineHost, place: AnnotPlace, ptr: number): void {
  const annot = readAnnot(host, place, ptr)
  const draw = annot && LOOKS[annot.type]
  if (!draw) return
  const open = new OpenAnnot(host, place.geometry, ptr)
  drawAnnot(open, draw, { ...annot, quads: open.quads })
}
