// Reading pictures with the real Tesseract.
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { test } from 'node:test'
import { gunzipSync } from 'node:zlib'
import { PDFDocument, StandardFonts } from '@cantoo/pdf-lib'
import { render } from '../../../engine/reading/rendering'
import { netpbm } from '../../../engine/scans/netpbm'
import { withoutAlpha } from '../../../engine/scans/page-samples'
import { startDocuments } from '../../../engine/testing'
import { startTesseract } from './tesseract'

const PPI = 300

test('amounts stay whole in type whose characters are all equally wide', async () => {
  // Amounts of two, three and two digits throughout, from 10,200.20 and 80,900.90 in the first row
  // to 55,755.80 and 20,285.15 in the last.
  const rows = Array.from({ length: 16 }, (_, i) => [
    `${10 + 3 * i},${200 + 37 * i}.${20 + 4 * i}`,
    `${80 - 4 * i},${900 - 41 * i}.${90 - 5 * i}`
  ])
  const pdf = await PDFDocument.create()
  const font = await pdf.embedFont(StandardFonts.Courier)
  const page = pdf.addPage([400, 260])
  for (const [i, row] of rows.entries())
    page.drawText(`Copper pipe    ${row.join('    ')}`, { x: 30, y: 225 - 13 * i, size: 10, font })
  const docs = await startDocuments()
  docs.open('ledger', await pdf.save())
  // PDF units are 72 to the inch, so the page becomes about 1667 by 1083 pixels.
  const picture = withoutAlpha(render(docs.get('ledger'), 0, { scale: PPI / 72 }))
  const core = await createRequire(import.meta.url)('tesseract.js-core/tesseract-core-simd-lstm')()
  // The bundle must have been built before this test can run.
  const english = gunzipSync(readFileSync('dist/bundle/ocr/lang/eng.traineddata.gz'))
  const read = startTesseract(core, new Map([['eng', english]]))
  // Without isBlock, Tesseract looks for columns itself, which is where an amount could be parted
  // at its point.
  const { words } = read(netpbm(picture), { ppi: PPI })
  const whole = rows.flat().filter(amount => words.some(({ text }) => text === amount))
  // At least 26 of the 32 amounts must come back as one exact word, which leaves room for a few
  // misread digits.
  assert.ok(whole.length > 0.8 * 2 * rows.length, words.map(({ text }) => text).join(' '))
})
