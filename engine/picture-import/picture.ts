// A picture file's content on its way into a PDF.
import type { PdfValue } from '../file/pdf-syntax'

/** Decoded pixels with 8 bits a sample, rows from the top. */
export interface Pixels {
  w: number
  h: number
  /** Gray or RGB. */
  channels: 1 | 3
  samples: Uint8Array
  /** A byte for each pixel, not premultiplied. */
  alpha?: Uint8Array
}

/** Data that an image XObject can hold as it is. */
export interface Encoded {
  w: number
  h: number
  /** Of the colour space, or of its base when there is a palette. */
  channels: number
  /** RGB triples. */
  palette?: Uint8Array
  /** Filter, BitsPerComponent and whatever else describes the data. */
  entries: Record<string, PdfValue>
  data: Uint8Array
}

export interface Picture {
  image: Pixels | Encoded
  /** As in Exif and TIFF: 1 is upright. */
  orientation?: number
  /** A pixel's height as a multiple of its width. */
  aspect?: number
  /** An ICC profile. */
  profile?: Uint8Array
}

/** Why a picture is refused, as a sentence for the user. */
export class BadPicture extends Error {}

/** Resolutions further apart than this are no measurements, but damage. */
const MOST_UNEQUAL = 8

export function aspectOf(xResolution = 0, yResolution = 0): number {
  const aspect = xResolution / yResolution
  return aspect >= 1 / MOST_UNEQUAL && aspect <= MOST_UNEQUAL ? aspect : 1
}

export function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
}
