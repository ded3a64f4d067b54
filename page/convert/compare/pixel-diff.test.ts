/*
 * Checks which differences between two renderings of a page count as changes and which don't. Each
 * case draws a small PDF per version, renders both with the engine's own operations in this
 * process, and sends the pictures through a first look, a closer look at the doubtful area if
 * there is one, and the final marking. Small but real edits must give a share above 0, while a
 * slight shift of the whole page must give exactly 0.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { PDFDocument, type PDFFont, type PDFPage, rgb, StandardFonts } from '@cantoo/pdf-lib'
import { OPS } from '../../../engine/ops'
import { startDocuments } from '../../../engine/testing'
import type { Rect } from '../../../engine/types'
import { CLOSER, doubtfulArea, lookAt, lookCloser, markDifferences } from './pixel-diff'

const docs = await startDocuments()
after(() => docs.closeAll())

type Draw = (page: PDFPage, font: PDFFont) => void

/** Something amid text and a rule, all of which may lie a little elsewhere. */
async function pageWith(draw: Draw, moved = 0): Promise<Uint8Array> {
  const pdf = await PDFDocument.create()
  const font = await pdf.embedFont(StandardFonts.Helvetica)
  const page = pdf.addPage([200, 90])
  page.translateContent(moved, moved)
  for (const y of [10.2, 70.6])
    page.drawText('What stays, on every page', { x: 20.4, y, size: 9, font })
  page.drawLine({ start: { x: 20, y: 60 }, end: { x: 180, y: 60 } })
  draw(page, font)
  return pdf.save()
}

const words =
  (text: string, gray = 0): Draw =>
  (page, font) =>
    page.drawText(text, { x: 30.3, y: 40.1, size: 6, font, color: rgb(gray, gray, gray) })
const area =
  (red: number, green: number, blue: number): Draw =>
  page =>
    page.drawRectangle({ x: 30, y: 30, width: 40, height: 20, color: rgb(red, green, blue) })
const hairline: Draw = page =>
  page.drawLine({ start: { x: 30, y: 40 }, end: { x: 90, y: 40 }, thickness: 0.25 })
const nothing: Draw = () => {}

const SCALE = 100 / 72

/**
 * Nothing in here awaits, so no other test can open its own `v0` and `v1` between these steps.
 */
function changedShare(older: Uint8Array, newer: Uint8Array): number {
  const versions = [older, newer].map((file, i) => {
    docs.open(`v${i}`, file)
    return (options: { scale: number; rect?: Rect }) => OPS.render(docs, `v${i}`, 0, options)
  })
  const [was, is] = versions.map(render => render({ scale: SCALE }))
  const look = lookAt(was!, is!)
  // The area comes in pixels at `SCALE`, but `render` takes its `rect` in points: 25 pixels become
  // 18 points. `lookCloser` hands its findings on through `look`, so it has to run before
  // `markDifferences`.
  const doubtful = doubtfulArea(look)
  if (doubtful) {
    const { x, y, w, h } = doubtful
    const rect = { x: x / SCALE, y: y / SCALE, w: w / SCALE, h: h / SCALE }
    const [before, now] = versions.map(render => render({ scale: SCALE * CLOSER, rect }))
    lookCloser(look, doubtful, before!, now!)
  }
  const { changed, indices } = markDifferences(look)
  // Share and picture must agree: a share above 0 needs at least one index below 3, and a share of
  // 0 allows none.
  assert.equal(
    changed > 0,
    indices.some(index => index < 3)
  )
  return changed
}

/**
 * `moved` shifts only the newer page. The hairline covers about a third of a pixel at `SCALE`. The
 * two colours in the last case both have a brightness near 0.24 (0.299 × 0.8 against 0.587 × 0.3 +
 * 0.114 × 0.55), so comparing brightness alone would miss them.
 */
const CHANGES: [name: string, older: Draw, newer: Draw, moved?: number][] = [
  ['a digit', words('1,253.50 EUR'), words('1,258.50 EUR')],
  ['a digit, where all has moved a little', words('253.50'), words('258.50'), 0.2],
  ['a point that became a comma', words('1.5'), words('1,5')],
  ['a minus sign', words('-7'), words(' 7')],
  ['a word in light grey', words('draft', 0.85), nothing],
  ['a hairline', hairline, nothing],
  ['a pale tint', area(1, 1, 0.9), nothing],
  ['a colour of the same brightness', area(0.8, 0, 0), area(0, 0.3, 0.55)]
]

for (const [name, older, newer, moved] of CHANGES)
  test(`${name} is a change`, async () =>
    assert.ok(changedShare(await pageWith(older), await pageWith(newer, moved)) > 0))

test('what has moved a fifth of a point is the same', async () => {
  const older = await pageWith(words('1,253.50 EUR'))
  for (const moved of [0, 0.05, 0.1, 0.2])
    assert.equal(changedShare(older, await pageWith(words('1,253.50 EUR'), moved)), 0)
})

test('a page that only one version has is a change, even when it is blank', () => {
  // 20 × 20 pixels of four bytes each, all opaque white. The missing version is passed as null,
  // and the share must be 1, the whole page.
  const blank = { w: 20, h: 20, data: new Uint8Array(1600).fill(255) }
  assert.equal(markDifferences(lookAt(null, blank)).changed, 1)
})
