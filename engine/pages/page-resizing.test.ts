/*
 * Checks that what lies on a page keeps its place when the page is resized, and that cropping,
 * margins and several pages per sheet give the expected sizes and content. Each test builds a
 * small PDF in memory, opens it in the shared docs under the id a, changes it through OPS and
 * reads the result back as annotations, destinations, pixels, sizes or text. As the id is reused,
 * a test has to open its own file before its first operation.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { PDFName, PDFString } from '@cantoo/pdf-lib'
import { FIELD, HIGHLIGHT, INK, LINK } from '../../common/annot-subtypes'
import { makePdf } from '../../tests/pdf'
import type { NewAnnot } from '../annots/annot-creation'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { LinkTarget } from '../types'

const docs = await startDocuments()
after(() => docs.closeAll())

const rect = { origin: { x: 100, y: 200 }, size: { width: 100, height: 40 } }
/**
 * The image of rect after a resize from 600 by 800 to 300 by 400, which scales by 0.5 and needs no
 * offset.
 */
const half = { origin: { x: 50, y: 100 }, size: { width: 50, height: 20 } }
const look = { author: '', contents: '', color: '#ff0000', strokeColor: '#ff0000', opacity: 1 }

test('comments and fields are scaled with their page', async () => {
  for (const rotate of [0, 90]) {
    // The media box is written unrotated, so a quarter turn needs its sides swapped. Both rounds
    // then show a page 600 wide and 800 high and can share the expected values.
    const size: [number, number] = rotate ? [800, 600] : [600, 800]
    docs.open('a', await makePdf([{ size, rotate }]))
    const add = (annot: object) =>
      OPS.createAnnot(docs, 'a', 0, { rect, ...look, ...annot } as NewAnnot)
    add({ type: HIGHLIGHT, segmentRects: [rect] })
    add({
      type: INK,
      inkList: [
        {
          points: [
            { x: 110, y: 210 },
            { x: 190, y: 230 }
          ]
        }
      ],
      strokeWidth: 4
    })
    const box = { ...rect.origin, w: rect.size.width, h: rect.size.height }
    OPS.addFields(docs, 'a', [
      { type: FIELD.TEXT, name: 'f', page: 0, rect: box, look: { size: 12 } }
    ])
    OPS.resizePages(docs, 'a', [0], 300, 400)
    // Saving and reopening makes the assertions below work on the written bytes.
    docs.open('a', docs.get('a').save())
    const [highlight, ink, text] = OPS.annots(docs, 'a', 0)
    assert.deepEqual(highlight.segmentRects, [half])
    assert.deepEqual(ink.inkList, [
      {
        points: [
          { x: 55, y: 105 },
          { x: 95, y: 115 }
        ]
      }
    ])
    assert.equal(ink.strokeWidth, 2)
    assert.deepEqual([text.rect, text.fontSize], [half, 6])
  }
})

test('links, bookmarks and named destinations lead to the same spot', async () => {
  const file = await makePdf([{ size: [600, 800] }], ({ context, catalog }) => {
    const page = catalog.Pages().Kids().get(0)
    // FitH gives a height but no x, so x is still null after the resize while 600 becomes 300.
    const names = context.register(context.obj({ Names: [PDFString.of('n'), [page, 'FitH', 600]] }))
    catalog.set(PDFName.of('Names'), context.obj({ Dests: names }))
  })
  docs.open('a', file)
  const destination = (y: number): LinkTarget => ({
    type: 'destination',
    destination: { pageIndex: 0, zoom: { mode: 1, params: { x: 0, y, zoom: 0 } }, view: [0, y, 0] }
  })
  OPS.setBookmarks(docs, 'a', [{ title: 'b', target: destination(600), children: [] }])
  OPS.createAnnot(docs, 'a', 0, { rect, type: LINK, target: destination(400) } as NewAnnot)
  OPS.resizePages(docs, 'a', [0], 300, 400)
  assert.deepEqual(OPS.bookmarks(docs, 'a')[0].target, destination(300))
  assert.deepEqual(OPS.namedDests(docs, 'a'), [{ name: 'n', page: 0, x: null, y: 300 }])
  const { target } = OPS.annots(docs, 'a', 0)[0]
  assert.equal(target?.type === 'destination' && target.destination.view[1], 200)
})

test('patterns stay aligned with the content, and what was cut off stays hidden', async () => {
  const file = await makePdf([{ size: [200, 200], crop: [0, 0, 100, 200] }], doc => {
    const { context } = doc
    const page = doc.getPage(0)
    // Stripes that are dark on the left half of every 100 points.
    const stripes = {
      Type: 'Pattern',
      PatternType: 1,
      PaintType: 1,
      TilingType: 1,
      BBox: [0, 0, 100, 100]
    }
    const pattern = context.stream('0 g 0 0 50 100 re f', {
      ...stripes,
      XStep: 100,
      YStep: 100,
      Resources: {}
    })
    page.node.normalize()
    page.node.Resources()!.set(PDFName.of('Pattern'), context.obj({ P: context.register(pattern) }))
    page.node.addContentStream(
      context.register(context.stream('/Pattern cs /P scn 0 0 200 200 re f Q Q'))
    )
  })
  docs.open('a', file)
  OPS.resizePages(docs, 'a', [0], 400, 400)
  const { w, data } = OPS.render(docs, 'a', 0, { scale: 1 })
  // The page is 200 points wide now, in the middle of the sheet.
  const grays = [50, 110, 190, 210, 290, 310].map(x => data[(200 * w + x) * 4])
  // The cropped page of 100 by 200 is scaled by 2 and shifted by 100, so it covers x from 100 to
  // 300. Its dark stripe, 0 to 50, lands on 100 to 200; with an unmoved pattern, 190 would be
  // white. The next stripe, from 100, would start at 300, but the crop hid it, so 310 stays white.
  assert.deepEqual(grays, [255, 0, 0, 255, 255, 255])
})

test('margins that are wider than the page leave a strip of it', async () => {
  for (const rotate of [0, 90]) {
    docs.open('a', await makePdf([{ rotate }]))
    // The left and top margins alone ask for more than the page has, yet a strip of 9 by 9 points
    // must remain in either rotation.
    OPS.cropPages(docs, 'a', [0], null, { l: 3600, t: 3600, r: 36, b: 36 })
    const { w, h } = docs.get('a').geo(0)
    assert.deepEqual([w, h], [9, 9])
  }
})

test('margins around a cropped page are blank', async () => {
  docs.open('a', await makePdf([{ text: ['cut off'], crop: [0, 0, 612, 700] }]))
  OPS.addMargins(docs, 'a', [0], { l: 0, t: 80, r: 0, b: 0 })
  assert.equal(docs.get('a').geo(0).h, 780)
  // Null means that no rendered pixel is darker than paper, so the text hidden by the crop has not
  // come back in the 80 points added above it.
  assert.equal(OPS.contentBounds(docs, 'a', 0), null)
})

test('margins cannot make a page larger than other programs open', async () => {
  docs.open('a', await makePdf([{}]))
  // The message is matched so that an unrelated error from so large a number does not pass the
  // test.
  assert.throws(() => OPS.addMargins(docs, 'a', [0], { l: 1e30, t: 0, r: 0, b: 0 }), /200 inches/)
})

test('pages per sheet shows the answers of a form that leaves drawing them to the reader', async () => {
  const bytes = await makePdf([{}], pdf => {
    const { context, catalog } = pdf
    // This appearance holds an empty marked section and draws nothing, so Alice reaches the sheet
    // only if the field is drawn from its V and DA.
    const N = context.register(
      context.stream('/Tx BMC EMC', { Subtype: 'Form', BBox: [0, 0, 99, 20] })
    )
    const [T, V, DA] = ['name', 'Alice', '/F 12 Tf 0 g'].map(PDFString.of)
    const widget = { Subtype: 'Widget', FT: 'Tx', T, V, DA, Rect: [0, 0, 99, 20], AP: { N } }
    const field = context.register(context.obj(widget))
    pdf.getPage(0).node.addAnnot(field)
    const DR = { Font: { F: { Type: 'Font', Subtype: 'Type1', BaseFont: 'Helvetica' } } }
    catalog.set(PDFName.of('AcroForm'), context.obj({ Fields: [field], DR, NeedAppearances: true }))
  })
  docs.open('a', bytes)
  docs.open('sheets', await OPS.nUp(docs, 'a', 792, 612, 2, 1))
  assert.match(OPS.pageText(docs, 'sheets', 0).chars.join(''), /Alice/)
})
