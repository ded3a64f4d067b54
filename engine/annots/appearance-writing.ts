// Gives an annotation that is open in PDFium its appearance stream. PDFium only displays it.

import { type Matrix, multiply } from '../../common/matrix'
import { operands } from '../../common/operands'
import { turnedSides } from '../../common/sides'
import { dictionary, type EditedFile } from '../file/edited-file'
import { decimal, type PdfDict, toBytes } from '../file/pdf-syntax'
import { textAxes } from '../geometry'
import { emptyFile } from '../pages/new-pdf'
import type { PdfEngine } from '../pdf-engine'
import { boundsOf, mapped, rectangle } from '../polygons'
import type { EngineRect, PageBox } from '../types'
import type { Appearance, Draw, DrawnAnnot } from './appearance'
import type { OpenAnnot } from './open-annot'
import { storedPoint } from './stored-geometry'
import { movedByTurn, unturned } from './turned-annots'

/** The blend modes of ISO 32000-1, 11.3.5, by their numbers in records. */
const BLEND_MODES = [
  ...['Normal', 'Multiply', 'Screen', 'Overlay', 'Darken', 'Lighten', 'ColorDodge', 'ColorBurn'],
  ...['HardLight', 'SoftLight', 'Difference', 'Exclusion', 'Hue', 'Saturation', 'Color'],
  'Luminosity'
]

/** PDFium's resource name for what it imports. */
const IMPORTED = 'EPDFWRAP'

/**
 * Draws the annotation as its record says, and makes its /Rect hold the drawing. `quarters` says how far
 * the drawing is turned on the page as it shows.
 */
export function drawAnnot(open: OpenAnnot, draw: Draw, annot: DrawnAnnot, quarters = 0): void {
  const { engine } = open
  const file = emptyFile(engine)
  const { annot: drawn, rotation } = unturned(annot, quarters)
  const look = draw(drawn, file, engine)
  const rect = movedByTurn(drawn.rect, look.rect, rotation)
  const blend = look.blend ?? BLEND_MODES[annot.blendMode ?? 0]
  setAppearance(open, { ...look, rect }, file, { opacity: annot.opacity, blend, rotation })
  const { rectangleDifferences: margins } = drawn
  if (margins) open.margins = turnedSides(widened(margins, drawn.rect, look.rect), quarters)
}

/** The margins from a larger rectangle to what lies within both. */
function widened(margins: PageBox, from: EngineRect, to: EngineRect): PageBox {
  const [left, top] = [from.origin.x - to.origin.x, from.origin.y - to.origin.y]
  return {
    left: margins.left + left,
    top: margins.top + top,
    right: margins.right + to.size.width - from.size.width - left,
    bottom: margins.bottom + to.size.height - from.size.height - top
  }
}

interface Effects {
  opacity?: number
  blend?: string
  /** Clockwise degrees about its middle. */
  rotation?: number
}

export function setAppearance(
  open: OpenAnnot,
  { rect, content, resources }: Appearance,
  file: EditedFile,
  { opacity = 1, blend = 'Normal', rotation = 0 }: Effects = {}
): void {
  const { engine, ptr } = open
  const { m, mem } = engine
  const placed = operands(...preparePlace(open, rect, rotation))
  const isPlain = !resources && blend === 'Normal'
  const drawn = `${opacity < 1 || !isPlain ? '/GS gs ' : ''}${placed} cm\n${content}`
  if (isPlain) {
    // PDFium adds /GS itself, with the opacity that the annotation has.
    mem.withUtf16(drawn, text => m.FPDFAnnot_SetAP(ptr, 0, text))
    return
  }
  const { left, bottom, right, top } = open.bounds
  const BBox = [left, bottom, right, top].map(decimal)
  const alpha = operands(opacity)
  const GS = dictionary({ Type: '/ExtGState', BM: `/${blend}`, CA: alpha, ca: alpha, AIS: 'false' })
  const form = dictionary({
    Type: '/XObject',
    Subtype: '/Form',
    BBox,
    Resources: new Map(resources).set('ExtGState', withState(file, resources, GS))
  })
  importForm(engine, ptr, file, form, drawn)
  engine.inUse?.blendModes.set(m.EPDFAnnot_GetObjectNumber(ptr), BLEND_MODES.indexOf(blend))
}

const withState = (file: EditedFile, resources: PdfDict | undefined, GS: PdfDict) =>
  new Map(file.dict(resources?.get('ExtGState'))).set('GS', GS)

/**
 * Takes the annotation's appearance away and sets its /Rect. The answer leads from an upright box, whose
 * lower left corner is (0, 0), to where it is stored.
 */
export function preparePlace(open: OpenAnnot, given: EngineRect, rotation = 0): Matrix {
  const { geometry, engine, ptr } = open
  // First, since PDFium would adapt it to the new rectangle.
  engine.m.FPDFAnnot_SetAP(ptr, 0, 0)
  const rect = withArea(given)
  const { origin, size } = rect
  const corner = storedPoint(geometry, { x: origin.x, y: origin.y + size.height })
  const upright: Matrix = [...textAxes(geometry), ...corner]
  const [x, y] = [size.width / 2, size.height / 2]
  const angle = (-rotation * Math.PI) / 180
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  const turn = multiply([1, 0, 0, 1, -x, -y], [cos, sin, -sin, cos, x, y])
  const box = { left: 0, bottom: 0, right: size.width, top: size.height }
  const { left, bottom, right, top } = boundsOf(mapped(rectangle(box), turn))
  open.rect = {
    origin: { x: origin.x + left, y: origin.y + size.height - top },
    size: { width: right - left, height: top - bottom }
  }
  if (!open.isUpright) return multiply(turn, upright)
  // Viewers keep it upright themselves.
  const stored = open.bounds
  return [1, 0, 0, 1, stored.left, stored.bottom]
}

/** A /BBox without one shows nothing. */
function withArea({ origin, size: { width, height } }: EngineRect): EngineRect {
  return { origin, size: { width: Math.max(width, 0.01), height: Math.max(height, 0.01) } }
}

/** Through a PDF whose page shows it: PDFium has no call that takes an appearance with resources. */
function importForm(
  { m }: PdfEngine,
  annot: number,
  file: EditedFile,
  form: PdfDict,
  content: string
): void {
  const stream = (dict: PdfDict, text: string) =>
    file.add(new Map(dict).set('Length', String(text.length)), toBytes(text))
  const XObject = dictionary({ [IMPORTED]: stream(form, content) })
  const page = dictionary({
    MediaBox: form.get('BBox')!,
    // PDFium copies this stream, too, and for that copy only a resource of this name.
    Contents: stream(new Map(), `/${IMPORTED} Do`),
    Resources: dictionary({ XObject })
  })
  file.asPdf(
    () => ({ page }),
    docPtr => m.EPDFAnnot_SetAppearanceFromPage(annot, docPtr, 0)
  )
}
