/*
 * Opens PDFs built in memory and checks what the host answers about pages, passwords, snapshots
 * and damage. Most tests share one host, which is closed after the last of them, and reuse the id
 * "doc": opening under a taken id closes the document there, so a test starts with fresh state and
 * snapshot numbers. Changes go through OPS, as they would from outside, while a few tests reach
 * into the host's state to set up or measure snapshots. The last test starts an engine of its own,
 * because it compares that engine's stack before and after.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { makePdf } from '../tests/pdf'
import { fileOf } from '../tests/raw-pdf'
import { encrypt } from './document/protection'
import { FileVersion } from './file/file-version'
import { pageToPdf, parseHexColor, pdfRectToPage, pdfToPage, textAxes } from './geometry'
import { OPS } from './ops'
import { openHost } from './testing'

const host = await openHost()
after(() => host.closeAll())

const textOf = (id: string) => OPS.extractText(host, id, [0])[0]

test('a document tells its pages as they are displayed', async () => {
  // A crop is x, y, width and height. The second page shows 500 by 600, and -90 degrees is 3
  // quarters, so it is displayed as 600 by 500. The third is cut to x 0 to 600 and y 100 to 800,
  // and 450 degrees is 1 quarter, which gives 700 by 600.
  const file = await makePdf([
    { size: [612, 792] },
    { size: [612, 792], rotate: -90, crop: [20, 30, 500, 600] },
    { size: [600, 800], rotate: 450, crop: [-50, 100, 2000, 2000] }
  ])
  const { pages, pageCount, encrypted, fileSize } = host.open('doc', file)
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
  assert.deepEqual(host.toDev('doc', 2, 0, 100), [0, 0])
})

test('the first pages of a long document are known before the others', async () => {
  const file = await makePdf([300, 400, 500].map(height => ({ size: [200, height] })))
  const { pages, pageCount } = host.open('doc', file, '', 1)
  assert.deepEqual([pages.length, pageCount], [1, 3])
  // Only the first page has been read so far. Asking for the third makes the host read the rest,
  // and y 0 in the PDF is the lower edge, 500 down from the top.
  assert.deepEqual(host.toDev('doc', 2, 0, 0), [0, 500])
  assert.deepEqual(
    host.info('doc').pages.map(({ h, label }) => [h, label]),
    [
      [300, '1'],
      [400, '2'],
      [500, '3']
    ]
  )
})

for (const rot of [0, 1, 2, 3])
  test(`points find their way to the page and back, turned by ${rot} quarters`, () => {
    const g = { w: 300, h: 500, rot, ox: 20, oy: -10 }
    assert.deepEqual(pageToPdf(g, ...pdfToPage(g, 70, 90)), [70, 90])
    const [x, y] = pageToPdf(g, 10, 20)
    // The first pair is a step of one unit along the line of text, the second a step up. On the
    // page y grows downwards, so a step up goes from 20 to 19.
    const [a, b, c, d] = textAxes(g)
    assert.deepEqual(pdfToPage(g, x + a, y + b), [11, 20])
    assert.deepEqual(pdfToPage(g, x + c, y + d), [10, 19])
    // The rectangle is 20 wide and 30 high in the PDF; an odd number of quarters swaps the two.
    const { w, h } = pdfRectToPage(g, 30, 40, 50, 70)
    assert.deepEqual([w, h], rot % 2 ? [30, 20] : [20, 30])
  })

test('colours', () => {
  // In the short form each digit counts twice: a becomes aa, which is 170.
  assert.deepEqual(parseHexColor('#abc'), [170, 187, 204])
  assert.deepEqual(parseHexColor('102030'), [16, 32, 48])
  for (const none of ['', undefined, 'red']) assert.deepEqual(parseHexColor(none), [0, 0, 0])
})

test('a protected document opens with its password only', async () => {
  host.open('doc', await makePdf([{ text: ['Secret'] }]))
  encrypt(host, 'doc', 'user', 'owner', 4)
  const file = host.save('doc')
  const code = 'password'
  // Both refusals carry the same code, and only the message depends on whether a password was
  // given.
  assert.throws(() => host.open('enc', file), {
    message: 'This PDF needs a password to open.',
    code
  })
  assert.throws(() => host.open('enc', file, 'wrong'), {
    message: 'The password is not correct.',
    code
  })
  // The user password opens the document but doesn't unlock the owner's rights.
  const { encrypted, ownerUnlocked } = host.open('enc', file, 'user')
  assert.deepEqual([encrypted, ownerUnlocked], [true, false])
  // Undoing and replacing need no password again.
  host.restore('enc', host.snapshot('enc'))
  host.replace('enc', file)
  assert.equal(textOf('enc'), 'Secret')
  host.open('plain', host.save('enc', { removeSecurity: true }))
  assert.equal(textOf('plain'), 'Secret')
})

test('what is no PDF is refused, and what was open stays open', async () => {
  host.open('doc', await makePdf([{ text: ['First'] }]))
  const first = host.snapshot('doc')
  const bytes = new Uint8Array(500).fill(7)
  const refusal = {
    message: 'This file is not a PDF, or it is damaged beyond repair.',
    code: 'format'
  }
  // The new file is loaded before the open document is closed, so a failure leaves the old state
  // and its snapshots in place.
  assert.throws(() => host.open('doc', bytes), refusal)
  assert.throws(() => host.replace('doc', bytes), refusal)
  assert.equal(textOf('doc'), 'First')
  assert.equal(host.hasSnapshot('doc', first), true)
})

test('snapshots bring back every state, in any order', async () => {
  const file = (text: string) => makePdf([{ text: [text] }])
  host.open('doc', await file('One'))
  const one = host.snapshot('doc')
  host.replace('doc', await file('Two'))
  const two = host.snapshot('doc')
  host.restore('doc', one)
  assert.equal(textOf('doc'), 'One')
  host.restore('doc', two)
  assert.equal(textOf('doc'), 'Two')
  // Ids go on counting through replacing and restoring, so an id isn't given out twice for one
  // open document.
  assert.equal(host.snapshot('doc'), two + 1)
  host.dropSnapshot('doc', one)
  assert.throws(() => host.restore('doc', one), {
    message: 'That change can no longer be undone.'
  })
  // The missing snapshot is noticed before anything is exchanged.
  assert.equal(textOf('doc'), 'Two')
})

test('old snapshots make room, but two always stay', async () => {
  host.open('doc', await makePdf([{}]))
  // Puts in made-up snapshots of these sizes, numbered from 1, then takes a real one and answers
  // which ids remain.
  const left = (...sizes: number[]) => {
    const state = host.st('doc')
    const { origin } = state
    const file = (size: number) => FileVersion.of(new Uint8Array(size))
    const snapshot = (size: number) => ({ file: file(size), password: '', origin })
    state.snaps = new Map(sizes.map((size, i) => [i + 1, snapshot(size)]))
    state.nextSnap = sizes.length + 1
    host.snapshot('doc')
    return [...host.st('doc').snaps.keys()]
  }
  // The budget is 600 million bytes. Three times 250 million exceeds it, so the oldest goes, and
  // the remaining 500 million fit.
  assert.deepEqual(left(250e6, 250e6, 250e6), [2, 3, 4])
  // After the first is dropped, 900 million is still too much, but only two snapshots are left and
  // the loop stops.
  assert.deepEqual(left(900e6, 900e6), [2, 3])
})

test('undo steps share what is the same, and lead back to the very file', async () => {
  const picture = 8_000_000
  const file = await makePdf([{ text: ['One'] }, { text: ['Two'] }], doc => {
    doc.context.register(doc.context.stream(new Uint8Array(picture)))
  })
  host.open('doc', file)
  const steps: number[] = []
  for (let i = 0; i < 100; i++) {
    steps.push(host.snapshot('doc'))
    // The turns alternate between the two pages, and each snapshot is taken before its turn.
    OPS.rotatePages(host, 'doc', [i % 2], 1)
  }
  const { snaps, current } = host.peek('doc')
  const others = Array.from(snaps.values(), snap => snap.file)
  assert.equal(current!.sizeOfOthers(others), 0)
  // If each step stored the picture again, a hundred of them would take some 800 MB.
  assert.ok(current!.length < picture + 100_000)
  // A change after an undo starts from there; what was undone can still come back.
  host.restore('doc', steps[50]!)
  OPS.deletePages(host, 'doc', [0])
  assert.equal(textOf('doc'), 'Two')
  // This snapshot precedes the last turn: page one has had 50 quarter turns, which leaves 2, and
  // page two 49, which leaves 1.
  host.restore('doc', steps[99]!)
  assert.deepEqual(
    host.info('doc').pages.map(({ rot }) => rot),
    [2, 1]
  )
  host.restore('doc', steps[0]!)
  assert.deepEqual(host.save('doc'), file)
})

test('what is not there is named', async () => {
  host.open('doc', await makePdf([{}]))
  assert.throws(() => host.info('none'), { message: 'This document is not open.' })
  assert.throws(() => host.toPdf('doc', 1, 0, 0), { message: 'There is no page 2.' })
  assert.doesNotThrow(() => host.close('none'))
  assert.doesNotThrow(() => host.dropSnapshot('none', 1))
})

test('a document without details says so', async () => {
  const { metadata } = host.open(
    'doc',
    await makePdf([{}], doc => {
      // Without this entry the file has no information dictionary. The fields must then be null
      // rather than absent, as they would be if reading the metadata had failed.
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
    modificationDate: null,
    trapped: 0,
    custom: {}
  })
})

test('mending a page tree that leads in a circle leaves the engine sound', async () => {
  // Object 4 leads to 5 and 5 back to 4, so of the two pages that the root promises only object 3
  // exists.
  const looped = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>',
    '<</Type/Pages/Count 1/Kids[5 0 R]>>',
    '<</Type/Pages/Count 1/Kids[4 0 R]>>'
  ])
  const own = await openHost()
  const exports = own.m.pdfium.wasmExports as unknown as Record<string, () => number>
  const stackPointer = exports.emscripten_stack_get_current
  const before = stackPointer()
  assert.equal(own.open('doc', looped).pageCount, 1)
  // A call that is broken off inside PDFium leaves its frames on the small stack for good.
  assert.equal(stackPointer(), before)
})
