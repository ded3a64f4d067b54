// Tone curves of ICC profiles (ICC.1:2010, 10.5 and 10.16): functions from 0..1 to 0..1.

export type Curve = (x: number) => number

/** Also turns NaN into 0. */
export const unit = (x: number): number => (x > 0 ? Math.min(x, 1) : 0)

export const s15Fixed16 = (view: DataView, at: number): number => view.getInt32(at) / 65_536

export function signature(view: DataView, at: number): string {
  return String.fromCharCode(...[0, 1, 2, 3].map(i => view.getUint8(at + i)))
}

/** Unsigned numbers of one or two bytes, scaled to 0..1. */
export function readSamples(view: DataView, at: number, count: number, size: number): Float32Array {
  // Checked first: a damaged count must not be allocated.
  if (at + count * size > view.byteLength) throw new RangeError()
  const samples = new Float32Array(count)
  for (let i = 0; i < count; i++)
    samples[i] = size === 2 ? view.getUint16(at + i * 2) / 65_535 : view.getUint8(at + i) / 255
  return samples
}

/** Linear interpolation between samples at equal steps. */
export function sampledCurve(samples: ArrayLike<number>): Curve {
  const last = samples.length - 1
  if (last < 1) throw new RangeError()
  return x => {
    const scaled = unit(x) * last
    const i = Math.min(last - 1, Math.floor(scaled))
    return samples[i] + (samples[i + 1] - samples[i]) * (scaled - i)
  }
}

/** By function type of a "para" tag. */
const PARAMETER_COUNTS = [1, 3, 4, 5, 7]

/** A "curv" or "para" tag, and its length in bytes. */
export function readCurveTag(view: DataView, at: number): [curve: Curve, length: number] {
  const type = signature(view, at)
  if (type === 'curv') {
    const count = view.getUint32(at + 8)
    const length = 12 + count * 2
    if (count > 1) return [sampledCurve(readSamples(view, at + 12, count, 2)), length]
    const gamma = count ? view.getUint16(at + 12) / 256 : 1
    return [x => unit(x) ** gamma, length]
  }
  const kind = view.getUint16(at + 8)
  const count = PARAMETER_COUNTS[kind]
  if (type !== 'para' || !count) throw new RangeError()
  const parameters = Array.from({ length: count }, (_, i) => s15Fixed16(view, at + 12 + i * 4))
  const [g, a = 1, b = 0, c = 0, d = 0, e = 0, f = 0] = parameters
  const power = (x: number) => Math.max(0, a * x + b) ** g
  const curve: Curve = kind < 3 ? x => power(x) + c : x => (x >= d ? power(x) + e : c * x + f)
  return [x => unit(curve(unit(x))), 12 + count * 4]
}

const STEPS = 4096

export function invertCurve(curve: Curve): Curve {
  const samples = Float64Array.from({ length: STEPS + 1 }, (_, i) => curve(i / STEPS))
  const rises = samples[STEPS] >= samples[0]
  return y => {
    let low = 0
    let high = STEPS
    while (high - low > 1) {
      const middle = (low + high) >> 1
      if (samples[middle] < y === rises) low = middle
      else high = middle
    }
    const step = samples[high] - samples[low]
    return unit((low + (Math.abs(step) > 1e-12 ? (y - samples[low]) / step : 0)) / STEPS)
  }
}
