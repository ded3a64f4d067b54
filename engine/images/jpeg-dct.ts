// The discrete cosine transform of JPEG blocks, for editing a few of them or encoding a whole
// image.
import { type Jpeg, type JpegComponent, ZIGZAG } from './jpeg'

/** The DCT basis functions, by frequency and sample. */
const BASIS = Array.from({ length: 8 }, (_, frequency) =>
  Array.from(
    { length: 8 },
    (_, x) => Math.cos(((2 * x + 1) * frequency * Math.PI) / 16) / (frequency ? 2 : Math.SQRT2 * 2)
  )
)

/**
 * A one-dimensional DCT of all rows. The result is transposed, so two calls make the 2-D transform.
 */
function transform(values: Float64Array, inverse: boolean): Float64Array {
  const result = new Float64Array(64)
  for (let row = 0; row < 8; row++)
    for (let to = 0; to < 8; to++) {
      let sum = 0
      for (let from = 0; from < 8; from++)
        sum += values[row * 8 + from] * (inverse ? BASIS[from][to] : BASIS[to][from])
      result[to * 8 + row] = sum
    }
  return result
}

/** The level-shifted samples of a block, from -128 to 127. */
export function inverseDct({ coefficients, quantTable }: JpegComponent, at: number): Float64Array {
  const values = new Float64Array(64)
  for (let k = 0; k < 64; k++) values[ZIGZAG[k]] = coefficients[at + k] * quantTable[k]
  return transform(transform(values, true), true)
}

export function forwardDct(
  { coefficients, quantTable }: JpegComponent,
  at: number,
  samples: Float64Array
): void {
  const values = transform(transform(samples, false), false)
  for (let k = 0; k < 64; k++) coefficients[at + k] = Math.round(values[ZIGZAG[k]] / quantTable[k])
}

/** High frequencies are quantised more coarsely, as the eye sees less of them. */
const QUANT_TABLE = Uint16Array.from(ZIGZAG, index => 2 + (index & 7) + (index >> 3))

/** Encodes 8-bit gray or RGB pixels, without chroma subsampling. */
export function newJpeg(width: number, height: number, channels: 1 | 3, pixels: Uint8Array): Jpeg {
  const columns = Math.ceil(width / 8)
  const rows = Math.ceil(height / 8)
  const components = Array.from({ length: channels }, (_, i): JpegComponent => {
    const coefficients = new Int16Array(columns * rows * 64)
    return { id: i + 1, h: 1, v: 1, quantTable: QUANT_TABLE, columns, rows, coefficients }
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
