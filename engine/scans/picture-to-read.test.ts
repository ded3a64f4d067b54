// What text recognition gets to see of crooked scans.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { scannedPdf } from '../../tests/scanned'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { lumaOf } from './marks'

const PROSE = Array(24).fill('The quick brown fox jumps over the lazy dog again')
/** The scanner's own resolution. */
const SCALE = 100 / 72

async function opened(tilt: number) {
  const docs = await startDocuments()
  docs.open('scan', await scannedPdf([{ text: PROSE, tilt }]))
  return docs
}

/** The pixels of a gray Netpbm file. */
const tonesOf = ({ w, h, data }: { w: number; h: number; data: Uint8Array }) =>
  data.subarray(data.length - w * h)

test('a very crooked page is to be levelled, a straight one not', async () => {
  // A scan whose lines slant by 4 degrees is above LEVEL_ENOUGH, so its angle is reported. A
  // smaller angle is answered as exactly 0, so for the straight page the tolerance of 0.3 lets
  // nothing but 0 through.
  for (const [tilt, skew] of [
    [0, 0],
    [-4, 4]
  ]) {
    const picture = OPS.pictureToRead(await opened(tilt), 'scan', 0, SCALE)
    assert.ok(Math.abs(picture.skew - skew) < 0.3, `${picture.skew} for ${skew}`)
  }
})

test('a scan that was straightened is read in its own pixels', async () => {
  const docs = await opened(0)
  const before = OPS.pictureToRead(docs, 'scan', 0, SCALE)
  // One degree stays below LEVEL_ENOUGH, 1.1; from a larger turn tiltOf would answer 0 and the
  // page would not be drawn upright.
  OPS.levelContent(docs, 'scan', { page: 0, angle: 1 })
  const after = OPS.pictureToRead(docs, 'scan', 0, SCALE)
  assert.ok(Math.abs(after.tilt + 1) < 0.01, String(after.tilt))
  const turned = lumaOf(OPS.render(docs, 'scan', 0, { scale: SCALE }))
  const tones = tonesOf(before)
  // Pixels are compared by their index. A picture with fewer of them than the first gives NaN,
  // which fails the assertion too.
  const difference = (others: Uint8Array) =>
    tones.reduce((sum, tone, i) => sum + Math.abs(tone - others[i]), 0)
  const left = difference(tonesOf(after))
  assert.ok(left < difference(turned) / 10, `${left}`)
})
