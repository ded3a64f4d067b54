// Pages as form XObjects, with the appearance streams of their annotations drawn on top.

import { IDENTITY, type Matrix } from '../../common/matrix'
import { appearanceOf } from '../annots/appearance-painting'
import { transform } from '../content/graphics-state'
import { dictionary, type EditedFile } from '../file/edited-file'
import type { inheritance } from '../file/page-tree'
import { decimal, type PdfDict, type PdfValue, type Ref, toBytes } from '../file/pdf-syntax'
import { pdfToPage } from '../geometry'
import type { PageGeometry } from '../types'
import type { ObjectCopier } from './copying/object-copier'

export interface PlacedXObject {
  xobject: Ref
  matrix: Matrix
  /** The optional content group or membership dictionary that controls it. */
  layer?: PdfValue
}

/** A content stream that paints these form XObjects, and its resource dictionary. */
export function placedContent(placed: PlacedXObject[]): {
  content: Uint8Array
  resources: PdfDict
} {
  const xobjects: PdfDict = new Map()
  const properties: PdfDict = new Map()
  const lines = placed.map(({ xobject, matrix, layer }, i) => {
    xobjects.set(`D${i}`, xobject)
    const line = `q ${transform(matrix)} /D${i} Do Q`
    if (!layer) return line
    properties.set(`L${i}`, layer)
    return `/OC /L${i} BDC ${line} EMC`
  })
  const resources = dictionary({ XObject: xobjects })
  if (properties.size) resources.set('Properties', properties)
  return { content: toBytes(lines.join('\n')), resources }
}

/** The page as a form XObject whose origin is the displayed page's lower left corner. */
export function pageToXObject(
  copier: ObjectCopier,
  page: PdfDict,
  inherited: ReturnType<typeof inheritance>,
  geo: PageGeometry
): Ref {
  const { from, to } = copier
  const all = new Map([...inherited(page), ...page])
  const frame = dictionary({ Type: '/XObject', Subtype: '/Form', BBox: shownBox(geo) })
  const form = new Map(frame).set('Resources', copier.copy(all.get('Resources') ?? new Map(), true))
  if (all.has('Group')) form.set('Group', copier.copy(all.get('Group')!, true))
  const drawn = contentToForm(from, to, all.get('Contents'), form)
  const annots = from
    .list(all.get('Annots'))
    .flatMap(annot => placedAnnot(copier, annot, geo) ?? [])
  const { content, resources } = placedContent([{ xobject: drawn, matrix: IDENTITY }, ...annots])
  const matrix = displayMatrix(geo).map(decimal)
  frame.set('Matrix', matrix).set('Resources', resources).set('Length', String(content.length))
  return to.add(frame, content)
}

/** The visible box of the page, in default user space. */
function shownBox({ ox, oy, w, h, rot }: PageGeometry): PdfValue {
  const [width, height] = rot & 1 ? [h, w] : [w, h]
  return [ox, oy, ox + width, oy + height].map(decimal)
}

/** From default user space to the rotated page, still with y upwards. */
function displayMatrix(geo: PageGeometry): Matrix {
  const [origin, right, up] = [
    [0, 0],
    [1, 0],
    [0, 1]
  ].map(([x, y]) => pdfToPage(geo, x, y))
  return [
    right[0] - origin[0],
    origin[1] - right[1],
    up[0] - origin[0],
    origin[1] - up[1],
    origin[0],
    geo.h - origin[1]
  ]
}

/** A single content stream keeps its filters; several are decoded and concatenated. */
export function contentToForm(
  from: EditedFile,
  to: EditedFile,
  contents: PdfValue | undefined,
  form: PdfDict
): Ref {
  const parts = from.items(contents)
  const single = parts.length === 1 ? from.stream(parts[0]) : null
  if (!single?.data) return to.addCompressed(form, from.joined(contents))
  const dict = new Map(form).set('Length', String(single.data.length))
  for (const key of ['Filter', 'DecodeParms']) {
    const value = from.resolve(from.dict(single.value).get(key))
    if (value !== undefined) dict.set(key, value)
  }
  return to.add(dict, single.data)
}

const [HIDDEN, NO_VIEW] = [2, 32]

/** An annotation's appearance stream and its matrix; null when it is hidden or has none. */
function placedAnnot(
  copier: ObjectCopier,
  value: PdfValue,
  { rot }: PageGeometry
): PlacedXObject | null {
  const { from } = copier
  const annot = from.dict(value)
  const flags = Number(annot.get('F') ?? 0)
  if (flags & (HIDDEN | NO_VIEW) || annot.get('Subtype') === '/Popup') return null
  const shown = appearanceOf(from, annot, rot)
  if (!shown) return null
  const layer = annot.get('OC')
  return {
    xobject: copier.copy(shown.form, true) as Ref,
    matrix: shown.matrix,
    ...(layer && { layer: copier.copy(layer, true) })
  }
}
