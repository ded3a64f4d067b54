/*
 * Checks the grayscale operation by rendering a page before and after it and comparing pixels. The
 * tests share one set of documents and open their files under the same name, so each works on the
 * file it opened last. Between them they cover the many ways a page can paint colour, files that
 * must stay untouched, and a photograph whose grey must follow from its compressed data.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { PDFDict, PDFName, rgb } from '@cantoo/pdf-lib'
import { SQUARE } from '../../common/annot-subtypes'
import { makePdf } from '../../tests/pdf'
import { makeJpeg, makePng } from '../../tests/picture-files'
import { writeJpeg } from '../images/jpeg'
import { newJpeg } from '../images/jpeg-dct'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

const pixels = () => OPS.render(docs, 'doc', 0, { scale: 1, annots: true }).data
/**
 * Counts pixels whose red, green and blue are not all equal; the fourth byte, alpha, plays no
 * part.
 */
const coloured = () => {
  const data = pixels()
  let count = 0
  for (let at = 0; at < data.length; at += 4)
    if (data[at] !== data[at + 1] || data[at] !== data[at + 2]) count++
  return count
}

/**
 * The picture sits at the bottom left of the page, while the rectangle is measured from the top,
 * hence h - 160. At scale 1 each picture pixel is one rendered pixel.
 */
const pixelsOfPhoto = () => {
  const { h } = docs.get('doc').geo(0)
  const rect = { x: 0, y: h - 160, w: 160, h: 160 }
  return OPS.render(docs, 'doc', 0, { scale: 1, rect }).data
}

const RED = rgb(1, 0, 0)
const box = { y: 100, width: 40, height: 40 }

test('whatever a page paints turns grey, comments and fields too', async () => {
  const file = await makePdf([{ text: ['Black'] }], async doc => {
    const { context } = doc
    const page = doc.getPage(0)
    page.drawRectangle({ ...box, x: 50, color: RED })
    // An alpha of 128 makes the picture half see-through, so it is stored with a soft mask.
    page.drawImage(await doc.embedPng(makePng(20, 20, () => [255, 0, 0, 128])), { ...box, x: 100 })
    const axis = { ShadingType: 2, ColorSpace: 'DeviceRGB', Coords: [150, 0, 190, 0] }
    const blend = { FunctionType: 2, Domain: [0, 1], C0: [1, 0, 0], C1: [0, 0, 1], N: 1 }
    // After d0 a glyph sets its own colours, so this blue is in the font and not in the page's
    // content.
    const glyph = context.register(context.stream('1000 0 d0 0 0 1 rg 0 0 700 700 re f'))
    const resources = page.node.normalizedEntries().Resources
    resources.set(PDFName.of('Shading'), context.obj({ Blend: { ...axis, Function: blend } }))
    resources.lookup(PDFName.of('Font'), PDFDict).set(
      PDFName.of('Drawn'),
      context.obj({
        Type: 'Font',
        Subtype: 'Type3',
        FontBBox: [0, 0, 1000, 1000],
        FontMatrix: [0.001, 0, 0, 0.001, 0, 0],
        CharProcs: { a: glyph },
        Encoding: { Differences: [97, 'a'] },
        FirstChar: 97,
        LastChar: 97,
        Widths: [1000]
      })
    )
    // In turn: the blend clipped to a square, the drawn glyph, and an inline picture of one pixel
    // with the bytes 1, 2 and 255, nearly pure blue.
    const operations = [
      'q 150 100 40 40 re W n /Blend sh Q',
      'BT /Drawn 40 Tf 200 100 Td (a) Tj ET',
      'q 40 0 0 40 250 100 cm BI /W 1 /H 1 /CS /RGB /BPC 8 ID \u0001\u0002\u00ff EI Q'
    ]
    page.node.addContentStream(context.register(context.stream(operations.join('\n'))))
    // A field paints through its own appearance, outside the page's content stream.
    const field = doc.getForm().createTextField('name')
    field.setText('Blue')
    field.addToPage(page, { ...box, x: 300, borderColor: RED, backgroundColor: rgb(0.8, 0.9, 1) })
  })
  docs.open('doc', file)
  const rect = { origin: { x: 50, y: 50 }, size: { width: 100, height: 20 } }
  const square = { rect, color: '#ffd966', opacity: 1 }
  OPS.createAnnot(docs, 'doc', 0, { ...square, type: SQUARE, strokeColor: '#d13438' } as never)
  // Proves that the colours really show beforehand, or the later zero would mean nothing. Five
  // squares of 40 by 40, a glyph of 28 by 28 and a comment of 100 by 20 cover about 10,800 pixels.
  assert.ok(coloured() > 7000)
  const { hadColor, kept } = await OPS.grayscale(docs, 'doc')
  assert.deepEqual([hadColor, Math.max(...Object.values(kept)), coloured()], [true, 0, 0])
  const [{ color }] = OPS.annots(docs, 'doc', 0).filter(({ type }) => type === SQUARE)
  // The three pairs of digits must be equal: the comment's stored colour is grey too, not just its
  // drawing.
  assert.match(color!, /^#(..)\1\1$/)
  // Opening the saved bytes again shows that the change reached the file, and a second run then
  // finds no colour left.
  docs.open('doc', docs.get('doc').save())
  assert.equal(coloured(), 0)
  assert.equal((await OPS.grayscale(docs, 'doc')).hadColor, false)
})

test('a grey picture stays as it was stored, and so does a file without colour', async () => {
  const jpeg = makeJpeg(64, 64)
  const file = await makePdf([{ text: ['Black'] }], async doc =>
    doc.getPage(0).drawImage(await doc.embedJpg(jpeg), { ...box, x: 50 })
  )
  docs.open('doc', file)
  // An equal version afterwards shows that a run which finds no colour leaves no edit behind.
  const version = docs.get('doc').version()
  assert.equal((await OPS.grayscale(docs, 'doc')).hadColor, false)
  assert.equal(docs.get('doc').version(), version)
})

test('a colour photograph becomes grey as it was compressed, and no larger', async () => {
  const side = 160
  // Each channel gets a wave of its own frequency, so the colours differ. Values stay between 38
  // and 218, clear of clipping. Index 976 is channel 1 of the pixel at x 5, y 2.
  const pixels = Uint8Array.from({ length: 3 * side * side }, (_, i) => {
    const [x, y] = [Math.floor(i / 3) % side, Math.floor(i / 3 / side)]
    return 128 + 90 * Math.sin((x * (1 + (i % 3)) + y * y) / 40)
  })
  const jpeg = writeJpeg(newJpeg(side, side, 3, pixels, 8))
  const file = await makePdf([{}], async doc =>
    doc.getPage(0).drawImage(await doc.embedJpg(jpeg), { x: 0, y: 0, width: side, height: side })
  )
  docs.open('doc', file)
  const before = pixelsOfPhoto()
  assert.equal((await OPS.grayscale(docs, 'doc')).hadColor, true)
  const after = pixelsOfPhoto()
  for (let at = 0; at < after.length; at += 4) {
    const [r, g, b] = before.subarray(at, at + 3)
    // A viewer cuts off the colours that lie outside red, green and blue.
    if (Math.min(r, g, b) === 0 || Math.max(r, g, b) === 255) continue
    // These are the weights of the brightness component in a JPEG, so grey taken straight from the
    // compressed data must come within 2.5 levels of it.
    const luma = 0.299 * r + 0.587 * g + 0.114 * b
    assert.ok(Math.abs(after[at] - luma) < 2.5, `${after[at]} for ${luma}`)
  }
  assert.ok(docs.get('doc').save({ rewrite: true }).length < file.length)
})
