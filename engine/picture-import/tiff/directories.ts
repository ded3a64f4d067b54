// The image file directories (IFDs) of a TIFF (TIFF 6.0, section 2) or a BigTIFF.
import { BadPicture, viewOf } from '../picture'

/**
 * Reads a TIFF's chain of directories into records of number arrays, then cuts an image's data out
 * of the file. readDirectories follows the links, and keeps just the tags named here, under these
 * names. segmentsOf takes one such record and returns its strips or tiles as views into the file's
 * bytes, still compressed. It needs ImageWidth and ImageLength to be present, so a caller must
 * make sure of them first. Offsets or counts that cannot be right end in damaged().
 */
const TAGS = {
  NewSubfileType: 254,
  ImageWidth: 256,
  ImageLength: 257,
  BitsPerSample: 258,
  Compression: 259,
  PhotometricInterpretation: 262,
  FillOrder: 266,
  StripOffsets: 273,
  Orientation: 274,
  SamplesPerPixel: 277,
  RowsPerStrip: 278,
  StripByteCounts: 279,
  XResolution: 282,
  YResolution: 283,
  PlanarConfiguration: 284,
  T4Options: 292,
  Predictor: 317,
  ColorMap: 320,
  TileWidth: 322,
  TileLength: 323,
  TileOffsets: 324,
  TileByteCounts: 325,
  InkSet: 332,
  ExtraSamples: 338,
  SampleFormat: 339,
  JPEGTables: 347,
  JPEGInterchangeFormat: 513,
  JPEGInterchangeFormatLength: 514,
  YCbCrCoefficients: 529,
  YCbCrSubSampling: 530,
  ReferenceBlackWhite: 532,
  ICCProfile: 34675
}

/** The values of the tags that matter for the picture. */
export type Directory = { [Tag in keyof typeof TAGS]?: number[] }

const NAMES = new Map(Object.entries(TAGS).map(([name, tag]) => [tag, name as keyof Directory]))
/** In bytes, by field type. */
const SIZES = [1, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8, 4, 1, 1, 8, 8, 8]
const RATIONALS = [5, 10]
/**
 * Limits what a broken length can make valuesOf allocate.
 */
const MOST_VALUES = 2 ** 22
const [CLASSIC, BIG] = [42, 43]

export const damaged = () => new BadPicture('This TIFF is damaged.')
export const unread = (what: string) =>
  new BadPicture(`This TIFF uses ${what}, which Vellumora does not read. Save it as PNG first.`)

/**
 * The byte order must be known before the magic number can be read: 49 49 2A 00 and 4D 4D 00 2A
 * both give 42. A file that is too short gives undefined bytes and so false.
 */
export function isTiff([first, second, third, fourth]: Uint8Array): boolean {
  const magic = first === 0x49 ? third | (fourth << 8) : (third << 8) | fourth
  return first === second && [0x49, 0x4d].includes(first) && [CLASSIC, BIG].includes(magic)
}

export const isLittleEndian = (file: Uint8Array): boolean => file[0] === 0x49

export function readDirectories(file: Uint8Array): Directory[] {
  if (!isTiff(file)) throw new BadPicture('This is not a TIFF picture Vellumora can read.')
  const view = viewOf(file)
  const little = isLittleEndian(file)
  // Every read of the directories goes through this bounds check, so a bad offset ends in
  // damaged() instead of a RangeError.
  const number = (at: number, size: number): number => {
    if (at + size > file.length) throw damaged()
    if (size === 8) return Number(view.getBigUint64(at, little))
    if (size === 4) return view.getUint32(at, little)
    return size === 2 ? view.getUint16(at, little) : file[at]
  }
  // An entry is a tag, a type, a length and a value field: 12 bytes in a classic file, 20 in a
  // BigTIFF.
  const [offsetSize, countSize] = number(2, 2) === BIG ? [8, 8] : [4, 2]
  const entrySize = 4 + 2 * offsetSize

  const valuesOf = (entry: number): number[] => {
    const type = number(entry + 2, 2)
    const size = SIZES[type] ?? 1
    const length = number(entry + 4, offsetSize)
    if (length > MOST_VALUES) throw damaged()
    const field = entry + 4 + offsetSize
    // Values that fit stand in the field itself; otherwise it holds their offset. Three 2-byte
    // numbers need 6 bytes, so they lie elsewhere in a classic file but inside the entry in a
    // BigTIFF.
    const start = length * size <= offsetSize ? field : number(field, offsetSize)
    return Array.from({ length }, (_, i) => {
      const at = start + i * size
      // A rational is two 4-byte numbers. A zero denominator counts as 1, which keeps Infinity and
      // NaN out.
      return RATIONALS.includes(type) ? number(at, 4) / (number(at + 4, 4) || 1) : number(at, size)
    })
  }

  const directories: Directory[] = []
  // The chain may lead back into itself.
  const seen = new Set<number>()
  // The first link stands at byte 4 in a classic file and at 8 in a BigTIFF, the same number as
  // the offset size. A link of 0 ends the chain.
  for (let at = number(offsetSize, offsetSize); at && !seen.has(at); ) {
    seen.add(at)
    const directory: Directory = {}
    const end = at + countSize + number(at, countSize) * entrySize
    for (let entry = at + countSize; entry < end; entry += entrySize) {
      const name = NAMES.get(number(entry, 2))
      const values = name && valuesOf(entry)
      // An empty field is left out, so a tag that is present has at least one value.
      if (values?.length) directory[name!] = values
    }
    directories.push(directory)
    at = end + offsetSize <= file.length ? number(end, offsetSize) : 0
    // Some writers leave the last link pointing at the end of the file.
    if (at >= file.length) break
  }
  if (!directories.length) throw damaged()
  return directories
}

/** A strip or a tile. Tiles at the edges reach beyond the image. */
export interface Segment {
  x: number
  y: number
  w: number
  h: number
  /** Which sample it holds, when the samples are stored apart; else 0. */
  plane: number
  data: Uint8Array
}

export function segmentsOf(file: Uint8Array, tags: Directory, planes: number): Segment[] {
  const [width, height] = [tags.ImageWidth![0], tags.ImageLength![0]]
  const isTiled = !!tags.TileWidth
  const w = tags.TileWidth?.[0] || width
  // A missing or zero RowsPerStrip means one strip for the whole image, and a huge one is cut to
  // the height.
  const h = tags.TileLength?.[0] || Math.min(tags.RowsPerStrip?.[0] || height, height)
  const offsets = tags.TileOffsets ?? tags.StripOffsets ?? []
  // Without a byte count, a segment's data runs to the end of the file, and the decoder stops when
  // its output is full.
  const counts = tags.TileByteCounts ?? tags.StripByteCounts
  const [across, down] = [Math.ceil(width / w), Math.ceil(height / h)]
  const length = across * down * planes
  // The second test stops absurd tile sizes before buffers are made for them, while small images
  // may still have tiles much larger than themselves.
  if (offsets.length < length || w * h > Math.max(2 ** 24, 4 * width * height)) throw damaged()
  return offsets.slice(0, length).map((offset, i) => {
    if (offset >= file.length) throw damaged()
    // Segments run left to right, then down, then plane by plane. For a 100 by 100 image in
    // 64-pixel tiles, index 5 is x 64, y 0 of plane 1.
    const y = (Math.floor(i / across) % down) * h
    return {
      x: (i % across) * w,
      y,
      w,
      h: isTiled ? h : Math.min(h, height - y),
      plane: Math.floor(i / (across * down)),
      data: file.subarray(offset, counts?.[i] === undefined ? undefined : offset + counts[i])
    }
  })
}
