// Pages as drawings that can be put on other pages, with their comments and fields as they are shown.
import { dictionary, type EditedFile } from '../file/edited-file'
import type { FileCopier } from '../file/file-copier'
import type { inheritance } from '../file/page-tree'
import { decimal, type PdfDict, type PdfValue, type Ref, toBytes } from '../file/pdf-syntax'
import { pdfToPage } from '../geometry'
import { apply, IDENTITY, type Matrix, multiply } from '../matrix'
import type { PageGeometry } from '../types'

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
    const line = `q ${matrix.map(decimal).join(' ')} cm /D${i} Do Q`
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
  const annots = from.list(all.get('Annots')).flatMap(annot => drawingOf(copier, annot, geo) ?? [])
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

const [HIDDEN, NO_ROTATE, NO_VIEW] = [2, 16, 32]

/** How an annotation is shown; nothing when it isn't. */
function drawingOf(copier: FileCopier, value: PdfValue, { rot }: PageGeometry): Placed | null {
  const { from } = copier
  const annot = from.dict(value)
  const flags = Number(annot.get('F') ?? 0)
  if (flags & (HIDDEN | NO_VIEW) || annot.get('Subtype') === '/Popup') return null
  let normal = from.dict(annot.get('AP')).get('N')
  if (!from.stream(normal))
    normal = from.dict(normal).get(String(from.resolve(annot.get('AS')) ?? '/Off').slice(1))
  const drawing = from.stream(normal)
  const [x1, y1, x2, y2] = from.numbers(annot.get('Rect'))
  if (!drawing || x1 === x2 || y1 === y2) return null
  const dict = from.dict(drawing.value)
  const own = from.numbers(dict.get('Matrix'))
  const corners = from.numbers(dict.get('BBox'))
  const box = boundsOf(corners, own.length === 6 ? (own as Matrix) : IDENTITY)
  if (!(box.w > 0 && box.h > 0)) return null
  const [left, bottom] = [Math.min(x1, x2), Math.min(y1, y2)]
  const [scaleX, scaleY] = [Math.abs(x2 - x1) / box.w, Math.abs(y2 - y1) / box.h]
  const fit: Matrix = [scaleX, 0, 0, scaleY, left - box.x * scaleX, bottom - box.y * scaleY]
  const layer = annot.get('OC')
  // Some drawings of comments don't say that they are any.
  const form = copier.copy(new Map(dict).set('Subtype', '/Form')) as PdfDict
  return {
    drawing: copier.to.add(form.set('Length', String(drawing.data!.length)), drawing.data),
    matrix: flags & NO_ROTATE ? multiply(fit, turnedBack(rot, left, Math.max(y1, y2))) : fit,
    ...(layer && { layer: copier.copy(layer, true) })
  }
}

function boundsOf([x1, y1, x2, y2]: number[], matrix: Matrix) {
  const corners = [
    [x1, y1],
    [x1, y2],
    [x2, y1],
    [x2, y2]
  ].map(([x, y]) => apply(matrix, x, y))
  const [xs, ys] = [0, 1].map(i => corners.map(corner => corner[i]))
  const [x, y] = [Math.min(...xs), Math.min(...ys)]
  return { x, y, w: Math.max(...xs) - x, h: Math.max(...ys) - y }
}

/** Notes stay upright on turned pages, held by their upper left corner. */
function turnedBack(rot: number, x: number, y: number): Matrix {
  const [cos, sin] = [
    [1, 0],
    [0, 1],
    [-1, 0],
    [0, -1]
  ][rot]
  return multiply(multiply([1, 0, 0, 1, -x, -y], [cos, sin, -sin, cos, 0, 0]), [1, 0, 0, 1, x, y])
}
