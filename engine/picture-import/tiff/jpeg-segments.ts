// The JPEG strips or tiles of a TIFF (TIFF Technical Note 2) as one JPEG. Their DCT coefficients are
// laid together, so the picture loses nothing and stays as small as it was.
import { joinPieces } from '../../../common/pieces'
import { type Jpeg, readJpeg, writeJpeg } from '../../images/jpeg'
import type { Encoded } from '../picture'
import { type Directory, damaged, type Segment, segmentsOf, unread } from './directories'
import { PHOTOMETRIC } from './samples'

const { whiteIsZero, blackIsZero, rgb, separated, yCbCr } = PHOTOMETRIC
const CHANNELS = { [whiteIsZero]: 1, [blackIsZero]: 1, [rgb]: 3, [yCbCr]: 3, [separated]: 4 }
export const [OLD_JPEG, JPEG] = [6, 7]
const LONGEST_SIDE = 65_535
/** An APP14 segment which says that the components are the colours, not YCbCr. */
const UNTRANSFORMED = joinPieces(['Adobe\0\x64\0\0\0\0\0'])

const unusual = () => unread('an unusual kind of JPEG data')

export function joinJpeg(file: Uint8Array, tags: Directory, photometric: number): Encoded {
  const [w, h] = [tags.ImageWidth![0], tags.ImageLength![0]]
  const channels = CHANNELS[photometric]
  const isPlanar = channels > 1 && tags.PlanarConfiguration?.[0] === 2
  if (!channels || isPlanar || Math.max(w, h) > LONGEST_SIDE) throw unusual()
  const segments = segmentsOf(file, tags, 1)
  const isOld = tags.Compression![0] === OLD_JPEG
  // Without its end-of-image marker, the stream of tables can stand before each segment.
  const tables = Uint8Array.from(tags.JPEGTables?.slice(0, -2) ?? [])
  let whole: Jpeg | undefined
  for (const segment of isOld ? [oldStream(file, tags, segments)] : segments) {
    const part = readJpeg(joinPieces([tables, segment.data]))
    if (part?.components.length !== channels) throw unusual()
    if (part.width < Math.min(segment.w, w - segment.x)) throw damaged()
    whole ??= emptyLike(part, w, h)
    place(part, segment, whole)
  }
  if (photometric === separated || (photometric === rgb && !isOld))
    whole!.adobeSegment = UNTRANSFORMED
  const entries: Encoded['entries'] = { Filter: '/DCTDecode', BitsPerComponent: '8' }
  if (photometric === whiteIsZero) entries.Decode = ['1', '0']
  return { w, h, channels, entries, data: writeJpeg(whole!) }
}

/** TIFF 6.0's own scheme, in the form that scanners wrote: a JPEG header, and one strip that goes on. */
function oldStream(file: Uint8Array, tags: Directory, segments: Segment[]): Segment {
  const [start] = tags.JPEGInterchangeFormat ?? tags.StripOffsets ?? []
  const [first] = segments
  const firstAt = first.data.byteOffset - file.byteOffset
  if (segments.length > 1 || file[start] !== 0xff || file[start + 1] !== 0xd8 || firstAt < start)
    throw unread('an old kind of JPEG data')
  // Either of the two lengths may fall short.
  const [length] = tags.JPEGInterchangeFormatLength ?? [0]
  const end = Math.max(start + length, firstAt + first.data.length)
  return { ...first, data: file.subarray(start, end) }
}

/** The size of a minimum coded unit, in pixels. */
function mcuOf({ components }: Jpeg): [number, number] {
  return [
    8 * Math.max(...components.map(({ h }) => h)),
    8 * Math.max(...components.map(({ v }) => v))
  ]
}

function emptyLike(part: Jpeg, width: number, height: number): Jpeg {
  const [mcuW, mcuH] = mcuOf(part)
  const components = part.components.map(component => {
    const columns = Math.ceil(width / mcuW) * component.h
    const rows = Math.ceil(height / mcuH) * component.v
    return { ...component, columns, rows, coefficients: new Int16Array(columns * rows * 64) }
  })
  return { width, height, components }
}

function place(part: Jpeg, { x, y }: Segment, whole: Jpeg): void {
  const [mcuW, mcuH] = mcuOf(whole)
  if (x % mcuW || y % mcuH) throw unusual()
  for (const [i, from] of part.components.entries()) {
    const to = whole.components[i]
    if (`${[from.h, from.v, from.quantTable]}` !== `${[to.h, to.v, to.quantTable]}`) throw unusual()
    const [left, top] = [(x / mcuW) * to.h, (y / mcuH) * to.v]
    const length = Math.min(from.columns, to.columns - left) * 64
    for (let row = 0; row < from.rows && top + row < to.rows; row++) {
      const start = row * from.columns * 64
      const blocks = from.coefficients.subarray(start, start + length)
      to.coefficients.set(blocks, ((top + row) * to.columns + left) * 64)
    }
  }
}
