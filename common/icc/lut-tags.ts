// The table tags of ICC profiles (ICC.1:2010, 10.8 to 10.11): lut8, lut16, lutAToB and lutBToA.
import {
  type Curve,
  readCurveTag,
  readSamples,
  s15Fixed16,
  sampledCurve,
  signature
} from './curves'
import { type ColorMap, clutInterpolator } from './grids'

/**
 * The channels are counted in the table's own direction: in a B2A table the input side is the PCS
 * and the output side the device.
 */
export interface Lut {
  /**
   * The type signature without its trailing blank, such as "mAB".
   */
  kind: string
  inCh: number
  outCh: number
  /** Both sides are in the table's encoding, 0..1. */
  fn: ColorMap
}

/**
 * The interpolator allocates room for 2 ** inputs corners, so this keeps it to 32,768.
 */
const MAX_CHANNELS = 15

/** Row by row, then the three offsets if there are any. */
export function matrixMap(m: number[]): ColorMap {
  // Nine numbers leave the slice empty, and the offsets become 0.
  const [dx = 0, dy = 0, dz = 0] = m.slice(9)
  return ([x, y, z]) => [
    m[0] * x + m[1] * y + m[2] * z + dx,
    m[3] * x + m[4] * y + m[5] * z + dy,
    m[6] * x + m[7] * y + m[8] * z + dz
  ]
}

/**
 * The result has one component for each curve; further components of the colour are dropped.
 */
export function curvesMap(curves: Curve[]): ColorMap {
  return color => curves.map((curve, i) => curve(color[i]))
}

/**
 * Steps run from left to right. A step that is false is left out, so optional stages can be
 * written in place; with no steps at all the colour comes back as it is.
 */
export function chain(...steps: (ColorMap | false)[]): ColorMap {
  const maps = steps.filter(step => step !== false)
  return color => {
    let value = color
    for (let i = 0; i < maps.length; i++) value = maps[i](value)
    return value
  }
}

export function readLutTag(view: DataView, at: number): Lut {
  const kind = signature(view, at).trim()
  // A plain Error rather than a RangeError, so that `checked` in the profile reader passes the
  // type's name on.
  if (!['mft1', 'mft2', 'mAB', 'mBA'].includes(kind)) throw new Error(`table type ${kind}`)
  const [inCh, outCh] = [view.getUint8(at + 8), view.getUint8(at + 9)]
  if (!inCh || !outCh || inCh > MAX_CHANNELS) throw new RangeError()
  const read = kind.startsWith('mft') ? readLegacyLut : readStagedLut
  return { kind, inCh, outCh, fn: read(view, at, { kind, inCh, outCh }) }
}

const readMatrix = (view: DataView, at: number, length: number) =>
  matrixMap(Array.from({ length }, (_, i) => s15Fixed16(view, at + i * 4)))

function readClut(view: DataView, at: number, points: number[], outputs: number, size: number) {
  // Interpolation needs two nodes a side: a position is scaled by the count less one.
  if (points.some(count => count < 2)) throw new RangeError()
  // A damaged grid size can make this huge, but readSamples compares it with the tag's view before
  // it allocates.
  const count = points.reduce((a, b) => a * b, outputs)
  return clutInterpolator(readSamples(view, at, count, size), points, outputs)
}

function readLegacyLut(view: DataView, at: number, { kind, inCh, outCh }: Omit<Lut, 'fn'>) {
  const size = kind === 'mft2' ? 2 : 1
  // lut16 states the lengths of its curve tables, and these two fields push its data from 48 to
  // 52. In lut8 each has 256 entries.
  const [inLength, outLength] = [48, 50].map(field => (size > 1 ? view.getUint16(at + field) : 256))
  const tables = (from: number, count: number, length: number) =>
    curvesMap(
      Array.from({ length: count }, (_, i) =>
        sampledCurve(readSamples(view, from + i * length * size, length, size))
      )
    )
  const points = view.getUint8(at + 10)
  const inputsAt = at + (size > 1 ? 52 : 48)
  // Input tables, grid and output tables follow each other without gaps. Four lut16 inputs of 256
  // entries take 2048 bytes, which puts the grid at 2100.
  const clutAt = inputsAt + inCh * inLength * size
  return chain(
    inCh === 3 && readMatrix(view, at + 12, 9),
    tables(inputsAt, inCh, inLength),
    readClut(view, clutAt, new Array(inCh).fill(points), outCh, size),
    tables(clutAt + points ** inCh * outCh * size, outCh, outLength)
  )
}

function readStagedLut(view: DataView, at: number, { kind, inCh, outCh }: Omit<Lut, 'fn'>) {
  const stage = (field: number, read: (from: number) => ColorMap) => {
    const offset = view.getUint32(at + field)
    // Offset 0 means that the tag lacks this stage; `chain` then skips the false.
    return offset > 0 && read(at + offset)
  }
  const curves = (length: number) => (from: number) =>
    curvesMap(
      Array.from({ length }, () => {
        const [curve, size] = readCurveTag(view, from)
        // Each curve starts at a multiple of four bytes from the first: one of 14 bytes is
        // followed by the next after 16.
        from += Math.ceil(size / 4) * 4
        return curve
      })
    )
  const clut = stage(24, from => {
    const points = Array.from({ length: inCh }, (_, i) => view.getUint8(from + i))
    return readClut(view, from + 20, points, outCh, view.getUint8(from + 16) === 2 ? 2 : 1)
  })
  // Only the grid can change the number of channels.
  if (!clut && inCh !== outCh) throw new RangeError()
  // Listed from the device to the PCS. The A curves are on the device's side, which is the input
  // of mAB and the output of mBA; behind the grid there are three channels.
  const fromDevice = [
    stage(28, curves(kind === 'mAB' ? inCh : outCh)),
    clut,
    stage(20, curves(3)),
    stage(16, from => readMatrix(view, from, 12)),
    stage(12, curves(3))
  ]
  return chain(...(kind === 'mAB' ? fromDevice : fromDevice.reverse()))
}
