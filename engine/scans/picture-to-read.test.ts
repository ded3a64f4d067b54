// What text recognition gets to see of crooked scans.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { scannedPdf } from '../../tests/scanned'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const PROSE = Array(24).fill('The quick brown fox jumps over the lazy dog again')
/** The scanner's own resolution. */
const SCALE = 100 / 72

async function opened(tilt: number) {
  const docs = await startDocuments()
  docs.engine.encodePicture = async ({ data }) => data
  docs.open('scan', await scannedPdf([{ text: PROSE, tilt }]))
  return docs
}
const toneAt = (data: Uint8Array, i: number) => data[4 * i]

test('a very crooked page is to be levelled, a straight one not', async () => {
  for (const [tilt, skew] of [
    [0, 0],
    [-4, 4]
  ]) {
    const picture = await OPS.pictureToRead(await opened(tilt), 'scan', 0, SCALE)
    assert.ok(Math.abs(picture.skew - skew) < 0.3, `${picture.skew} for ${skew}`)
  }
})

test('a scan that was straightened is read in its own pixels', async () => {
  const docs = await opened(0)
  const before = await OPS.pictureToRead(docs, 'scan', 0, SCALE)
  OPS.levelContent(docs, 'scan', { page: 0, angle: 1 })
  const after = await OPS.pictureToRead(docs, 'scan', 0, SCALE)
  assert.ok(Math.abs(after.tilt + 1) < 0.01, String(after.tilt))
  const turned = OPS.render(docs, 'scan', 0, { scale: SCALE }).data
  const difference = (data: Uint8Array) => {
    let sum = 0
    for (let i = 0; i < before.w * before.h; i++)
      sum += Math.abs(toneAt(data, i) - toneAt(before.data, i))
    return sum
  }
  assert.ok(difference(after.data) < difference(turned) / 10, `${difference(after.data)}`)
})
