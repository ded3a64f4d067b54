/*
 * Paints a gray page for each case and lets lightenStamps change its pixels in place. A flat band
 * with print across it must come out light, with the print still dark. The other bands must keep
 * their bytes.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { lightenStamps } from './stamps'

const [W, H, PAPER] = [400, 300, 230]

/** Stripes as broad as a stamp's, and lines of print across them. */
function page(toneAt: (x: number, y: number) => number, hasPrint: boolean) {
  const data = new Uint8Array(W * H).fill(PAPER)
  for (let y = 100; y < 140; y++)
    for (let x = 0; x < W; x++) data[y * W + x] = toneAt(x, y) + ((3 * x + 7 * y) % 9)
  if (hasPrint)
    for (let y = 80; y < 160; y++)
      for (let x = 60; x < 300; x += 20) data.fill(20, y * W + x, y * W + x + 4)
  return { w: W, h: H, data }
}

/**
 * The picture runs from 30 to 171, dark enough throughout for a stamp, so its many tones alone
 * must rule it out.
 */
const CASES: [
  what: string,
  tone: (x: number) => number,
  hasPrint: boolean,
  isLightened: boolean
][] = [
  ['a stamp over print gets as light as paper', () => 120, true, true],
  ['a gray headline stays', () => 120, false, false],
  ['a picture stays', x => 30 + x / 3, true, false]
]
for (const [what, tone, hasPrint, isLightened] of CASES)
  test(what, () => {
    const image = page(tone, hasPrint)
    const before = image.data.slice()
    lightenStamps(image, 300)
    if (!isLightened) return assert.deepEqual(image.data, before)
    const row = image.data.subarray(120 * W, 121 * W)
    assert.ok(row[70]! > PAPER - 15, `the stamp: ${row[70]}`)
    // Lightening scales the print as well: its 20 becomes about 41.
    assert.ok(row[61]! < 60, `the print on it: ${row[61]}`)
  })
