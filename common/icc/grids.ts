// Colour lookup tables (CLUTs): multilinear interpolation, and sampling a costly function into one.
import { unit } from './curves'

/** From the components of one colour to those of another, in a new list. */
export type ColorMap = (color: number[]) => number[]

/**
 * `values` has `outputs` numbers for each node; the last dimension varies fastest. `sample` puts those of a
 * node at this offset when they are NaN.
 */
export function clutInterpolator(
  values: Float32Array,
  points: number[],
  outputs: number,
  sample?: (offset: number) => void
): ColorMap {
  const strides = points.map((_, i) => points.slice(i + 1).reduce((a, b) => a * b, outputs))
  const weights = new Float64Array(2 ** points.length)
  const corners = new Int32Array(2 ** points.length)
  return color => {
    let count = 1
    let first = 0
    weights[0] = 1
    for (let i = 0; i < points.length; i++) {
      const scaled = unit(color[i]) * (points[i] - 1)
      const cell = Math.floor(scaled)
      const fraction = scaled - cell
      first += cell * strides[i]
      // On a node the far side has no weight, and on the last one it doesn't exist.
      if (!fraction) continue
      for (let k = 0; k < count; k++) {
        corners[count + k] = corners[k] + strides[i]
        weights[count + k] = weights[k] * fraction
        weights[k] *= 1 - fraction
      }
      count *= 2
    }
    if (sample)
      for (let k = 0; k < count; k++) {
        const offset = first + corners[k]
        if (Number.isNaN(values[offset])) sample(offset)
      }
    const result: number[] = []
    for (let out = first; out < first + outputs; out++) {
      let sum = 0
      for (let k = 0; k < count; k++) sum += values[out + corners[k]] * weights[k]
      result.push(sum)
    }
    return result
  }
}

/** Each node is sampled when the first colour beside it comes: most documents have few. */
function sampled(map: ColorMap, inputs: number, outputs: number, points: number): ColorMap {
  const values = new Float32Array(points ** inputs * outputs).fill(Number.NaN)
  const sample = (offset: number) => {
    const color = new Array<number>(inputs)
    for (let i = inputs - 1, rest = offset / outputs; i >= 0; i--, rest = Math.floor(rest / points))
      color[i] = (rest % points) / (points - 1)
    values.set(map(color), offset)
  }
  return clutInterpolator(values, new Array(inputs).fill(points), outputs, sample)
}

/** A transform of three inputs as a 33³ grid, unless fewer points a side will do. */
export const table3 = (map: ColorMap, outputs: number, points = 33) =>
  sampled(map, 3, outputs, points)

/** A transform of four inputs as a 17⁴ grid, unless fewer points a side will do. */
export const table4 = (map: ColorMap, outputs: number, points = 17) =>
  sampled(map, 4, outputs, points)
