// A TIFF image's strips or tiles, decompressed and laid together with 8 bits a sample.
import { unzlibSync } from 'fflate'
import { viewOf } from '../picture'
import { decodeLzw, unpackBits } from './compression'
import {
  type Directory,
  damaged,
  isLittleEndian,
  type Segment,
  segmentsOf,
  unread
} from './directories'
import { decodeFax } from './fax'

/**
 * Decompresses an image's strips or tiles and lays them into one array of bytes, pixel by pixel.
 * readSamples first refuses layouts it cannot handle, then has a codec fill a raw buffer for each
 * segment. Subsampled YCbCr goes from there through spreadChroma; other data goes row by row
 * through undoDifferencing, where a predictor was used, and toBytes. Colours are not converted
 * here: the numbers below decide just how samples are laid out and scaled.
 */
export const PHOTOMETRIC = {
  whiteIsZero: 0,
  blackIsZero: 1,
  rgb: 2,
  palette: 3,
  separated: 5,
  yCbCr: 6,
  lab: 8
}

/** False for data that is damaged. */
type Codec = (data: Uint8Array, out: Uint8Array, width: number, tags: Directory) => unknown

const inflate: Codec = (data, out) => {
  try {
    return unzlibSync(data, { out })
  } catch {
    return false
  }
}

/**
 * readSamples tests for exactly false, so codecs that return nothing count as successful. Output
 * that short data does not reach stays zero.
 */
const CODECS: Record<number, Codec> = {
  // Cut to the output's size because `set` throws when the source is longer.
  1: (data, out) => out.set(data.subarray(0, out.length)),
  2: (data, out, width) => decodeFax(data, out, width, 'rows'),
  3: (data, out, width, { T4Options = [0] }) =>
    decodeFax(data, out, width, T4Options[0] & 1 ? 'g3-2d' : 'g3'),
  4: (data, out, width) => decodeFax(data, out, width, 'g4'),
  5: decodeLzw,
  8: inflate,
  32773: unpackBits,
  32946: inflate
}

/**
 * Each byte with its bits in reverse: 6, or 00000110, becomes 96, or 01100000.
 */
const REVERSED = Uint8Array.from({ length: 256 }, (_, byte) =>
  Number.parseInt([...byte.toString(2).padStart(8, '0')].reverse().join(''), 2)
)
const [INTEGER, UNDEFINED] = [1, 4]

export function highBitFirst({ data }: Segment, { FillOrder }: Directory): Uint8Array {
  // `map` makes a new array, so the file's own bytes stay as they were.
  return FillOrder?.[0] === 2 ? data.map(byte => REVERSED[byte]) : data
}

/** All samples of a pixel stand together. They span 0 to 255, except the indices of a palette. */
export function readSamples(file: Uint8Array, tags: Directory, photometric: number): Uint8Array {
  const { BitsPerSample: depths = [1], SampleFormat: formats = [] } = tags
  const [width, height, depth] = [tags.ImageWidth![0], tags.ImageLength![0], depths[0]]
  const [count] = tags.SamplesPerPixel ?? [1]
  const [compression] = tags.Compression ?? [1]
  const codec = CODECS[compression]
  if (!codec) throw unread(`compression number ${compression}`)
  if (formats.some(format => format !== INTEGER && format !== UNDEFINED))
    throw unread('signed or floating-point samples')
  const isIndex = photometric === PHOTOMETRIC.palette
  // A palette index must fit the single byte that a sample gets, hence the lower limit.
  const isReadable = depth > 0 && (isIndex ? depth <= 8 : depth <= 16 || depth === 32)
  if (!isReadable || depths.slice(0, count).some(other => other !== depth))
    throw unread(`${depths.join(', ')} bits per sample`)
  const planes = tags.PlanarConfiguration?.[0] === 2 ? count : 1
  const [across, down] = photometric === PHOTOMETRIC.yCbCr ? (tags.YCbCrSubSampling ?? [2, 2]) : []
  // Other color models leave both factors undefined; their product is NaN and the test is false.
  const isSubsampled = across * down > 1
  // The tag is ignored for compressions other than LZW and deflate.
  const [predictor] = [5, 8, 32946].includes(compression) ? (tags.Predictor ?? [1]) : [1]
  if (isSubsampled && (planes > 1 || depth !== 8 || count !== 3 || predictor > 1))
    throw unread('an unusual layout of YCbCr colors')
  if (predictor > 2 || (predictor === 2 && depth % 8)) throw unread('an unusual predictor')

  const segments = segmentsOf(file, tags, planes)
  const samples = new Uint8Array(width * height * count)
  const little = isLittleEndian(file)
  // The samples a pixel has within one segment: all of them, or 1 when they are stored in planes.
  const together = count / planes
  for (const segment of segments) {
    const { x, y, w, h, plane } = segment
    // Rows begin at whole bytes: 10 pixels of one bit take 2 bytes.
    const stride = Math.ceil((w * together * depth) / 8)
    // Some writers fill the last strip up to the height of the others.
    const rows = segments[0].h
    const size = isSubsampled
      ? Math.ceil(w / across) * Math.ceil(rows / down) * (across * down + 2)
      : stride * rows
    const raw = new Uint8Array(size)
    if (codec(highBitFirst(segment, tags), raw, w, tags) === false) throw damaged()
    if (isSubsampled) {
      spreadChroma(raw, segment, across, down, samples, width, height)
      continue
    }
    // Cuts off the part of a tile beyond the right edge. In a 100-pixel row, a 64-pixel tile at x
    // 64 gives 36 pixels.
    const length = Math.min(w, width - x) * together
    for (let row = 0; row < h && y + row < height; row++) {
      const bytes = raw.subarray(row * stride, (row + 1) * stride)
      // Must come before toBytes, since the differences are between samples of full depth. `bytes`
      // is a view, so `raw` itself changes.
      if (predictor === 2) undoDifferencing(bytes, together, depth / 8, little)
      const line = toBytes(bytes, length, depth, little, isIndex)
      const start = ((y + row) * width + x) * count + plane
      if (planes === 1) samples.set(line, start)
      else for (let i = 0; i < length; i++) samples[start + i * count] = line[i]
    }
  }
  return samples
}

/** TIFF 6.0, section 14: each sample is stored as its difference from the pixel before. */
function undoDifferencing(row: Uint8Array, count: number, size: number, little: boolean): void {
  const step = count * size
  if (size === 1) {
    // Left to right, so the pixel before is already restored. Sums wrap at 256: 250 and a
    // difference of 10 give 4.
    for (let at = step; at < row.length; at++) row[at] += row[at - step]
    return
  }
  const view = viewOf(row)
  for (let at = step; at < row.length; at += size)
    if (size === 2)
      view.setUint16(at, view.getUint16(at, little) + view.getUint16(at - step, little), little)
    else view.setUint32(at, view.getUint32(at, little) + view.getUint32(at - step, little), little)
}

function toBytes(
  row: Uint8Array,
  length: number,
  depth: number,
  little: boolean,
  isIndex: boolean
) {
  if (depth === 8) return row.subarray(0, length)
  const line = new Uint8Array(length)
  if (depth % 8 === 0) {
    const size = depth / 8
    // Keeps the most significant byte, which stands last in little-endian files: 0x1234 becomes
    // 0x12.
    for (let i = 0; i < length; i++) line[i] = row[i * size + (little ? size - 1 : 0)]
    return line
  }
  const most = (1 << depth) - 1
  // Stretches the largest value to 255, so at 4 bits 9 becomes 9 * 17 = 153. Indices keep their
  // value.
  const scale = isIndex ? 1 : 255 / most
  for (let i = 0, bit = 0; i < length; i++, bit += depth) {
    const at = bit >> 3
    // Three bytes are enough for up to 15 bits starting at any bit. Bytes past the row's end count
    // as zero.
    const bits = (row[at] << 16) | (row[at + 1] << 8) | row[at + 2]
    line[i] = ((bits >> (24 - depth - (bit & 7))) & most) * scale + 0.5
  }
  return line
}

/** TIFF 6.0, section 21: a block of luma samples, then the one Cb and Cr that they share. */
function spreadChroma(
  raw: Uint8Array,
  { x, y, w, h }: Segment,
  across: number,
  down: number,
  samples: Uint8Array,
  width: number,
  height: number
): void {
  const lumas = across * down
  const blocksInRow = Math.ceil(w / across)
  for (let row = 0; row < h && y + row < height; row++)
    for (let column = 0; column < w && x + column < width; column++) {
      // With 2 by 2 subsampling a block has 6 bytes. Row 1, column 3 falls in the block at 6: its
      // luma is byte 9, and bytes 10 and 11 are the Cb and Cr, repeated for all four pixels.
      const block =
        (Math.floor(row / down) * blocksInRow + Math.floor(column / across)) * (lumas + 2)
      const to = ((y + row) * width + x + column) * 3
      samples[to] = raw[block + (row % down) * across + (column % across)]
      samples[to + 1] = raw[block + lumas]
      samples[to + 2] = raw[block + lumas + 1]
    }
}
