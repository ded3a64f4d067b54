// Reads ICC profiles of versions 2 and 4: the ways between a device's colours and the profile
// connection space (PCS).
import { byName } from '../by-name'
import { invertCurve, readCurveTag, s15Fixed16, signature, unit } from './curves'
import type { ColorMap } from './grids'
import { D50 } from './lab'
import { chain, curvesMap, type Lut, matrixMap, readLutTag } from './lut-tags'

/** Perceptual or relative colorimetric. */
export type Intent = 0 | 1

export interface IccProfile {
  name: string
  /** The device's colour space as the header's signature has it: "CMYK", "RGB ". */
  space: string
  channels: number
  /**
   * The array that was given, not a copy.
   */
  bytes: Uint8Array
  /** Whether `toPCS` ("in") gives, or `fromPCS` ("out") takes, L*a*b* rather than XYZ. */
  pcsIsLab(intent: Intent, direction: 'in' | 'out'): boolean
  /**
   * Both throw when the profile has neither a table nor a curve model for this direction.
   */
  toPCS(intent: Intent): ColorMap
  fromPCS(intent: Intent): ColorMap
}

type Tags = Map<string, { at: number; size: number }>

const CHANNELS = byName<number>({ CMYK: 4, GRAY: 1, '2CLR': 2, '4CLR': 4 })
const HEADER = 128
/**
 * Limits what a damaged length can make the name reader allocate.
 */
const MAX_NAME = 256

/** The readers throw a RangeError for whatever lies outside the profile or can't be. */
function checked<T>(read: () => T): T {
  try {
    return read()
  } catch (failure) {
    // DataView throws a RangeError too when it reads past the end, so most readers need no bounds
    // checks of their own. Other errors keep their message.
    throw failure instanceof RangeError ? new Error('This color profile is damaged.') : failure
  }
}

export function readProfile(bytes: Uint8Array): IccProfile {
  // The bytes may be a part of a larger buffer, so the offset has to go along.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
  // The length is tested first: on shorter input, reading the signature could throw a bare
  // RangeError, outside `checked`.
  if (bytes.length < HEADER + 4 || signature(view, 36) !== 'acsp')
    throw new Error('This is not a color profile.')
  return checked(() => profileOf(bytes, view, readTags(view)))
}

/** A profile that print colours can be both read and made with. */
export function readCmykProfile(bytes: Uint8Array): IccProfile {
  const profile = readProfile(bytes)
  if (profile.space !== 'CMYK') throw new Error(`“${profile.name}” is not a CMYK profile.`)
  // Tables are read only when asked for. Asking for all four here shows damage when the profile is
  // loaded rather than at the first colour.
  for (const intent of [0, 1] as const) {
    profile.toPCS(intent)
    profile.fromPCS(intent)
  }
  return profile
}

function readTags(view: DataView): Tags {
  const tags: Tags = new Map()
  // A damaged count can't keep this running: the first entry beyond the end makes getUint32 throw.
  for (let k = 0; k < view.getUint32(HEADER); k++) {
    const entry = HEADER + 4 + 12 * k
    const [at, size] = [view.getUint32(entry + 4), view.getUint32(entry + 8)]
    if (at + size > view.byteLength) throw new RangeError()
    // When a signature comes twice, the later entry counts.
    tags.set(signature(view, entry), { at, size })
  }
  return tags
}

function profileOf(bytes: Uint8Array, view: DataView, tags: Tags): IccProfile {
  const [space, pcs] = [16, 20].map(at => signature(view, at))
  // Spaces that aren't listed, such as "RGB ", count as three channels.
  const channels = CHANNELS.get(space) ?? 3
  // By tag name, so two intents that fall back to the same table share one reading of it.
  const luts = new Map<string, Lut>()
  const lutOf = (prefix: 'A2B' | 'B2A', intent: Intent): Lut | undefined => {
    // The intent's own table comes first, then 0, then 1: intent 1 without A2B1 takes A2B0, and
    // intent 0 without A2B0 takes A2B1.
    const name = [intent, 0, 1].map(digit => prefix + digit).find(one => tags.has(one))
    if (!name) return undefined
    // Needs its own `checked`, as it also runs long after readProfile has returned.
    const lut = luts.get(name) ?? checked(() => readFittingLut(name))
    luts.set(name, lut)
    return lut
  }
  const readFittingLut = (name: string) => {
    const lut = readLutTag(view, tags.get(name)!.at)
    const [device, connection] = name[0] === 'A' ? [lut.inCh, lut.outCh] : [lut.outCh, lut.inCh]
    // A CMYK profile's A2B table must go from 4 channels to 3, and its B2A table from 3 to 4.
    if (device !== channels || connection !== 3) throw new RangeError()
    return lut
  }
  // Used only in a direction for which there is no table; null when the tags for it are missing
  // too.
  const model = matrixModel(view, tags, space) ?? grayModel(view, tags, space)
  const desc = tags.get('desc')
  return {
    name: (desc && readTextTag(view, desc.at, desc.size).trim()) || 'Color profile',
    space,
    channels,
    bytes,
    pcsIsLab: (intent, direction) =>
      pcs === 'Lab ' && !!lutOf(direction === 'in' ? 'A2B' : 'B2A', intent),
    toPCS(intent) {
      const lut = lutOf('A2B', intent)
      if (lut) return chain(lut.fn, encodingOf(lut, pcs).decode)
      if (!model) throw new Error('This color profile cannot be used to read colors.')
      return model.toXyz
    },
    fromPCS(intent) {
      const lut = lutOf('B2A', intent)
      if (lut) return chain(encodingOf(lut, pcs).encode, lut.fn, color => color.map(unit))
      if (!model) throw new Error('This color profile cannot be used to make colors.')
      // Inverting can fail on a matrix without an inverse, and it happens only now, so the
      // RangeError is translated here.
      return checked(model.inverse)
    }
  }
}

/** Between a table's values and those of the PCS. lut16 keeps version 2's Lab, with 100 at 0xff00. */
function encodingOf({ kind }: Lut, pcs: string): Record<'decode' | 'encode', ColorMap> {
  const isLab = pcs === 'Lab '
  // In lut16, 0xff00 reads as 65,280 / 65,535; times 100 and this factor it gives a lightness of
  // exactly 100.
  const stretch = kind === 'mft2' ? 65_535 / 65_280 : 1
  // In XYZ the stored number 0x8000 stands for 1, so the full range ends just below 2.
  const scales = [100, 255, 255].map(range => (isLab ? range * stretch : 65_535 / 32_768))
  const offsets = isLab ? [0, -128, -128] : [0, 0, 0]
  return {
    decode: color => color.map((value, i) => value * scales[i] + offsets[i]),
    encode: color => color.map((value, i) => (value - offsets[i]) / scales[i])
  }
}

interface Model {
  toXyz: ColorMap
  /**
   * A function, so that a profile used only for reading colours never pays for the inversion or
   * fails by it.
   */
  inverse(): ColorMap
}

function matrixModel(view: DataView, tags: Tags, space: string): Model | null {
  // Green and blue may lack a curve of their own and then take red's, so only rTRC is required.
  if (space !== 'RGB ' || !['rXYZ', 'gXYZ', 'bXYZ', 'rTRC'].every(name => tags.has(name)))
    return null
  const colorants = [...'rgb'].map(name => readXyz(view, tags.get(`${name}XYZ`)!.at))
  // Each colorant is a column, while matrixMap expects the numbers row by row.
  const matrix = [0, 1, 2].flatMap(row => colorants.map(colorant => colorant[row]))
  const curves = [...'rgb'].map(
    name => readCurveTag(view, (tags.get(`${name}TRC`) ?? tags.get('rTRC')!).at)[0]
  )
  return {
    toXyz: chain(curvesMap(curves), matrixMap(matrix)),
    // Undoes toXyz from its end: first the matrix, then the curves.
    inverse: () => chain(matrixMap(invert3x3(matrix)), curvesMap(curves.map(invertCurve)))
  }
}

function grayModel(view: DataView, tags: Tags, space: string): Model | null {
  const tag = tags.get('kTRC')
  if (space !== 'GRAY' || !tag) return null
  const [curve] = readCurveTag(view, tag.at)
  return {
    toXyz: ([gray]) => D50.map(white => white * curve(gray)),
    inverse() {
      const inverse = invertCurve(curve)
      // Grays lie on the line from black to white, where Y is the curve's value itself, as D50 has
      // Y = 1. X and Z are ignored.
      return xyz => [inverse(xyz[1])]
    }
  }
}

function invert3x3([a, b, c, d, e, f, g, h, i]: number[]): number[] {
  const adjugate = [
    [e * i - f * h, c * h - b * i, b * f - c * e],
    [f * g - d * i, a * i - c * g, c * d - a * f],
    [d * h - e * g, b * g - a * h, a * e - b * d]
  ].flat()
  // The matrix's first row times the adjugate's first column.
  const determinant = a * adjugate[0] + b * adjugate[3] + c * adjugate[6]
  if (!determinant) throw new RangeError()
  return adjugate.map(value => value / determinant)
}

const readXyz = (view: DataView, at: number) => [8, 12, 16].map(i => s15Fixed16(view, at + i))

function readTextTag(view: DataView, at: number, size: number): string {
  const text = (from: number, count: number, width: 1 | 2) => {
    // A length of 0 less its end mark gives -1, which Array.from takes as 0, so the name is empty
    // and the default is used.
    const units = Array.from({ length: Math.min(count, MAX_NAME) }, (_, i) =>
      width > 1 ? view.getUint16(from + i * 2) : view.getUint8(from + i)
    )
    return String.fromCharCode(...units).split('\0')[0]
  }
  switch (signature(view, at)) {
    case 'desc':
      return text(at + 12, view.getUint32(at + 8) - 1, 1)
    case 'mluc':
      if (!view.getUint32(at + 8)) return ''
      // The first record's text, whatever its language. Its offset counts from the tag's start and
      // its length is in bytes, two for each UTF-16 unit.
      return text(at + view.getUint32(at + 24), view.getUint32(at + 20) / 2, 2)
    case 'text':
      // Less the eight bytes before the text and the zero that ends it.
      return text(at + 8, size - 9, 1)
  }
  return ''
}
