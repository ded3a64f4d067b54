// Applies the matrix of a resized page to the geometry of its annotations.

import { apply, type Matrix } from '../../common/matrix'
import type { EditedFile } from '../file/edited-file'
import { decimal, hexString, type PdfDict, type PdfValue, stringBytes } from '../file/pdf-syntax'

/** Entries that are flat arrays of coordinates, and entries that are arrays of such arrays. */
const POINTS = ['Rect', 'EPDFUnrotatedRect', 'QuadPoints', 'Vertices', 'L', 'CL']
const LISTS = ['InkList', 'Path']

/** The NoZoom flag. Such annotations, and all Text annotations, keep their size. */
const NO_ZOOM = 8

export function transformedAnnot(file: EditedFile, annot: PdfValue, matrix: Matrix): PdfDict {
  const dict = file.dict(annot)
  const moved = movedGeometry(file, dict, matrix)
  const [scale] = matrix
  const lengths = (value: PdfValue | undefined) =>
    file.numbers(value).map(length => decimal(length * scale))
  if (dict.get('Subtype') === '/Text' || Number(dict.get('F')) & NO_ZOOM) {
    const rect = file.box(dict.get('Rect'))
    const [left, top] = apply(matrix, rect.left, rect.top)
    const [w, h] = [rect.right - rect.left, rect.top - rect.bottom]
    return moved.set('Rect', [left, top - h, left + w, top].map(decimal))
  }
  if (scale === 1) return moved
  if (dict.has('RD')) moved.set('RD', lengths(dict.get('RD')))
  const style = file.dict(dict.get('BS'))
  if (style.has('W')) moved.set('BS', new Map(style).set('W', lengths([style.get('W')!])[0]))
  const border = file.list(dict.get('Border'))
  if (border.length) moved.set('Border', [...lengths(border.slice(0, 3)), ...border.slice(3)])
  const appearance = defaultAppearance(file, annot)
  if (appearance !== undefined) {
    const scaled = hexString(
      appearance.replace(/([\d.]+)(\s+Tf)/, (_, size, tf) => decimal(Number(size) * scale) + tf)
    )
    moved.set('DA', scaled)
  }
  return moved
}

/** The annotation with the matrix applied to all its coordinates. */
export function movedGeometry(file: EditedFile, annot: PdfDict, matrix: Matrix): PdfDict {
  const moved = new Map(annot)
  const points = (value: PdfValue | undefined) => transformedPoints(file.numbers(value), matrix)
  for (const key of POINTS) if (annot.has(key)) moved.set(key, points(annot.get(key)))
  for (const key of LISTS) if (annot.has(key)) moved.set(key, file.list(annot.get(key)).map(points))
  return moved
}

export function transformedPoints(numbers: number[], matrix: Matrix): PdfValue[] {
  const moved: PdfValue[] = []
  for (let i = 0; i + 1 < numbers.length; i += 2)
    moved.push(...apply(matrix, numbers[i], numbers[i + 1]).map(decimal))
  return moved
}

/** The default appearance string (DA), which a widget may inherit. */
function defaultAppearance(file: EditedFile, annot: PdfValue): string | undefined {
  const dict = file.dict(annot)
  const isField = dict.get('Subtype') === '/Widget'
  const form = isField && file.dict(file.catalog.get('AcroForm'))
  const own = file.resolve(file.inherited(dict, 'DA') ?? (form ? form.get('DA') : undefined))
  return typeof own === 'string' ? stringBytes(own) : undefined
}
