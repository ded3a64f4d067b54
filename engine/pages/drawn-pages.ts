// Pages as drawings that can be put on other pages, with their comments and fields as they are shown.

import { appearanceOf } from '../annots/annot-drawings'
import { transform } from '../content/content-settings'
import { dictionary, type EditedFile } from '../file/edited-file'
import type { inheritance } from '../file/page-tree'
import { decimal, type PdfDict, type PdfValue, type Ref, toBytes } from '../file/pdf-syntax'
import { pdfToPage } from '../geometry'
import { IDENTITY, type Matrix } from '../matrix'
import type { PageGeometry } from '../types'
import type { FileCopier } from './file-copier'

export interface Placed {
  drawing: Ref
  matrix: Matrix
  /** The layer that it belongs to. */
  layer?: PdfValue
}

/** The content that draws these, and the resources that it names them by. */
export function placedContent(placed: Placed[]): { content: Uint8Array; resources: PdfDict } {
  const drawings: PdfDict = new Map()
  const layers: PdfDict = new Map()
  const lines = placed.map(({ drawing, matrix, layer }, i) => {
    drawings.set(`D${i}`, drawing)
    const line = `q ${transform(matrix)} /D${i} Do Q`
    if (!layer) return line
    layers.set(`L${i}`, layer)
    return `/OC /L${i} BDC ${line} EMC`
  })
  const resources = dictionary({ XObject: drawings })
  if (layers.size) resources.set('Properties', layers)
  return { content: toBytes(lines.join('\n')), resources }
}

/** A drawing of the page, whose lower left corner is at (0, 0) as the page is displayed. */
export function drawPage(
  copier: FileCopier,
  page: PdfDict,
  inherited: ReturnType<typeof inheritance>,
  geo: PageGeometry
): Ref {
  const { from, to } = copier
  const all = new Map([...inherited(page), ...page])
  const frame = dictionary({ Type: '/XObject', Subtype: '/Form', BBox: shownBox(geo) })
  const form = new Map(frame).set('Resources', copier.copy(all.get('Resources') ?? new Map(), true))
  if (all.has('Group')) form.set('Group', copier.copy(all.get('Group')!, true))
  const drawn = drawContent(from, to, all.get('Contents'), form)
  const annots = from
    .list(all.get('Annots'))
    .flatMap(annot => placedAnnot(copier, annot, geo) ?? [])
  const { content, resources } = placedContent([{ drawing: drawn, matrix: IDENTITY }, ...annots])
  const matrix = displayMatrix(geo).map(decimal)
  frame.set('Matrix', matrix).set('Resources', resources).set('Length', String(content.length))
  return to.add(frame, content)
}

/** The part of the page that is shown, in PDF space. */
function shownBox({ ox, oy, w, h, rot }: PageGeometry): PdfValue {
  const [width, height] = rot & 1 ? [h, w] : [w, h]
  return [ox, oy, ox + width, oy + height].map(decimal)
}

/** From PDF space to the page as displayed, still with y upwards. */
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

/** One stream stays as it is packed; several become one. */
function drawContent(
  from: EditedFile,
  to: EditedFile,
  contents: PdfValue | undefined,
  form: PdfDict
): Ref {
  const parts = from.items(contents)
  const single = parts.length === 1 ? from.stream(parts[0]) : null
  if (!single?.data) return to.addPacked(form, from.joined(contents))
  const dict = new Map(form).set('Length', String(single.data.length))
  for (const key of ['Filter', 'DecodeParms']) {
    const value = from.resolve(from.dict(single.value).get(key))
    if (value !== undefined) dict.set(key, value)
  }
  return to.add(dict, single.data)
}

const [HIDDEN, NO_VIEW] = [2, 32]

/** How an annotation is shown; nothing when it isn't. */
function placedAnnot(copier: FileCopier, value: PdfValue, { rot }: PageGeometry): Placed | null {
  const { from } = copier
  const annot = from.dict(value)
  const flags = Number(annot.get('F') ?? 0)
  if (flags & (HIDDEN | NO_VIEW) || annot.get('Subtype') === '/Popup') return null
  const shown = appearanceOf(from, annot, rot)
  if (!shown) return null
  const layer = annot.get('OC')
  return {
    drawing: copier.copy(shown.form, true) as Ref,
    matrix: shown.place,
    ...(layer && { layer: copier.copy(layer, true) })
  }
}
