/*
 * Draws a small table with pdf-lib, renders it at 300 pixels per inch and lets eraseBrokenRules
 * change the picture in place. Counts of dark pixels before and after tell whether rules went and
 * letters stayed; the picture without rules gives the letters' share.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { degrees } from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { eraseBrokenRules } from './broken-rules'

const PPI = 300
const LINES = [
  'Illinois ill. . . 1 1 1',
  'Minimum 1.10 - 2.20',
  '11111 iiiii lllll ...',
  'Total: 3,000.00'
]

/** A table's text in a turned page, with such rules between its rows and columns. */
async function table(dashArray?: number[]) {
  const pdf = await makePdf([{ size: [300, 200] }], doc => {
    const page = doc.getPage(0)
    for (const [i, text] of LINES.entries())
      page.drawText(text, { x: 40, y: 155 - 20 * i - i / 10, size: 10, rotate: degrees(1) })
    if (!dashArray) return
    const style = { thickness: 0.8, dashArray }
    // A rise of 4.2 over 240 points is about one degree, the same turn as the text, so rules and
    // rows stay parallel.
    for (let y = 90; y <= 170; y += 20)
      page.drawLine({ start: { x: 30, y }, end: { x: 270, y: y + 4.2 }, ...style })
    for (const x of [30, 270])
      page.drawLine({ start: { x, y: 90 }, end: { x: x - 1.4, y: 170 }, ...style })
  })
  const docs = await startDocuments()
  docs.open('table', pdf)
  return OPS.render(docs, 'table', 0, { scale: PPI / 72 })
}

const darkIn = ({ data }: { data: Uint8Array }) =>
  data.filter((v, i) => i % 4 === 0 && v < 128).length

test('dotted and dashed rules go, and every letter and full stop stays', async () => {
  const plain = await table()
  const letters = darkIn(plain)
  eraseBrokenRules(plain, PPI)
  assert.equal(darkIn(plain), letters)
  for (const dashArray of [
    [1, 2],
    [0.5, 1.5],
    [4, 3]
  ]) {
    const ruled = await table(dashArray)
    const rules = darkIn(ruled) - letters
    eraseBrokenRules(ruled, PPI)
    const left = darkIn(ruled) - letters
    // Below zero, letters would have gone with the rules; less than a twelfth of the rules' dark
    // pixels may remain.
    assert.ok(left >= 0 && left < rules / 12, `${left} of ${rules} pixels are left of ${dashArray}`)
  }
})

test('the grain of tinted rows is no rule', async () => {
  const image = await table()
  const letters = darkIn(image)
  const { w, h, data } = image
  for (let i = 0, noise = 1; i < w * h; i++) {
    noise = (noise * 16807) % 2147483647
    const isTinted = Math.floor(i / w / 80) % 2
    // Tinted tones run from 200 to 215, around white less the contrast of a rule, 255 - 50 = 205,
    // yet stay above the 128 below which darkIn counts.
    const tone = isTinted ? 200 + (noise % 16) : 255
    for (let at = 4 * i; at < 4 * i + 3; at++) data[at] = Math.min(data[at], tone)
  }
  eraseBrokenRules(image, PPI)
  assert.equal(darkIn(image), letters)
})
