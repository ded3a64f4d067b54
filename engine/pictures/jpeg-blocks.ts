// Between the frequencies that a JPEG stores and its samples, for a few blocks or for a whole new picture.
import { type Jpeg, type JpegPart, ZIGZAG } from './jpeg'

/** By frequency and sample: how much the frequency adds there. */
const WAVES = Array.from({ length: 8 }, (_, frequency) =>
  Array.from(
    { length: 8 },
    (_, x) => Math.cos(((2 * x + 1) * frequency * Math.PI) / 16) / (frequency ? 2 : Math.SQRT2 * 2)
  )
)

/** One dimension of the transform for all rows; the result is turned, so that two calls do both. */
function transform(values: Float64Array, toSamples: boolean): Float64Array {
  const result = new Float64Array(64)
  for (let row = 0; row < 8; row++)
    for (let to = 0; to < 8; to++) {
      let sum = 0
      for (let from = 0; from < 8; from++)
        sum += values[row * 8 + from] * (toSamples ? WAVES[from][to] : WAVES[to][from])
      result[to * 8 + row] = sum
    }
  return result
}

/** The samples of a block, from -128 to 127. */
export function samplesOf({ blocks, steps }: JpegPart, at: number): Float64Array {
  const values = new Float64Array(64)
  for (let k = 0; k < 64; k++) values[ZIGZAG[k]] = blocks[at + k] * steps[k]
  return transform(transform(values, true), true)
}

export function setSamples({ blocks, steps }: JpegPart, at: number, samples: Float64Array): void {
  const values = transform(transform(samples, false), false)
  for (let k = 0; k < 64; k++) blocks[at + k] = Math.round(values[ZIGZAG[k]] / steps[k])
}

/** How coarsely high frequencies are kept: little of them is seen. */
const STEPS = Uint16Array.from(ZIGZAG, place => 2 + (place & 7) + (place >> 3))

/** A new JPEG of these samples: one gray a pixel, or red, green and blue. */
export function newJpeg(width: number, height: number, colors: 1 | 3, pixels: Uint8Array): Jpeg {
  const columns = Math.ceil(width / 8)
  const rows = Math.ceil(height / 8)
  const parts = Array.from({ length: colors }, (_, i): JpegPart => {
    const blocks = new Int16Array(columns * rows * 64)
    return { id: i + 1, h: 1, v: 1, steps: STEPS, columns, rows, blocks }
  })
  const samples = parts.map(() => new Float64Array(64))
  for (let block = 0; block < columns * rows; block++) {
    const [left, top] = [(block % columns) * 8, Math.floor(block / columns) * 8]
    for (let i = 0; i < 64; i++) {
      const x = Math.min(width - 1, left + (i & 7))
      const y = Math.min(height - 1, top + (i >> 3))
      const at = (y * width + x) * colors
      const [r, g, b] = [pixels[at], pixels[at + 1], pixels[at + 2]]
      if (colors === 1) samples[0][i] = r - 128
      else {
        const light = 0.299 * r + 0.587 * g + 0.114 * b
        samples[0][i] = light - 128
        samples[1][i] = (b - light) / 1.772
        samples[2][i] = (r - light) / 1.402
      }
    }
    parts.forEach((part, i) => {
      setSamples(part, block * 64, samples[i])
    })
  }
  return { width, height, parts }
}
