// CalRGB colour spaces (ISO 32000-1, 8.6.5.3) as ICC profiles.
import { D50 } from '../../common/icc/lab'
import { type IccProfile, readProfile } from '../../common/icc/profile'
import type { EditedFile } from '../file/edited-file'
import type { PdfDict } from '../file/pdf-syntax'
import { displayIcc } from './srgb'

/** From XYZ to cone responses, in which Bradford's adaptation to another white scales, and back. */
const TO_CONES = [
  [0.8951, 0.2664, -0.1614],
  [-0.7502, 1.7135, 0.0367],
  [0.0389, -0.0685, 1.0296]
]
const FROM_CONES = [
  [0.98699, -0.14705, 0.15996],
  [0.43231, 0.51836, 0.04929],
  [-0.00853, 0.04004, 0.96849]
]

/** What the components are without a matrix: X, Y and Z. */
const UNMIXED = [
  [1, 0, 0],
  [0, 1, 0],
  [0, 0, 1]
]

const times = (matrix: number[][], vector: number[]) =>
  matrix.map(row => row.reduce((sum, value, i) => sum + value * vector[i], 0))

/** Null for a space that lacks its white point. */
export function calibratedRgb(file: EditedFile, entries: PdfDict): IccProfile | null {
  const white = file.numbers(entries.get('WhitePoint'))
  if (white.length < 3 || white.some(value => !(value > 0))) return null
  // The components have one gamma each, but a screen has one for all.
  const [, gamma = 1] = file.numbers(entries.get('Gamma'))
  const matrix = file.numbers(entries.get('Matrix'))
  const colorants = matrix.length === 9 ? [0, 3, 6].map(at => matrix.slice(at, at + 3)) : UNMIXED
  const [from, to] = [times(TO_CONES, white), times(TO_CONES, D50)]
  const inD50 = (xyz: number[]) =>
    times(
      FROM_CONES,
      times(TO_CONES, xyz).map((cone, i) => (cone * to[i]) / from[i])
    )
  const icc = displayIcc('Calibrated RGB', [D50, ...colorants.map(inD50)], x => x ** gamma)
  return readProfile(icc)
}
