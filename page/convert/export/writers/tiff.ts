// Pictures as a baseline TIFF file: little-endian, RGB, uncompressed, one strip each.
import type { PagePixels } from '../../../../engine/types'

export interface TiffImage extends PagePixels {
  dpi: number
}

const [SHORT, LONG, RATIONAL] = [3, 4, 5]
/** An image file directory with the values that don't fit into its entries. */
const DIRECTORY_BYTES = 160

export function tiff(images: TiffImage[]): Uint8Array {
  const starts = [8]
  for (const [i, { w, h }] of images.entries()) {
    const end = starts[i] + DIRECTORY_BYTES + w * h * 3
    starts.push(i + 1 < images.length ? end + (end % 2) : end)
  }
  const file = new Uint8Array(starts.at(-1)!)
  const view = new DataView(file.buffer)
  file.set([0x49, 0x49, 42, 0, 8])
  for (const [i, { w, h, data, dpi }] of images.entries()) {
    const start = starts[i]
    const entries = [
      [256, LONG, 1, w], // ImageWidth
      [257, LONG, 1, h], // ImageLength
      [258, SHORT, 3, start + 154], // BitsPerSample
      [259, SHORT, 1, 1], // Compression
      [262, SHORT, 1, 2], // PhotometricInterpretation
      [273, LONG, 1, start + DIRECTORY_BYTES], // StripOffsets
      [277, SHORT, 1, 3], // SamplesPerPixel
      [278, LONG, 1, h], // RowsPerStrip
      [279, LONG, 1, w * h * 3], // StripByteCounts
      [282, RATIONAL, 1, start + 138], // XResolution
      [283, RATIONAL, 1, start + 146] // YResolution
    ]
    view.setUint16(start, entries.length, true)
    const next = i + 1 < images.length ? starts[i + 1] : 0
    const words = entries.flatMap(([tag, type, count, value]) => [tag | (type << 16), count, value])
    for (const [k, word] of [...words, next, dpi, 1, dpi, 1].entries())
      view.setUint32(start + 2 + 4 * k, word, true)
    file.set([8, 0, 8, 0, 8, 0], start + 154)
    for (let from = 0, to = start + DIRECTORY_BYTES; from < data.length; from += 4) {
      file[to++] = data[from]
      file[to++] = data[from + 1]
      file[to++] = data[from + 2]
    }
  }
  return file
}
