/*
 * Checks that fitted words cover the ink they name. The first test scans a line, makes up boxes
 * such as a recogniser reports, and passes them through OPS.fitLines and OPS.addOcrText. It then
 * reads the text back and compares its letter boxes with the dark pixels of the rendered page. The
 * tests share the name 'doc', so each opens its own file before it fits anything.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { after, test } from 'node:test'
import { degrees, PDFDocument } from '@cantoo/pdf-lib'
import { scannedPdf } from '../../tests/scanned'
import { turn } from '../content/placing'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { setGlyphlessFont } from '../text/text-layer'
import type { Point } from '../types'

const docs = await startDocuments()
after(() => docs.closeAll())
setGlyphlessFont(readFileSync('fonts/GlyphLess.ttf'))

const HEIGHT = 612
/** Twelve-point words of a line, where their letters begin and end, and how high they are. */
const WORDS: [string, number, number, number][] = [
  ['Early', 72, 100, 11],
  ['–', 104, 110, 2],
  ['sun', 114, 133, 7],
  ['gypsy', 137, 169, 8],
  ['31926819', 173, 226, 9]
]
const TEXT = WORDS.map(([text]) => text).join(' ')

// The tilts stay below STEEP, so directionOf sets the words level with the page's edges, and
// upright boxes can tell their height.
for (const { tilt, rotate } of [
  { tilt: 0, rotate: 0 },
  { tilt: 1, rotate: 0 },
  { tilt: -3, rotate: 0 },
  { tilt: 0, rotate: 90 },
  { tilt: 1, rotate: 270 }
])
  test(`recognised words hold their ink, at one height, tilted by ${tilt} on a page turned by ${rotate}`, async () => {
    const pdf = await PDFDocument.load(await scannedPdf([{ text: [TEXT], tilt }]))
    const [w, h] = [396, HEIGHT]
    pdf.getPage(0).setRotation(degrees(rotate))
    docs.open('doc', await pdf.save())
    const onPage = (x: number, y: number): Point => {
      const at = turn({ x, y }, { x: 0, y: HEIGHT }, tilt)
      // The point (72, 71) of an untilted page becomes (541, 72) here, and (71, 324) when turned
      // by 270.
      if (rotate === 90) return { x: h - at.y, y: at.x }
      return rotate === 270 ? { x: at.y, y: w - at.x } : at
    }
    const words = WORDS.map(([text, from, to, high]) => {
      // As recognisers do: each as high as it is itself, without some ink at both ends.
      const middle = onPage((from + to) / 2, 68)
      // Two points are missing at each end: 'Early' runs from 72 to 100, but its box only from 74
      // to 98.
      const long = to - from - 4
      const box = rotate ? { w: high, h: long } : { w: long, h: high }
      return { text, x: middle.x - box.w / 2, y: middle.y - box.h / 2, ...box }
    })
    const baseline: [Point, Point] = [onPage(72, 71), onPage(226, 71)]
    const [places] = OPS.fitLines(docs, 'doc', 0, [{ words, baseline, size: 11 }])
    // The fitted box is spread last, so that it replaces the clipped one.
    OPS.addOcrText(
      docs,
      'doc',
      0,
      words.map((word, i) => ({ ...word, ...places[i]! }))
    )
    docs.open('doc', docs.get('doc').save())

    const { chars, boxes } = OPS.pageText(docs, 'doc', 0)
    assert.equal(chars.join('').trim().replace(/\s+/g, ' '), TEXT)
    const letters = chars.flatMap((char, i) =>
      char.trim() ? [boxes.subarray(4 * i, 4 * i + 4)] : []
    )
    // On a page turned sideways, a letter's height runs along x.
    const heights = letters.map(([, , w, h]) => (rotate ? w : h))
    assert.ok(Math.max(...heights) - Math.min(...heights) < 0.01, String(heights))
    assert.ok(heights[0] > 11 && heights[0] < 17, String(heights[0]))

    const scale = 3
    const image = OPS.render(docs, 'doc', 0, { scale })
    const outside: Point[] = []
    for (let y = 0; y < image.h; y++)
      for (let x = 0; x < image.w; x++) {
        if (image.data[4 * (y * image.w + x)] > 128) continue
        // The pixel's centre, in points: column 216 lies at 216.5 / 3, about 72.17.
        const [px, py] = [(x + 0.5) / scale, (y + 0.5) / scale]
        const isHeld = letters.some(
          ([left, top, w, h]) => px >= left && px <= left + w && py >= top && py <= top + h
        )
        if (!isHeld) outside.push({ x: px, y: py })
      }
    assert.deepEqual(outside.slice(0, 3), [])
  })

test('a word that stands below the line that it was read with has a size all the same', async () => {
  docs.open('doc', await scannedPdf([{ text: [TEXT] }]))
  // The letters begin where this baseline runs.
  const baseline: [Point, Point] = [
    { x: 114, y: 65.5 },
    { x: 133, y: 65.5 }
  ]
  // Tops that don't rise above the baseline give sizesOf nothing to measure. It falls back on the
  // em from frameOf, the lower of 7 / 0.5 = 14 and 11 / 0.95, about 11.6.
  const words = [{ text: 'sun', x: 115, y: 66, w: 17, h: 7 }]
  const [[place]] = OPS.fitLines(docs, 'doc', 0, [{ words, baseline, size: 11 }])
  assert.ok(place!.baseline.size > 5, String(place!.baseline.size))
})
