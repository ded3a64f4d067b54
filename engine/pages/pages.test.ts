/*
 * Runs the page operations of OPS on small PDFs built in memory and compares pages, labels,
 * fields, annotations and pixels with what is expected. Many checks save the document and open the
 * result again, so they judge what the file says and not just what the open document holds. The
 * tests share one set of open documents and reuse the id 'a', which works because the runner takes
 * them in turn and each opens a file of its own first. Tables of rows drive the cases that differ
 * only in the operation and its result.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import {
  concatTransformationMatrix,
  decodePDFRawStream,
  drawObject,
  PDFDocument,
  PDFName,
  PDFRawStream,
  popGraphicsState,
  pushGraphicsState,
  rgb
} from '@cantoo/pdf-lib'
import { makePdf, type TestPage } from '../../tests/pdf'
import type { OpenDocuments } from '../open-documents'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { BookmarkNode } from '../types'

const docs = await startDocuments()
after(() => docs.closeAll())

/**
 * Makes one page per character, so 'ABCD' is four pages and an order of pages can be compared as a
 * string. The options in `page` apply to all of them.
 */
const named = (names: string, page: TestPage = {}) =>
  makePdf([...names].map(name => ({ text: [name], ...page })))

/** The first letters of a saved file's pages, and their sizes and rotations. */
function saved(file = docs.get('a').save()) {
  // The file is opened under an id of its own, which leaves 'a' open for further changes by the
  // same test.
  docs.open('saved', file)
  const { pages } = docs.get('saved').info()
  // A page without text gives '-', so blank pages and empty parts keep their place in the string.
  // Sizes are those of the page as displayed, and `rot` counts quarter turns: a 300 by 400 page
  // turned by 90 degrees reads '400x300/1'.
  return {
    names: OPS.extractText(
      docs,
      'saved',
      pages.map((_, page) => page)
    )
      .map(text => text.trim().charAt(0) || '-')
      .join(''),
    frames: pages.map(({ w, h, rot }) => `${Math.round(w)}x${Math.round(h)}/${rot}`)
  }
}

type Change = (docs: OpenDocuments) => unknown

/**
 * Page indexes start at 0. Deleting ignores repeated and impossible indexes, while duplicating
 * counts repeats: [2, 0, 0] gives A two copies and C one, each next to its original. In a new
 * order, entry i is the old index of the page that comes to place i, so [2, 0, 3, 1] gives CADB.
 * Splitting into two columns leaves the letter in the left part, and the right part reads '-'.
 */
const ORDERS: [string, Change, string][] = [
  ['deleting', h => OPS.deletePages(h, 'a', [1, 1, 99, -1]), 'ACD'],
  ['reordering', h => OPS.reorderPages(h, 'a', [2, 0, 3, 1]), 'CADB'],
  ['blank pages', h => OPS.insertBlank(h, 'a', 0, 100, 200, 2), '--ABCD'],
  ['duplicating', h => OPS.duplicatePages(h, 'a', [2, 0, 0]), 'AAABCCD'],
  ['splitting', h => OPS.splitPages(h, 'a', [0, 2], 2, 1), 'A-BC-D'],
  ['splitting into one', h => OPS.splitPages(h, 'a', [0, 2], 1, 1), 'ABCD']
]

for (const [name, change, pages] of ORDERS)
  test(`${name} gives the pages ${pages}`, async () => {
    docs.open('a', await named('ABCD'))
    // Some operations return a promise, such as splitting, and others finish at once; awaiting
    // suits both.
    await change(docs)
    assert.equal(saved().names, pages)
  })

test('pages keep what they inherit wherever they go', async () => {
  const file = await named('AB', { size: [300, 400] })
  const doc = await PDFDocument.load(file)
  const { context, catalog } = doc
  const root = catalog.Pages()
  // `get` returns the reference itself, where `Pages()` returns the dictionary behind it. The new
  // nodes need the reference as their Parent.
  const rootRef = catalog.get(PDFName.of('Pages'))!
  // Each page gets a node of its own above it, which states all that a page can inherit.
  const nodes = doc.getPages().map((page, index) => {
    const node = context.obj({ Type: 'Pages', Parent: rootRef, Count: 1, Kids: [page.ref] })
    for (const key of ['MediaBox', 'Resources'].map(name => PDFName.of(name))) {
      // The entry moves up from the page to its node, so the page has it by inheritance alone. An
      // operation that takes the page out of its node without copying the entry down would lose
      // the size or the text.
      node.set(key, page.node.get(key)!)
      page.node.delete(key)
    }
    // Only A's node is turned, which shows whether a page takes its own node's rotation along or
    // picks up that of a neighbour.
    if (!index) node.set(PDFName.of('Rotate'), context.obj(90))
    const ref = context.register(node)
    page.node.set(PDFName.of('Parent'), ref)
    return ref
  })
  // The Count of the root can stay, since it counts pages and not nodes: there are still two.
  root.set(PDFName.of('Kids'), context.obj(nodes))
  docs.open('a', await doc.save())
  OPS.reorderPages(docs, 'a', [1, 0])
  OPS.insertBlank(docs, 'a', 2, 50, 60)
  assert.deepEqual(saved(), { names: 'BA-', frames: ['300x400/0', '400x300/1', '50x60/0'] })
})

test('pages are copied from and into other PDFs', async () => {
  docs.open('a', await named('AB'))
  const other = await named('XYZ')
  assert.equal(OPS.sourcePageCount(docs, other), 3)
  // The source pages come in the order asked for, repeats included: Z, X and Z go in at index 1,
  // between A and B.
  assert.equal(OPS.importPages(docs, 'a', other, 1, [2, 0, 2]), 3)
  assert.equal(saved().names, 'AZXZB')
  // Without a list the whole source is imported. The document then reads AZXZBXYZ, so extracting
  // [7, 0] gives its last page and then its first: ZA.
  assert.equal(OPS.importPages(docs, 'a', other, 5), 3)
  assert.equal(saved(OPS.extractPages(docs, 'a', [7, 0])).names, 'ZA')
})

test('pages of another PDF come into the places of those that they replace', async () => {
  const other = await named('WXYZ')
  // Source pages pair with replaced pages in the order of the lists, not of the document: [3, 1]
  // puts W in place 3 and X in place 1. Surplus source pages follow the last one placed, as Y
  // follows X in AWCXYE. Replaced pages without a partner go, so [0, 1, 4] with Y alone leaves
  // YCD.
  for (const [pages, source, names] of [
    [[1, 3], [0, 1], 'AWCXE'],
    [[3, 1], [0, 1], 'AXCWE'],
    [[1, 3], [0, 1, 2], 'AWCXYE'],
    [[0, 1, 4], [2], 'YCD']
  ] as const) {
    docs.open('a', await named('ABCDE'))
    OPS.replacePages(docs, 'a', [...pages], other, [...source])
    assert.equal(saved().names, names)
  }
})

const frame = { size: [200, 300] as [number, number] }
const margins = { l: 0, t: 36, r: 0, b: 0 }
/**
 * Sizes, crops and margins are those of the displayed page. Turns are counted in quarters and wrap
 * round: 270 degrees is 3, and 5 more make 8, which is 0 again. Margins that would use up the
 * whole width leave 9 points of it. A crop box larger than the sheet counts only as far as the
 * sheet goes: 200 wide and 100 high, plus the margin of 36, gives 200x136.
 */
const FRAMES: [string, TestPage, Change, string][] = [
  ['turned back', frame, h => OPS.rotatePages(h, 'a', [0], -1), '300x200/3'],
  ['turned on', { ...frame, rotate: 270 }, h => OPS.rotatePages(h, 'a', [0], 5), '200x300/0'],
  [
    'cropped',
    { ...frame, rotate: 90 },
    h => OPS.cropPages(h, 'a', [0], { x: 10, y: 20, w: 30, h: 40 }),
    '30x40/1'
  ],
  [
    'cropped by too much',
    frame,
    h => OPS.cropPages(h, 'a', [0], null, { l: 150, t: 0, r: 150, b: 0 }),
    '9x300/0'
  ],
  [
    'uncropped',
    { ...frame, crop: [10, 10, 50, 50] },
    h => OPS.uncropPages(h, 'a', [0]),
    '200x300/0'
  ],
  [
    'on another sheet',
    { ...frame, rotate: 90 },
    h => OPS.resizePages(h, 'a', [0], 612, 792),
    '612x792/1'
  ],
  [
    'with a margin',
    { ...frame, rotate: 90 },
    h => OPS.addMargins(h, 'a', [0], margins),
    '300x236/1'
  ],
  [
    'with a margin and a crop box that is too large',
    { ...frame, crop: [-500, 100, 1000, 100] },
    h => OPS.addMargins(h, 'a', [0], margins),
    '200x136/0'
  ]
]

for (const [name, page, change, expected] of FRAMES)
  test(`a page ${name} is ${expected}`, async () => {
    docs.open('a', await named('A', page))
    change(docs)
    assert.deepEqual(saved().frames, [expected])
  })

test('a crop shows the part that was asked for, on any page', async () => {
  // The crop box starts away from the origin, so a conversion that forgets its offset or the
  // rotation shows up as a shifted or resized result.
  for (const rotate of [0, 90, 180, 270]) {
    docs.open('a', await named('A', { size: [300, 400], crop: [20, 30, 250, 350], rotate }))
    const bounds = OPS.contentBounds(docs, 'a', 0)!
    OPS.cropPages(docs, 'a', [0], bounds)
    const { x, y, w, h } = OPS.contentBounds(docs, 'a', 0)!
    // Once the page is cropped to its content, the content has to start at the new corner and keep
    // its size. The tolerances leave room for measuring in whole pixels.
    assert.ok(x < 1.5 && y < 1.5, `${rotate}: ${x}, ${y}`)
    assert.ok(Math.abs(w - bounds.w) < 2 && Math.abs(h - bounds.h) < 2, `${rotate}: ${w}, ${h}`)
  }
})

test('the margins of a page box are those of the page as it is displayed', async () => {
  docs.open('a', await named('A', { size: [200, 300], rotate: 90 }))
  OPS.setPageBox(docs, 'a', [0], 'trim', { l: 1, t: 2, r: 3, b: 4 })
  const page = (await PDFDocument.load(docs.get('a').save())).getPage(0)
  // With a quarter turn clockwise, the displayed top is the left side of the unturned page and the
  // displayed left is its bottom. So x is t = 2 and y is l = 1, the width is 200 - 2 - 4 = 194 and
  // the height 300 - 1 - 3 = 296.
  assert.deepEqual(page.getTrimBox(), { x: 2, y: 1, width: 194, height: 296 })
  assert.equal(page.node.BleedBox(), undefined)
})

test('a blank page measures as nothing', async () => {
  docs.open('a', await makePdf([{}]))
  const { tones, ...stats } = OPS.pageStats(docs, 'a', 0)
  assert.deepEqual(stats, { ink: 0, chars: 0, textHash: 0, w: 612, h: 792 })
  // Checks the length and the set of distinct values together: 768 tones, all of them 255.
  assert.deepEqual([tones.length, ...new Set(tones)], [768, 255])
  assert.equal(OPS.contentBounds(docs, 'a', 0), null)
})

test('sheets hold several pages, booklets in folding order', async () => {
  docs.open('a', await named('ABCDE'))
  // Four pages fit on a sheet, so the first holds A to D and the second E alone. `saved` reports
  // only the first letter of each.
  const sheets = saved(await OPS.nUp(docs, 'a', 792, 612, 2, 2))
  assert.deepEqual(sheets, { names: 'AE', frames: ['792x612/0', '792x612/0'] })
  const sides = async (rightToLeft: boolean) => {
    docs.open('b', await OPS.booklet(docs, 'a', 792, 612, rightToLeft))
    return OPS.extractText(docs, 'b', [0, 1, 2, 3]).map(text => text.replace(/\s+/g, ''))
  }
  // Five pages are filled up to eight, which is two sheets with four sides. The sides pair 8 with
  // 1, 2 with 7, 6 with 3 and 4 with 5; pages 6 to 8 are blank, so only the last side shows two
  // letters. Reading from right to left swaps the halves of a side, hence ED.
  assert.deepEqual(await sides(false), ['A', 'B', 'C', 'DE'])
  assert.deepEqual(await sides(true), ['A', 'B', 'C', 'ED'])
})

test('laying out a booklet can be cancelled', async t => {
  docs.open('a', await named('ABCDE'))
  let nowMs = 0
  // Each look at the clock finds a whole second gone, so the outcome does not depend on how fast
  // the machine is. The mock belongs to this test's context and is undone when the test ends.
  t.mock.method(performance, 'now', () => (nowMs += 1000))
  // The promise is deliberately not awaited here: the work has to be under way when `stopWork` is
  // called.
  const booklet = OPS.booklet(docs, 'a', 792, 612, false)
  OPS.stopWork(docs, 'a')
  await assert.rejects(booklet, { code: 'cancelled' })
})

/**
 * The file starts out as i ii iii 1 2. An inserted page joins the section before it, or the first
 * section when it goes in front. Moving pages leaves the labels with their positions, so the last
 * page turns from 2 into i when it comes first.
 */
const LABELS: [string, Change, string][] = [
  ['deleting', h => OPS.deletePages(h, 'a', [1, 2]), 'i 1 2'],
  ['deleting a section', h => OPS.deletePages(h, 'a', [0, 1, 2]), '1 2'],
  ['inserting', h => OPS.insertBlank(h, 'a', 3, 9, 9), 'i ii iii iv 1 2'],
  ['inserting in front', h => OPS.insertBlank(h, 'a', 0, 9, 9), 'i ii iii iv 1 2'],
  ['duplicating', h => OPS.duplicatePages(h, 'a', [3]), 'i ii iii 1 2 3'],
  ['moving', h => OPS.reorderPages(h, 'a', [4, 0, 1, 2, 3]), 'i ii iii 1 2']
]

for (const [name, change, labels] of LABELS)
  test(`${name} gives the page labels ${labels}`, async () => {
    // Nums alternates the index at which a section starts with its style: roman numerals from page
    // 0, decimal ones from page 3.
    const sections = { Nums: [0, { S: 'r' }, 3, { S: 'D' }] as never }
    const file = await makePdf([{}, {}, {}, {}, {}], ({ context, catalog }) =>
      catalog.set(PDFName.of('PageLabels'), context.obj(sections))
    )
    docs.open('a', file)
    change(docs)
    assert.equal(
      docs
        .get('a')
        .info()
        .pages.map(({ label }) => label)
        .join(' '),
      labels
    )
  })

test('sheets show annotations and field values as they are displayed', async () => {
  const file = await makePdf([{ size: [200, 100], rotate: 90 }], doc => {
    const [page] = doc.getPages()
    // A highlight that has no appearance stream.
    const quads = [10, 90, 50, 90, 10, 70, 50, 70]
    const common = { Type: 'Annot', Subtype: 'Highlight', C: [1, 0, 0], Rect: [10, 70, 50, 90] }
    page.node.addAnnot(doc.context.register(doc.context.obj({ ...common, QuadPoints: quads })))
    const field = doc.getForm().createTextField('f')
    field.addToPage(page, {
      x: 100,
      y: 10,
      width: 50,
      height: 20,
      borderWidth: 0,
      backgroundColor: rgb(0, 0, 1)
    })
  })
  docs.open('a', file)
  const colors = (id: string, x: number, y: number) =>
    [...OPS.render(docs, id, 0, { scale: 1, annots: true, rect: { x, y, w: 1, h: 1 } }).data].slice(
      0,
      3
    )
  // The page is displayed 100 wide and 200 high, which is exactly one of the two columns of this
  // sheet. It is therefore neither scaled nor moved, and the same coordinates can be compared in
  // both documents.
  docs.open('b', await OPS.nUp(docs, 'a', 200, 200, 2, 1))
  // After the turn, the distance from the left is the old y and the distance from the top is the
  // old x. So (80, 30) lies in the highlight, (20, 125) in the field, and (50, 60) on bare paper.
  for (const [x, y] of [
    [80, 30],
    [20, 125],
    [50, 60]
  ])
    assert.deepEqual(colors('b', x, y), colors('a', x, y), `${x}, ${y}`)
  // Without this, the comparison would also pass if neither document drew the highlight.
  assert.notDeepEqual(colors('b', 80, 30), [255, 255, 255])
})

test('fields and comments go with their part of a split page, labels with the first', async () => {
  const file = await makePdf([{ size: [400, 300], rotate: 90 }, {}], doc => {
    const [page] = doc.getPages()
    // The page is turned, so what is called y here is passed as the field's x. The cut at half the
    // displayed height is x = 200, with one field on each side.
    for (const [name, y] of [
      ['top', 10],
      ['bottom', 250]
    ] as const)
      doc.getForm().createTextField(name).addToPage(page, { x: y, y: 20, width: 50, height: 20 })
    // Reaches from 150 to 300 across the cut at 200, so both parts get it. With its field, each
    // part then has two annotations.
    const line = { Type: 'Annot', Subtype: 'Square', Rect: [150, 100, 300, 200] }
    page.node.addAnnot(doc.context.register(doc.context.obj(line)))
    const labels = [0, { S: 'r' }, 1, { S: 'D' }]
    doc.catalog.set(PDFName.of('PageLabels'), doc.context.obj({ Nums: labels as never }))
  })
  docs.open('a', file)
  await OPS.splitPages(docs, 'a', [0], 1, 2)
  docs.open('a', docs.get('a').save())
  const names = (page: number) => OPS.pageFields(docs, 'a', page).map(({ field }) => field.name)
  assert.deepEqual([names(0), names(1)], [['top'], ['bottom']])
  assert.deepEqual(
    [0, 1].map(page => OPS.annots(docs, 'a', page).length),
    [2, 2]
  )
  assert.deepEqual(
    docs
      .get('a')
      .info()
      .pages.map(({ label }) => label),
    ['i', 'ii', '1']
  )
})

test('the answer in a field that a split page is cut through shows in both parts', async () => {
  const file = await makePdf([{ size: [400, 200] }], doc => {
    const [page] = doc.getPages()
    const field = doc.getForm().createTextField('name')
    // The cut is at x = 200, so the field has 80 points on the left and 120 on the right.
    field.addToPage(page, { x: 120, y: 100, width: 200, height: 20, borderWidth: 0 })
    // The right part has more of the field, and the left one its answer.
    field.setText('Oak Lane')
    const box = doc.getForm().createCheckBox('yes')
    // Eight points of the box lie left of the cut and four right of it. It is expected in the left
    // part alone, unlike the text field, which appears in both.
    box.addToPage(page, { x: 192, y: 40, width: 12, height: 12, borderWidth: 0 })
  })
  docs.open('a', file)
  await OPS.splitPages(docs, 'a', [0], 2, 1)
  docs.open('a', docs.get('a').save())
  const names = (page: number) => OPS.pageFields(docs, 'a', page).map(({ field }) => field.name)
  assert.deepEqual([names(0), names(1)], [['name', 'yes'], ['name']])
  const isInked = (page: number) => {
    const { data } = OPS.render(docs, 'a', page, { scale: 1, annots: true, forms: true })
    // Looks at the red value of each pixel, the first of four bytes, and takes anything below 100
    // for ink.
    return data.some((value, i) => i % 4 === 0 && value < 100)
  }
  assert.ok(isInked(0))
  // It is one field, whose answer changes in both.
  OPS.fillFields(docs, 'a', new Map([['name', '']]))
  assert.ok(!isInked(0))
})

test('bookmarks lead to the part of a split page that has their place', async () => {
  docs.open('a', await makePdf([{ size: [400, 200] }, { size: [400, 200] }]))
  const bookmark = (pageIndex: number, x: number): BookmarkNode => {
    const zoom = { mode: 1, params: { x, y: 150, zoom: 0 } }
    const destination = { pageIndex, zoom, view: [x, 150, 0] }
    return { title: '', target: { type: 'destination', destination }, children: [] }
  }
  OPS.setBookmarks(docs, 'a', [bookmark(0, 20), bookmark(0, 200), bookmark(1, 390)])
  await OPS.splitPages(docs, 'a', [0, 1], 2, 1)
  // A place exactly on the cut, x = 200, belongs to the right part. The second page has become
  // pages 2 and 3, so its bookmark at 390 leads to 3. The coordinates themselves do not change,
  // because the parts keep the coordinate system of the whole page.
  assert.deepEqual(OPS.bookmarks(docs, 'a'), [bookmark(0, 20), bookmark(1, 200), bookmark(3, 390)])
})

test('the fold of a spread is found by its shadow or by the gap between texts', async () => {
  const file = await makePdf([{ size: [800, 500] }, { size: [800, 500] }], doc => {
    const [shadow, gap] = doc.getPages()
    for (const page of [shadow, gap])
      for (let y = 50; y < 450; y += 20) {
        page.drawText('Some words of a book that fill the page on its left', { x: 40, y, size: 13 })
        page.drawText('Some words of a book that fill the page on right', { x: 470, y, size: 13 })
      }
    // Twelve faint strips lie on top of each other, each two points narrower than the last and all
    // centred on x = 396, so the shadow is darkest there.
    for (let i = 0; i < 12; i++)
      shadow.drawRectangle({ x: 384 + i, y: 0, width: 24 - i * 2, height: 500, opacity: 0.04 })
  })
  docs.open('a', file)
  const [shadow, gap] = await OPS.splitAtFold(docs, 'a', [0, 1])
  assert.ok(Math.abs(shadow - 396) < 6, String(shadow))
  assert.ok(gap > 360 && gap < 470, String(gap))
  assert.equal(saved().frames.length, 4)
})

test('the parts of a split page hold nothing that only the other part shows', async () => {
  const file = await makePdf([{ size: [400, 200] }], async doc => {
    const [page] = doc.getPages()
    const pixels = new Uint8Array(40 * 20 * 3).fill(200)
    // Dark on the right half.
    for (let row = 0; row < 20; row++) pixels.fill(70, row * 120 + 60, row * 120 + 120)
    const dict = { Type: 'XObject', Subtype: 'Image', Width: 40, Height: 20 }
    const color = { ColorSpace: 'DeviceRGB', BitsPerComponent: 8 }
    const image = doc.context.register(doc.context.stream(pixels, { ...dict, ...color }))
    page.node.setXObject(PDFName.of('I'), image)
    page.pushOperators(
      pushGraphicsState(),
      concatTransformationMatrix(400, 0, 0, 200, 0, 0),
      drawObject('I'),
      popGraphicsState()
    )
    page.drawText('Evenpage', { x: 20, y: 100, size: 12 })
    page.drawText('Oddpage', { x: 300, y: 100, size: 12 })
    page.drawText('Across', { x: 180, y: 50, size: 12 })
    page.drawRectangle({ x: 150, y: 10, width: 100, height: 10 })
    // The thumbnail refers to the same image, a second way by which the uncut picture could stay
    // in the file.
    page.node.set(PDFName.of('Thumb'), image)
  })
  docs.open('a', file)
  const seen = (page: number, x: number, y: number) => [
    ...OPS.render(docs, 'a', page, { scale: 1, rect: { x, y, w: 1, h: 1 } }).data.slice(0, 3)
  ]
  // The map gives the cut for page 0 outright, and the result reports that position.
  assert.deepEqual(await OPS.splitAtFold(docs, 'a', [0], false, new Map([[0, 200]])), [200])
  const words = OPS.extractText(docs, 'a', [0, 1]).map(text => text.split(/\s+/).filter(Boolean))
  assert.deepEqual(
    words.flat().filter(word => word.length > 6),
    ['Evenpage', 'Oddpage']
  )
  // 'Across' starts at 180 and runs over the cut. Its letters are divided singly, and the o that
  // lies on the cut stays in the left part too.
  assert.equal(words[0].join(' '), 'Evenpage Acro')
  assert.deepEqual(
    [seen(0, 190, 20), seen(1, 10, 20)],
    [
      [200, 200, 200],
      [70, 70, 70]
    ]
  )
  assert.deepEqual(
    [seen(0, 190, 185), seen(1, 10, 185)],
    [
      [0, 0, 0],
      [0, 0, 0]
    ]
  )
  // With the right part gone, any dark sample still in the file was left behind by the left part.
  OPS.deletePages(docs, 'a', [1])
  const left = await PDFDocument.load(docs.get('a').save())
  const streams = left.context
    .enumerateIndirectObjects()
    .flatMap(([, object]) =>
      object instanceof PDFRawStream ? [decodePDFRawStream(object).decode()] : []
    )
  // The decoded image has 40 * 20 * 3 = 2400 bytes, which is how it is recognised. There has to be
  // one, or the loop below would check nothing.
  assert.ok(streams.some(data => data.length === 2400))
  for (const data of streams) if (data.length === 2400) assert.ok(!data.includes(70))
})

/**
 * Messages count pages from 1, so index 9 is reported as page 10. The cast on 'bleeding' gets a
 * wrong name past the type checker.
 */
const WRONG: [string, RegExp, Change][] = [
  ['deleting all pages', /needs at least one page/, h => OPS.deletePages(h, 'a', [0, 1, 2, 3])],
  ['an order with a page twice', /not complete/, h => OPS.reorderPages(h, 'a', [0, 0, 1, 2])],
  ['turning a page that is not there', /no page 10/, h => OPS.rotatePages(h, 'a', [0, 9], 1)],
  [
    'copying a page that is not there',
    /not copy those pages/,
    h => OPS.extractPages(h, 'a', [0, 9])
  ],
  [
    'a box that no page has',
    /no page box/,
    h => OPS.setPageBox(h, 'a', [0], 'bleeding' as 'bleed', margins)
  ],
  [
    'pages of a text file',
    /not a PDF Vellumora can read/,
    h => OPS.importPages(h, 'a', new TextEncoder().encode('Just text'), 0)
  ],
  [
    'a page of nowhere',
    /not copy pages/,
    h => OPS.importPages(h, 'a', h.get('a').save(), 0, [0, 7])
  ]
]

test('wrong arguments are refused and change nothing', async () => {
  docs.open('a', await named('ABCD'))
  const before = saved()
  for (const [name, message, change] of WRONG) {
    // `assert.throws` sees only what is thrown during the call, so these operations must refuse
    // before returning and not through a rejected promise.
    assert.throws(() => change(docs), message, name)
    // Compared after each case, so a failure names the operation that changed something before it
    // refused.
    assert.deepEqual(saved(), before, name)
  }
})
