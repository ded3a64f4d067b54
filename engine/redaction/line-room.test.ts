/*
 * Builds a one-page PDF in memory, marks its middle line and checks that redaction removes that
 * line alone. The mark starts as the full cells of "ace"; withinLines narrows it, createAnnot
 * places the result on the page, and redact then applies it, so the steps must run in this order.
 * Both rotations share one set of documents, closed after the last test.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { dictionary } from '../file/edited-file'
import { Ref, readValue, toBytes } from '../file/pdf-syntax'
import { writeObjects } from '../file/saved-file'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

/** Three lines of 10 points, 12 apart, whose font has cells of 17 points. */
function pdfOf(rotate: number): Uint8Array {
  const read = (text: string, data?: Uint8Array) => ({ value: readValue(text, 0)!.value, data })
  // Baselines lie at 76, 64 and 52, so cells 17 points high overlap the neighbouring lines by
  // about 5.
  const content = toBytes('BT /F 10 Tf 12 TL 20 76 Td (a., gy) Tj T* (ace) Tj T* (Tdb) Tj ET')
  const objects = new Map([
    [1, read('<</Type /Catalog /Pages 2 0 R>>')],
    [2, read('<</Type /Pages /Count 1 /Kids [3 0 R]>>')],
    [
      3,
      read(
        `<</Type /Page /Parent 2 0 R /MediaBox [0 0 100 100] /Rotate ${rotate} /Contents 4 0 R
          /Resources <</Font <</F 5 0 R>>>>>>`
      )
    ],
    [4, read(`<</Length ${content.length}>>`, content)],
    [
      5,
      read(
        `<</Type /Font /Subtype /TrueType /BaseFont /Arial /FirstChar 32 /LastChar 126
          /Widths [${new Array(95).fill(600).join(' ')}] /FontDescriptor 6 0 R>>`
      )
    ],
    [
      6,
      read(
        `<</Type /FontDescriptor /FontName /Arial /Flags 32 /Ascent 1300 /Descent -400
          /FontBBox [-1000 -400 2000 1300] /StemV 80 /CapHeight 700 /ItalicAngle 0>>`
      )
    ]
  ])
  return writeObjects(toBytes('%PDF-1.7\n'), objects, dictionary({ Root: new Ref(1), Size: '7' }))
}

for (const rotate of [0, 90])
  test(`redacting a line takes nothing from those that a tall font's cells reach into, turned by ${rotate}°`, async () => {
    docs.open('doc', pdfOf(rotate))
    const { chars, boxes } = OPS.pageText(docs, 'doc', 0)
    // The last "a" is the one that starts "ace", as "Tdb" has none; the first belongs to "a.,".
    const at = chars.lastIndexOf('a')
    const [x, y, w, h] = boxes.subarray(4 * at, 4 * at + 4)
    // Lower cells wouldn't reach the other lines, and the test would prove nothing.
    assert.ok((rotate ? w : h) > 16)
    const right = { x: x + w, y }
    const corners = [right, { x: x + w, y: y + 18 }, { x, y: y + 18 }, { x, y }]
    // Three letters, each 600/1000 of 10 points wide, make 18 points along the line.
    const piece = rotate ? { x, y, w, h: 18, corners } : { x, y, w: 18, h }
    const [{ x: left, y: top, w: width, h: height }] = OPS.withinLines(docs, 'doc', 0, [piece])
    const rect = { origin: { x: left, y: top }, size: { width, height } }
    OPS.createAnnot(docs, 'doc', 0, { type: 28, rect, segmentRects: [rect], contents: 'ace' })
    await OPS.redact(docs, 'doc', [0])
    assert.deepEqual(OPS.extractText(docs, 'doc', [0])[0].split(/\s+/), ['a.,', 'gy', 'Tdb'])
  })
