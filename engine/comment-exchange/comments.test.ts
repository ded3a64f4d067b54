import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFName, PDFString } from '@cantoo/pdf-lib'
import * as Subtype from '../../common/annot-subtypes'
import { judge, needs } from '../../tests/judges'
import { makePdf, type TestPage } from '../../tests/pdf'
import type { NewAnnot } from '../annots/annot-creation'
import { parseHexColor } from '../colour/hex-color'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { Annot } from '../types'

const docs = await startDocuments()
let opened = 0

async function open(...pages: TestPage[]): Promise<string> {
  return reopen(await makePdf(pages))
}

function reopen(bytes: Uint8Array, password = ''): string {
  return docs.open(`doc${opened++}`, bytes, password).id
}

const box = (x: number, y: number, width: number, height: number) => ({
  origin: { x, y },
  size: { width, height }
})
const at = (x: number, y: number) => ({ x, y })
const bytesOf = (text: string) => new TextEncoder().encode(text)
const xfdf = (annots: string) => bytesOf(`<xfdf><annots>${annots}</annots></xfdf>`)
const comments = (id: string) => OPS.allComments(docs, id)
const pixels = (id: string) => OPS.render(docs, id, 0, { scale: 1, annots: true }).data

/** How many of the pixels' channels differ visibly. */
function differing(a: Uint8Array, b: Uint8Array): number {
  return a.reduce((count, value, i) => count + Number(Math.abs(value - b[i]) > 24), 0)
}

function rounded<Value>(value: Value): Value {
  const round = (_: string, part: unknown) =>
    typeof part === 'number' ? Math.round(part * 10) / 10 + 0 : part
  return JSON.parse(JSON.stringify(value, round))
}

const PEN = {
  strokeStyle: Subtype.BORDER.SOLID,
  strokeColor: '#d32f2f',
  strokeWidth: 2,
  color: 'transparent'
}
const TEXT = { fontFamily: 9, fontSize: 14, fontColor: '#1565c0', textAlign: 1, verticalAlign: 0 }
const HIDDEN = { type: Subtype.NOTE, rect: box(20, 20, 20, 20), flags: ['hidden', 'print'] }
const CALLOUT: NewAnnot = {
  ...PEN,
  ...TEXT,
  id: 'callout',
  type: Subtype.FREE_TEXT,
  intent: 'FreeTextCallout',
  contents: 'Привет <&>',
  rect: box(20, 200, 200, 80),
  rectangleDifferences: { left: 60, top: 0, right: 0, bottom: 40 },
  calloutLine: [at(25, 275), at(50, 220), at(80, 220)],
  lineEnding: Subtype.ENDING.CLOSED_ARROW
}
const EVERY_KIND: NewAnnot[] = [
  {
    id: 'note',
    type: Subtype.NOTE,
    rect: box(20, 20, 20, 20),
    contents: 'One\r\ntwo "Zoë"',
    flags: ['print', 'noZoom', 'noRotate', 'locked']
  },
  { ...HIDDEN, id: 'reply', inReplyToId: 'note', contents: 'Agreed' },
  { ...HIDDEN, id: 'state', inReplyToId: 'reply', state: 'Accepted', stateModel: 'Review' },
  ...[...Subtype.TEXT_MARKUP].map(type => ({
    type,
    rect: box(60, type * 14 - 100, 100, 12),
    segmentRects: [box(60, type * 14 - 100, 100, 12)],
    strokeColor: '#1e7d32',
    custom: { quote: 'marked words' }
  })),
  {
    ...PEN,
    type: Subtype.SQUARE,
    rect: box(180, 20, 80, 60),
    strokeStyle: Subtype.BORDER.CLOUDY,
    cloudyBorderIntensity: 1
  },
  {
    ...PEN,
    type: Subtype.CIRCLE,
    rect: box(180, 100, 80, 60),
    color: '#00ff00',
    opacity: 0.6,
    strokeStyle: Subtype.BORDER.DASHED,
    strokeDashArray: [4, 2]
  },
  {
    ...PEN,
    type: Subtype.LINE,
    rect: box(10, 100, 120, 60),
    linePoints: { start: at(20, 110), end: at(110, 140) },
    lineEndings: { start: 2, end: 5 }
  },
  ...[Subtype.POLYGON, Subtype.POLYLINE].map(type => ({
    ...PEN,
    type,
    rect: box(type * 60 - 400, 300, 50, 50),
    vertices: [at(5, 305), at(45, 305), at(25, 345)].map(({ x, y }) => at(x + type * 60 - 400, y))
  })),
  {
    ...PEN,
    type: Subtype.INK,
    rect: box(150, 300, 60, 60),
    inkList: [{ points: [at(155, 305), at(200, 350)] }]
  },
  { type: Subtype.CARET, rect: box(240, 300, 10, 10), strokeColor: '#1e4fd8' },
  CALLOUT
]

function annotate(id: string, annots = EVERY_KIND): string {
  const about = { author: 'Zoë 李', modified: new Date('2024-03-05T14:07:09Z') }
  for (const annot of annots) OPS.createAnnot(docs, id, 0, { flags: ['print'], ...about, ...annot })
  return id
}

function stamp(id: string): void {
  const imageData = { data: new Uint8Array(64).fill(160), width: 4, height: 4 }
  const annot = { type: Subtype.STAMP, rect: box(260, 200, 40, 40), flags: ['print'] }
  OPS.createAnnot(docs, id, 0, annot, { imageData })
}

const TURNED: TestPage = { rotate: 90, crop: [30, 50, 500, 600] }

for (const [name, page] of Object.entries({ upright: {}, 'turned and cropped': TURNED }))
  test(`XFDF carries every kind of comment to a copy of a page that is ${name}, once`, async () => {
    const source = annotate(await open(page))
    stamp(source)
    const file = bytesOf(OPS.exportXfdf(docs, source, 'a.pdf').xfdf)
    const copy = await open(page)
    assert.deepEqual(await OPS.importComments(docs, copy, file), {
      added: 16,
      changed: 0,
      skipped: 0
    })
    assert.equal(differing(pixels(source), pixels(copy)), 0)
    const told = (id: string) => comments(id).map(({ appearanceModes, ...annot }) => annot)
    assert.deepEqual(rounded(told(copy)), rounded(told(source)))
    assert.equal((await OPS.importComments(docs, copy, file)).added, 0)
  })

test("the standard's attributes alone are enough to draw the comments again", async () => {
  const source = annotate(await open({}), EVERY_KIND.slice(0, -1))
  const plain = OPS.exportXfdf(docs, source, 'a.pdf').xfdf.replace(/<vellumora:.*entries>/g, '')
  assert.match(plain, /<text page="0" rect="20.00,752.00,40.00,772.00" name="note" title="Zoë 李"/)
  assert.match(plain, /flags="print,nozoom,norotate,locked"/)
  const copy = await open({})
  await OPS.importComments(docs, copy, bytesOf(plain))
  assert.equal(differing(pixels(source), pixels(copy)), 0)
})

test('a comment in print colours goes to XFDF with the colour that it shows', async () => {
  const file = await makePdf([{}], doc => {
    const [Rect, C] = [
      [10, 10, 90, 90],
      [0.5, 0, 0, 0.6]
    ]
    const square = doc.context.obj({ Type: 'Annot', Subtype: 'Square', Rect, C })
    doc.getPage(0).node.set(PDFName.of('Annots'), doc.context.obj([square]))
  })
  const id = reopen(file)
  const [{ strokeColor }] = comments(id)
  const [, written] = / color="(#\w{6})"/.exec(OPS.exportXfdf(docs, id, 'a.pdf').xfdf)!
  const [shown, passedOn] = [strokeColor, written].map(parseHexColor)
  // PDFium rounds down.
  assert.ok(
    shown.every((part, i) => Math.abs(part - passedOn[i]) < 2),
    `${strokeColor} ${written}`
  )
})

test("another program's XFDF: replies first, no names, rich text, and elements that are no good", async () => {
  const id = await open({})
  const file = xfdf(`
    <text page="0" rect="1,1,21,21" name="b" inreplyto="a"><contents><![CDATA[a < b]]></contents></text>
    <highlight rect='72 692 172 672' name="a"><contents-richtext><body><p>x</p><p>&#x44f;</p></body></contents-richtext></highlight>
    <square page="0" rect="5,5,50,50" icon="a) /JS (" color="red"/>
    <text rect="1,1,21,21" inreplyto="gone"><contents>Orphan</contents></text>
    <square page="-1" rect="5,5,50,50"/><square page="1" rect="5,5,50,50"/><square page="x" rect="5,5,9,9"/>
    <line rect="5,5,50,50"/><circle rect="5,5,50"/><x:circle rect="5,5,50,50"/><stamp rect="5,5,50,50"/>`)
  assert.deepEqual(await OPS.importComments(docs, id, file), { added: 4, changed: 0, skipped: 7 })
  const [highlight, reply, , orphan] = comments(id)
  assert.deepEqual([highlight.contents, highlight.segmentRects], ['x\nя', [box(72, 100, 100, 20)]])
  assert.deepEqual([reply.inReplyToId, reply.contents, reply.flags?.[0]], ['a', 'a < b', 'hidden'])
  assert.deepEqual([orphan.inReplyToId, orphan.flags?.includes('hidden')], [undefined, false])
  assert.ok(highlight.appearanceModes)
  assert.equal((await OPS.importComments(docs, id, file)).added, 0)
})

test("stamps of another program's XFDF show their name, and typewriter text gets no border", async () => {
  const id = await open({})
  const typed = '<contents>A</contents><defaultappearance>/Helv 12 Tf 0 g</defaultappearance>'
  const file = xfdf(`
    <stamp rect="72,600,172,640" icon="Approved"/>
    <freetext rect="72,500,172,540" intent="FreeTextTypewriter">${typed}</freetext>`)
  assert.deepEqual(await OPS.importComments(docs, id, file), { added: 2, changed: 0, skipped: 0 })
  const [stamp, text] = comments(id)
  assert.ok(stamp.appearanceModes)
  assert.equal(text.strokeWidth ?? 0, 0)
})

test('a long import can be called off half way', async () => {
  const id = await open({})
  const squares = Array.from({ length: 3000 }, (_, i) => `<square name="n${i}" rect="5,5,50,50"/>`)
  const importing = OPS.importComments(docs, id, xfdf(squares.join('')))
  OPS.stopWork(docs, id)
  await assert.rejects(importing, { code: 'cancelled' })
})

test('a highlight whose rectangle lies beside its words is drawn on the words', async () => {
  const id = await open({})
  const coords = '72,692,172,692,72,672,172,672'
  await OPS.importComments(docs, id, xfdf(`<highlight rect="1,1,9,90" coords="${coords}"/>`))
  assert.deepEqual(comments(id)[0].rect, box(72, 100, 100, 20))
})

test('an FDF file brings its comments and replies', async () => {
  const id = await open({})
  const fdf = `%FDF-1.2\n1 0 obj<</FDF<</Annots[2 0 R 3 0 R]>>>>endobj
    2 0 obj<</Subtype/Text/Rect[5 5 25 25]/Page 0/IRT(a)/Contents(\\204yes)>>endobj
    3 0 obj<</Subtype/Square/Rect[5 5 50 50]/Page 0/NM(a)/C[1 0 0]>>endobj trailer<</Root 1 0 R>>`
  await OPS.importComments(docs, id, bytesOf(fdf))
  assert.deepEqual(
    comments(id).map(it => [it.inReplyToId, it.contents]),
    [
      [undefined, ''],
      ['a', '—yes']
    ]
  )
})

for (const broken of [
  '',
  '%PDF-1.7',
  '%FDF-1.2 1 0 obj <<',
  '<xfdf><annots><text rect="1,1,9,9"/>',
  '<xfdf/>'
])
  test(`${JSON.stringify(broken)} is no comment file`, async () => {
    const id = await open({})
    await assert.rejects(OPS.importComments(docs, id, bytesOf(broken)), /has no comments in it/)
  })

test('what XFDF cannot carry is counted as left out, with its replies', async () => {
  const mark = {
    id: 'note',
    type: Subtype.REDACTION,
    rect: box(5, 5, 50, 9),
    segmentRects: [box(5, 5, 50, 9)]
  }
  const id = annotate(await open({}), [mark, EVERY_KIND[1], CALLOUT])
  const { written, skipped } = OPS.exportXfdf(docs, id, 'a.pdf')
  assert.deepEqual([written, skipped], [1, 2])
})

test(
  'comments are merged into an encrypted document as they are, once',
  needs('qpdf'),
  async () => {
    const reviewed = annotate(await open(TURNED, {}))
    stamp(reviewed)
    OPS.createAnnot(docs, reviewed, 1, EVERY_KIND[0])
    const plain = annotate(await open(TURNED), EVERY_KIND.slice(0, 1))
    OPS.encrypt(docs, plain, 'secret', 'secret', 0xfffc)
    const id = reopen(docs.get(plain).save(), 'secret')
    const copy = docs.get(reviewed).save()
    assert.deepEqual(await OPS.mergeComments(docs, id, copy), {
      added: 15,
      changed: 0,
      skippedPages: 1
    })
    assert.equal((await OPS.mergeComments(docs, id, copy)).added, 0)
    const saved = docs.get(id).save()
    judge('qpdf', '--password=secret', '--check', saved)
    const merged = reopen(saved, 'secret')
    assert.deepEqual(rounded(comments(merged)), rounded(comments(reviewed).slice(0, -1)))
    assert.equal(differing(pixels(merged), pixels(reviewed)), 0)
  }
)

test('comments without a name, or with one that another reviewer used too, all arrive once', async () => {
  const copyBy = (author: string) =>
    makePdf([{}], doc => {
      const note = (entries: object) =>
        doc.context.obj({ Subtype: 'Text', Rect: [5, 5, 25, 25], ...entries })
      const own = note({ NM: PDFString.of('1'), T: PDFString.of(author) })
      for (const annot of [note({}), own]) doc.getPage(0).node.addAnnot(doc.context.register(annot))
    })
  const id = reopen(await copyBy('Ann'))
  comments(id)
  const added = []
  for (const author of ['Ben', 'Ben', 'Ann'])
    added.push((await OPS.mergeComments(docs, id, await copyBy(author))).added)
  assert.deepEqual(added, [1, 0, 0])
  assert.equal(new Set(comments(id).map(comment => comment.id)).size, 3)
})

test('a comment without the optional /Type keeps its replies', async () => {
  const pdf = await makePdf([{}], doc => {
    const note = doc.context.obj({ Subtype: 'Text', Rect: [5, 5, 25, 25] })
    doc.getPage(0).node.addAnnot(doc.context.register(note))
  })
  const id = reopen(pdf)
  const [note] = comments(id)
  OPS.createAnnot(docs, id, 0, { ...HIDDEN, inReplyToId: note.id })
  assert.equal(comments(id)[1].inReplyToId, note.id)
})

test('the comments of a copy on other paper are scaled, the points of a callout too', async () => {
  const copy = docs.get(annotate(await open({ size: [306, 528] }), [CALLOUT])).save()
  const id = await open({})
  await OPS.mergeComments(docs, id, copy)
  const [{ rect, calloutLine }] = rounded(comments(id))
  assert.deepEqual([rect, calloutLine![0]], [box(40, 300, 400, 120), at(50, 412.5)])
})

test('pasted onto a turned page, comments stand upright and leave their replies behind', async () => {
  const source = annotate(await open({ size: [600, 500] }))
  stamp(source)
  const id = await open(TURNED)
  const shown = comments(source).filter(({ inReplyToId }) => !inReplyToId)
  for (const comment of shown)
    OPS.pasteComment(docs, id, 0, OPS.copyComment(docs, source, 0, comment.id), at(0, 0))
  const places = (list: Annot[]) => rounded(list.map(it => [it.rect, it.calloutLine, it.vertices]))
  assert.deepEqual(places(comments(id)), places(shown))
  assert.ok(differing(pixels(source), pixels(id)) < 300)
  assert.ok(comments(id).every(pasted => !shown.some(comment => comment.id === pasted.id)))
})

test('flattening paints comments and their groups, drops replies and leaves redaction marks', async () => {
  const [note, reply, state] = EVERY_KIND
  const mark = {
    id: 'mark',
    type: Subtype.REDACTION,
    rect: box(300, 5, 50, 9),
    segmentRects: [box(300, 5, 50, 9)]
  }
  const caret = { ...EVERY_KIND.at(-2)!, inReplyToId: 'note', replyType: 2 }
  const id = annotate(await open({}), [note, reply, state, caret, mark])
  const before = pixels(id)
  // Other programs don't hide their replies.
  annotate(id, [{ ...reply, id: 'shown', rect: box(90, 90, 20, 20), flags: ['print'] }])
  OPS.flattenComments(docs, id)
  assert.deepEqual(
    comments(id).map(comment => comment.id),
    ['mark']
  )
  assert.equal(differing(before, pixels(id)), 0)
})

test('comments can be read a few pages at a time, each once', async () => {
  const id = await open({}, {}, {}, {}, {})
  for (const page of [0, 1, 2, 3, 4]) OPS.createAnnot(docs, id, page, EVERY_KIND[0]!)
  const pages = (first: number, end: number) =>
    OPS.allComments(docs, id, first, end).map(({ pageIndex }) => pageIndex)
  assert.deepEqual([pages(0, 2), pages(2, 4), pages(4, 6)], [[0, 1], [2, 3], [4]])
})
