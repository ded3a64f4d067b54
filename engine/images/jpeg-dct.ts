// The discrete cosine transform of JPEG blocks, for editing a few of them or encoding a whole
// image.
import { type Jpeg, type JpegComponent, ZIGZAG } from './jpeg'

const basis = (frequency: number, x: number) =>
  Math.cos(((2 * x + 1) * frequency * Math.PI) / 16) / (frequency ? 2 : Math.SQRT2 * 2)

/** The weights of the eight values of a row, for each of the eight results. */
const FORWARD = Float64Array.from({ length: 64 }, (_, i) => basis(i >> 3, i & 7))
const INVERSE = Float64Array.from({ length: 64 }, (_, i) => basis(i & 7, i >> 3))

/** Between the two halves of a transform: allocating takes longer than the sums. */
const between = new Float64Array(64)

/** A one-dimensional DCT of all rows. The result is transposed, so two make the 2-D transform. */
function transformRows(values: Float64Array, weights: Float64Array, result: Float64Array): void {
  for (let row = 0; row < 8; row++) {
    const at = row * 8
    const [a, b, c, d] = [values[at], values[at + 1], values[at + 2], values[at + 3]]
    const [e, f, g, h] = [values[at + 4], values[at + 5], values[at + 6], values[at + 7]]
    // Written out: a loop takes three times as long.
    for (let i = 0; i < 64; i += 8)
      result[i + row] =
        a * weights[i] +
        b * weights[i + 1] +
        c * weights[i + 2] +
        d * weights[i + 3] +
        e * weights[i + 4] +
        f * weights[i + 5] +
        g * weights[i + 6] +
        h * weights[i + 7]
  }
}

function transform(values: Float64Array, weights: Float64Array): void {
  transformRows(values, weights, between)
  transformRows(between, weights, values)
}

/** The level-shifted samples of a block, from -128 to 127. */
export function inverseDct({ coefficients, quantTable }: JpegComponent, at: number): Float64Array {
  const values = new Float64Array(64)
  for (let k = 0; k < 64; k++) values[ZIGZAG[k]] = coefficients[at + k] * quantTable[k]
  transform(values, INVERSE)
  return values
}

/** The samples are used up. */
export function forwardDct(
  { coefficients, quantTable }: JpegComponent,
  at: number,
  samples: Float64Array
): void {
  transform(samples, FORWARD)
  for (let k = 0; k < 64; k++) coefficients[at + k] = Math.round(samples[ZIGZAG[k]] / quantTable[k])
}

/** High frequencies are quantised more coarsely, as the eye sees less of them. */
const QUANT_TABLE = Uint16Array.from(ZIGZAG, index => 2 + (index & 7) + (index >> 3))

/** Encodes 8-bit gray or RGB pixels, without chroma subsampling. The steps are `coarseness` times as large. */
export function newJpeg(
  width: number,
  height: number,
  channels: 1 | 3,
  pixels: Uint8Array,
  coarseness = 1
): Jpeg {
  const quantTable = QUANT_TABLE.map(step => step * coarseness)
  const columns = Math.ceil(width / 8)
  const rows = Math.ceil(height / 8)
  const components = Array.from({ length: channels }, (_, i): JpegComponent => {
    const coefficients = new Int16Array(columns * rows * 64)
    return { id: i + 1, h: 1, v: 1, quantTable, columns, rows, coefficients }
  })
  const samples = components.map(() => new Float64Array(64))
  for (let block = 0; block < columns * rows; block++) {
    const [left, top] = [(block % columns) * 8, Math.floor(block / columns) * 8]
    for (let i = 0; i < 64; i++) {
      const x = Math.min(width - 1, left + (i & 7))
      const y = Math.min(height - 1, top + (i >> 3))
      const at = (y * width + x) * channels
      const [r, g, b] = [pixels[at], pixels[at + 1], pixels[at + 2]]
      if (channels === 1) samples[0][i] = r - 128
      else {
        const luma = 0.299 * r + 0.587 * g + 0.114 * b
        samples[0][i] = luma - 128
        samples[1][i] = (b - luma) / 1.772
        samples[2][i] = (r - luma) / 1.402
      }
    }
    components.forEach((component, i) => {
      forwardDct(component, block * 64, samples[i])
    })
  }
  return { width, height, components }
}
