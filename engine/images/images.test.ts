/*
 * Runs the page operations for pictures, rectangles and placed PDF pages against small PDFs built
 * in memory, and checks what a reader of the page would see. The tests share one set of documents,
 * and each begins by opening a fresh PDF as 'doc', so they don't depend on one another's pages.
 * Results are read back as rendered colours, as object boxes and types, or as the image's own
 * pixels. Several tests save and reopen the document first, so that the written file is judged and
 * not just the state in memory.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { type Color, rgb } from '@cantoo/pdf-lib'
import { apply } from '../../common/matrix'
import { makePdf } from '../../tests/pdf'
import { makeJpeg, makePng } from '../../tests/picture-files'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { Rect } from '../types'
import { uprightMatrix } from './exif-orientation'
import { fileOfImage, imagesOn, withImage } from './images'

const docs = await startDocuments()
after(() => docs.closeAll())

/**
 * Three channels without alpha, the form in which colorsAt returns a pixel.
 */
const RED = [255, 0, 0]
const BLUE = [0, 0, 255]
const WHITE = [255, 255, 255]
const PNG = 'image/png'
const JPEG = 'image/jpeg'
/** Red above blue. */
const FLAG = makePng(20, 10, (_, y) => (y < 5 ? [255, 0, 0] : [0, 0, 255]))
/** Only its left half can be seen. */
const HALF = makePng(20, 10, x => [255, 0, 0, x < 10 ? 255 : 0])

const reopen = () => docs.open('doc', docs.get('doc').save())
const objects = (page = 0) => OPS.objects(docs, 'doc', page)
/** The colours at these points of a page. */
const colorsAt = (page: number, ...points: [number, number][]) => {
  // At scale 1 a point of the page is one pixel, so a rect's coordinates can be used for sampling,
  // with y counted from the top. Pixels are four bytes each, and the fourth is dropped.
  const { w, data } = OPS.render(docs, 'doc', page, { scale: 1 })
  return points.map(([x, y]) => [...data.subarray((y * w + x) * 4, (y * w + x) * 4 + 3)])
}
/**
 * Matrices pass through 32-bit floats, so boxes are compared in whole points.
 */
const rounded = ({ x, y, w, h }: Rect) => [x, y, w, h].map(Math.round)

for (const rotate of [0, 90, 180, 270])
  test(`an image stands upright on a page turned by ${rotate} degrees, and turns to the left`, async () => {
    docs.open('doc', await makePdf([{ rotate, crop: [30, 40, 400, 300] }]))
    const image = { data: FLAG, mime: PNG }
    OPS.addImage(docs, 'doc', 0, { ...image, rect: { x: 20, y: 30, w: 80, h: 40 } })
    OPS.addImage(docs, 'doc', 0, { ...image, rect: { x: 120, y: 30, w: 80, h: 40 }, angle: 90 })
    reopen()
    // The first image covers x 20 to 100 and y 30 to 70, so red gives way to blue at y = 50. The
    // second has its red top at the left, and there the colours meet at x = 160.
    assert.deepEqual(colorsAt(0, [60, 35], [60, 65], [145, 50], [175, 50]), [RED, BLUE, RED, BLUE])
    // Turning keeps the centre of the rect, here (160, 50), and swaps the sides: 80 by 40 becomes
    // 40 by 80, with its corner at (140, 10).
    assert.deepEqual(rounded(objects()[1].box), [140, 10, 40, 80])
  })

test('a photo taken on its side is put upright', async () => {
  docs.open('doc', await makePdf([{}]))
  const jpeg = makeJpeg(20, 10)
  // Its top is at the right: orientation 6, in a TIFF file with one entry.
  const facts = [
    ...Buffer.from('Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0\0')
  ]
  // The Exif segment must follow the start marker directly, so the JPEG's own first two bytes are
  // left out further down. The segment's length counts its two length bytes too, and is small
  // enough for the high byte to be 0.
  const photo = new Uint8Array([
    0xff,
    0xd8,
    0xff,
    0xe1,
    0,
    facts.length + 2,
    ...facts,
    ...jpeg.subarray(2)
  ])
  // The stored top left corner of the unit square ends up at the top right.
  assert.deepEqual(apply(uprightMatrix(photo), 0, 1), [1, 1])
  OPS.addImage(docs, 'doc', 0, { data: photo, mime: JPEG, rect: { x: 50, y: 50, w: 10, h: 20 } })
  const ppi = () => Math.round(imagesOn(docs.get('doc'), 0)[0].ppi)
  // The 20 stored pixels of a row now run along the 20-point side: 20 / (20 / 72) = 72.
  assert.equal(ppi(), 72)
  // The PNG needs no turn, so it takes over the sideways matrix as it is. The photo then adds its
  // own turn to that matrix, and its rows run along the 10-point side: 20 / (10 / 72) = 144.
  OPS.replaceImage(docs, 'doc', 0, 0, FLAG, PNG)
  OPS.replaceImage(docs, 'doc', 0, 0, photo, JPEG)
  // Turned once more: an image that is replaced keeps its place.
  assert.equal(ppi(), 144)
  assert.deepEqual(apply(uprightMatrix(jpeg), 0, 1), [0, 1])
})

const BROKEN: [string, Uint8Array, string][] = [
  ['a PNG', FLAG.subarray(0, 40), PNG],
  ['a JPEG', makeJpeg(20, 10).subarray(0, 40), JPEG],
  ['any kind', new Uint8Array(100), PNG],
  ['the named kind', FLAG, JPEG]
]
for (const [name, data, mime] of BROKEN)
  test(`a file that is no image of ${name} changes nothing`, async () => {
    docs.open('doc', await makePdf([{ text: ['Text'] }]))
    const rect = { x: 0, y: 0, w: 20, h: 10 }
    OPS.addImage(docs, 'doc', 0, { data: FLAG, mime: PNG, rect })
    const message = 'Vellumora could not read that picture.'
    assert.throws(() => OPS.addImage(docs, 'doc', 0, { data, mime, rect }), { message })
    // Object 0 is the text, so the picture is object 1.
    assert.throws(() => OPS.replaceImage(docs, 'doc', 0, 1, data, mime), { message })
    assert.deepEqual(
      objects().map(({ text, px }) => text ?? px),
      ['Text', [20, 10]]
    )
    // The old picture must still be drawn, not merely listed: y = 2 lies in its red upper half.
    assert.deepEqual(colorsAt(0, [10, 2]), [RED])
  })

test('a new image fills the place of the old one', async () => {
  docs.open('doc', await makePdf([{ text: ['Text'] }]))
  const rect = { x: 20, y: 30, w: 80, h: 40 }
  // A square picture in an 80 by 40 rect: the new one must take over this frame, not the shape of
  // the old pixels.
  OPS.addImage(docs, 'doc', 0, { data: makeJpeg(50, 50), mime: JPEG, rect })
  OPS.replaceImage(docs, 'doc', 0, 1, FLAG, PNG)
  reopen()
  assert.deepEqual(
    [rounded(objects()[1].box), objects()[1].px],
    [
      [20, 30, 80, 40],
      [20, 10]
    ]
  )
  assert.deepEqual(colorsAt(0, [60, 35], [60, 65]), [RED, BLUE])
  // Object 0 exists but is text, while object 9 does not exist. Both get the same error.
  assert.throws(() => OPS.replaceImage(docs, 'doc', 0, 0, FLAG, PNG), /That is not a picture/)
  assert.throws(() => OPS.replaceImage(docs, 'doc', 0, 9, FLAG, PNG), /That is not a picture/)
})

test('a JPEG is handed out as the file it is, other images as pixels', async () => {
  docs.open('doc', await makePdf([{ text: ['Text'] }]))
  const jpeg = makeJpeg(20, 10)
  const rect = { x: 50, y: 50, w: 20, h: 10 }
  OPS.addImage(docs, 'doc', 0, { data: jpeg, mime: JPEG, rect })
  OPS.addImage(docs, 'doc', 0, { data: HALF, mime: PNG, rect, opacity: 0.5 })
  reopen()
  const imageFile = (k: number) =>
    withImage(docs.get('doc'), 0, k, (page, image) => fileOfImage(docs.engine, page, image))
  assert.deepEqual(imageFile(1), { jpeg })
  const pixels = OPS.imagePixels(docs, 'doc', 0, 2)!
  assert.deepEqual([pixels.w, pixels.h, pixels.alpha], [20, 10, true])
  // The opacity of 0.5 must not show in the image's own pixels, so the first one has alpha 255.
  // Byte 79 is the alpha of pixel 19, the last of the top row, in the invisible half: 19 * 4 + 3 =
  // 79.
  assert.deepEqual([...pixels.data.subarray(0, 4), pixels.data[79]], [...RED, 255, 0])
  assert.deepEqual([imageFile(0), OPS.imagePixels(docs, 'doc', 0, 9)], [null, null])
})

test('images are listed with their resolution, however they are turned', async () => {
  docs.open('doc', await makePdf([{}, {}]))
  const place = (page: number, angle: number) =>
    OPS.addImage(docs, 'doc', page, {
      data: FLAG,
      mime: PNG,
      rect: { x: 100, y: 100, w: 10, h: 5 },
      angle
    })
  place(0, 0)
  place(1, 90)
  const list = [0, 1]
    .flatMap(page => imagesOn(docs.get('doc'), page))
    .map(({ ppi, ...image }) => [Math.round(ppi), image])
  const image = { k: 0, px: [20, 10], filter: 'FlateDecode' }
  // 20 pixels over 10 points give 20 / (10 / 72) = 144. Measured by its box, the turned image
  // would seem only 5 points wide and come out at 288.
  assert.deepEqual(list, [
    [144, { page: 0, ...image }],
    [144, { page: 1, ...image }]
  ])
})

test('rectangles are filled, outlined and laid under the page', async () => {
  docs.open('doc', await makePdf([{ text: ['Text'], rotate: 90, crop: [30, 40, 400, 300] }]))
  const rect = { x: 20, y: 30, w: 80, h: 40 }
  OPS.addRect(docs, 'doc', 0, { rect, fill: '#ff0000', behind: true })
  OPS.addRect(docs, 'doc', 0, { rect: { ...rect, y: 100 }, stroke: '#0000ff', width: 4 })
  reopen()
  // The order is the drawing order: the rectangle laid behind comes before the text, the other
  // after it. Type 1 is text and type 2 a path.
  assert.deepEqual(
    objects().map(({ type, filled, stroked }) => [type, filled, stroked]),
    [
      [2, true, false],
      [1, undefined, undefined],
      [2, false, true]
    ]
  )
  // Two points just inside opposite corners show that the fill reaches its whole rect. The
  // outlined one stays white in the middle and is blue at its upper edge, y = 100.
  assert.deepEqual(colorsAt(0, [21, 31], [99, 69], [60, 120], [60, 101]), [RED, RED, WHITE, BLUE])
})

// Placed pages

/** A red page and a blue one. */
const SOURCE = await makePdf(Array(2).fill({ size: [100, 200] }), doc => {
  const paint = (page: number, color: Color) =>
    doc.getPage(page).drawRectangle({ width: 100, height: 200, color })
  paint(0, rgb(1, 0, 0))
  paint(1, rgb(0, 0, 1))
})

/**
 * Three target pages meet a source of two. Without a pick, pages are paired one to one, so the
 * third target stays white and the count is 2.
 */
const PICKS: [string | undefined, number, number[][]][] = [
  ['first', 3, [RED, RED, RED]],
  ['repeat', 3, [RED, BLUE, RED]],
  [undefined, 2, [RED, BLUE, WHITE]]
]
for (const [pick, count, colors] of PICKS)
  test(`another PDF is laid over pages, picking ${pick ?? 'page by page'}`, async () => {
    docs.open('doc', await makePdf([{}, {}, {}, {}]))
    assert.equal(await OPS.overlayPdf(docs, 'doc', [1, 2, 3], { data: SOURCE, pick }), count)
    reopen()
    assert.deepEqual(
      [1, 2, 3].map(page => colorsAt(page, [300, 400])[0]),
      colors
    )
  })

/**
 * Turned by 90 degrees, the 300 by 400 page is seen as 400 by 300. The 100 by 200 source is
 * centred at its actual size at ((400 - 100) / 2, (300 - 200) / 2) = (150, 50). Fitted in, it
 * grows by min(4, 1.5) to 150 by 300, which leaves 125 at each side.
 */
const FITS: [string | undefined, number[]][] = [
  ['stretch', [0, 0, 400, 300]],
  ['actual', [150, 50, 100, 200]],
  [undefined, [125, 0, 150, 300]]
]
for (const [fit, box] of FITS)
  test(`a page is placed on a turned one, ${fit ?? 'fitted in'}`, async () => {
    docs.open('doc', await makePdf([{ size: [300, 400], rotate: 90 }]))
    await OPS.overlayPdf(docs, 'doc', [0], { data: SOURCE, fit })
    assert.deepEqual(rounded(objects()[0].box), box)
  })

test('what is no PDF, or has no such page, changes nothing', async () => {
  docs.open('doc', await makePdf([{}]))
  // Returns a function, as assert.throws has to make the call itself.
  const add = (data: Uint8Array, page: number) => () =>
    OPS.addPdfPage(docs, 'doc', 0, { data, page, rect: { x: 0, y: 0, w: 50, h: 100 } })
  assert.throws(add(FLAG, 0), { message: 'That file is not a PDF Vellumora can read.' })
  assert.throws(add(SOURCE, 5), { message: 'Vellumora could not use that PDF page.' })
  docs.open('locked', SOURCE)
  OPS.encrypt(docs, 'locked', 'user', 'owner', 0)
  const locked = docs.get('locked').save()
  assert.throws(add(locked, 0), { code: 'password' })
  const overlay = (password: string) => OPS.overlayPdf(docs, 'doc', [0], { data: locked, password })
  // overlayPdf reports its failure through a promise, hence rejects where addPdfPage is tested
  // with throws.
  await assert.rejects(overlay('wrong'), { code: 'password' })
  // Checked before the right password is used, since that call does add an object.
  assert.deepEqual(objects(), [])
  assert.equal(await overlay('user'), 1)
})
