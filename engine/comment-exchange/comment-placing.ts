// The geometry of a comment that goes to another place, onto a page of another size, or onto a turned one.
import { apply, IDENTITY, type Matrix, multiply } from '../../common/matrix'
import type { EditedFile } from '../file/edited-file'
import { decimal, type PdfDict, type PdfValue } from '../file/pdf-syntax'
import { transformedPoints } from '../pages/transformed-annots'
import { boundsOf } from '../polygons'

const POINTS = ['QuadPoints', 'Vertices', 'L', 'CL']
const RECTANGLES = ['Rect', 'EPDFUnrotatedRect']
const NO_ZOOM_OR_ROTATE = 8 | 16

/**
 * The comment's dictionary under a matrix that moves, scales and turns by quarters. Viewers fit the
 * appearance stream into /Rect, so only a turn concerns it: the turned stream is added to `file`.
 */
export function placedComment(file: EditedFile, dict: PdfDict, matrix: Matrix): PdfDict {
  const placed = new Map(dict)
  if (matrix.every((number, i) => number === IDENTITY[i])) return placed
  const points = (value: PdfValue | undefined) => transformedPoints(file.numbers(value), matrix)
  for (const key of POINTS) if (dict.has(key)) placed.set(key, points(dict.get(key)))
  if (dict.has('InkList')) placed.set('InkList', file.list(dict.get('InkList')).map(points))
  if (Number(file.resolve(dict.get('F'))) & NO_ZOOM_OR_ROTATE) {
    // An icon keeps its size, and hangs from its upper-left corner.
    const { left, bottom, right, top } = file.box(dict.get('Rect'))
    const [x, y] = apply(matrix, left, top)
    return placed.set('Rect', [x, y - top + bottom, x + right - left, y].map(decimal))
  }
  for (const key of RECTANGLES) {
    if (!dict.has(key)) continue
    const { left, bottom, right, top } = file.box(dict.get(key))
    const box = boundsOf([apply(matrix, left, bottom), apply(matrix, right, top)])
    placed.set(key, [box.left, box.bottom, box.right, box.top].map(decimal))
  }
  const turns = (Math.round(Math.atan2(matrix[1], matrix[0]) / (Math.PI / 2)) + 4) % 4
  const margins = file.numbers(dict.get('RD'))
  if (margins.length === 4) {
    // Left, bottom, right, top: a turn to the left brings the left margin to the bottom.
    const scales = [Math.hypot(matrix[0], matrix[1]), Math.hypot(matrix[2], matrix[3])]
    const sides = [0, 1, 2, 3].map(side => (side + 4 - turns) % 4)
    placed.set(
      'RD',
      sides.map(side => decimal(margins[side] * scales[side % 2]))
    )
  }
  const normal = file.stream(file.dict(dict.get('AP')).get('N'))
  if (turns && normal) {
    const [a, b, c, d] = matrix.map(number => Math.sign(Math.round(number * 1000)))
    const form = file.dict(normal.value)
    const turned = multiply(file.matrix(form.get('Matrix')), [a, b, c, d, 0, 0])
    const stream = file.add(new Map(form).set('Matrix', turned.map(decimal)), normal.data)
    placed.set('AP', new Map([['N', stream]]))
  }
  return placed
}
