/*
 * Builds small PDFs, turns some of their pages grey through OPS and judges the outcome by rendered
 * pixels. The tests share one host and the id 'doc', so each opens its own file under that id
 * before anything else. Saving and reopening after a change makes the checked colours come from
 * the written file.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { PDFName, type PDFObject, rgb } from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { makeJpeg, makePng } from '../../tests/picture-files'
import { OPS } from '../ops'
import { openHost } from '../testing'

const host = await openHost()
after(() => host.closeAll())
// JPEGs come out light grey all over.
host.encodePicture = async ({ w, h, data }, type) =>
  type === 'image/jpeg'
    ? makeJpeg(w, h)
    : makePng(w, h, (x, y) => [...data.subarray((y * w + x) * 4, (y * w + x) * 4 + 4)] as never)

const reopen = () => host.open('doc', host.save('doc'))
const colorAt = (page: number, x: number, y: number) => {
  const { w, data } = OPS.render(host, 'doc', page, { scale: 1 })
  return [...data.subarray((y * w + x) * 4, (y * w + x) * 4 + 3)]
}
const RED = [255, 0, 0]
/**
 * Red weighs 0.299 in luminance, and 0.299 × 255 is about 76.
 */
const GRAY_RED = [76, 76, 76]
/** Half of the grey of red on white. */
const PALE = [165, 165, 165]

test('text, shapes and images turn grey, and stay as see-through as they were', async () => {
  const file = await makePdf([{ text: ['Black'] }], doc =>
    doc.getPage(0).drawRectangle({ x: 100, y: 592, width: 50, height: 50, color: rgb(1, 0, 0) })
  )
  host.open('doc', file)
  const add = (x: number, r: number, g: number, b: number, alpha = 255) =>
    OPS.addImage(host, 'doc', 0, {
      data: makePng(20, 20, () => [r, g, b, alpha]),
      mime: 'image/png',
      rect: { x, y: 150, w: 50, h: 50 }
    })
  add(200, 255, 0, 0)
  // At alpha 128 the grey covers half of the white page: (76 + 255) / 2 is about 165. A red of 254
  // still gives 76, but keeps these samples different from the first image's, as stored images are
  // looked up by their data.
  add(300, 254, 0, 0, 128)
  add(400, 90, 90, 90)
  reopen()
  // The rectangle and the two red images count. Black text and the (90, 90, 90) image have no
  // colour to lose.
  assert.equal(await OPS.grayscale(host, 'doc', [0]), 3)
  reopen()
  assert.deepEqual(
    [120, 220, 320, 420].map(x => colorAt(0, x, 175)),
    [GRAY_RED, GRAY_RED, PALE, [90, 90, 90]]
  )
  assert.equal(await OPS.grayscale(host, 'doc', [0]), 0)
})

test('other pages keep their colours, also in an image that they share', async () => {
  const file = await makePdf([{}, {}, {}, {}], async doc => {
    const image = await doc.embedPng(makePng(20, 20, () => [255, 0, 0]))
    for (const page of doc.getPages())
      page.drawImage(image, { x: 100, y: 592, width: 50, height: 50 })
  })
  host.open('doc', file)
  const steps: number[] = []
  host.onProgress = ({ done, total }) => steps.push(done, total)
  // One XObject serves all four pages, yet it counts once for each listed page that shows it.
  // Without a truthy last argument no progress would be reported.
  assert.equal(await OPS.grayscale(host, 'doc', [0, 1, 3], 7), 3)
  assert.deepEqual(steps, [1, 3, 2, 3, 3, 3])
  reopen()
  assert.deepEqual(
    [0, 1, 2, 3].map(page => colorAt(page, 120, 175)),
    [GRAY_RED, GRAY_RED, RED, GRAY_RED]
  )
})

test('form XObjects, patterns and shadings turn grey on that page only', async () => {
  const drawing = await makePdf([{ size: [200, 100] }], doc => {
    const { context } = doc
    const page = doc.getPage(0)
    page.drawRectangle({ width: 50, height: 100, color: rgb(1, 0, 0) })
    // Both ends of the axis have the same colour, so the sampled spot within a stripe doesn't
    // matter.
    const shading = (space: PDFObject, red: number[]) => {
      const change = { FunctionType: 2, Domain: [0, 1], C0: red, C1: red, N: 1 }
      const axis = { Coords: [0, 0, 200, 0], Extend: [true, true] }
      return { ShadingType: 2, ColorSpace: space, ...axis, Function: change }
    }
    const plain = context.obj('DeviceRGB')
    // Tint 1 maps to full magenta and yellow, which is red; tint 0 leaves the paper bare.
    const ink = context.obj([
      'Separation',
      'Red',
      'DeviceCMYK',
      { FunctionType: 2, Domain: [0, 1], C0: [0, 0, 0, 0], C1: [0, 1, 1, 0], N: 1 }
    ])
    const resources = page.node.normalizedEntries().Resources
    resources.set(
      PDFName.of('Pattern'),
      context.obj({
        Plain: { PatternType: 2, Shading: shading(plain, [1, 0, 0]) },
        Ink: { PatternType: 2, Shading: shading(ink, [1]) }
      })
    )
    resources.set(PDFName.of('ColorSpace'), context.obj({ Ink: ink }))
    const fill = (x: number, color: string) => `${color} ${x} 0 50 100 re f`
    // The order matters: the second fill names no colour space and relies on /Pattern still being
    // current, so its /Ink is the pattern. In the third, /Ink is the colour space.
    const fills = [
      fill(50, '/Pattern cs /Plain scn'),
      fill(100, '/Ink scn'),
      fill(150, '/Ink cs 1 scn')
    ]
    page.node.addContentStream(context.register(context.stream(`q ${fills.join(' ')} Q`)))
  })
  host.open('doc', await makePdf([{ size: [200, 100] }, { size: [200, 100] }]))
  await OPS.overlayPdf(host, 'doc', [0, 1], { data: drawing, pick: 'first' })
  reopen()
  const colors = (page: number) => [25, 75, 125, 175].map(x => colorAt(page, x, 50))
  const before = colors(1)
  assert.ok(before.every(([r, g]) => r - g > 100))
  assert.ok((await OPS.grayscale(host, 'doc', [0])) > 0)
  reopen()
  // The tolerance leaves room for the CMYK red, which need not render as exactly (255, 0, 0).
  for (const [r, g, b] of colors(0))
    assert.ok(r === g && g === b && Math.abs(r - 76) < 10, `${r} ${g} ${b}`)
  assert.deepEqual(colors(1), before)
})
