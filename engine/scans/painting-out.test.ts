/*
 * Paints words out of small PDFs made on the spot, puts the pictures back with `putRecognized`,
 * and compares what the page shows before and after. Page and picture have one pixel for each
 * point, so a box in points also gives the pixel indices that `paintOut` takes as stains. The
 * later tests check that encoding outlives the page, that a JPEG changes only near the word, and
 * that typed and invisible text are written in order.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { PDFDocument } from '@cantoo/pdf-lib'
import { judge, needs } from '../../tests/judges'
import { fileOf, stream } from '../../tests/raw-pdf'
import { writeJpeg } from '../images/jpeg'
import { newJpeg } from '../images/jpeg-dct'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { setGlyphlessFont } from '../text/text-layer'
import type { Rect } from '../types'
import { paintOut } from './painting-out'

setGlyphlessFont(readFileSync('fonts/GlyphLess.ttf'))

/**
 * This makes 14400 pixels. `paintOut` skips images of fewer than 10000 as icons, so a much smaller
 * side would leave nothing to paint.
 */
const SIDE = 120
/** Two blots of ink, one point apart, on an image that has a pixel for each point of its page. */
const FIRST = { x: 20, y: 20, w: 40, h: 20 }
/**
 * The box in which `paintOut` looks at the paper round FIRST ends at x = 61, just where this blot
 * begins.
 */
const SECOND = { x: 61, y: 20, w: 30, h: 20 }
const isInk = (at: number) => {
  const [column, row] = [at % SIDE, Math.floor(at / SIDE)]
  return [FIRST, SECOND].some(
    ({ x, y, w, h }) => column >= x && column < x + w && row >= y && row < y + h
  )
}

function image(samples: string, entries: string, side = SIDE): string {
  return stream(
    `${samples}>`,
    `/Subtype/Image/Width ${side}/Height ${side}/Filter/ASCIIHexDecode${entries}`
  )
}
const GRAY = '/ColorSpace/DeviceGray/BitsPerComponent 8'
const blots = (ink: string, paper: string) =>
  Array.from({ length: SIDE * SIDE }, (_, at) => (isInk(at) ? ink : paper)).join('')
/**
 * Each four pixels become one hex digit, as 1101 becomes d. A row of 120 pixels fills 15 whole
 * bytes, so it needs no padding.
 */
const asBits = (digits: string) =>
  digits.replace(/..../g, four => Number.parseInt(four, 2).toString(16))

/** Two pages that show the same XObject, object 6. */
function pdf(xobjects: string[], matrix = '120 0 0 120 0 0'): Uint8Array {
  const page =
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 120 120]/Contents 5 0 R/Resources<</XObject<</X 6 0 R>>>>>>'
  return fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2>>',
    page,
    page,
    stream(`q ${matrix} cm /X Do Q`),
    ...xobjects
  ])
}

const scan = image(blots('00', 'e0'), GRAY)
/**
 * The form draws object 7 in the unit square, and the matrix of the page enlarges it like a plain
 * image.
 */
const inForm = stream('/I Do', '/Subtype/Form/BBox[0 0 1 1]/Resources<</XObject<</I 7 0 R>>>>')
function pixelsOf({ x, y, w, h }: Rect, width = SIDE): number[] {
  return Array.from({ length: w * h }, (_, i) => (y + Math.floor(i / w)) * width + x + (i % w))
}
/**
 * These blots have hard edges, so there is no blur to add to the letters.
 */
const stained = (box: Rect) => ({ letters: pixelsOf(box), stain: pixelsOf(box) })
/**
 * Follows the matrix of the turned scan, which brings the pixel at x, y to 120 - y, x. FIRST thus
 * comes to x = 80, y = 20, and is 20 wide and 40 high.
 */
const quarterTurned = ({ x, y, w, h }: Rect) => ({ x: SIDE - y - h, y: x, w: h, h: w })

/**
 * `paper` is the gray left where the word was. It is white for the stencil and the layered scan,
 * since without their ink the bare page shows. The layered image has only 2 by 2 pixels, and
 * counts because of its large mask.
 */
const CASES: [string, Uint8Array, paper: number, place?: (box: Rect) => Rect][] = [
  ['a grey scan', pdf([scan]), 0xe0],
  ['light words on dark', pdf([image(blots('ff', '20'), GRAY)]), 0x20],
  ['a turned scan', pdf([scan], '0 -120 120 0 0 120'), 0xe0, quarterTurned],
  ['a scan in a form XObject', pdf([inForm, scan]), 0xe0],
  ['a stencil mask', pdf([image(asBits(blots('0', '1')), '/ImageMask true')]), 0xff],
  [
    'the ink layer of a layered scan',
    pdf([image('00'.repeat(4), `${GRAY}/SMask 7 0 R`, 2), image(blots('ff', '00'), GRAY)]),
    0xff
  ]
]

for (const [name, bytes, paper, place = (box: Rect) => box] of CASES)
  test(`${name} loses one word, on one page`, async () => {
    const docs = await startDocuments()
    docs.open('doc', bytes)
    // The different grays within a box. A single value means that the box is all in one tone.
    const grays = (page: number, box: Rect) => {
      const { data } = OPS.render(docs, 'doc', page, { scale: 1, rect: place(box) })
      return [...new Set(data.filter((_, at) => at % 4 === 0))]
    }
    const ink = grays(0, FIRST)
    const canvas = { w: SIDE, h: SIDE, scale: 1 }
    const words = [place(FIRST), { x: 70, y: 100, w: 30, h: 10 }].map(stained)
    const { pictures, places } = await paintOut(docs.get('doc'), 0, words, canvas)
    // Nothing is at the second place: whatever shows there is no image's.
    assert.deepEqual(places, [{ x: 0, y: 0 }, null])
    OPS.putRecognized(docs, 'doc', [{ page: 0, hasHidden: false, text: [], pictures }])
    // Only the first blot on the first page may go. The other page draws the same XObject and must
    // keep its ink, so the new picture can't simply replace the shared one.
    assert.deepEqual([grays(0, FIRST), grays(0, SECOND), grays(1, FIRST)], [[paper], ink, ink])
  })

test('a page that nobody else has open may close before its pictures are written', async () => {
  const docs = await startDocuments()
  docs.open('doc', pdf([scan]))
  const { m } = docs.engine
  // The originals are kept because the replacements below still have to call them.
  const { FPDF_ClosePage: close, FPDFImageObj_GetImageFilter: filterOf } = m
  let isClosed = false
  Object.assign(m, {
    FPDF_ClosePage(page: number) {
      isClosed = true
      close(page)
    },
    FPDFImageObj_GetImageFilter(...args: Parameters<typeof filterOf>) {
      assert.ok(!isClosed, 'an object is read after its page was closed')
      return filterOf(...args)
    }
  })
  const canvas = { w: SIDE, h: SIDE, scale: 1 }
  const { pictures } = await paintOut(docs.get('doc'), 0, [stained(FIRST)], canvas)
  assert.equal(pictures.length, 1)
})

test('a JPEG keeps all its pixels but those round the word', async () => {
  const side = 160
  const box = { x: 40, y: 40, w: 24, h: 16 }
  const holds = (x: number, y: number) => x >= 40 && x < 64 && y >= 40 && y < 56
  // The grain runs from 225 to 235, all within the tolerance for paper, and the word at 20 is far
  // outside it.
  const jpeg = writeJpeg(
    newJpeg(
      side,
      side,
      1,
      Uint8Array.from({ length: side * side }, (_, i) => {
        const [x, y] = [i % side, Math.floor(i / side)]
        return holds(x, y) ? 20 : 225 + ((x * 7 + y * 13) % 11)
      })
    )
  )
  const doc = await PDFDocument.create()
  doc.addPage([side, side]).drawImage(await doc.embedJpg(jpeg), { width: side, height: side })
  const docs = await startDocuments()
  docs.open('doc', await doc.save())
  const tones = () => OPS.render(docs, 'doc', 0, { scale: 1 }).data.filter((_, i) => i % 4 === 0)
  // Rendered from the stored JPEG, so that the loss of its first encoding doesn't count as a
  // change.
  const before = tones()
  const canvas = { w: side, h: side, scale: 1 }
  const word = { letters: pixelsOf(box, side), stain: pixelsOf(box, side) }
  const { pictures } = await paintOut(docs.get('doc'), 0, [word], canvas)
  OPS.putRecognized(docs, 'doc', [{ page: 0, hasHidden: false, text: [], pictures }])
  const after = tones()
  for (const [i, tone] of after.entries()) {
    const [x, y] = [i % side, Math.floor(i / side)]
    // The word covers whole blocks of 8 by 8 pixels. The ring of one block round it is left
    // unchecked, and beyond that each tone must be exactly as before.
    if (holds(x, y)) assert.ok(tone > 200, `${tone} at ${x}, ${y}`)
    else if (x < 32 || x >= 72 || y < 32 || y >= 64) assert.equal(tone, before[i])
  }
})

test(
  'typed and invisible text stand in reading order, with all their glyphs',
  needs('pdftotext'),
  async () => {
    const docs = await startDocuments()
    docs.open('doc', pdf([scan]))
    OPS.addOcrText(docs, 'doc', 0, [{ ...FIRST, text: 'earlier' }])
    const run = { y: 80, font: 'Helvetica', size: 10, sx: 1, angle: 0, color: '#000000' }
    const text = [
      { ...run, x: 5, text: 'one' },
      { x: 40, y: 72, w: 25, h: 10, text: 'two' },
      { ...run, x: 75, text: '“Жук”' }
    ]
    // The earlier invisible word makes this true, and passing it on has that word replaced: it is
    // missing from what is read below.
    const { hasHidden } = OPS.pageWriting(docs, 'doc', 0)
    OPS.putRecognized(docs, 'doc', [{ page: 0, hasHidden, text, fonts: { embed: true } }])
    // With `-raw` the text comes in the order of the content stream, so this shows the order of
    // writing and not just the places on the page.
    const read = judge('pdftotext', '-raw', OPS.save(docs, 'doc', {}), '-')
    assert.deepEqual(read.trim().split(/\s+/), ['one', 'two', '“Жук”'])
    // The word given as a box without a font is invisible, so it isn't among the shown characters.
    assert.equal(
      OPS.pageWriting(docs, 'doc', 0)
        .shown.map(char => char.text)
        .join(''),
      'one“Жук”'
    )
  }
)
