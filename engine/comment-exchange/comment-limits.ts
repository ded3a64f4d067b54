// What a comment from a stranger's file may ask to have drawn. Curls, waves and dashes are made one by one,
// so a few bytes could keep the engine busy for good.
import type { EditedFile } from '../file/edited-file'
import type { PdfDict } from '../file/pdf-syntax'

/** Some seventy times the side of the largest page. */
const LONGEST_OUTLINE = 1_000_000
/** Of a cloud's intensity, and of a dash and its gap together. */
const FINEST_PATTERN = 0.25

function lengthOf(points: number[]): number {
  let length = 0
  for (let i = 2; i + 1 < points.length; i += 2)
    length += Math.hypot(points[i] - points[i - 2], points[i + 1] - points[i - 1])
  return length
}

export function isDrawable(file: EditedFile, dict: PdfDict): boolean {
  const paths = ['Rect', 'QuadPoints', 'Vertices', 'L', 'CL'].map(key => dict.get(key))
  const outline = [...paths, ...file.list(dict.get('InkList'))].reduce(
    (sum: number, path) => sum + lengthOf(file.numbers(path)),
    0
  )
  const border = file.dict(dict.get('BS'))
  const width = Number(file.resolve(border.get('W')) ?? 1)
  const intensity = Number(file.resolve(file.dict(dict.get('BE')).get('I')) ?? 0)
  const dashes = file.numbers(border.get('D')).reduce((sum, length) => sum + length, 0)
  const isCoarse = (size: number) => size === 0 || size >= FINEST_PATTERN
  return outline <= LONGEST_OUTLINE && width >= 0 && isCoarse(intensity) && isCoarse(dashes)
}
