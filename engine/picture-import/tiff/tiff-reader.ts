// Reading TIFF files: each image is decoded rightly, or refused with the reason.
import { dictionary } from '../../file/edited-file'
import { aspectOf, BadPicture, type Encoded, type Picture } from '../picture'
import { colorModel, toPixels } from './colors'
import { type Directory, damaged, readDirectories, segmentsOf } from './directories'
import { decodeFax } from './fax'
import { JPEG, joinJpeg, OLD_JPEG } from './jpeg-segments'
import { highBitFirst, PHOTOMETRIC, readSamples } from './samples'

const MOST_SAMPLES = 2 ** 30
/** NewSubfileType's bits for a thumbnail of another image and for a transparency mask. */
const NO_PAGE = 1 | 4
const FAX = [2, 3, 4]

/** A function for each page that decodes it, so that only one page's pixels are held at a time. */
export function decodeTIFF(file: Uint8Array): (() => Picture)[] {
  const all = readDirectories(file)
  const pages = all.filter(({ NewSubfileType: kind = [0] }) => !(kind[0] & NO_PAGE))
  return (pages.length ? pages : all).map(tags => () => decodeImage(file, tags))
}

function decodeImage(file: Uint8Array, tags: Directory): Picture {
  const [count] = tags.SamplesPerPixel ?? [1]
  const size = (tags.ImageWidth?.[0] ?? 0) * (tags.ImageLength?.[0] ?? 0) * count
  if (!size) throw damaged()
  if (size > MOST_SAMPLES) throw new BadPicture('This TIFF is too large.')
  const [compression] = tags.Compression ?? [1]
  const { whiteIsZero, blackIsZero, rgb } = PHOTOMETRIC
  const usual = FAX.includes(compression) ? whiteIsZero : count < 3 ? blackIsZero : rgb
  const [photometric] = tags.PhotometricInterpretation ?? [usual]
  const model = colorModel(tags, photometric)
  return {
    image: [JPEG, OLD_JPEG].includes(compression)
      ? joinJpeg(file, tags, photometric)
      : (asGroup4(file, tags, photometric) ??
        toPixels(readSamples(file, tags, photometric), tags, model)),
    orientation: tags.Orientation?.[0],
    aspect: aspectOf(tags.XResolution?.[0], tags.YResolution?.[0]),
    profile: tags.ICCProfile && Uint8Array.from(tags.ICCProfile)
  }
}

/** Most scanned documents are one strip of Group 4 a page, which a PDF holds as it is. */
function asGroup4(file: Uint8Array, tags: Directory, photometric: number): Encoded | null {
  const { Compression = [], BitsPerSample = [1], SamplesPerPixel = [1] } = tags
  const isBilevel =
    BitsPerSample[0] * SamplesPerPixel[0] === 1 && photometric <= PHOTOMETRIC.blackIsZero
  if (Compression[0] !== 4 || !isBilevel || tags.TileWidth) return null
  const [strip, ...others] = segmentsOf(file, tags, 1)
  if (others.length) return null
  const { w, h } = strip
  const data = highBitFirst(strip, tags)
  if (!decodeFax(data, new Uint8Array(Math.ceil(w / 8) * h), w, 'g4')) throw damaged()
  const BlackIs1 = String(photometric === PHOTOMETRIC.blackIsZero)
  const DecodeParms = dictionary({ K: '-1', Columns: String(w), Rows: String(h), BlackIs1 })
  const entries = { Filter: '/CCITTFaxDecode', BitsPerComponent: '1', DecodeParms }
  return { w, h, channels: 1, entries, data }
}
