/*
 * Edits pictures through OPS and checks what the page shows, how the object is stored and what
 * remains in the saved file. Most tests start from withPicture, which puts one picture on a fresh
 * page as object 0; those about clipping and shared resources write their own content streams.
 * Some also need pdfimages as an outside judge of the saved bytes.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Matrix } from '../../common/matrix'
import { judge, needs } from '../../tests/judges'
import { makePdf } from '../../tests/pdf'
import { makeJpeg, makePng } from '../../tests/picture-files'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
/** Node has no canvas: PNG is written here, and any JPEG of the size will do. */
docs.engine.encodePicture = async ({ w, h, data }, type) =>
  type === 'image/jpeg'
    ? makeJpeg(w, h)
    : makePng(w, h, (x, y) => [...data.subarray((y * w + x) * 4).slice(0, 4)] as [0, 0, 0, 0])

/** Every pixel tells where it was. */
const GRID = makePng(10, 10, (x, y) => [x * 20, y * 20, 100, 255])
let opened = 0

/**
 * The picture covers 100 to 200 both ways on a page of 300 by 300, so each GRID pixel is 10 points
 * wide, and a cut of 0.1 removes one row or column.
 */
async function withPicture(data = GRID, mime = 'image/png', rotate = 0): Promise<string> {
  const id = `doc${opened++}`
  OPS.open(docs, id, await makePdf([{ size: [300, 300], rotate }]))
  OPS.addImage(docs, id, 0, { data, mime, rect: { x: 100, y: 100, w: 100, h: 100 } })
  return id
}

/**
 * Each matrix maps the square from 100 to 200 onto itself, so one expected box fits them all.
 */
const LIES: [name: string, Matrix, rotate: number][] = [
  ['upright', [1, 0, 0, 1, 0, 0], 0],
  ['mirrored', [-1, 0, 0, 1, 300, 0], 0],
  ['turned right', [0, 1, -1, 0, 300, 0], 0],
  ['turned left on a rotated page', [0, -1, 1, 0, 0, 300], 90]
]

for (const [name, matrix, rotate] of LIES)
  test(`cropping a picture that is ${name} leaves the rest where it was`, async () => {
    const id = await withPicture(GRID, 'image/png', rotate)
    OPS.transformObjects(docs, id, 0, [0], matrix)
    const shown = () => {
      const { w, data } = OPS.render(docs, id, 0, { scale: 1 })
      // The point (165, 145) lies inside the part that is kept and in the middle of a GRID pixel,
      // away from blended edges.
      return [...data.subarray((145 * w + 165) * 4).slice(0, 3)]
    }
    const before = shown()
    await OPS.cropImage(docs, id, 0, 0, { l: 0.3, t: 0.1, r: 0, b: 0.2 })
    const [{ box, px, filter }] = OPS.objects(docs, id, 0)
    // Cuts go by what the page shows: left 100 + 30, top 100 + 10, width 100 - 30 and height 100 -
    // 10 - 20.
    assert.deepEqual(Object.values(box).map(Math.round), [130, 110, 70, 70])
    assert.deepEqual([px, filter], [[7, 7], 'FlateDecode'])
    assert.deepEqual(shown(), before)
  })

test('cut-away pixels leave the file, but not another copy', needs('pdfimages'), async () => {
  const id = await withPicture(makeJpeg(40, 20), 'image/jpeg')
  OPS.duplicateObjects(docs, id, 0, [0], 0, 0, 0)
  const crop = (k: number) => OPS.cropImage(docs, id, 0, k, { l: 0.25, t: 0, r: 0, b: 0 })
  await crop(0)
  assert.deepEqual(
    OPS.objects(docs, id, 0).map(({ px, filter }) => `${px} ${filter}`),
    ['30,20 DCTDecode', '40,20 DCTDecode']
  )
  // Only now does nothing paint the 40 by 20 original any more, so it can be removed.
  await crop(1)
  const saved = OPS.save(docs, id)
  assert.match(judge('pdfimages', '-list', saved), /image +30 +20/)
  // Latin-1 turns each byte into one character, which lets a regular expression search the raw
  // file.
  assert.doesNotMatch(Buffer.from(saved).toString('latin1'), /\/Width 40/)
})

test('the clipping path around a cropped picture stays where it is', async () => {
  const pdf = await makePdf([{ size: [100, 100] }], async doc => {
    const { context } = doc
    const { node } = doc.getPage(0)
    const name = node.newXObject('Im', (await doc.embedPng(GRID)).ref)
    // The clip is set before cm, so it spans 0 to 60 in page units, while the picture fills the
    // page.
    const content = `q 0 0 60 100 re W n 100 0 0 100 0 0 cm ${name} Do Q`
    node.addContentStream(context.register(context.stream(content)))
  })
  OPS.open(docs, 'clipped', pdf)
  await OPS.cropImage(docs, 'clipped', 0, 0, { l: 0.4, t: 0, r: 0, b: 0 })
  const { data } = OPS.render(docs, 'clipped', 0, { scale: 1 })
  // In row 50, x = 35 is cut away, 55 shows GRID's constant blue of 100, and 65 is clipped. If the
  // clip were scaled along with the picture, it would span 40 to 76 and 65 would be painted.
  const blues = [35, 55, 65].map(x => data[(5000 + x) * 4 + 2])
  assert.deepEqual(blues, [255, 100, 255])
})

test('a crop that leaves one pixel is refused', async () => {
  // Of 10 columns, 4.5 rounds to 5 and 5.5 to 6, which leaves one; cropImage demands two.
  const cut = { l: 0.45, t: 0, r: 0.45, b: 0 }
  await assert.rejects(OPS.cropImage(docs, await withPicture(), 0, 0, cut), /leave nothing/)
})

test('brightness and contrast change the colours and keep the alpha', async () => {
  const id = await withPicture(makePng(2, 2, x => [100, 128, 250, x ? 0 : 255]))
  await OPS.adjustImage(docs, id, 0, 0, 20, 50)
  const { data } = OPS.imagePixels(docs, id, 0, 0)!
  // Contrast 50 scales the distance from 128 by 1.5 and brightness 20 adds 51: 100 becomes 137,
  // 128 becomes 179, and 250 would reach 362 but stops at 255. Index 7 is the second pixel's
  // alpha.
  assert.deepEqual([...data.subarray(0, 4), data[7]], [137, 179, 255, 255, 0])
})

/** Two pages with one resource dictionary, of which the first paints the picture. */
const sharing = (second: string) =>
  fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 99 99]/Resources<</XObject<</Im 7 0 R>>>>>>',
    '<</Type/Page/Parent 2 0 R/Contents 5 0 R>>',
    '<</Type/Page/Parent 2 0 R/Contents 6 0 R>>',
    stream('99 0 0 99 0 0 cm /Im Do'),
    stream(second),
    stream(
      'abcdefghijklmnop',
      '/Subtype/Image/Width 4/Height 4/BitsPerComponent 8/ColorSpace/DeviceGray'
    )
  ])

// Both pages inherit the listing of /Im, so only painting it decides whether the original is kept.
for (const [second, stays] of [
  ['', false],
  ['9 0 0 9 0 0 cm /Im Do', true]
] as const)
  test(`a cropped original that shared resources list ${stays ? 'stays for another page' : 'leaves the file'}`, async () => {
    OPS.open(docs, 'sharing', sharing(second))
    // 4 × 0.45 rounds to 2, so the first pixel left is the third sample, "c", whose code is 99.
    await OPS.cropImage(docs, 'sharing', 0, 0, { l: 0.45, t: 0, r: 0, b: 0 })
    const saved = OPS.save(docs, 'sharing')
    assert.equal(/\/Width 4\b/.test(Buffer.from(saved).toString('latin1')), stays)
    OPS.open(docs, 'sharing', saved)
    assert.deepEqual([...OPS.imagePixels(docs, 'sharing', 0, 0)!.data.subarray(0, 3)], [99, 99, 99])
  })

/**
 * These are the colour, component and bit depth columns of pdfimages: black and white alone need
 * one bit, equal channels one byte.
 */
const LOSSLESS: [stored: string, pixel: (x: number) => [number, number, number, number]][] = [
  ['gray 1 1', x => (x % 3 ? [0, 0, 0, 255] : [255, 255, 255, 255])],
  ['gray 1 8', x => [x, x, x, 255]],
  ['rgb 3 8', x => [x, 0, 9, 255]]
]

for (const [stored, pixel] of LOSSLESS)
  test(
    `an opaque picture is cropped into ${stored} without a mask`,
    needs('pdfimages'),
    async () => {
      const id = await withPicture(makePng(10, 10, pixel))
      await OPS.cropImage(docs, id, 0, 0, { l: 0.2, t: 0, r: 0, b: 0 })
      // Two heading lines come first. A soft mask would add a row of its own, so a single row also
      // proves that there is none.
      const rows = judge('pdfimages', '-list', OPS.save(docs, id)).trim().split('\n').slice(2)
      assert.deepEqual(
        rows.map(row => row.trim().split(/ +/).slice(5, 8).join(' ')),
        [stored]
      )
      assert.deepEqual(
        [...OPS.imagePixels(docs, id, 0, 0)!.data.subarray(0, 8)],
        [...pixel(2), ...pixel(3)]
      )
    }
  )
