// The Exif orientation of a JPEG: how its pixels are to be turned for display.

/** 1 (upright) to 8. */
export function exifOrientation(file: Uint8Array): number {
  try {
    return orientationOf(file)
  } catch {
    // The Exif data is truncated or points beyond the end of the file.
    return 1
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
