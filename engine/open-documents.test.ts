/*
 * Runs documents through opening, drawing, changing, undoing and saving in one real engine, and
 * checks geometry and colour parsing beside it. Most tests build a small PDF in memory, open it
 * under an id in the shared `docs`, and look at it through `OPS` or the open document itself. The
 * tests share that state: opening an id again closes what was open under it, so a test must open
 * its own file before it looks. The two tests of large files also replace the engine's `sourceAt`,
 * to count what is fetched.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { joinPieces } from '../common/pieces'
import { makePdf } from '../tests/pdf'
import { fileOf } from '../tests/raw-pdf'
import { scanOf } from '../tests/scan-pdf'
import { parseHexColor } from './colour/hex-color'
import { encrypt } from './document/protection'
import { pageToPdf, pdfRectToPage, pdfToPage, textAxes } from './geometry'
import { OPS } from './ops'
import { startDocuments } from './testing'

/**
 * Ids such as 'doc' may stay open at the end of a test, since the next `open` of the same id
 * closes them and `closeAll` takes the rest.
 */
const docs = await startDocuments()
after(() => docs.closeAll())

const textOf = (id: string) => OPS.extractText(docs, id, [0])[0]

// Sizes are those after cropping and turning. Page 2 is cropped to 500 by 600 and turned by -90
// degrees, which is 3 quarters, so it shows as 600 by 500. Page 3 keeps 600 by 700 of its crop
// box, and 450 degrees leave 1 quarter, so it shows as 700 by 600.
test('a document tells its pages as they are displayed', async () => {
  const file = await makePdf([
    { size: [612, 792] },
    { size: [612, 792], rotate: -90, crop: [20, 30, 500, 600] },
    { size: [600, 800], rotate: 450, crop: [-50, 100, 2000, 2000] }
  ])
  const { pages, pageCount, encrypted, fileSize } = docs.open('doc', file)
  assert.deepEqual([pageCount, encrypted, fileSize], [3, false, file.length])
  assert.deepEqual(
    pages.map(({ w, h, rot, label }) => [w, h, rot, label]),
    [
      [612, 792, 0, '1'],
      [600, 500, 3, '2'],
      [700, 600, 1, '3']
    ]
  )
  // A crop box that reaches past the media box shows no more than that.
  assert.deepEqual(pdfToPage(docs.get('doc').geo(2), 0, 100), [0, 0])
})

test('the first pages of a long document are known before the others', async () => {
  const file = await makePdf([300, 400, 500].map(height => ({ size: [200, height] })))
  // Only one page is asked for, yet the count covers all three. `geo(2)` and `info()` below then
  // need pages that this answer left out.
  const { pages, pageCount } = docs.open('doc', file, '', 1)
  assert.deepEqual([pages.length, pageCount], [1, 3])
  assert.deepEqual(pdfToPage(docs.get('doc').geo(2), 0, 0), [0, 500])
  assert.deepEqual(
    docs
      .get('doc')
      .info()
      .pages.map(({ h, label }) => [h, label]),
    [
      [300, '1'],
      [400, '2'],
      [500, '3']
    ]
  )
})

test('a scan that is read through fills neither the engine nor the next change', () => {
  const PAGES = 30
  docs.open('scan', scanOf(PAGES))
  // WebAssembly memory grows but never shrinks, so the difference shows the highest need and not
  // what is in use at the end. The view is read anew each time because growing replaces it.
  const heap = () => docs.engine.m.pdfium.HEAPU8.length
  const before = heap()
  const rect = { origin: { x: 50, y: 50 }, size: { width: 90, height: 40 } }
  // The first round finds no annotation and adds one; the second finds that one, so all pages are
  // read again after a change.
  for (const comments of [0, 1]) {
    for (let page = 0; page < PAGES; page++) OPS.pageText(docs, 'scan', page)
    assert.equal(OPS.annots(docs, 'scan', 0).length, comments)
    OPS.createAnnot(docs, 'scan', 0, { id: '', type: 5, pageIndex: 0, rect })
  }
  assert.ok(heap() - before < 60_000_000, `${heap() - before} bytes more`)
  docs.close('scan')
})

test('few pages of a scan stay decoded after they were drawn', () => {
  docs.open('scan', scanOf(12))
  for (let page = 0; page < 12; page++) OPS.render(docs, 'scan', page, { scale: 0.1 })
  // Twelve pages were drawn in order, and just the last four are still loaded.
  assert.deepEqual(
    docs.get('scan').pageCache.loaded.map(page => page.pageIdx),
    [8, 9, 10, 11]
  )
  docs.close('scan')
})

test('the first page of a large file shows when little of it has arrived', async () => {
  const file = scanOf(12)
  let fetched = 0
  let requests = 0
  let sent = file.length
  // `open` asks for a source when it is given an address instead of bytes. This one stays on the
  // shared engine, so a later test that opens by address must set its own.
  docs.engine.sourceAt = () => ({
    parts(ranges) {
      requests++
      // Ranges end before `to`, and their bytes are joined in the order asked for. Only these
      // bytes count as fetched, not those of `stream`.
      const parts = joinPieces(ranges.map(([from, to]) => file.subarray(from, to)))
      fetched += parts.length
      return parts
    },
    async *stream() {
      // `sent` is read on each turn, so lowering it later cuts the stream short. With 20,000,000
      // the twentieth piece is the last, and the stream ends at byte 20,000,020.
      for (let at = 0; at < sent; at += 1_000_001) yield file.slice(at, at + 1_000_001)
    }
  })
  const place = { address: 'large', size: file.length }
  const look = { scale: 0.1 }
  docs.open('large', place, '', 2)
  const first = OPS.render(docs, 'large', 0, look).data
  OPS.pageText(docs, 'large', 0)
  assert.ok(fetched < 5_000_000, `${fetched} bytes fetched`)
  assert.equal(docs.get('large').hasReadPages, false)
  // From here only the requests for the last page count. It is drawn before the rest of the file
  // has been taken in.
  requests = 0
  const last = OPS.render(docs, 'large', 11, look).data
  assert.ok(requests <= 4, `${requests} requests for the last page`)
  // Each call takes in some more of the file, and the loop ends when there is no more to take.
  // Only then can the saved bytes be compared with the whole file.
  while (await OPS.takeMore(docs, 'large'));
  assert.deepEqual(OPS.save(docs, 'large'), file)
  docs.open('whole', file)
  assert.deepEqual(first, OPS.render(docs, 'whole', 0, look).data)
  assert.deepEqual(last, OPS.render(docs, 'whole', 11, look).data)

  sent = 20_000_000
  docs.open('large', place)
  // The loop has to end in an error: a stream that stops early must not pass for a complete file.
  await assert.rejects(async () => {
    while (await OPS.takeMore(docs, 'large'));
  }, /before all of it was read/)
  docs.close('large')
  docs.close('whole')
})

test('a form field on the first page of a large file shows when little of it has arrived', () => {
  const file = scanOf(12, true)
  let fetched = 0
  docs.engine.sourceAt = () => ({
    parts(ranges) {
      const parts = joinPieces(ranges.map(([from, to]) => file.subarray(from, to)))
      fetched += parts.length
      return parts
    },
    // Drawing the field must get by on `parts` alone; touching the stream fails the test.
    stream: () => assert.fail()
  })
  docs.open('form', { address: 'form', size: file.length }, '', 2)
  OPS.render(docs, 'form', 0, { scale: 0.1 })
  assert.ok(fetched < 5_000_000, `${fetched} bytes fetched`)
  docs.close('form')
})

for (const rot of [0, 1, 2, 3])
  test(`points find their way to the page and back, turned by ${rot} quarters`, () => {
    const g = { w: 300, h: 500, rot, ox: 20, oy: -10 }
    assert.deepEqual(pageToPdf(g, ...pdfToPage(g, 70, 90)), [70, 90])
    const [x, y] = pageToPdf(g, 10, 20)
    // The axes are steps in PDF space: `a, b` goes one to the right on the displayed page and `c,
    // d` one up. Page coordinates grow downwards, so up turns 20 into 19. Unturned, the steps are
    // 1, 0 and 0, 1.
    const [a, b, c, d] = textAxes(g)
    assert.deepEqual(pdfToPage(g, x + a, y + b), [11, 20])
    assert.deepEqual(pdfToPage(g, x + c, y + d), [10, 19])
    const { w, h } = pdfRectToPage(g, 30, 40, 50, 70)
    // The rectangle is 20 wide and 30 high in the PDF; an odd number of quarters swaps the two.
    assert.deepEqual([w, h], rot % 2 ? [30, 20] : [20, 30])
  })

test('colours', () => {
  // Each short digit is doubled: `a` becomes `aa`, which is 170. The `#` may be left out, and what
  // is no colour gives black.
  assert.deepEqual(parseHexColor('#abc'), [170, 187, 204])
  assert.deepEqual(parseHexColor('102030'), [16, 32, 48])
  for (const none of ['', undefined, 'red']) assert.deepEqual(parseHexColor(none), [0, 0, 0])
})

test('a protected document opens with its password only', async () => {
  docs.open('doc', await makePdf([{ text: ['Secret'] }]))
  encrypt(docs.get('doc'), 'user', 'owner', 4)
  const file = docs.get('doc').save()
  const code = 'password'
  // A missing and a wrong password share the code and differ in the message, so a caller can ask
  // again on the code alone.
  assert.throws(() => docs.open('enc', file), {
    message: 'This PDF needs a password to open.',
    code
  })
  assert.throws(() => docs.open('enc', file, 'wrong'), {
    message: 'The password is not correct.',
    code
  })
  const { encrypted, ownerUnlocked } = docs.open('enc', file, 'user')
  assert.deepEqual([encrypted, ownerUnlocked], [true, false])
  const doc = docs.get('enc')
  // Undoing and replacing need no password again.
  doc.restore(doc.snapshot())
  doc.replace(file)
  assert.equal(textOf('enc'), 'Secret')
  docs.open('plain', doc.save({ removeSecurity: true }))
  assert.equal(textOf('plain'), 'Secret')
})

test('what is no PDF is refused, and what was open stays open', async () => {
  docs.open('doc', await makePdf([{ text: ['First'] }]))
  const first = docs.get('doc').snapshot()
  const bytes = new Uint8Array(500).fill(7)
  const refusal = {
    message: 'This file is not a PDF, or it is damaged beyond repair.',
    code: 'format'
  }
  // `open` reads the new file before it closes the old document under that id, so a refused file
  // costs nothing. In the other order the text below would be gone.
  assert.throws(() => docs.open('doc', bytes), refusal)
  assert.throws(() => docs.get('doc').replace(bytes), refusal)
  assert.equal(textOf('doc'), 'First')
  assert.equal(docs.get('doc').snapshots.has(first), true)
})

test('snapshots bring back every state, in any order', async () => {
  const file = (text: string) => makePdf([{ text: [text] }])
  docs.open('doc', await file('One'))
  const doc = docs.get('doc')
  const one = doc.snapshot()
  doc.replace(await file('Two'))
  const two = doc.snapshot()
  doc.restore(one)
  assert.equal(textOf('doc'), 'One')
  doc.restore(two)
  assert.equal(textOf('doc'), 'Two')
  // Going back does not turn the numbering back, so a new snapshot never takes the number of an
  // older one.
  assert.equal(doc.snapshot(), two + 1)
  docs.dropSnapshot('doc', one)
  assert.throws(() => doc.restore(one), {
    message: 'That change can no longer be undone.'
  })
  assert.equal(textOf('doc'), 'Two')
})

test('undo steps share what is the same, and lead back to the very file', async () => {
  const picture = 8_000_000
  const file = await makePdf([{ text: ['One'] }, { text: ['Two'] }], doc => {
    doc.context.register(doc.context.stream(new Uint8Array(picture)))
  })
  docs.open('doc', file)
  const steps: number[] = []
  // Each snapshot is taken before its turn, so `steps[i]` is the state after `i` turns, shared
  // alternately between the two pages.
  for (let i = 0; i < 100; i++) {
    steps.push(docs.get('doc').snapshot())
    OPS.rotatePages(docs, 'doc', [i % 2], 1)
  }
  const { snapshots, current } = docs.get('doc')
  // Nothing in the kept files lies outside the current one, so a hundred steps cost less than
  // 100,000 bytes beyond the picture.
  assert.equal(current!.sizeOfOthers(snapshots.files), 0)
  assert.ok(current!.length < picture + 100_000)
  // A change after an undo starts from there; what was undone can still come back.
  docs.get('doc').restore(steps[50]!)
  OPS.deletePages(docs, 'doc', [0])
  assert.equal(textOf('doc'), 'Two')
  docs.get('doc').restore(steps[99]!)
  // Before the last turn page 1 had been turned 50 times and page 2 49 times, which leaves 2 and 1
  // quarters. The deleted page is back as well.
  assert.deepEqual(
    docs
      .get('doc')
      .info()
      .pages.map(({ rot }) => rot),
    [2, 1]
  )
  docs.get('doc').restore(steps[0]!)
  assert.deepEqual(docs.get('doc').save(), file)
})

test('what is not there is named', async () => {
  docs.open('doc', await makePdf([{}]))
  assert.throws(() => docs.get('none').info(), { message: 'This document is not open.' })
  // Pages are counted from 0 in calls and from 1 in messages.
  assert.throws(() => docs.get('doc').geo(1), { message: 'There is no page 2.' })
  assert.doesNotThrow(() => docs.close('none'))
  assert.doesNotThrow(() => docs.dropSnapshot('none', 1))
})

test('a document without details says so', async () => {
  const { metadata } = docs.open(
    'doc',
    await makePdf([{}], doc => {
      // The trailer then points to no Info dictionary, the place for a title, an author and dates.
      // Each of them must come out as null.
      doc.context.trailerInfo.Info = undefined
    })
  )
  assert.deepEqual(metadata, {
    title: null,
    author: null,
    subject: null,
    keywords: null,
    producer: null,
    creator: null,
    creationDate: null,
    modificationDate: null
  })
})

test('mending a page tree that leads in a circle leaves the engine sound', async () => {
  // Objects are numbered from 1. Numbers 4 and 5 name each other as kids and hold no page, so only
  // object 3 counts, though the root claims 2.
  const looped = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>',
    '<</Type/Pages/Count 1/Kids[5 0 R]>>',
    '<</Type/Pages/Count 1/Kids[4 0 R]>>'
  ])
  const own = await startDocuments()
  const exports = own.engine.m.pdfium.wasmExports as unknown as Record<string, () => number>
  const stackPointer = exports.emscripten_stack_get_current
  const before = stackPointer()
  assert.equal(own.open('doc', looped).pageCount, 1)
  // A call that is broken off inside PDFium leaves its frames on the small stack for good.
  assert.equal(stackPointer(), before)
})

test('a page tree with a circle in it comes to an end for whoever changes its pages', async () => {
  // Here object 4 lists itself after a real page, so the tree holds two pages, 9 and 8 wide.
  const looped = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>',
    '<</Type/Pages/Parent 2 0 R/Count 1/Kids[5 0 R 4 0 R]>>',
    '<</Type/Page/Parent 4 0 R/MediaBox[0 0 8 8]>>'
  ])
  const widths = () => docs.get('a').pages.map(({ w }) => w)
  docs.open('a', looped)
  assert.deepEqual(widths(), [9, 8])
  OPS.reorderPages(docs, 'a', [1, 0])
  // `save` runs before `open` closes the old document. Reading the saved file afresh shows that
  // the new order is in the file.
  docs.open('a', docs.get('a').save())
  assert.deepEqual(widths(), [8, 9])
})
