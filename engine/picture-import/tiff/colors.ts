// A TIFF image's samples as gray or RGB, by its photometric interpretation.
import type { Pixels } from '../picture'
import { type Directory, damaged, unread } from './directories'
import { PHOTOMETRIC } from './samples'

/** Writes the colour of the pixel whose samples begin `at`. */
type Convert = (samples: Uint8Array, at: number, out: Uint8ClampedArray, to: number) => void

/**
 * How toPixels reads one pixel: `takes` is compared with SamplesPerPixel to find extra samples,
 * and `convert` turns the colour samples into `channels` output values. The two counts may differ:
 * a palette takes 1 and gives 3, CMYK takes 4 and gives 3.
 */
interface ColorModel {
  /** The samples that make the colour; more are extra. */
  takes: number
  channels: 1 | 3
  /** Absent where the samples are the colour. */
  convert?: Convert
}

/**
 * Black dims what the other inks leave. For 0, 128, 255, 51 the light is 0.8, which gives 204,
 * 101.6 and 0; the clamped array rounds the middle one to 102.
 */
const fromCmyk: Convert = (samples, at, out, to) => {
  const light = (255 - samples[at + 3]) / 255
  for (let i = 0; i < 3; i++) out[to + i] = (255 - samples[at + i]) * light
}

/** From XYZ, relative to the D50 white, to linear sRGB (Bradford adaptation). */
const XYZ_TO_RGB = [
  [3.0217, -1.6169, -0.4048],
  [-0.9437, 1.9161, 0.0276],
  [0.0694, -0.229, 1.1596]
]

/**
 * Lightness 0 to 255 stands for 0 to 100, and a and b are signed bytes, so 200 means -56. The rows
 * of XYZ_TO_RGB each add up to 1, so 255, 0, 0 makes x, y and z 1 and comes out white.
 */
const fromLab: Convert = (samples, at, out, to) => {
  const cube = (f: number) => (f > 6 / 29 ? f * f * f : (108 / 841) * (f - 4 / 29))
  const signed = (byte: number) => (byte << 24) >> 24
  const fy = (samples[at] / 2.55 + 16) / 116
  const x = cube(fy + signed(samples[at + 1]) / 500)
  const y = cube(fy)
  const z = cube(fy - signed(samples[at + 2]) / 200)
  for (let i = 0; i < 3; i++) {
    const row = XYZ_TO_RGB[i]
    const linear = row[0] * x + row[1] * y + row[2] * z
    // Colours outside sRGB may be negative or above 1. Negative ones take the straight branch, as
    // a fractional power would give NaN, and the clamped array cuts both kinds to 0 to 255.
    out[to + i] = 255 * (linear > 0.0031308 ? 1.055 * linear ** (1 / 2.4) - 0.055 : 12.92 * linear)
  }
}

function fromYCbCr(tags: Directory): Convert {
  const [red, green, blue] = tags.YCbCrCoefficients ?? [0.299, 0.587, 0.114]
  // Pairs of black and white codes for Y, Cb and Cr. By default Y stays as it is and Cb and Cr
  // become their distance from 128.
  const range = tags.ReferenceBlackWhite ?? [0, 255, 128, 255, 128, 255]
  const level = (code: number, i: number, full: number) =>
    ((code - range[i]) * full) / (range[i + 1] - range[i] || 1)
  return (samples, at, out, to) => {
    // With the defaults, 100, 128, 228 gives b = 100 and r = 100 + 100 * 1.402 = 240.2. Green is
    // what remains of the luma sum, about 28.6, so it must come after the other two.
    const y = level(samples[at], 0, 255)
    const b = y + level(samples[at + 1], 2, 127) * (2 - 2 * blue)
    const r = y + level(samples[at + 2], 4, 127) * (2 - 2 * red)
    out[to] = r
    out[to + 1] = (y - blue * b - red * r) / green
    out[to + 2] = b
  }
}

function fromPalette({ ColorMap: map, BitsPerSample: depths = [1] }: Directory): Convert {
  // The map holds all reds, then all greens, then all blues. At 8 bits, index 5 reads entries 5,
  // 261 and 517. This needs indices that readSamples has not scaled.
  const size = 2 ** depths[0]
  if (!map || map.length < 3 * size) throw damaged()
  // Some writers store bytes where 16 bits belong.
  const shift = map.some(value => value > 255) ? 8 : 0
  return (samples, at, out, to) => {
    for (let i = 0; i < 3; i++) out[to + i] = map[i * size + samples[at]] >> shift
  }
}

const inverted: Convert = (samples, at, out, to) => {
  out[to] = 255 - samples[at]
}

export function colorModel(tags: Directory, photometric: number): ColorModel {
  switch (photometric) {
    case PHOTOMETRIC.whiteIsZero:
      return { takes: 1, channels: 1, convert: inverted }
    case PHOTOMETRIC.blackIsZero:
      return { takes: 1, channels: 1 }
    case PHOTOMETRIC.rgb:
      return { takes: 3, channels: 3 }
    case PHOTOMETRIC.palette:
      return { takes: 1, channels: 3, convert: fromPalette(tags) }
    case PHOTOMETRIC.separated:
      if (tags.InkSet?.[0] === 2) throw unread('inks other than CMYK')
      return { takes: 4, channels: 3, convert: fromCmyk }
    case PHOTOMETRIC.yCbCr:
      return { takes: 3, channels: 3, convert: fromYCbCr(tags) }
    case PHOTOMETRIC.lab:
      return { takes: 3, channels: 3, convert: fromLab }
    default:
      throw unread(`color model number ${photometric}`)
  }
}

const [UNSPECIFIED, PREMULTIPLIED, STRAIGHT] = [0, 1, 2]

export function toPixels(stored: Uint8Array, tags: Directory, model: ColorModel): Pixels {
  const { takes, channels, convert } = model
  const [w, h] = [tags.ImageWidth![0], tags.ImageLength![0]]
  const [count] = tags.SamplesPerPixel ?? [1]
  if (count < takes) throw damaged()
  // Nothing to convert or drop, so the caller's array itself is returned, not a copy.
  if (count === takes && !convert) return { w, h, channels, samples: stored }
  // An extra sample without a tag to explain it counts as straight alpha. Further extras are
  // skipped, since `at` advances by `count`.
  const [extra] = count > takes ? (tags.ExtraSamples ?? [STRAIGHT]) : [UNSPECIFIED]
  const alpha = extra === UNSPECIFIED ? undefined : new Uint8Array(w * h)
  const out = new Uint8ClampedArray(w * h * channels)
  for (let pixel = 0, at = 0, to = 0; pixel < w * h; pixel++, at += count, to += channels) {
    if (alpha) {
      const opacity = stored[at + takes]
      alpha[pixel] = opacity
      // Undone in `stored` itself and before the conversion, which expects full colours. A sample
      // of 64 at opacity 128 becomes 128. Opacity 0 is left out to avoid dividing by zero.
      if (extra === PREMULTIPLIED && opacity)
        for (let i = at; i < at + takes; i++)
          stored[i] = Math.min(255, (stored[i] * 255) / opacity + 0.5)
    }
    if (convert) convert(stored, at, out, to)
    else for (let i = 0; i < channels; i++) out[to + i] = stored[at + i]
  }
  return { w, h, channels, samples: new Uint8Array(out.buffer), alpha }
}
