// The Exif orientation of a JPEG. PDF viewers ignore it, so it has to go into the image's matrix.
import { exifOrientation } from '../../common/exif'
import { IDENTITY, type Matrix } from '../../common/matrix'

/** The transform of the unit square for each Exif orientation, 1 to 8. */
const UPRIGHT: Matrix[] = [
  IDENTITY,
  [-1, 0, 0, 1, 1, 0],
  [-1, 0, 0, -1, 1, 1],
  [1, 0, 0, -1, 0, 1],
  [0, -1, -1, 0, 1, 1],
  [0, -1, 1, 0, 0, 1],
  [0, 1, 1, 0, 0, 0],
  [0, 1, -1, 0, 1, 0]
]

export function orientationMatrix(orientation: number): Matrix {
  return UPRIGHT[orientation - 1] ?? IDENTITY
}

export function uprightMatrix(file: Uint8Array): Matrix {
  return orientationMatrix(exifOrientation(file))
}
