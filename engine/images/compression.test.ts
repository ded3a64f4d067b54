import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { makePdf } from '../../tests/pdf'
import { makeJpeg, makePng } from '../../tests/picture-files'
import { OPS } from '../ops'
import { openHost } from '../testing'

const host = await openHost()
after(() => host.closeAll())
const qualities = new Set<number>()
host.encodePicture = async ({ w, h }, _type, quality) => {
  qualities.add(quality)
  return makeJpeg(w, h)
}

/** Noise, so that it can't be packed. */
const noise = (w: number, h: number, alpha = 255) => {
  let seed = 1
  return makePng(w, h, () => {
    seed = (seed * 48271) % 2147483647
    return [seed & 255, (seed >> 8) & 255, (seed >> 16) & 255, alpha]
  })
}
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
for (const [name, data, mime, ppi, quality, width] of CASES)
  test(`${name} at ${ppi} pixels an inch is ${width} wide`, async () => {
    host.open('doc', await makePdf([{}]))
    OPS.addImage(host, 'doc', 0, { data, mime, rect: { x: 50, y: 50, w: 72, h: 36 } })
    host.open('doc', host.save('doc'))
    const before = host.save('doc').length
    await OPS.compress(host, 'doc', ppi, quality)
    host.open('doc', host.save('doc'))
    assert.equal(OPS.imageList(host, 'doc')[0].px[0], width)
    assert.ok(host.save('doc').length <= before)
  })

test('an image on several pages stays one, as sharp as its largest place needs', async () => {
  const file = await makePdf([{ text: ['One'] }, { text: ['Two'] }], async doc => {
    const image = await doc.embedPng(noise(400, 400))
    doc.getPage(0).drawImage(image, { x: 50, y: 50, width: 72, height: 72 })
    doc.getPage(1).drawImage(image, { x: 50, y: 50, width: 144, height: 144 })
  })
  host.open('doc', file)
  const steps: number[] = []
  host.onProgress = ({ progress, done, total }) => steps.push(progress, done, total)
  const result = await OPS.compress(host, 'doc', 100, 0.5, 1000007)
  assert.deepEqual(result, { images: 2, saved: 400 * 400 * 3 - makeJpeg(200, 200).length })
  assert.deepEqual(steps, [1000007, 1, 2, 1000007, 2, 2])
  const saved = host.save('doc')
  assert.ok(saved.length < file.length / 10)
  host.open('doc', saved)
  assert.deepEqual(
    OPS.imageList(host, 'doc').map(({ px }) => px),
    [
      [200, 200],
      [200, 200]
    ]
  )
  assert.deepEqual(OPS.extractText(host, 'doc', [0, 1]), ['One', 'Two'])
})

test('images of a protected document are made smaller, too', async () => {
  host.open('doc', await makePdf([{}]))
  const rect = { x: 50, y: 50, w: 72, h: 72 }
  OPS.addImage(host, 'doc', 0, { data: noise(200, 200), mime: PNG, rect })
  OPS.encrypt(host, 'doc', 'user', 'owner', 4)
  host.open('doc', host.save('doc'), 'owner')
  await OPS.compress(host, 'doc', 100, 0.5)
  host.open('doc', host.save('doc'), 'user')
  assert.deepEqual(OPS.imageList(host, 'doc')[0].px, [100, 100])
})

test('a document without images is done at once', async () => {
  host.open('doc', await makePdf([{}]))
  host.onProgress = () => assert.fail()
  assert.deepEqual(await OPS.compress(host, 'doc', 100, 0.5, 1), { images: 0, saved: 0 })
})
