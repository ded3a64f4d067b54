// Converts images to a target space, sample by sample, with their Decode arrays and masks.
import { Zlib } from 'fflate'
import type { ColorMap } from '../../common/icc/grids'
import { storedAs } from '../content/content-edits'
import { dictionary, type EditedFile } from '../file/edited-file'
import { decimal, type PdfDict, type PdfValue, type Ref } from '../file/pdf-syntax'
import { writeJpeg } from '../images/jpeg'
import { newJpeg } from '../images/jpeg-dct'
import type { PdfEngine } from '../pdf-engine'
import { type Conversion, type SpaceConverter, toByte, unitRanges } from './color-spaces'
import type { ColorConv } from './converter'
import {
  codecOf,
  type Image,
  jpxComponents,
  numberIn,
  readSamples,
  type Samples,
  type Steps,
  thinned
} from './image-samples'
import { lumaOfJpeg } from './jpeg-luma'

/** Awaited between steps: it reports progress, and throws when the work is called off. */
export type Pace = (done: number, total: number) => Promise<void>

/** Pixels of the target space, a byte for each component. */
interface Pixels {
  w: number
  h: number
  channels: number
  data: Uint8Array
}

/** How many pixels are worked on between pauses. */
const RUN = 65_536
const JPX_SPACES = [undefined, '/DeviceGray', '/DeviceGray', '/DeviceRGB', '/DeviceCMYK']

/** A JPEG 2000 image may leave its colour space to its data. */
export function spaceOfImage(file: EditedFile, image: Image): PdfValue | undefined {
  if (file.resolve(image.value.get('ImageMask')) === 'true') return undefined
  const space = image.value.get('ColorSpace')
  if (space || codecOf(file, image) !== '/JPXDecode') return space
  return JPX_SPACES[jpxComponents(file, image)]
}

/** The converted image; null when it can't be read. */
export async function convertImage(
  engine: PdfEngine,
  spaces: SpaceConverter,
  conversion: Conversion,
  image: Image,
  pause: () => Promise<void>
): Promise<Image | null> {
  const { file, target } = spaces
  const paletted = asIndexed(spaces, conversion, image)
  if (paletted) return paletted
  const luma = target.noteColor && conversion.channels === 3 ? lumaOfJpeg(file, image) : null
  if (luma) {
    if (!luma.hasColor) return image
    target.noteColor?.()
    const value = described(new Map(image.value).set('ColorSpace', '/DeviceGray'), luma)
    return { value: storedAs(value, luma.data, '/DCTDecode'), data: luma.data }
  }
  target.tookColor?.()
  const made = await paced(convertPixels(engine, spaces, conversion, image), pause)
  if (!made) return null
  if (target.tookColor?.() === false) return image
  const { value, pixels } = made
  if (target.plate) return { value: storedAs(value, pixels.data), data: pixels.data }
  const staysJpeg = pixels.channels !== 4 && /DCT|JPX/.test(codecOf(file, image))
  if (staysJpeg) {
    const jpeg = jpegOf(pixels, image.data.length)
    return { value: storedAs(value, jpeg, '/DCTDecode'), data: jpeg }
  }
  return paced(deflated(value, pixels), pause)
}

/** What was compressed strongly has no fine detail left that would need fine steps. */
const COARSENESS = [1, 2, 4]
/** In bytes: headers and tables say nothing of that. */
const SPARE = 1000

/** About as large as the stored picture, where that is possible. */
function jpegOf({ w, h, channels, data }: Pixels, stored: number): Uint8Array {
  let jpeg: Uint8Array = new Uint8Array()
  for (const coarseness of COARSENESS) {
    // The canvas would halve the resolution of the colours, which blurs thin coloured lines.
    jpeg = writeJpeg(newJpeg(w, h, channels === 1 ? 1 : 3, data, coarseness))
    if (jpeg.length <= stored + SPARE) break
  }
  return jpeg
}

/** The same without pauses and compression: inline images are small. */
export function convertSmallImage(
  engine: PdfEngine,
  spaces: SpaceConverter,
  conversion: Conversion,
  image: Image
): Image | null {
  const paletted = asIndexed(spaces, conversion, image)
  if (paletted) return paletted
  const steps = convertPixels(engine, spaces, conversion, image)
  let step = steps.next()
  while (!step.done) step = steps.next()
  if (!step.value) return null
  const { value, pixels } = step.value
  return { value: storedAs(value, pixels.data), data: pixels.data }
}

/** A new DeviceCMYK image XObject of these RGBA pixels, whose alpha is ignored. */
export async function cmykImage(
  file: EditedFile,
  rgba: { w: number; h: number; data: Uint8Array },
  conv: ColorConv,
  pace?: Pace
): Promise<Ref> {
  const pause = async () => pace?.(0, 1)
  const samples = { ...rgba, step: 4, max: 255 }
  const pixels = await paced(mapped(samples, unitRanges(3), conv.rgbToCmykPx, 4), pause)
  return inkImage(file, pixels, pause)
}

/** The same of pixels that are CMYK already. */
export async function inkImage(
  file: EditedFile,
  pixels: Pixels,
  pause: () => Promise<void>
): Promise<Ref> {
  const entries = dictionary({ Type: '/XObject', Subtype: '/Image', ColorSpace: '/DeviceCMYK' })
  const { value, data } = await paced(deflated(described(entries, pixels), pixels), pause)
  return file.add(value, data)
}

export async function paced<Result>(steps: Steps<Result>, pause = async () => {}): Promise<Result> {
  for (let step = steps.next(); ; step = steps.next()) {
    if (step.done) return step.value
    await pause()
  }
}

function decodeOf(file: EditedFile, image: Image, { ranges }: Conversion): number[] {
  const decode = file.numbers(image.value.get('Decode')).slice(0, ranges.length)
  return decode.length < ranges.length || codecOf(file, image) === '/JPXDecode' ? ranges : decode
}

/** A grey image needs no decoding: its samples become the indices of a palette. */
function asIndexed(spaces: SpaceConverter, conversion: Conversion, image: Image): Image | null {
  const { file } = spaces
  const codec = codecOf(file, image)
  const bits = /CCITT|JBIG2/.test(codec) ? 1 : numberIn(file, image.value, 'BitsPerComponent')
  if (conversion.channels > 1 || ![1, 2, 4, 8].includes(bits) || /DCT|JPX/.test(codec)) return null
  const [low, high] = decodeOf(file, image, conversion)
  const colors = Array.from({ length: 2 ** bits }, (_, i) =>
    conversion.tone([low + ((high - low) * i) / (2 ** bits - 1)])
  )
  const value = new Map(image.value).set('ColorSpace', spaces.indexed(colors))
  value.delete('Decode')
  return { value, data: image.data }
}

function* convertPixels(
  engine: PdfEngine,
  spaces: SpaceConverter,
  conversion: Conversion,
  image: Image
): Steps<{ value: PdfDict; pixels: Pixels } | null> {
  const { file, device, target } = spaces
  // Alpha inside JPEG 2000 data can't be had apart from the colours, and would be lost.
  if (numberIn(file, image.value, 'SMaskInData') && !target.plate) return null
  const { plate } = target
  const all =
    plate?.samples.get(image.value) ??
    (yield* readSamples(engine, file, image, conversion.channels))
  if (!all) return null
  const key = file.numbers(image.value.get('Mask'))
  // The mean of keyed samples and others would be neither.
  const samples = plate ? thinned(all, plate.maxSidePx, key.length ? 1 : 3) : all
  plate?.samples.set(image.value, samples)
  const own = !samples.areShown
  const decode = own ? decodeOf(file, image, conversion) : unitRanges(3)
  const maps = own ? conversion : spaces.conversionOf('/DeviceRGB')
  const toInks = plate?.show && maps?.inks
  let pixels: Pixels
  if (plate?.show && toInks) {
    const inks =
      plate.inks.get(image.value) ?? inkSamples(yield* mapped(samples, decode, toInks, 4))
    plate.inks.set(image.value, inks)
    pixels = yield* mapped(inks, unitRanges(4), plate.show, device.channels)
  } else pixels = yield* mapped(samples, decode, maps?.tone ?? (rgb => rgb), device.channels)

  const value = described(new Map(image.value).set('ColorSpace', device.name), pixels)
  if (key.length) {
    if (!own) return null
    const scale = numberIn(file, image.value, 'BitsPerComponent') === 16 ? 256 : 1
    const ranges = key.slice(0, conversion.channels * 2).map(limit => Math.floor(limit / scale))
    value.set('Mask', stencilFor(file, samples, ranges))
  }
  const softMask = file.stream(value.get('SMask'))
  const matte = file.numbers(file.dict(softMask?.value).get('Matte'))
  if (softMask && matte.length) {
    const entries = new Map(file.dict(softMask.value))
    entries.set('Matte', conversion.tone(matte).map(decimal))
    value.set('SMask', file.add(entries, softMask.data))
  }
  return { value, pixels }
}

export const inkSamples = ({ w, h, data }: Omit<Pixels, 'channels'>): Samples => ({
  w,
  h,
  data,
  step: 4,
  max: 255
})

function described(dict: PdfDict, { w, h }: Pick<Pixels, 'w' | 'h'>): PdfDict {
  for (const key of ['Decode', 'SMaskInData']) dict.delete(key)
  return dict.set('Width', String(w)).set('Height', String(h)).set('BitsPerComponent', '8')
}

/** The cache of converted pixels has 2 to the power of this many places. */
const CACHE_BITS = 20

/** The pixels as `map` changes their colours, of which each is asked for about once. */
export function* mapped(
  samples: Samples,
  decode: number[],
  map: ColorMap,
  outputs: number
): Steps<Pixels> {
  const { w, h, data, step, max } = samples
  const inputs = decode.length / 2
  // What the data falls short of is paper.
  const out = new Uint8Array(w * h * outputs).fill(outputs === 4 ? 0 : 255)
  const count = Math.min(w * h, Math.floor(data.length / step))
  const bits = Math.min(CACHE_BITS, Math.ceil(Math.log2(count + 2)))
  // Pairs of a pixel and its result, both packed. Every place begins with the pixel 0.
  const cache = new Int32Array(2 << bits)
  const color = new Array<number>(inputs).fill(0.5)
  const convert = (pixel: number) => {
    for (let k = 0; k < inputs; k++) {
      const low = decode[k * 2]
      color[k] = low + (((pixel >>> (k * 8)) & 255) / max) * (decode[k * 2 + 1] - low)
    }
    const result = map(color)
    let packed = 0
    for (let k = 0; k < outputs; k++) packed |= toByte(result[k]) << (k * 8)
    return packed
  }
  cache[1] = convert(0)
  const convertRun = (first: number, end: number) => {
    let [last, packed] = [0, cache[1]]
    for (let i = first; i < end; i++) {
      let pixel = 0
      for (let k = 0; k < inputs; k++) pixel |= data[i * step + k] << (k * 8)
      // Many are as the one before.
      if (pixel !== last) {
        const place = (Math.imul(pixel, 0x9e3779b1) >>> (32 - bits)) * 2
        if (cache[place] !== pixel) {
          cache[place] = pixel
          cache[place + 1] = convert(pixel)
        }
        last = pixel
        packed = cache[place + 1]
      }
      for (let k = 0; k < outputs; k++) out[i * outputs + k] = packed >>> (k * 8)
    }
  }
  for (let first = 0; first < count; first += RUN) {
    convertRun(first, Math.min(count, first + RUN))
    yield
  }
  return { w, h, channels: outputs, data: out }
}

/** A colour key names samples of the old space, so it becomes an explicit mask (ISO 32000-1, 8.9.6). */
function stencilFor(file: EditedFile, { w, h, data, step }: Samples, ranges: number[]): Ref {
  const rowBytes = Math.ceil(w / 8)
  const bits = new Uint8Array(rowBytes * h)
  for (let y = 0, at = 0; y < h; y++)
    for (let x = 0; x < w; x++, at += step) {
      let isKeyed = true
      for (let k = 0; isKeyed && k * 2 < ranges.length; k++)
        isKeyed = data[at + k] >= ranges[k * 2] && data[at + k] <= ranges[k * 2 + 1]
      if (isKeyed) bits[y * rowBytes + (x >> 3)] |= 0x80 >> (x & 7)
    }
  const size = { Width: String(w), Height: String(h), BitsPerComponent: '1' }
  const entries = dictionary({ Type: '/XObject', Subtype: '/Image', ImageMask: 'true', ...size })
  return file.addCompressed(entries, bits)
}

/** The PNG filter type that stores the difference to the row above. */
const UP = 2

/** Compressed without loss. */
export function* deflated(dict: PdfDict, { w, h, channels, data }: Pixels): Steps<Image> {
  const chunks: Uint8Array[] = []
  const zlib = new Zlib({ level: 3 }, chunk => chunks.push(chunk))
  const rowBytes = w * channels
  const rowsPerRun = Math.ceil(RUN / w)
  for (let top = 0; top < h; top += rowsPerRun) {
    const bottom = Math.min(h, top + rowsPerRun)
    zlib.push(predicted(data, rowBytes, top, bottom), bottom === h)
    yield
  }
  const packed = new Uint8Array(chunks.reduce((sum, chunk) => sum + chunk.length, 0))
  let at = 0
  for (const chunk of chunks) {
    packed.set(chunk, at)
    at += chunk.length
  }
  const parameters = { Predictor: '12', Colors: String(channels), Columns: String(w) }
  const value = storedAs(dict, packed, '/FlateDecode').set('DecodeParms', dictionary(parameters))
  return { value, data: packed }
}

function predicted(data: Uint8Array, rowBytes: number, top: number, bottom: number): Uint8Array {
  const rows = new Uint8Array((bottom - top) * (rowBytes + 1))
  for (let y = top, to = 0; y < bottom; y++) {
    rows[to++] = UP
    for (let at = y * rowBytes; at < (y + 1) * rowBytes; at++)
      rows[to++] = y ? data[at] - data[at - rowBytes] : data[at]
  }
  return rows
}
