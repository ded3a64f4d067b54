/*
 * Checks which images `OPS.compress` shrinks, to how many pixels, and which it leaves alone. Tests
 * build a small PDF, open it under the id `doc`, compress it at a target resolution, and measure
 * images after saving and reopening. All share one engine, whose JPEG encoder is replaced below,
 * so the sizes come from the resolution rules and not from real encoding. Handlers set on that
 * engine stay in place for later tests.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { degrees, drawImage } from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { makeJpeg, makePng } from '../../tests/picture-files'
import { fileOf, stream } from '../../tests/raw-pdf'
import { readableFile } from '../file/document-edit'
import { Ref } from '../file/pdf-syntax'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { imagesOn } from './images'

const docs = await startDocuments()
after(() => docs.closeAll())
const qualities = new Set<number>()
// Returns a picture of just the requested size, so the measured width is the one that `recompress`
// computed. Its byte length still counts, because a result no smaller than the old stream is
// dropped.
docs.engine.encodePicture = async ({ w, h }, _type, quality) => {
  qualities.add(quality)
  return makeJpeg(w, h)
}

/** Noise, so that it can't be packed. */
const noise = (w: number, h: number, alpha = 255) => {
  // Restarting from the same seed makes the bytes repeatable. The product stays below 2^53, so the
  // remainder is exact.
  let seed = 1
  return makePng(w, h, () => {
    seed = (seed * 48271) % 2147483647
    return [seed & 255, (seed >> 8) & 255, (seed >> 16) & 255, alpha]
  })
}
const UPRIGHT = { rotate: degrees(0), xSkew: degrees(0), ySkew: degrees(0) }
const PNG = 'image/png'
const JPEG = 'image/jpeg'

/** An image shown an inch wide; its pixels after making it fit for a number of pixels an inch. */
const CASES: [string, Uint8Array, string, number, number, number][] = [
  ['an image just too large', noise(160, 80), PNG, 150, 0.85, 150],
  ['one without too many pixels', noise(140, 70), PNG, 150, 0.85, 140],
  ['a JPEG that is nearly right', makeJpeg(160, 80), JPEG, 150, 0.85, 160],
  ['a large JPEG', makeJpeg(400, 200), JPEG, 150, 0.85, 150],
  ['a JPEG that would grow', makeJpeg(160, 80), JPEG, 160, 0.5, 160],
  ['a tiny image', noise(60, 60), PNG, 20, 0.5, 60],
  ['a transparent image', noise(160, 80, 100), PNG, 50, 0.5, 160]
]
// An inch is 72 points, so the pixel width equals the resolution: 160 pixels at a limit of 150
// scale by 150/160 to 150. The nearly right JPEG stays because 160 is within 1.1 × 150 and the
// quality is at least 0.8; the tiny one has 3600 pixels, below the minimum of 4096.
for (const [name, data, mime, ppi, quality, width] of CASES)
  test(`${name} at ${ppi} pixels an inch is ${width} wide`, async () => {
    docs.open('doc', await makePdf([{}]))
    OPS.addImage(docs, 'doc', 0, { data, mime, rect: { x: 50, y: 50, w: 72, h: 36 } })
    docs.open('doc', docs.get('doc').save())
    const before = docs.get('doc').save().length
    await OPS.compress(docs, 'doc', ppi, quality)
    // Measures what was written to the file, not what is held in memory.
    docs.open('doc', docs.get('doc').save())
    assert.equal(imagesOn(docs.get('doc'), 0)[0].px[0], width)
    assert.ok(docs.get('doc').save().length <= before)
  })

// The 400 pixels span 72 points on one page (400 an inch) and 144 on the other (200 an inch). The
// lowest resolution decides, so the scale is 100/200 and both pages get 200 pixels.
test('an image on several pages stays one, as sharp as its largest place needs', async () => {
  const file = await makePdf([{ text: ['One'] }, { text: ['Two'] }], async doc => {
    const image = await doc.embedPng(noise(400, 400))
    doc.getPage(0).drawImage(image, { x: 50, y: 50, width: 72, height: 72 })
    doc.getPage(1).drawImage(image, { x: 50, y: 50, width: 144, height: 144 })
  })
  docs.open('doc', file)
  const steps: number[] = []
  docs.engine.onProgress = ({ progress, done, total }) => steps.push(progress, done, total)
  const result = await OPS.compress(docs, 'doc', 100, 0.5, 1000007)
  // `saved` compares with three raw bytes a pixel, not with the old stream's length.
  assert.deepEqual(result, { images: 1, saved: 400 * 400 * 3 - makeJpeg(200, 200).length })
  assert.deepEqual(steps, [1000007, 1, 1])
  const saved = docs.get('doc').save()
  assert.ok(saved.length < file.length / 10)
  docs.open('doc', saved)
  assert.deepEqual(
    [0, 1].map(page => imagesOn(docs.get('doc'), page)[0].px),
    [
      [200, 200],
      [200, 200]
    ]
  )
  assert.deepEqual(OPS.extractText(docs, 'doc', [0, 1]), ['One', 'Two'])
})

test('an image whose data is damaged stays as it is', async () => {
  const file = await makePdf([{}], pdf => {
    const { context } = pdf
    const entries = { Type: 'XObject', Subtype: 'Image', Width: 400, Height: 400 }
    const pixels = { ColorSpace: 'DeviceRGB', BitsPerComponent: 8, Filter: 'FlateDecode' }
    // These bytes are no valid zlib data, so no pixels are read and the image is skipped instead
    // of being replaced by a wrongly rendered one.
    const image = context.stream(new Uint8Array(90_000).fill(0xef), { ...entries, ...pixels })
    const name = pdf.getPage(0).node.newXObject('Image', context.register(image))
    pdf
      .getPage(0)
      .pushOperators(...drawImage(name, { x: 0, y: 0, width: 72, height: 72, ...UPRIGHT }))
  })
  docs.open('doc', file)
  await OPS.compress(docs, 'doc', 100, 0.5)
  docs.open('doc', docs.get('doc').save())
  assert.deepEqual(imagesOn(docs.get('doc'), 0)[0].px, [400, 400])
})

test('images of a protected document are made smaller, too', async () => {
  docs.open('doc', await makePdf([{}]))
  const rect = { x: 50, y: 50, w: 72, h: 72 }
  OPS.addImage(docs, 'doc', 0, { data: noise(200, 200), mime: PNG, rect })
  OPS.encrypt(docs, 'doc', 'user', 'owner', 4)
  docs.open('doc', docs.get('doc').save(), 'owner')
  await OPS.compress(docs, 'doc', 100, 0.5)
  // Opening with the other password shows that the protection outlasts compression.
  docs.open('doc', docs.get('doc').save(), 'user')
  assert.deepEqual(imagesOn(docs.get('doc'), 0)[0].px, [100, 100])
})

test('a document without images is done at once', async () => {
  docs.open('doc', await makePdf([{}]))
  // With a progress number given, any image in the loop would call this and fail the test.
  docs.engine.onProgress = () => assert.fail()
  assert.deepEqual(await OPS.compress(docs, 'doc', 100, 0.5, 1), { images: 0, saved: 0 })
})

/**
 * One byte for each 8-bit grey sample. A run of one letter can't contain the `EI` that ends inline
 * data.
 */
const SAMPLES = 'x'.repeat(400 * 400)
const INCH = '72 0 0 72 0 0 cm'

/** A page's content and entries; the width of its image of 400 by 400 pixels at 100 pixels an inch. */
const PLACES: [string, string, string, number][] = [
  ['in a form XObject', '2 0 0 2 0 0 cm /F Do', '', 200],
  ['on the page and larger in a form', `q ${INCH} /I Do Q 3 0 0 3 0 0 cm /F Do`, '', 300],
  ['stretched upwards', '72 0 0 216 0 0 cm /I Do', '', 300],
  ['on a page with larger units', `${INCH} /I Do`, '/UserUnit 2', 200],
  ['in a stamp too', `${INCH} /I Do`, '/Annots[<</Rect[0 0 500 500]/AP<</N 6 0 R>>>>]', 400],
  ['inline', `${INCH} BI /W 400/H 400/BPC 8/CS/G ID ${SAMPLES}\nEI`, '', 100]
]
// Tripled in a form, the image spans 216 points, 133.3 pixels an inch, so it keeps 400 × 0.75 =
// 300 pixels. Stretching counts the less sharp direction, and use in an annotation rules out any
// change.
for (const [name, content, entries, width] of PLACES)
  test(`an image ${name} becomes ${width} wide`, async () => {
    const image = '/Subtype/Image/Width 400/Height 400/BitsPerComponent 8/ColorSpace/DeviceGray'
    const xobjects = name === 'inline' ? '' : '/I 5 0 R/F 6 0 R'
    const file = fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Kids[3 0 R]/Count 1>>',
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 500 500]/Contents 4 0 R/Resources<</XObject<<${xobjects}>>>>${entries}>>`,
      stream(content),
      stream(SAMPLES, image),
      stream(`${INCH} /I Do`, '/Subtype/Form/BBox[0 0 72 72]/Resources<</XObject<</I 5 0 R>>>>')
    ])
    docs.open('doc', file)
    await OPS.compress(docs, 'doc', 100, 0.5)
    const saved = readableFile(docs.get(docs.open('doc', docs.get('doc').save()).id))
    // Looks at every object, so an old image left beside its replacement would add a second width.
    const widths = Array.from({ length: saved.end }, (_, num) => saved.dict(new Ref(num)))
    assert.deepEqual(
      widths.flatMap(dict => dict.get('Width') ?? []),
      [String(width)]
    )
  })
