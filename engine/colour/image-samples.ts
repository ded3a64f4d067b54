// The samples of an image as the file has them, before its colour space gives them a meaning.
import { decodedOrNull } from '../content/content-walker'
import type { EditedFile } from '../file/edited-file'
import type { PdfDict } from '../file/pdf-syntax'
import { withLoneImage } from '../images/image-xobjects'
import { readUnmasked } from '../images/images'
import { type JpegComponent, readJpeg } from '../images/jpeg'
import { inverseDct } from '../images/jpeg-dct'
import type { PdfEngine } from '../pdf-engine'
import { BitReader } from './bits'

export interface Image {
  value: PdfDict
  data: Uint8Array
}

export interface Samples {
  w: number
  h: number
  /** A byte for each sample, without padding between rows. It may end early. */
  data: Uint8Array
  /** From one pixel to the next. */
  step: number
  /** The greatest value of a sample. */
  max: number
  /** The file's own couldn't be had: these are the RGB pixels that PDFium shows. */
  areShown?: boolean
}

/** Work that yields now and then, so that its caller can pause. */
export type Steps<Result> = Generator<void, Result>

const MAX_PIXELS = 2 ** 28

export const numberIn = (file: EditedFile, dict: PdfDict, key: string) =>
  Number(file.resolve(dict.get(key))) || 0

/** The image codec, which is the last filter. */
export const codecOf = (file: EditedFile, { value }: Image) =>
  String(file.resolve(file.items(value.get('Filter')).at(-1)) ?? '')

/** Null when they can't be read. Of 16 bits the high byte is kept. */
export function* readSamples(
  engine: PdfEngine,
  file: EditedFile,
  image: Image,
  channels: number
): Steps<Samples | null> {
  const [w, h] = ['Width', 'Height'].map(key => numberIn(file, image.value, key))
  if (!(w > 0 && h > 0 && w * h <= MAX_PIXELS)) return null
  const codec = codecOf(file, image)
  if (/DCT|JPX|CCITT|JBIG2/.test(codec)) {
    if (channels === 4) {
      const own = /DCT/.test(codec) ? yield* cmykJpeg(file.decoded(image), w, h) : null
      const shown = own ? null : screenPixels(engine, file, image)
      return shown ? { ...shown, areShown: true } : own
    }
    // In a device space without a Decode array, PDFium's pixels are the samples.
    const value = new Map(image.value).set(
      'ColorSpace',
      channels > 1 ? '/DeviceRGB' : '/DeviceGray'
    )
    value.delete('Decode')
    return screenPixels(engine, file, { value, data: image.data })
  }
  const bits = numberIn(file, image.value, 'BitsPerComponent') || 8
  const packed = decodedOrNull(file, image)
  if (!packed?.length || ![1, 2, 4, 8, 16].includes(bits)) return null
  const data = bits === 8 ? packed : yield* unpacked(packed, bits, w * channels, h)
  return { w, h, data, step: channels, max: Math.min(255, 2 ** bits - 1) }
}

function* unpacked(packed: Uint8Array, bits: number, perRow: number, h: number): Steps<Uint8Array> {
  const rows = Math.min(h, Math.floor(packed.length / Math.ceil((perRow * bits) / 8)))
  const data = new Uint8Array(perRow * rows)
  const reader = new BitReader(packed)
  for (let at = 0; at < data.length; ) {
    for (const end = at + perRow; at < end; at++)
      data[at] = bits === 16 ? packed[at * 2] : reader.read(bits)
    reader.align()
    yield
  }
  return data
}

/** The image in RGB as PDFium shows it, without its masks. */
function screenPixels(engine: PdfEngine, file: EditedFile, image: Image): Samples | null {
  const value = new Map(image.value)
  for (const key of ['Mask', 'SMask']) value.delete(key)
  const pixels = withLoneImage(engine, file, value, image.data, (_, object) =>
    readUnmasked(engine, object)
  )
  return pixels && { w: pixels.w, h: pixels.h, data: pixels.data, step: 4, max: 255 }
}

/** At most so many pixels a side, each the mean of `taps` by `taps` pixels from the area it covers. */
export function thinned(samples: Samples, maxSidePx: number, taps: number): Samples {
  const { step, data: all } = samples
  const [w, h] = [Math.min(samples.w, maxSidePx), Math.min(samples.h, maxSidePx)]
  if (w === samples.w && h === samples.h) return samples
  const places = (count: number, of: number, stride: number) =>
    Int32Array.from(
      { length: count * taps },
      (_, i) => Math.floor(((i + 0.5) * of) / (count * taps)) * stride
    )
  const [columns, rows] = [places(w, samples.w, step), places(h, samples.h, samples.w * step)]
  const data = new Uint8Array(w * h * step)
  let to = 0
  for (let y = 0; y < h && rows[(y + 1) * taps - 1] + samples.w * step <= all.length; y++)
    for (let x = 0; x < w; x++)
      for (let k = 0; k < step; k++) {
        let sum = 0
        for (let down = y * taps; down < (y + 1) * taps; down++)
          for (let across = x * taps; across < (x + 1) * taps; across++)
            sum += all[rows[down] + columns[across] + k]
        data[to++] = Math.round(sum / (taps * taps))
      }
  return { ...samples, w, h, data: data.subarray(0, to) }
}

/** How many components a JPEG 2000 codestream has, from its SIZ marker; 0 when it has none. */
export function jpxComponents(file: EditedFile, image: Image): number {
  const data = file.decoded(image)
  const SOC_SIZ = [0xff, 0x4f, 0xff, 0x51]
  const at = data.findIndex(
    (byte, i) => byte === 0xff && SOC_SIZ.every((b, k) => data[i + k] === b)
  )
  return at < 0 ? 0 : data[at + 41]
}

/** The colour transform flag of an Adobe segment that says YCCK. */
const YCCK = 2

/** PDFium hands out four-component images only after it has made RGB of them. */
function* cmykJpeg(bytes: Uint8Array, w: number, h: number): Steps<Samples | null> {
  const jpeg = readJpeg(bytes)
  if (jpeg?.components.length !== 4 || jpeg.width < w || jpeg.height < h) return null
  const { components } = jpeg
  const data = new Uint8ClampedArray(w * h * 4)
  const most = (side: 'h' | 'v') => Math.max(...components.map(one => one[side]))
  for (const [channel, component] of components.entries()) {
    const plane = new Uint8ClampedArray(component.coefficients.length)
    for (let row = 0; row < component.rows; row++) {
      decodeBlockRow(component, row, plane)
      yield
    }
    // A subsampled component has fewer samples than the image has pixels.
    const columns = Int32Array.from({ length: w }, (_, x) => (x * component.h) / most('h'))
    for (let y = 0; y < h; y++) {
      const from = Math.floor((y * component.v) / most('v')) * component.columns * 8
      spread(plane.subarray(from), columns, data.subarray(y * w * 4 + channel))
    }
  }
  if (jpeg.adobeSegment?.[11] === YCCK) undoYcck(data)
  return { w, h, data: new Uint8Array(data.buffer), step: 4, max: 255 }
}

function decodeBlockRow(component: JpegComponent, row: number, plane: Uint8ClampedArray): void {
  const { columns } = component
  for (let column = 0; column < columns; column++) {
    const block = inverseDct(component, (row * columns + column) * 64)
    const corner = row * columns * 64 + column * 8
    for (let i = 0; i < 64; i++) plane[corner + (i >> 3) * columns * 8 + (i & 7)] = block[i] + 128
  }
}

function spread(samples: Uint8ClampedArray, columns: Int32Array, row: Uint8ClampedArray): void {
  for (let x = 0; x < columns.length; x++) row[x * 4] = samples[columns[x]]
}

function undoYcck(data: Uint8ClampedArray): void {
  for (let at = 0; at < data.length; at += 4) {
    const luma = 255 - data[at]
    const cb = data[at + 1] - 128
    const cr = data[at + 2] - 128
    data[at] = luma - 1.402 * cr
    data[at + 1] = luma + 0.344136 * cb + 0.714136 * cr
    data[at + 2] = luma - 1.772 * cb
  }
}
