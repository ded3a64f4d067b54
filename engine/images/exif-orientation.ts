// The Exif orientation of a JPEG. PDF viewers ignore it, so it has to go into the image's matrix.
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

export function uprightMatrix(file: Uint8Array): Matrix {
  try {
    return UPRIGHT[orientationOf(file) - 1] ?? IDENTITY
  } catch {
    // The Exif data is truncated or points beyond the end of the file.
    return IDENTITY
  }
}

const SOI = 0xffd8
/** Exif data lives in an APP1 segment, before the first scan. */
const APP1 = 0xffe1
const SOF0 = 0xffc0
const SOS = 0xffda
const ORIENTATION_TAG = 0x112

function orientationOf(file: Uint8Array): number {
  const view = new DataView(file.buffer, file.byteOffset, file.length)
  if (view.getUint16(0) !== SOI) return 1
  for (let at = 2; ; at += 2 + view.getUint16(at + 2)) {
    const marker = view.getUint16(at)
    if (marker < SOF0 || marker === SOS) return 1
    // "Exif", two zeros, then a TIFF header: byte order, magic number, offset of the first IFD.
    if (marker !== APP1 || view.getUint32(at + 4) !== 0x45786966) continue
    const start = at + 10
    const littleEndian = view.getUint8(start) === 'I'.charCodeAt(0)
    const ifd = start + view.getUint32(start + 4, littleEndian)
    for (let i = 0; i < view.getUint16(ifd, littleEndian); i++) {
      const entry = ifd + 2 + i * 12
      if (view.getUint16(entry, littleEndian) === ORIENTATION_TAG)
        return view.getUint16(entry + 8, littleEndian)
    }
  }
}
