// Photos that were taken with the camera on its side: their files tell which way is up, but PDFs don't look.
import { IDENTITY, type Matrix } from '../matrix'

/** What turns and mirrors the unit square for each of the eight orientations, from 1 on. */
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
    // The facts break off or point beyond the end of the file.
    return IDENTITY
  }
}

const JPEG = 0xffd8
/** The part of a JPEG file with the camera's facts, and those that stand before the picture. */
const FACTS = 0xffe1
const FIRST_PART = 0xffc0
const PICTURE = 0xffda
const ORIENTATION = 0x112

function orientationOf(file: Uint8Array): number {
  const view = new DataView(file.buffer, file.byteOffset, file.length)
  if (view.getUint16(0) !== JPEG) return 1
  for (let at = 2; ; at += 2 + view.getUint16(at + 2)) {
    const marker = view.getUint16(at)
    if (marker < FIRST_PART || marker === PICTURE) return 1
    // "Exif", two zeros, then a small TIFF file: its byte order, a number, where its entries are.
    if (marker !== FACTS || view.getUint32(at + 4) !== 0x45786966) continue
    const start = at + 10
    const littleEndian = view.getUint8(start) === 'I'.charCodeAt(0)
    const entries = start + view.getUint32(start + 4, littleEndian)
    for (let i = 0; i < view.getUint16(entries, littleEndian); i++) {
      const entry = entries + 2 + i * 12
      if (view.getUint16(entry, littleEndian) === ORIENTATION)
        return view.getUint16(entry + 8, littleEndian)
    }
  }
}
