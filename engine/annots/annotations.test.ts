/*
 * Checks the annotation operations through `OPS` on real PDFs, from creation to removal and
 * flattening. Most tests build a small PDF, open it as 'doc', change it and then compare either
 * the records read back or rendered pictures. Where the file itself matters, the document is saved
 * and reopened, so that the comparison covers what was written and not what was in memory. `KINDS`
 * supplies the sample records, `differences` compares records and `unlike` compares pictures. The
 * tests share one set of documents and reuse its names, so each opens its own 'doc' before working
 * on it.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { PDFDict, PDFName } from '@cantoo/pdf-lib'
import * as Subtype from '../../common/annot-subtypes'
import { makePdf } from '../../tests/pdf'
import { unlike } from '../../tests/pictures'
import { assertNear, inked } from '../../tests/readers'
import { OPS } from '../ops'
import { hideObjects } from '../reading/rendering'
import { startDocuments } from '../testing'
import type { Annot, EngineRect, FieldWidget, Point, StampSource } from '../types'
import type { NewAnnot } from './annot-creation'

/**
 * Started once for the whole file and closed after the last test. A test that left out its own
 * `open` would work on the document of the test before it.
 */
const docs = await startDocuments()
after(() => docs.closeAll())

const rect = (x: number, y: number, width: number, height: number): EngineRect => ({
  origin: { x, y },
  size: { width, height }
})
const at = (x: number, y: number): Point => ({ x, y })

/** One annotation of every kind that the engine writes, with what its kind may say. */
const KINDS: Record<string, Omit<Annot, 'id' | 'pageIndex'>> = {
  note: {
    type: Subtype.NOTE,
    rect: rect(50, 50, 20, 20),
    contents: 'Grüße 漢字',
    author: 'Me',
    subject: 'Subject',
    strokeColor: '#ffcc00',
    opacity: 0.5,
    icon: 2,
    name: 2,
    state: 'Accepted',
    stateModel: 'Review',
    created: new Date(1e12),
    modified: new Date(1.1e12),
    custom: { stamp: 'x' }
  },
  'link to a page': {
    type: Subtype.LINK,
    rect: rect(80, 50, 60, 20),
    target: {
      type: 'destination',
      destination: {
        pageIndex: 0,
        zoom: { mode: 1, params: { x: 10, y: 20, zoom: 1.5 } },
        view: []
      }
    }
  },
  'link to the web': {
    type: Subtype.LINK,
    rect: rect(80, 80, 60, 20),
    target: { type: 'action', action: { type: 3, uri: 'https://example.org/' } }
  },
  'text box': {
    type: Subtype.FREE_TEXT,
    rect: rect(150, 50, 100, 40),
    contents: 'Text',
    fontFamily: 4,
    fontSize: 12,
    fontColor: '#112233',
    textAlign: 1,
    verticalAlign: 1,
    color: '#eeeeee',
    opacity: 1,
    strokeWidth: 1,
    strokeColor: '#ff0000'
  },
  callout: {
    type: Subtype.FREE_TEXT,
    rect: rect(145, 95, 105, 65),
    contents: 'Callout',
    fontFamily: 4,
    fontSize: 12,
    fontColor: '#112233',
    textAlign: 0,
    verticalAlign: 0,
    intent: 'FreeTextCallout',
    calloutLine: [at(150, 100), at(170, 120), at(190, 120)],
    lineEnding: 5,
    strokeWidth: 1,
    strokeColor: '#00ff00',
    rectangleDifferences: { left: 45, top: 25, right: 1, bottom: 1 }
  },
  line: {
    type: Subtype.LINE,
    rect: rect(40, 190, 120, 70),
    linePoints: { start: at(55, 205), end: at(145, 245) },
    lineEndings: { start: 0, end: 5 },
    strokeColor: '#0000ff',
    color: '#00ff00',
    strokeWidth: 2,
    strokeStyle: Subtype.BORDER.DASHED,
    strokeDashArray: [3, 2]
  },
  rectangle: {
    type: Subtype.SQUARE,
    rect: rect(160, 200, 50, 50),
    strokeColor: '#0000ff',
    color: 'transparent',
    strokeWidth: 3,
    strokeStyle: Subtype.BORDER.SOLID,
    opacity: 0.25,
    flags: ['print'],
    rectangleDifferences: { left: 2, top: 3, right: 4, bottom: 5 },
    cloudyBorderIntensity: 2
  },
  ellipse: {
    type: Subtype.CIRCLE,
    rect: rect(220, 200, 50, 50),
    strokeColor: '#0000ff',
    color: '#123456',
    strokeWidth: 3,
    strokeStyle: Subtype.BORDER.SOLID,
    blendMode: 1
  },
  polygon: {
    type: Subtype.POLYGON,
    rect: rect(48, 258, 64, 64),
    vertices: [at(50, 260), at(110, 260), at(80, 320)],
    strokeColor: '#aa0000',
    color: '#00aa00',
    strokeWidth: 1,
    strokeStyle: Subtype.BORDER.SOLID
  },
  polyline: {
    type: Subtype.POLYLINE,
    rect: rect(114, 254, 72, 72),
    vertices: [at(120, 260), at(180, 260), at(150, 320)],
    lineEndings: { start: 1, end: 2 },
    strokeColor: '#aa0000',
    color: 'transparent',
    strokeWidth: 1,
    strokeStyle: Subtype.BORDER.SOLID
  },
  ...Object.fromEntries(
    ['highlight', 'underline', 'squiggly line', 'strikeout'].map((name, i) => [
      name,
      {
        type: Subtype.HIGHLIGHT + i,
        rect: rect(70, 400 + i * 20, 100, 15),
        segmentRects: [rect(70, 400 + i * 20, 50, 15), rect(125, 400 + i * 20, 45, 15)],
        strokeColor: '#ffee00'
      }
    ])
  ),
  caret: {
    type: Subtype.CARET,
    rect: rect(200, 400, 10, 10),
    strokeColor: '#0000ff',
    intent: 'Replace'
  },
  ink: {
    type: Subtype.INK,
    rect: rect(200, 420, 60, 60),
    inkList: [{ points: [at(205, 425), at(230, 470), at(255, 430)] }],
    strokeColor: '#008800',
    strokeWidth: 2,
    opacity: 0.8
  },
  redaction: {
    type: Subtype.REDACTION,
    rect: rect(70, 75, 100, 25),
    segmentRects: [rect(70, 75, 100, 25)],
    color: '#000000',
    overlayColor: '#ff0000',
    strokeColor: '#ff0000',
    overlayText: 'X',
    overlayTextRepeat: true,
    fontFamily: 4,
    fontSize: 8,
    fontColor: '#ffffff',
    textAlign: 1
  }
}

/** Where a record doesn't say what another one says; numbers may differ by rounding. */
function differences(wanted: unknown, given: unknown, path = ''): string[] {
  // A missing number turns into NaN, which is never below the tolerance, so it is reported as
  // well. A wanted 12 accepts 12.01 but not 12.02 or more by a clear margin.
  if (typeof wanted === 'number')
    return Math.abs(wanted - Number(given)) < 0.02 ? [] : [`${path}: ${wanted} became ${given}`]
  // Dates are compared as text, which ends at whole seconds, so milliseconds that are lost in the
  // file don't matter. A wanted undefined demands that the other side has no value either.
  if (wanted instanceof Date || typeof wanted !== 'object' || wanted === null)
    return String(wanted) === String(given) ? [] : [`${path}: ${wanted} became ${given}`]
  // Goes through the wanted keys only: additional properties, such as an id the engine adds, are
  // no difference. Arrays are walked by index, so surplus elements at the end of the given one go
  // unnoticed too.
  return Object.entries(wanted).flatMap(([key, value]) =>
    differences(value, (given as Record<string, unknown> | undefined)?.[key], `${path}/${key}`)
  )
}

/**
 * Reads the page's list anew on each call, so a test sees the present state and not a record it
 * got earlier.
 */
const byId = (doc: string, id: string) => OPS.annots(docs, doc, 0).find(annot => annot.id === id)

for (const rotate of [0, 90, 180, 270])
  test(`annotations keep what they say, on a page rotated by ${rotate} degrees`, async () => {
    // The crop box doesn't start at 0, 0, so a conversion that forgets its offset or the page's
    // rotation moves the coordinates and fails the comparison.
    docs.open('doc', await makePdf([{ rotate, crop: [20, 30, 560, 600] }]))
    // The records are shared by several tests, so the engine gets a shallow copy. All kinds are
    // made on one page before any is checked, which also shows whether they disturb one another.
    const made = Object.entries(KINDS).map(
      ([name, annot]) => [name, annot, OPS.createAnnot(docs, 'doc', 0, { ...annot })] as const
    )
    docs.open('saved', docs.get('doc').save())
    for (const [name, annot, id] of made) {
      const saved = byId('saved', id)
      assert.deepEqual(differences(annot, saved), [], name)
      // Writing back a record just as it was read must change nothing. This catches conversions
      // that lose a little on each round, which a single reading wouldn't show.
      OPS.updateAnnot(docs, 'saved', 0, saved!)
      assert.deepEqual(differences(saved, byId('saved', id)), [], `${name}, written back`)
    }
  })

/** A picture of four colours, so that a turned or moved one shows. */
const PICTURE = {
  width: 2,
  height: 2,
  data: new Uint8Array([255, 0, 0, 255, 0, 255, 0, 255, 0, 0, 255, 255, 0, 0, 0, 255])
}
/**
 * Carries no picture of its own; the tests hand one over as a separate source, and one of the
 * refusals below depends on a source that is no picture.
 */
const STAMP = { type: Subtype.STAMP, rect: rect(300, 60, 80, 40) }

for (const rotate of [90, 180, 270])
  test(`annotations look the same on a page rotated by ${rotate} degrees`, async () => {
    // Makes the same annotations at the same coordinates on whatever page it is given. The
    // coordinates are those of the page as shown, so rotation should not be visible in the result.
    const draw = async (page: { rotate?: number; size: [number, number] }) => {
      docs.open('doc', await makePdf([page]))
      for (const annot of Object.values(KINDS).filter(({ type }) => type !== Subtype.LINK))
        OPS.createAnnot(docs, 'doc', 0, { ...annot })
      OPS.createAnnot(docs, 'doc', 0, { ...STAMP }, { imageData: PICTURE })
      OPS.createFileAttachment(docs, 'doc', 0, {
        id: 'file',
        rect: rect(300, 180, 16, 22),
        name: 'a.txt',
        data: new Uint8Array([1])
      })
      return OPS.render(docs, 'doc', 0, { scale: 2, annots: true })
    }
    const upright = await draw({ size: [600, 500] })
    // Width and height are swapped for quarter turns: a page of 500 by 600 rotated by 90 degrees
    // shows as 600 by 500, like the upright one. At 180 degrees the size stays, so it isn't
    // swapped.
    const turned = await draw({ rotate, size: rotate === 180 ? [600, 500] : [500, 600] })
    // Small differences are allowed for the smoothing of edges; the measured value is the message
    // when the test fails.
    assert.ok(unlike(upright, turned) < 0.01, `${unlike(upright, turned)}`)
  })

test('a stamp keeps its image when its comment changes', async () => {
  docs.open('doc', await makePdf([{}]))
  const id = OPS.createAnnot(docs, 'doc', 0, { ...STAMP }, { imageData: PICTURE })
  const before = OPS.render(docs, 'doc', 0, { scale: 1, annots: true })
  // The whole record is passed with one property replaced, so the engine has to find out itself
  // that the looks are unchanged.
  OPS.updateAnnot(docs, 'doc', 0, { ...byId('doc', id)!, contents: 'Approved' })
  const after = OPS.render(docs, 'doc', 0, { scale: 1, annots: true })
  // Exactly 0, as an image that was kept leaves no room for rounding.
  assert.equal(unlike(before, after), 0)
})

for (const rotate of [0, 90])
  test(`an appearance stream keeps its images on a page rotated by ${rotate} degrees`, async () => {
    // The page is as large as the stamp, 80 by 40, so the picture fills it and can serve as an
    // appearance without scaling.
    docs.open('picture', await makePdf([{ size: [80, 40] }]))
    OPS.createAnnot(
      docs,
      'picture',
      0,
      { ...STAMP, rect: rect(0, 0, 80, 40) },
      { imageData: PICTURE }
    )
    // Flattening turns the stamp into page content. The saved PDF then shows the picture without
    // annotations, which is also why it is rendered without `annots` below.
    OPS.flattenAnnots(docs, 'picture', 0, OPS.annots(docs, 'picture', 0))
    docs.open('doc', await makePdf([{ rotate }]))
    const stamp = { ...STAMP, rect: rect(300, 60, 80, 40) }
    OPS.createAnnot(docs, 'doc', 0, stamp, { appearance: docs.get('picture').save() })
    // The argument is evaluated first, so the old document is saved before the name is given to
    // the new one.
    docs.open('doc', docs.get('doc').save())
    // Cuts out just the stamp. At scale 1 this gives 80 by 40 pixels, the same size as the
    // rendered page of 'picture'.
    const area = { x: 300, y: 60, w: 80, h: 40 }
    const shown = OPS.render(docs, 'doc', 0, { scale: 1, annots: true, rect: area })
    assert.ok(unlike(OPS.render(docs, 'picture', 0, { scale: 1 }), shown) < 0.1)
  })

test("another program's appearance stream stays until its looks are changed", async () => {
  const pdf = await makePdf([{}], doc => {
    const { context } = doc
    // A blue box of 20 by 30 that sits off centre in a form of 50 by 50. The annotation's
    // rectangle has that size too, so the stream shows unscaled, and it looks unlike a square the
    // engine would draw.
    const N = context.register(
      context.stream('0 0 1 rg 10 5 20 30 re f', { Subtype: 'Form', BBox: [0, 0, 50, 50] })
    )
    const square = { Type: 'Annot', Subtype: 'Square', Rect: [50, 600, 100, 650], AP: { N } }
    doc.getPage(0).node.addAnnot(context.register(context.obj(square)))
  })
  docs.open('doc', pdf)
  const [{ id }] = OPS.annots(docs, 'doc', 0)
  const draw = () => OPS.render(docs, 'doc', 0, { scale: 1, annots: true })
  const before = draw()
  // Comment and flags have nothing to do with the looks, so the foreign stream must survive this
  // update pixel for pixel.
  OPS.updateAnnot(docs, 'doc', 0, { ...byId('doc', id)!, contents: 'Seen', flags: ['locked'] })
  assert.deepEqual([byId('doc', id)?.contents, byId('doc', id)?.flags], ['Seen', ['locked']])
  assert.equal(unlike(before, draw()), 0)
  // A new fill can't be shown by the old stream, so here the appearance has to be drawn anew.
  OPS.updateAnnot(docs, 'doc', 0, { ...byId('doc', id)!, color: '#00ff00' })
  assert.ok(unlike(before, draw()) > 0.5)
})

test("a text box's text has its own colour, not the border's", async () => {
  docs.open('doc', await makePdf([{}]))
  OPS.createAnnot(docs, 'doc', 0, { ...KINDS['text box'], fontColor: '#0000ff' })
  const { data } = OPS.render(docs, 'doc', 0, { scale: 2, annots: true })
  let blue = 0
  // Four bytes make a pixel, red first and blue third. The fill #eeeeee has a blue of 238 but also
  // a red of 238, and the border #ff0000 has no blue, so neither is counted; pixels of the blue
  // text are.
  for (let i = 0; i < data.length; i += 4) if (data[i + 2] > 200 && data[i] < 100) blue++
  assert.ok(blue > 20)
})

test('a text box that has turned with its page keeps its direction when it is recoloured', async () => {
  docs.open('doc', await makePdf([{ size: [400, 400] }]))
  // Without border and fill, the text alone leaves ink on the page, so the inked box is the text's
  // box.
  const look = { ...KINDS['text box'], strokeWidth: 0, color: undefined, contents: 'Along the box' }
  const id = OPS.createAnnot(docs, 'doc', 0, { ...look, rect: rect(40, 40, 200, 20) })
  const textAt = () => {
    const { w, h, data } = OPS.render(docs, 'doc', 0, { scale: 1, annots: true })
    // Looks at the red channel, which is low for both colours used here: 17 in #112233 and 0 in
    // #0000ff. The recoloured text is therefore found in the same way as the old one.
    return inked(w, h, 1, pixel => data[4 * pixel]).box
  }
  // The page is square, so it keeps its size when turned. The first measurement is taken after the
  // turn, and so any shift comes from the recolouring.
  OPS.rotatePages(docs, 'doc', [0], 1)
  const before = textAt()
  OPS.updateAnnot(docs, 'doc', 0, { ...byId('doc', id)!, fontColor: '#0000ff' })
  assertNear(textAt(), before, 'the text')
})

test('text that is hidden while an annotation is made stays in the file', async () => {
  docs.open('doc', await makePdf([{ text: ['Hidden for a moment'] }]))
  // Hides the page's objects and returns the function that shows them again.
  const show = hideObjects(docs.get('doc'), 0)
  OPS.createAnnot(docs, 'doc', 0, { ...KINDS.rectangle })
  // Saved while the text is still hidden, as that is the state in which it could go missing from
  // the file.
  docs.open('saved', docs.get('doc').save())
  // Comes before the assertion, so the objects are shown again even when that fails.
  show()
  assert.deepEqual(OPS.extractText(docs, 'saved', [0]), ['Hidden for a moment'])
})

/**
 * Each entry holds the test's name, the record, an optional source and the expected message. A
 * string must match the message in full, a regular expression only in part.
 */
const REFUSED: [string, NewAnnot, StampSource | undefined, string | RegExp][] = [
  [
    'a sound',
    { type: Subtype.SOUND, rect: rect(0, 0, 9, 9) },
    undefined,
    /could not write that comment/
  ],
  [
    'a push button',
    {
      type: Subtype.WIDGET,
      rect: rect(0, 0, 9, 9),
      field: { type: Subtype.FIELD.BUTTON, name: 'b' }
    } as unknown as FieldWidget,
    undefined,
    /could not write that comment/
  ],
  [
    'an answer to nothing',
    { ...KINDS.note, inReplyToId: 'gone' },
    undefined,
    /could not write that comment/
  ],
  [
    'a stamp without a picture',
    STAMP,
    { data: new Uint8Array(40) },
    /could not write that comment/
  ],
  ['a broken PNG', STAMP, { data: brokenPng() }, /could not write that comment/],
  ['no colour', { ...KINDS.line, strokeColor: 'red' }, undefined, /^Invalid hex color: "red"$/]
]

function brokenPng(): Uint8Array {
  const bytes = new Uint8Array(60)
  // The PNG signature, followed at offset 16 by a width and a height of 9 as big-endian numbers.
  // The other bytes stay 0, so it starts like a PNG and has a size, but holds no valid chunk to
  // decode.
  bytes.set([137, 80, 78, 71, 13, 10, 26, 10])
  bytes.set([0, 0, 0, 9, 0, 0, 0, 9], 16)
  return bytes
}

for (const [name, annot, source, message] of REFUSED)
  test(`${name} is refused and leaves nothing on the page`, async () => {
    docs.open('doc', await makePdf([{}]))
    assert.throws(() => OPS.createAnnot(docs, 'doc', 0, { ...annot }, source), { message })
    // Throwing isn't enough: an annotation that was begun before the failure must be gone from the
    // page as well.
    assert.deepEqual(OPS.annots(docs, 'doc', 0), [])
  })

test('attached files', async () => {
  docs.open('doc', await makePdf([{ rotate: 90 }]))
  const data = new Uint8Array([1, 2, 3])
  // The name starts with a letter beyond ASCII, to show that it comes through saving and reading
  // unharmed.
  const spec = { id: 'file', rect: rect(10, 20, 16, 22), name: 'Übersicht.txt', data }
  OPS.createFileAttachment(docs, 'doc', 0, spec)
  docs.open('saved', docs.get('doc').save())
  assert.deepEqual(OPS.fileAttachmentData(docs, 'saved', 0, 'file'), {
    name: 'Übersicht.txt',
    data
  })
  // Moves the file's annotation in the reopened document. The page is rotated, so the new
  // rectangle has to be converted both when written and when read.
  const moved = { ...byId('saved', 'file')!, rect: rect(50, 60, 16, 22) }
  OPS.updateAnnot(docs, 'saved', 0, moved)
  assert.deepEqual(differences(moved, byId('saved', 'file')), [])
  // An unknown name gives null and doesn't throw.
  assert.equal(OPS.fileAttachmentData(docs, 'saved', 0, 'gone'), null)
})

test("an annotation's own data is added to what is there", async () => {
  docs.open('doc', await makePdf([{}]))
  const id = OPS.createAnnot(docs, 'doc', 0, { ...KINDS.note })
  // The `custom` given here replaces the one that was read, so `stamp` is absent from the record.
  // It must still be there afterwards, because the stored data is merged with the new.
  OPS.updateAnnot(docs, 'doc', 0, { ...byId('doc', id)!, custom: { measure: 'area', value: 12 } })
  assert.deepEqual(byId('doc', id)?.custom, { stamp: 'x', measure: 'area', value: 12 })
})

test('what is deleted leaves nothing in the file', async () => {
  const pdf = await makePdf([{}], doc => {
    const [page] = doc.getPages()
    const common = { Type: 'Annot', Rect: [10, 10, 30, 30] }
    const note = doc.context.register(doc.context.obj({ ...common, Subtype: 'Text', Subj: 'Told' }))
    page.node.addAnnot(note)
    const popup = { ...common, Subtype: 'Popup', Parent: note }
    const window = doc.context.register(doc.context.obj(popup))
    page.node.addAnnot(window)
    // Note and popup point at each other, through /Popup and /Parent. If either reference were
    // left behind, the deleted object could stay reachable in the file.
    doc.context.lookup(note, PDFDict).set(PDFName.of('Popup'), window)
    // The dot makes a parent field 'group' with 'field' below it, so removing the widget also has
    // to clear away a parent that has become empty.
    const field = doc.getForm().createTextField('group.field')
    field.addToPage(page, { x: 50, y: 50, width: 50, height: 20 })
  })
  docs.open('doc', pdf)
  // The list follows the order in which they were added; the gap skips the popup, which the test
  // never removes itself.
  const [note, , field] = OPS.annots(docs, 'doc', 0)
  assert.equal(OPS.removeAnnot(docs, 'doc', 0, note), true)
  // The second attempt finds nothing to remove and says so with false.
  assert.equal(OPS.removeAnnot(docs, 'doc', 0, note), false)
  OPS.removeAnnots(docs, 'doc', 0, [{ id: field.id }])
  // The empty list shows that the popup went together with its note.
  assert.deepEqual(OPS.annots(docs, 'doc', 0), [])
  // Latin-1 turns each byte into one character, so the saved file can be searched as text for the
  // note's subject, the popup and the parent field's name.
  assert.doesNotMatch(Buffer.from(docs.get('doc').save()).toString('latin1'), /Told|Popup|group/)
})

test('flattened annotations stay visible and are gone from the list', async () => {
  docs.open('doc', await makePdf([{ text: ['Text'] }]))
  const list = [KINDS.ellipse, KINDS.rectangle].map(annot => ({
    id: OPS.createAnnot(docs, 'doc', 0, { ...annot })
  }))
  const before = OPS.render(docs, 'doc', 0, { scale: 1, annots: true })
  // Flattened one at a time, to show that the other stays an annotation: one is left after the
  // first round (1 - 0) and none after the second (1 - 1).
  for (const [i, annot] of list.entries()) {
    OPS.flattenAnnots(docs, 'doc', 0, [annot])
    assert.equal(OPS.annots(docs, 'doc', 0).length, 1 - i)
  }
  docs.open('saved', docs.get('doc').save())
  // Rendered without `annots`, so the shapes can only come from the page's own content.
  assert.ok(unlike(before, OPS.render(docs, 'saved', 0, { scale: 1 })) < 0.01)
  assert.deepEqual(OPS.extractText(docs, 'saved', [0]), ['Text'])
})
