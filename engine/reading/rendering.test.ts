/*
 * Renders small PDFs built in the tests and checks the pixels that come back: how many there are,
 * what colour they have at chosen points, or whether the picture is white throughout. The tests
 * share one set of open documents and open their file there under the name `doc`, so each has to
 * open its own before it renders. Most files come from `makePdf`; where the order of annotations
 * matters, the objects are written out by hand. Expected colours are exact, so sample points lie
 * well inside the painted areas.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { PDFName, PDFString, rgb } from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { PagePixels, Rect, RenderOptions } from '../types'

const docs = await startDocuments()
after(() => docs.closeAll())

const color = ({ w, data }: PagePixels, x: number, y: number) => [
  ...data.subarray((y * w + x) * 4, (y * w + x) * 4 + 4)
]
/**
 * Blank means opaque white: a transparent picture, whose bytes are 0, does not count as blank.
 */
const isBlank = ({ data }: PagePixels) => data.every(part => part === 255)

/**
 * Sizes are rounded, with a floor of 0.01 for the scale and of one pixel for each side. At scale 0
 * a page of 612 by 792 gives 6.12 by 7.92, so 6 by 8; the corner gives 0.1 by 0.1, which would
 * round to nothing and becomes 1 by 1.
 */
const SIZES: [string, RenderOptions, [number, number]][] = [
  ['a page at 1.5', { scale: 1.5 }, [918, 1188]],
  ['a page at nothing', { scale: 0 }, [6, 8]],
  ['a corner at next to nothing', { scale: 0.01, rect: { x: 0, y: 0, w: 10, h: 10 } }, [1, 1]],
  ['a part of a page', { scale: 2, rect: { x: 10, y: 20, w: 30, h: 40 } }, [60, 80]]
]
for (const [name, options, size] of SIZES)
  test(`the rendering of ${name} is ${size.join(' by ')} pixels`, async () => {
    docs.open('doc', await makePdf([{}]))
    const { w, h, data } = OPS.render(docs, 'doc', 0, options)
    // The length of the buffer, not of the view, shows that the pixels were copied out: a view
    // into PDFium's memory would have the whole heap behind it.
    assert.deepEqual([w, h, data.buffer.byteLength], [...size, size[0] * size[1] * 4])
  })

test('a picture that is too large for the memory is refused', async () => {
  docs.open('doc', await makePdf([{}]))
  // Its size in bytes is little more than 2 ** 32.
  const look = { scale: 1, rect: { x: 0, y: 0, w: 2 ** 15, h: 2 ** 15 + 1 } }
  assert.throws(() => OPS.render(docs, 'doc', 0, look), /no memory left/)
})

for (const rotate of [0, 90, 180, 270])
  test(`a part of a page rotated by ${rotate} degrees is the part as displayed`, async () => {
    // The crop box spans x from 100 to 400 and y from 100 to 500, so the four squares of 20 fill
    // exactly its corners.
    const file = await makePdf([{ rotate, crop: [100, 100, 300, 400] }], doc => {
      const paint = (x: number, y: number, r: number, g: number, b: number) =>
        doc.getPage(0).drawRectangle({ x, y, width: 20, height: 20, color: rgb(r, g, b) })
      paint(100, 480, 1, 0, 0) // top left in the file
      paint(380, 480, 0, 1, 0)
      paint(380, 100, 0, 0, 1)
      paint(100, 100, 0, 0, 0)
    })
    docs.open('doc', file)
    const clockwise = [
      [255, 0, 0, 255],
      [0, 255, 0, 255],
      [0, 0, 255, 255],
      [0, 0, 0, 255]
    ]
    const { w, h } = docs.get('doc').geo(0)
    const corner = (x: number, y: number) =>
      color(OPS.render(docs, 'doc', 0, { scale: 1, rect: { x, y, w: 20, h: 20 } }), 10, 10)
    const seen = [corner(0, 0), corner(w - 20, 0), corner(w - 20, h - 20), corner(0, h - 20)]
    const turns = rotate / 90
    // Turning the page clockwise moves the last colours to the front. At 90 degrees `turns` is 1,
    // and the black square from the bottom left is seen at the top left, followed by red, green
    // and blue.
    assert.deepEqual(seen, [...clockwise.slice(4 - turns), ...clockwise.slice(0, 4 - turns)])
  })

test('text can be left out of one rendering', async () => {
  docs.open('doc', await makePdf([{ text: ['Text'] }]))
  assert.equal(isBlank(OPS.render(docs, 'doc', 0, { scale: 1, hideText: true })), true)
  // Rendering again after the hidden one shows that the text objects, switched off on the page
  // itself, were switched on again.
  assert.equal(isBlank(OPS.render(docs, 'doc', 0, { scale: 1 })), false)
})

test('Japanese text is drawn although its font is not embedded', async () => {
  const file = await makePdf([{ size: [60, 40] }], doc => {
    const { context } = doc
    const page = doc.getPage(0)
    const ordering = { Registry: PDFString.of('Adobe'), Ordering: PDFString.of('Japan1') }
    const descendant = {
      Type: 'Font',
      Subtype: 'CIDFontType0',
      BaseFont: 'Ryumin-Light',
      CIDSystemInfo: { ...ordering, Supplement: 2 }
    }
    const font = {
      Type: 'Font',
      Subtype: 'Type0',
      BaseFont: 'Ryumin-Light',
      Encoding: 'UniJIS-UTF16-H',
      DescendantFonts: [context.register(context.obj(descendant))]
    }
    page.node.setFontDictionary(PDFName.of('F1'), context.register(context.obj(font)))
    // With this encoding the string holds UTF-16 codes, and 65E5 is the one of 日, which the text
    // check below expects.
    const content = context.flateStream('BT /F1 24 Tf 10 10 Td <65E5> Tj ET')
    page.node.addContentStream(context.register(content))
  })
  docs.open('doc', file)
  assert.equal(isBlank(OPS.render(docs, 'doc', 0, { scale: 1 })), false)
  assert.equal(OPS.pageText(docs, 'doc', 0).chars[0], '日')
})

test('form fields are drawn unless switched off', async () => {
  const file = await makePdf([{}], doc => {
    const field = doc.getForm().createTextField('name')
    field.setText('Value')
    field.addToPage(doc.getPage(0), { x: 50, y: 50, width: 100, height: 20 })
  })
  docs.open('doc', file)
  assert.equal(isBlank(OPS.render(docs, 'doc', 0, { scale: 1 })), false)
  assert.equal(isBlank(OPS.render(docs, 'doc', 0, { scale: 1, forms: false })), true)
})

test('a rendering may start transparent, and a grey one has no colours', async () => {
  const file = await makePdf([{ size: [20, 20] }], doc => {
    doc.getPage(0).drawRectangle({ x: 10, y: 0, width: 10, height: 20, color: rgb(1, 0, 0) })
  })
  docs.open('doc', file)
  const clear = OPS.render(docs, 'doc', 0, { scale: 1, transparent: true })
  assert.deepEqual(
    [color(clear, 2, 2), color(clear, 15, 2)],
    [
      [0, 0, 0, 0],
      [255, 0, 0, 255]
    ]
  )
  // Handing the raw pixels back in place of an encoded image lets the grey values be read
  // directly. The replacement stays on the shared engine for the tests that follow.
  docs.engine.encodePicture = async picture => picture.data
  const { data } = await OPS.encodePage(docs, 'doc', 0, { scale: 1, gray: true })
  // Red alone gives 299 * 255 / 1000 = 76.2, rounded to 76 in all three channels; alpha is left as
  // it was.
  assert.deepEqual(color({ w: 20, h: 20, data }, 15, 2), [76, 76, 76, 255])
})

test('an upright note on a rotated page is drawn where it is shown', async () => {
  docs.open('doc', await makePdf([{ rotate: 90 }]))
  const rect = { origin: { x: 40, y: 50 }, size: { width: 20, height: 24 } }
  OPS.createAnnot(docs, 'doc', 0, { type: 1, rect })
  // Counts bytes below 255, not pixels, so one dark pixel can add three. Without a rectangle it
  // counts over the whole page.
  const inked = (rect?: Rect) =>
    OPS.render(docs, 'doc', 0, { scale: 1, annots: true, rect }).data.filter(part => part < 255)
      .length
  const shown = inked({ x: 40, y: 50, w: 20, h: 24 })
  assert.ok(shown > 100)
  // Its edge may touch a pixel beside it.
  assert.ok(inked() < shown + 20)
})

for (const turned of [0, 90])
  test(`what was put on a form field later shows on top of it, on a page turned by ${turned}`, () => {
    // The form numbers are object numbers, which follow from the position in the list below: 5 is
    // yellow, 6 red and 7 blue.
    const cover = (x: number, form: number) => `/Rect[${x} 0 ${x + 30} 30]/F 4/AP<</N ${form} 0 R>>`
    const fill = (colour: string) =>
      stream(`${colour} rg 0 0 1 1 re f`, '/Subtype/Form/BBox[0 0 1 1]')
    const field = `<</Subtype/Widget/FT/Tx/T(a)${cover(0, 5)}>>`
    docs.open(
      'doc',
      fileOf([
        '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>',
        '<</Type/Pages/Count 1/Kids[3 0 R]>>',
        `<</Type/Page/Parent 2 0 R/MediaBox[0 0 60 30]/Rotate ${turned}/Annots[<</Subtype/Stamp${cover(0, 6)}>>4 0 R<</Subtype/Stamp${cover(15, 7)}>>]>>`,
        field,
        fill('1 1 0'),
        fill('1 0 0'),
        fill('0 0 1')
      ])
    )
    const image = OPS.render(docs, 'doc', 0, { scale: 1, annots: true })
    // On the turned page the file's x axis runs downwards, so the same points are read with the
    // coordinates swapped.
    const seen = [5, 20, 40].map(x =>
      color(image, ...((turned ? [15, x] : [x, 15]) as [number, number]))
        .slice(0, 3)
        .join()
    )
    // At 5 the field covers the red stamp listed before it, at 20 the blue stamp listed after it
    // covers the field, and at 40 there is only the blue stamp.
    assert.deepEqual(seen, ['255,255,0', '0,0,255', '0,0,255'])
  })
