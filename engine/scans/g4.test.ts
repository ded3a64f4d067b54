/*
 * Checks the Group 4 encoder in two ways: tiny bitmaps against known bytes, and whole PDF images
 * that are recoded, saved and drawn by another program, whose pixels must match. Further cases
 * make sure that images which aren't plain black and white, or are drawn in a special way, are
 * left as they are. The PDF tests share one `docs` and open their file under the same id, so each
 * has to open its own before recoding.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFDocument } from '@cantoo/pdf-lib'
import { zlibSync } from 'fflate'
import { judge, judgeBytes, needs } from '../../tests/judges'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { bilevelStream } from './bilevel'
import { encodeG4 } from './g4'

/**
 * The last row shows how the bytes arise: horizontal mode 001, white run of two 0111, black run of
 * two 11, then 1 for the end of the row straight below that of the white row above. The end marker
 * and zero bits up to a full byte follow.
 */
const CODED: [rows: string[], hex: string][] = [
  [['00000000'], '80080080'],
  [['00000000', '00000000'], 'c0040040'],
  [['11111111'], '26a280080080'],
  [['00110000'], '2fc0040040']
]

for (const [rows, hex] of CODED)
  test(`Group 4 of ${rows.join('/')}`, () => {
    const bits = Uint8Array.from(rows.join(''), Number)
    assert.equal(Buffer.from(encodeG4(bits, 8, rows.length)).toString('hex'), hex)
  })

/** Runs of every code in both colours, each row below a white one; then noise, for the other modes. */
function everyCode() {
  // The runs 0 to 63 need each terminating code, and 65, 130, … 4095 bring in each make-up code up
  // to 2560.
  const lengths = Array.from({ length: 64 }, (_, i) => [i, 64 * i + i]).flat()
  const [w, h] = [8400, 2 * lengths.length + 8]
  const bits = new Uint8Array(w * h)
  // `run` white pixels, then `run + 1` black ones. The longest ends at 2 * 4095 + 1 = 8191, within
  // the width of 8400.
  for (const [i, run] of lengths.entries()) bits.fill(1, 2 * i * w + run, 2 * i * w + 2 * run + 1)
  for (let at = (h - 8) * w, seed = 1; at < bits.length; at++) {
    seed = (seed * 48271) % 2147483647
    // About one pixel in five changes colour, so changes often lie near those of the row above.
    bits[at] = seed % 5 ? bits[at - 1] : 1 - bits[at - 1]
  }
  return { w, h, bits }
}

/** A page that an 8-bit gray image fills at one pixel a point. */
async function imagePdf(w: number, h: number, gray: Uint8Array, entries = {}, mask?: number) {
  const doc = await PDFDocument.create()
  const { context } = doc
  const image = (samples: Uint8Array, more: object) =>
    context.register(
      context.stream(zlibSync(samples, { level: 0 }), {
        Subtype: 'Image',
        Width: w,
        Height: h,
        ColorSpace: 'DeviceGray',
        BitsPerComponent: 8,
        Filter: 'FlateDecode',
        ...more
      })
    )
  const SMask = mask === undefined ? mask : image(new Uint8Array(w * h).fill(mask), {})
  const { node } = doc.addPage([w, h])
  const name = node.newXObject('Im', image(gray, { ...entries, SMask }))
  node.addContentStream(context.register(context.stream(`${w} 0 0 ${h} 0 0 cm ${name} Do`)))
  return doc.save()
}

const docs = await startDocuments()

/**
 * Gives the number of images that were replaced; those for which `imageAsG4` gives nothing are
 * skipped.
 */
function recoded(id: string): number {
  const images = OPS.flateImages(docs, id).flatMap(num => {
    const image = OPS.imageAsG4(docs, id, num)
    return image ? [[num, image] as const] : []
  })
  OPS.putG4Images(docs, id, new Map(images))
  return images.length
}

test('every code decodes pixel for pixel, encrypted too', needs('mutool', 'qpdf'), async () => {
  const { w, h, bits } = everyCode()
  const gray = bits.map(bit => (bit ? 0 : 255))
  const plain = await imagePdf(w, h, gray, {}, 255)
  const locked = judgeBytes('qpdf', plain, '--encrypt', '', 'owner', '256', '--', '-')
  for (const file of [plain, locked]) {
    docs.open('a', new Uint8Array(file))
    assert.equal(recoded('a'), 1)
    const saved = docs.get('a').save()
    assert.match(judge('qpdf', '--check', saved), file === plain ? /not encrypted/ : /AESv3/)
    // The input holds image and mask uncompressed, a byte for each pixel. A twentieth of that is
    // less than the image would take at one bit a pixel.
    assert.ok(saved.length < plain.length / 20)
    const drawn = judgeBytes('mutool', 'draw', '-q', '-F', 'pgm', '-o', '-', saved)
    // The PGM header comes first, so the samples are the last `w * h` bytes.
    assert.ok(drawn.subarray(-w * h).equals(gray))
  }
})

/**
 * Pure black and white without a mask, so that in each case below the one thing named is what
 * differs.
 */
const half = Uint8Array.from({ length: 64 * 64 }, (_, i) => (i % 64 < 32 ? 0 : 255))
const LEFT_ALONE: [what: string, gray: Uint8Array, entries?: object, mask?: number][] = [
  ['one gray pixel', half.with(99, 254)],
  ['a Decode array', half, { Decode: [1, 0] }],
  ['a soft mask that is not opaque', half, {}, 254],
  ['a soft mask that hides it', half, {}, 0]
]

for (const [what, gray, entries, mask] of LEFT_ALONE)
  test(`an image with ${what} stays as it is`, async () => {
    docs.open('a', await imagePdf(64, 64, gray, entries, mask))
    assert.equal(recoded('a'), 0)
  })

test('a halftone is stored with Flate, where Group 4 would grow it', () => {
  // The odd width makes this a checkerboard: each change lies a pixel away from one in the row
  // above, which costs three bits where a raw pixel costs one.
  const bits = Uint8Array.from({ length: 201 * 200 }, (_, i) => i % 2)
  assert.equal(bilevelStream(bits, 201, 200).filter, '/FlateDecode')
})
