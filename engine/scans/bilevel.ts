// Images that hold only black and white, stored with one bit a pixel.
import { zlibSync } from 'fflate'
import { editDocument, readableFile } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import type { FileVersion } from '../file/file-version'
import { type PdfValue, Ref } from '../file/pdf-syntax'
import { type ImageStream, newImageStream } from '../images/image-xobjects'
import type { OpenDocument } from '../open-document'
import { encodeG4 } from './g4'

/**
 * A byte for each pixel, 1 for black; null at the first pixel that is neither black nor white. Pixels
 * have 1 (gray), 3 (RGB) or 4 (RGBA) samples.
 */
export function bilevelOf(samples: Uint8Array, count: number, channels: number): Uint8Array | null {
  const bits = new Uint8Array(count)
  for (let i = 0, at = 0; i < count; i++, at += channels) {
    const first = samples[at]
    if (first !== 0 && first !== 255) return null
    if (channels > 1 && (samples[at + 1] !== first || samples[at + 2] !== first)) return null
    bits[i] = first ? 0 : 1
  }
  return bits
}

function asG4(bits: Uint8Array, w: number, h: number): ImageStream {
  const data = encodeG4(bits, w, h)
  return { w, h, bilevel: true, colorSpace: '/DeviceGray', filter: '/CCITTFaxDecode', data }
}

/** Pages of text take less than this in Group 4; halftones can take more than their plain bits. */
const TEXT_BITS_PER_PIXEL = 0.2

/** Group 4, unless Flate is smaller. */
export function bilevelStream(bits: Uint8Array, w: number, h: number): ImageStream {
  const g4 = asG4(bits, w, h)
  if (8 * g4.data.length < TEXT_BITS_PER_PIXEL * w * h) return g4
  const stride = Math.ceil(w / 8)
  const packed = new Uint8Array(stride * h)
  for (let y = 0; y < h; y++)
    for (let x = 0; x < w; x++)
      if (!bits[y * w + x]) packed[y * stride + (x >> 3)] |= 128 >> (x & 7)
  const data = zlibSync(packed)
  return data.length < g4.data.length ? { ...g4, filter: '/FlateDecode', data } : g4
}

/** The images are asked for one by one, so the file is parsed once for all of them. */
const readable = new WeakMap<FileVersion, EditedFile>()

function fileOf(doc: OpenDocument): EditedFile {
  const version = doc.version()
  if (!readable.has(version)) readable.set(version, readableFile(doc))
  return readable.get(version)!
}

/** The samples a pixel of an 8-bit DeviceGray or DeviceRGB image that is stored losslessly; else 0. */
function channelsOf(file: EditedFile, image: PdfValue): number {
  const dict = file.dict(image)
  const [filter = '/FlateDecode', space = '/DeviceGray', depth] = [
    'Filter',
    'ColorSpace',
    'BitsPerComponent'
  ].map(key => file.resolve(dict.get(key)))
  if (dict.get('Subtype') !== '/Image' || filter !== '/FlateDecode' || depth !== '8') return 0
  if (['Mask', 'ImageMask', 'Decode'].some(key => dict.has(key))) return 0
  return space === '/DeviceRGB' ? 3 : space === '/DeviceGray' ? 1 : 0
}

/** The object numbers of the images that `imageAsG4` may make smaller. Soft masks stay as they are. */
export function flateImages(doc: OpenDocument): number[] {
  const file = fileOf(doc)
  const images: number[] = []
  const masks = new Set<number>()
  for (let num = 1; num < file.end; num++) {
    const mask = file.dict(new Ref(num)).get('SMask')
    if (mask instanceof Ref) masks.add(mask.num)
    if (file.object(num)?.data && channelsOf(file, new Ref(num))) images.push(num)
  }
  return images.filter(num => !masks.has(num))
}

/** The image in Group 4; null unless it is opaque, pure black and white, and smaller that way. */
export function imageAsG4(doc: OpenDocument, num: number): ImageStream | null {
  const file = fileOf(doc)
  const read = (image: PdfValue) => {
    const [stream, channels] = [file.stream(image), channelsOf(file, image)]
    if (!stream?.data || !channels) return null
    const [w, h] = ['Width', 'Height'].map(key => Number(file.resolve(file.dict(image).get(key))))
    const samples = file.decoded(stream)
    const bits =
      w * h > 0 && samples.length >= w * h * channels && bilevelOf(samples, w * h, channels)
    return bits ? { w, h, bits, stored: stream.data.length } : null
  }
  const image = read(new Ref(num))
  const mask = file.dict(new Ref(num)).get('SMask')
  if (!image || (mask && read(mask)?.bits.includes(1) !== false)) return null
  const g4 = asG4(image.bits, image.w, image.h)
  return g4.data.length < image.stored ? g4 : null
}

/** Gives opaque images, by their object numbers, these streams wherever they are used. */
export function putG4Images(doc: OpenDocument, images: Map<number, ImageStream>): true {
  const put = (file: EditedFile) => {
    for (const [num, image] of images) {
      const [dict, data] = newImageStream(file, num, image)
      dict.delete('SMask')
      file.set(num, dict, data)
    }
  }
  editDocument(doc, put, true)
  return true
}
