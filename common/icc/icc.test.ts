/*
 * Tests the reading of ICC profiles and the colour maths on a CMYK profile from disk, on sRGB and
 * on tags put together byte by byte. Copies of the CMYK profile with a few bytes overwritten show
 * which damage is refused and which missing tags are made up for. The hand-made tags hold values
 * small enough to work out on paper, so curves and the order of table stages can be checked by
 * number.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { srgb, srgbIcc } from '../../engine/colour/srgb'
import { readCurveTag } from './curves'
import { labToXyz, xyzToLab } from './lab'
import { readLutTag } from './lut-tags'
import { readCmykProfile, readProfile } from './profile'
import { transform } from './transform'

const COATED = readFileSync('icc/Tindlecraft-Coated.icc')

function assertNear(actual: number[], expected: number[], within = 0.001) {
  // Only as many components as are expected get compared. NaN fails, since no comparison with it
  // is true.
  const isNear = expected.every((value, i) => Math.abs(actual[i] - value) <= within)
  assert.ok(isNear, `${actual} is not ${expected}`)
}

/** The built-in profile with something written over a tag's table entry or its data. */
function spoiled(tag: string, change: (bytes: Buffer, entry: number, data: number) => void) {
  // Must be a copy, as all tests share COATED.
  const bytes = Buffer.from(COATED)
  // The search begins behind the header and the tag count, where the tag table's entries start. An
  // entry has its data's offset four bytes in.
  const entry = bytes.indexOf(tag, 132)
  change(bytes, entry, bytes.readUInt32BE(entry + 4))
  return bytes
}

/**
 * "Damaged" stands for a RangeError that the reader translated; an unknown table type is a plain
 * Error, whose message comes through unchanged.
 */
const REFUSED: [string, Uint8Array, RegExp][] = [
  ['too short', COATED.subarray(0, 131), /This is not a color profile\./],
  ['without its signature', new Uint8Array(4000), /This is not a color profile\./],
  ['cut off', COATED.subarray(0, 100_000), /damaged/],
  ['with an endless tag table', Buffer.from(COATED).fill(255, 128, 132), /damaged/],
  [
    'with a huge grid',
    spoiled('B2A1', (bytes, _, at) => bytes.writeUInt8(255, at + 10)),
    /damaged/
  ],
  ['with a grid of a point', spoiled('A2B1', (b, _, at) => b.writeUInt8(1, at + 10)), /damaged/],
  ['with other channels', spoiled('A2B0', (b, _, at) => b.writeUInt8(3, at + 8)), /damaged/],
  ['with an unknown table', spoiled('A2B0', (b, _, at) => b.write('abcd', at)), /table type abcd/],
  ['for RGB', srgbIcc(), /“sRGB IEC61966-2\.1” is not a CMYK profile\./]
]

for (const [name, bytes, message] of REFUSED)
  test(`a profile ${name} is refused`, () => assert.throws(() => readCmykProfile(bytes), message))

test('missing tags have their stand-ins', () => {
  // The entry keeps its offset and size under an unknown name, so only the lookup of the tag
  // fails.
  const without = (tag: string) => readProfile(spoiled(tag, (bytes, at) => bytes.write('zzzz', at)))
  assert.equal(readProfile(COATED).name, 'Tindlecraft Coated')
  assert.equal(without('desc').name, 'Color profile')
  const lab = [50, 20, -20]
  // Without a table of its own, intent 1 falls back to B2A0, which is what intent 0 uses in the
  // whole profile.
  assert.deepEqual(without('B2A1').fromPCS(1)(lab), readProfile(COATED).fromPCS(0)(lab))
})

test('sRGB has its known colours, and leads back to itself', () => {
  assertNear(xyzToLab(srgb().toPCS(1)([1, 0, 0])), [54.29, 80.81, 69.89], 0.1)
  // The first value lies on the straight part of the curve near black, the other two on its cube
  // root.
  assertNear(labToXyz(xyzToLab([0.001, 0.5, 0.008])), [0.001, 0.5, 0.008], 1e-9)
  assertNear(transform(srgb(), srgb())([0.02, 0.5, 1]), [0.02, 0.5, 1])
})

/**
 * Big-endian s15Fixed16 bytes; the shift keeps the sign, so -1 becomes 255, 255, 0, 0.
 */
const fixed = (...values: number[]) =>
  values.flatMap(value => [24, 16, 8, 0].map(shift => (Math.round(value * 65_536) >> shift) & 255))
const tagOf = (type: string, ...data: number[]) => [...Buffer.from(type), 0, 0, 0, 0, ...data]
const viewOf = (bytes: number[]) => new DataView(Uint8Array.from(bytes).buffer)
const para = (kind: number, ...values: number[]) =>
  tagOf('para', 0, kind, 0, 0, ...fixed(...values))

/**
 * The fourth row has 2 · 0.25 - 1 below zero, which is cut to 0 before the power. The last two lie
 * on either side of d = 0.4: 0.5 · 0.2 = 0.1 below it, 0.5² + 0.1 = 0.35 above.
 */
const CURVES: [tag: number[], at: number, gives: number][] = [
  [tagOf('curv', 0, 0, 0, 0), 0.3, 0.3],
  [tagOf('curv', 0, 0, 0, 1, 2, 0), 0.5, 0.25],
  [para(0, 3), 0.5, 0.125],
  [para(1, 2, 2, -1), 0.25, 0],
  [para(2, 2, 2, -1, 0.1), 0.75, 0.35],
  [para(3, 2, 1, 0, 0.5, 0.4), 0.2, 0.1],
  [para(4, 2, 1, 0, 0.5, 0.4, 0.1, 0.2), 0.5, 0.35]
]

test('every kind of tone curve is read', () => {
  for (const [tag, at, gives] of CURVES) {
    const [curve, length] = readCurveTag(viewOf(tag), 0)
    assertNear([curve(at), length], [gives, tag.length])
  }
})

test('the stages of version 4 tables run in opposite orders', () => {
  const squares = [0, 1, 2].flatMap(() => tagOf('curv', 0, 0, 0, 1, 2, 0, 0, 0))
  const halved = fixed(0.5, 0, 0, 0, 0.5, 0, 0, 0, 0.5, 0.1, 0, 0)
  // Two points a side; each corner holds its own place, last input first.
  const corners = [0, 1, 2, 3, 4, 5, 6, 7].flatMap(i => [1, 2, 4].map(bit => (i & bit ? 255 : 0)))
  // Sixteen bytes of grid sizes, the sample width and three bytes of padding come before the
  // corners. This grid turns [x, y, z] into [z, y, x].
  const reversing = [2, 2, 2, ...new Array(13).fill(0), 1, 0, 0, 0, ...corners]
  // Offsets count from the tag's start: B curves, matrix, M curves, grid, A curves. A zero leaves
  // the stage out.
  const offsets = [32, 80, 0, 128, 0].flatMap(offset => [0, 0, 0, offset])
  const lut = (type: string) =>
    readLutTag(viewOf(tagOf(type, 3, 3, 0, 0, ...offsets, ...squares, ...halved, ...reversing)), 0)
  // Grid, matrix, squares: [0.2, 0.5, 1], then [0.2, 0.25, 0.5], then the squares of these. The
  // other way round, the squares [1, 0.25, 0.04] become [0.6, 0.125, 0.02], and the grid reverses
  // them.
  assertNear(lut('mAB ').fn([1, 0.5, 0.2]), [0.04, 0.0625, 0.25])
  assertNear(lut('mBA ').fn([1, 0.5, 0.2]), [0.02, 0.125, 0.6])
})
