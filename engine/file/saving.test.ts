/*
 * Checks what saving gives for a document that was opened, looked at or changed: the same bytes,
 * the old bytes plus an update, or a new file. The tests share one `docs`, and each begins by
 * opening its own file as 'a', so none relies on what an earlier one left there. A result is
 * judged by comparing bytes, by parsing it with `SavedFile`, or by opening it as 'b' while 'a'
 * stays open. Most inputs are built from `FORM`, whose objects are numbered by their place in the
 * list, from 1.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { findAnnot } from '../media/media-annots'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { Ref, textString, toBytes, toText, writeValue } from './pdf-syntax'
import { SavedFile } from './saved-file'
import { withUsedObjects } from './saving'

const docs = await startDocuments()
after(() => docs.closeAll())

/**
 * The box is 80 by 20, the size of the /BBox of object 15. /P has generation 1, like the page
 * itself.
 */
const widget = (y: number, entries: string) =>
  `<</Type/Annot/Subtype/Widget/F 4/Rect[10 ${y} 90 ${y + 20}]/P 3 1 R${entries}>>`
/**
 * Refers to the group as object 11 and to the shared appearance as object 15, so an object put in
 * before them in `FORM` would break these references.
 */
const checkBox = (y: number, on: string) =>
  widget(y, `/Parent 11 0 R/AS/Off/AP<</N<</${on} 15 0 R/Off 15 0 R>>>>`)

/**
 * Object numbers, which must follow the order of the list in `FORM`. The first two get generation
 * 1 there, so that a lost generation shows.
 */
const [PAGE, NAME, SQUARE] = [3, 5, 10]

/** A signed form in which PDFium finds much to generate; no annotation has a name. */
const FORM = fileOf(
  [
    '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 1 R 6 0 R 7 0 R 11 0 R]/NeedAppearances true/DA(/Helv 0 Tf 0 g)>>>>',
    '<</Type/Pages/Count 1/Kids[3 1 R]>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 300.123456789 300]/Contents 4 0 R/Annots[5 1 R 6 0 R 8 0 R 10 0 R
      12 0 R 13 0 R 14 0 R <</Subtype/Circle/Rect[200 10 250 60]/C[0 0 1]>>]>>`,
    stream('0 0 5 5 re f'),
    widget(10, '/FT/Tx/T(name)'),
    widget(40, '/FT/Btn/Ff 65536/T(button)/MK<</BG[.5]/CA(Go)>>'),
    '<</T(form1)/Kids[8 0 R]>>',
    widget(70, '/FT/Sig/T(s)/Parent 7 0 R/V 9 0 R'),
    '<</Type/Sig/SubFilter/adbe.pkcs7.detached/ByteRange[0 1 2 3]/Contents<3001>>>',
    '<</Type/Annot/Subtype/Square/Rect[100 100 150 150]/C[1 0 0]/Contents(Private)>>',
    '<</FT/Btn/T(group)/Kids[12 0 R 13 0 R 14 0 R]>>',
    checkBox(100, 'A'),
    checkBox(130, 'B'),
    checkBox(160, 'C'),
    stream('', '/BBox[0 0 80 20]')
  ],
  { [PAGE]: 1, [NAME]: 1 }
)

const NOTE = { type: 1, rect: { origin: { x: 9, y: 9 }, size: { width: 20, height: 20 } } }
/**
 * Asks afresh at each call, in the order of the page's /Annots: index 3 is the square, 4 to 6 are
 * the check boxes, and the last is the direct circle.
 */
const ids = () => OPS.annots(docs, 'a', 0).map(({ id }) => id)

/**
 * Listing and drawing the annotations both count as reading, so nothing they cause may show up in
 * a save.
 */
function openAndLook(bytes: Uint8Array): void {
  docs.open('a', bytes)
  ids()
  OPS.render(docs, 'a', 0, { scale: 0.2, annots: true })
}

test('a document that was only looked at saves as the bytes it came with', () => {
  // With a wrong offset the file opens only by repair, yet saving must hand back the damaged bytes
  // and not the repaired ones.
  const damaged = toBytes(toText(FORM).replace(/startxref\n\d+/, 'startxref\n1'))
  for (const bytes of [FORM, damaged]) {
    openAndLook(bytes)
    const doc = docs.get('a')
    // As a change would, that then changes nothing.
    doc.forChange()
    assert.deepEqual(doc.save(), bytes)
    assert.deepEqual(doc.save({ incremental: true }), bytes)
  }
})

/**
 * Functions, because the work may start only once the test has opened 'a'.
 */
const LOOKS: Record<string, () => Promise<unknown>> = {
  examine: () => OPS.examine(docs, 'a'),
  pageSource: () => OPS.pageSource(docs, 'a', 0),
  readability: () => OPS.readability(docs, 'a'),
  repairedCopy: () => OPS.repairedCopy(docs, 'a'),
  spaceReport: () => OPS.spaceReport(docs, 'a', {})
}

for (const [name, look] of Object.entries(LOOKS))
  test(`"${name}" leaves the document unchanged, though others get their turn meanwhile`, async () => {
    docs.open('a', FORM)
    await look()
    assert.equal(docs.get('a').loaded.mayBeChanged, false)
  })

// The signature is object 8, which /Fields doesn't list: it is reached through the /Kids of object
// 7.
test('a signature in a nested field is found', () => {
  const { signatureCount, signatureFields } = docs.open('a', FORM)
  assert.deepEqual([signatureCount, signatureFields], [1, 1])
  assert.deepEqual(OPS.signatures(docs, 'a')[0].byteRange, [0, 1, 2, 3])
})

test('a signature that its signer left out of the field tree is found', () => {
  const file = new SavedFile(FORM)
  // Changes a copy of field 7. With /Kids empty, the signature hangs only on the page's /Annots
  // and its own /Parent.
  const field = new Map(file.dict(new Ref(7))).set('Kids', [])
  const signed = file.updatedWith(new Map([[7, { value: field }]])).whole()
  assert.equal(docs.open('a', signed).signatureCount, 1)
})

/**
 * The last item holds the numbers of the objects in `FORM` that the change may rewrite. A note
 * touches the page because /Annots is an array within it; a title touches none, as it goes into a
 * new object.
 */
const CHANGES: [string, () => unknown, touched: number[]][] = [
  ['filling a field', () => OPS.fillFields(docs, 'a', new Map([['name', 'Ann']])), [NAME]],
  ['rotating the page', () => OPS.rotatePages(docs, 'a', [0], 1), [PAGE]],
  ['adding a note', () => OPS.createAnnot(docs, 'a', 0, NOTE), [PAGE]],
  ['setting the title', () => OPS.setMetadata(docs, 'a', { title: 'New' }), []],
  [
    'changing a comment',
    () => {
      const square = OPS.annots(docs, 'a', 0).find(({ contents }) => contents === 'Private')!
      OPS.updateAnnot(docs, 'a', 0, { ...square, strokeColor: '#00ff00' })
    },
    [SQUARE]
  ]
]

for (const [name, change, touched] of CHANGES)
  test(`the update for ${name} holds only what it touched`, () => {
    openAndLook(FORM)
    change()
    const saved = docs.get('a').save({ incremental: true })
    // A signature covers bytes of the old file, so an update may only follow them.
    assert.deepEqual(saved.subarray(0, FORM.length), FORM)
    const file = new SavedFile(saved)
    // `FORM` has 15 objects; higher numbers are new ones, which the update may add freely.
    const rewritten = file.numbersFrom(FORM.length).filter(num => num <= 15)
    assert.deepEqual(rewritten, touched)
    const update = toText(saved.subarray(FORM.length))
    // Objects 3 and 5 have generation 1, so "3 0 R" would point nowhere. The \b lets "13 0 R" and
    // "15 0 R" pass, which are right.
    assert.doesNotMatch(update, /\b[35] 0 (R|obj)/, 'generation numbers stay')
    const page = writeValue(file.object(PAGE)!.value)
    // A 32-bit float holds about seven digits, so a number that went through one would come back
    // shorter.
    assert.match(page, /300\.123456789/, 'numbers keep their digits')
    assert.match(page, /<<\/Subtype \/Circle/, 'direct annotations stay direct')
  })

test('what was typed and replaced is not in the update', () => {
  openAndLook(FORM)
  // The two quarter turns add up to 180 degrees, so the page differs from the original at the end
  // as well.
  for (const title of ['Regretted', 'Final']) {
    OPS.setMetadata(docs, 'a', { title })
    OPS.rotatePages(docs, 'a', [0], 1)
  }
  // `now` has the updates of all four changes one after the other, the regretted title included.
  const [now, base] = [docs.get('a').version().whole(), FORM].map(file => new SavedFile(file))
  const saved = docs.get('a').save({ incremental: true })
  // Called directly, because `save` names it only as the second way, after `withDifferences`.
  const fallback = withUsedObjects(base, now, now.numbersFrom(FORM.length)).whole()
  for (const bytes of [saved, fallback]) {
    assert.deepEqual(bytes.subarray(0, FORM.length), FORM)
    const text = toText(bytes)
    assert.deepEqual(
      ['Regretted', 'Final'].map(title => text.includes(textString(title))),
      [false, true]
    )
    assert.equal(docs.open('b', bytes).metadata.title, 'Final')
  }
})

test('a comment that was added and removed again leaves no trace', () => {
  const bare = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R>>',
    stream('0 0 5 5 re f')
  ])
  // The form's comments are removed another way.
  for (const file of [bare, FORM])
    for (const incremental of [false, true]) {
      docs.open('a', file)
      const id = OPS.createAnnot(docs, 'a', 0, NOTE)
      // Without this, the comparison at the end would also pass if the note had never been saved.
      assert.notDeepEqual(docs.get('a').save({ incremental }), file)
      // Another change writes the comment into the file.
      OPS.rotatePages(docs, 'a', [0], 1)
      // One quarter turn and three make a full one, so only the comment is left to undo.
      OPS.rotatePages(docs, 'a', [0], 3)
      OPS.removeAnnot(docs, 'a', 0, { id })
      assert.deepEqual(docs.get('a').save({ incremental }), file)
    }
})

test('a page that was turned and turned back leaves no trace', () => {
  const turned = (parent: string, page: string) =>
    fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      `<</Type/Pages/Count 1/Kids[3 0 R]${parent}>>`,
      `<</Type/Page/Parent 2 0 R${page}/MediaBox[0 0 99 99]>>`
    ])
  // No rotation, an explicit 0, an inherited 90, and the form. For the third, 90 + 90 + 270 = 450,
  // which is 90 again; a page that now states what it inherits must count as unchanged.
  const files = [turned('', ''), turned('', '/Rotate 0'), turned('/Rotate 90', ''), FORM]
  for (const file of files)
    for (const incremental of [false, true]) {
      openAndLook(file)
      OPS.rotatePages(docs, 'a', [0], 1)
      assert.notDeepEqual(docs.get('a').save({ incremental }), file)
      OPS.rotatePages(docs, 'a', [0], 3)
      assert.deepEqual(docs.get('a').save({ incremental }), file)
    }
  // An inherited rotation that is switched off is a change.
  docs.open('a', files[2])
  // 90 + 270 = 360, so the page gets 0 while its parent still says 90: it must state its own
  // rotation.
  OPS.rotatePages(docs, 'a', [0], 3)
  assert.notDeepEqual(docs.get('a').save(), files[2])
})

test('annotations without a name keep their ids through changes and undo', () => {
  docs.open('a', FORM)
  const before = ids()
  // A function, since each change calls for a new look at the list.
  const last = () => OPS.annots(docs, 'a', 0).at(-1)!
  const snapshot = docs.get('a').snapshot()
  OPS.render(docs, 'a', 0, { scale: 0.2, annots: true })
  OPS.rotatePages(docs, 'a', [0], 1)
  assert.deepEqual(ids(), before)
  OPS.removeAnnots(docs, 'a', 0, [{ id: before[3] }])
  OPS.updateAnnot(docs, 'a', 0, { ...last(), contents: 'Direct' })
  OPS.rotatePages(docs, 'a', [0], 1)
  // Removing the square moves the later annotations up one place, but their ids must not follow
  // their positions.
  assert.deepEqual(ids(), before.toSpliced(3, 1))
  assert.equal(last().contents, 'Direct')
  docs.get('a').restore(snapshot)
  assert.deepEqual(ids(), before)
})

test('a group of check boxes is filled by export value', () => {
  docs.open('a', FORM)
  // Each call fills the same document again, so a box that was on before must also go off.
  const states = (group: string) => {
    OPS.fillFields(docs, 'a', new Map([['group', group]]))
    return ids()
      .slice(4, 7)
      .map(id => findAnnot(docs.get('a'), 0, id).annot.get('AS'))
      .join()
  }
  assert.deepEqual(['A', 'B', 'Off'].map(states), [
    '/A,/Off,/Off',
    '/Off,/B,/Off',
    '/Off,/Off,/Off'
  ])
})

/**
 * /Count says 3 each time, but only objects 3 and 4 are pages, and the file has no object 9.
 */
const GAPS: [string, kids: string][] = [
  ['a null kid', '3 0 R null 4 0 R'],
  ['a missing object', '3 0 R 9 0 R 4 0 R'],
  ['too high a count', '3 0 R 4 0 R']
]

for (const [name, kids] of GAPS)
  test(`a page tree with ${name} opens with the pages that are there`, () => {
    const page = (width: number) => `<</Type/Page/Parent 2 0 R/MediaBox[0 0 ${width} 100]>>`
    const tree = `<</Type/Pages/Count 3/Kids[${kids}]>>`
    const bytes = fileOf(['<</Type/Catalog/Pages 2 0 R>>', tree, page(100), page(200)])
    // One is fewer than the pages there are, ten is more; both must come to the same two widths.
    for (const firstPages of [1, 10]) {
      docs.open('a', bytes, '', firstPages)
      const { pageCount, pages } = docs.get('a').info()
      assert.deepEqual([pageCount, pages.map(({ w }) => w)], [2, [100, 200]])
      assert.deepEqual(docs.get('a').save(), bytes)
    }
  })

const XMP = '<x><rdf:Description xmp:ModifyDate="2019-01-01T00:00:00Z"/></x>'
const DATED = toBytes(
  toText(
    fileOf([
      `<</Type/Catalog/Pages 2 0 R/Metadata 5 0 R>>`,
      '<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 300 300]>>',
      '<</Type/Page/Parent 2 0 R>>',
      '<</CreationDate(D:2019)/ModDate(D:2019)>>',
      stream(XMP, '/Type/Metadata/Subtype/XML')
    ])
  ).replace('/Root 1 0 R', '/Root 1 0 R/Info 4 0 R')
)

test('a change that is saved moves the date of modification, in the XMP metadata too', () => {
  // The half second is there to be lost: PDF dates hold whole seconds, hence the rounding down
  // below.
  const date = new Date(2026, 2, 5, 14, 7, 9, 500)
  for (const incremental of [false, true]) {
    docs.open('a', DATED)
    // A date alone is no change, so the old bytes come back.
    assert.deepEqual(docs.get('a').save({ incremental, date }), DATED)
    OPS.rotatePages(docs, 'a', [0], 1)
    const saved = docs.get('a').save({ incremental, date })
    assert.equal(incremental, toText(saved).startsWith(toText(DATED)))
    const { metadata } = docs.open('b', saved)
    assert.equal(Number(metadata.modificationDate), Math.floor(Number(date) / 1000) * 1000)
    const file = new SavedFile(saved)
    const xmp = file.object((file.dict(file.trailer.get('Root')).get('Metadata') as Ref).num)
    // The first 19 characters end with the seconds, as in "2026-03-05T14:07:09" where local time
    // is UTC. The pattern has no closing quote, so a time zone may follow.
    assert.match(toText(xmp!.data!), new RegExp(`ModifyDate="${date.toISOString().slice(0, 19)}`))
  }
  // A PDF 2.0 file may tell its dates in the XMP metadata only.
  docs.open('a', toBytes(toText(DATED).replace('/Info 4 0 R', '           ')))
  // Eleven blanks replace eleven characters, so every offset in the file still holds.
  OPS.rotatePages(docs, 'a', [0], 1)
  const text = toText(docs.get('a').save({ incremental: true, date }))
  assert.match(text, new RegExp(`ModifyDate="${date.toISOString().slice(0, 19)}`))
  // Whoever has removed the dates wants none.
  docs.open('a', FORM)
  OPS.rotatePages(docs, 'a', [0], 1)
  assert.doesNotMatch(toText(docs.get('a').save({ date })), /ModDate/)
})
