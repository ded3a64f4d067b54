// What is written counts only once it has been read back.
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { pageFacts } from './page-facts'
import { toBytes, toText } from './pdf-syntax'
import { hasPages, mustSayAllOf, readBack } from './read-back'
import { openSaved, SavedFile } from './saved-file'

/**
 * Shared by all tests here. Each opens its own file as 'a' before it does anything else, so none
 * depends on what an earlier one changed.
 */
const docs = await startDocuments()
after(() => docs.closeAll())

/**
 * Objects are numbered by their place in this list, so the text field is object 5, named by both
 * /Fields and /Annots. The square stands directly in /Annots, where it can be blanked out without
 * leaving a reference to nothing.
 */
const FILE = fileOf([
  '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]/DA(/Helv 0 Tf 0 g)>>>>',
  '<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 99 99]>>',
  `<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<>>/Annots[5 0 R
    <</Type/Annot/Subtype/Square/Rect[1 1 9 9]>>]>>`,
  '<</Type/Page/Parent 2 0 R>>',
  '<</Type/Annot/Subtype/Widget/FT/Tx/T(name)/F 4/Rect[10 40 90 60]>>',
  stream('0 0 5 5 re f')
]) as Uint8Array<ArrayBuffer>

type Way = () => Uint8Array<ArrayBuffer>

/** Saves the open document in the first of these ways that holds it. */
const save = (...ways: Way[]) =>
  readBack(
    docs.engine,
    '',
    {
      pages: pageFacts(docs.engine, docs.get('a').forReading().docPtr),
      file: docs.get('a').version()
    },
    ways
  )

/**
 * Pads the replacement with spaces to the old length, so that the offsets in the cross-reference
 * table stay right and nothing but the named part is lost. The replacement must not be longer than
 * what it replaces, and only the first match changes.
 */
const changed = (from: string, to: string) =>
  toBytes(toText(FILE).replace(from, to.padEnd(from.length)))

/**
 * The order matters: the test of `hasPages` below picks the second and the fourth entry by
 * position.
 */
const LOSSES: [lost: string, written: Uint8Array<ArrayBuffer>][] = [
  ['its end', FILE.slice(0, -40)],
  ['a page', changed('3 0 R 4 0 R]', '3 0 R]')],
  ['a page that is still listed', changed('4 0 obj', '9 0 obj')],
  ['a comment', changed('<</Type/Annot/Subtype/Square/Rect[1 1 9 9]>>', '')],
  ['an operator', changed('0 0 5 5 re f', '0 0 5 5 re n')]
]

for (const [lost, written] of LOSSES)
  test(`a result without ${lost} gives way to the next one, or fails`, () => {
    docs.open('a', FILE)
    // Strict equality of arrays means identity: `readBack` has to hand on the very array that the
    // second way returned.
    assert.equal(
      save(
        () => written,
        () => FILE
      ),
      FILE
    )
    // With no other way left, the loop in `readBack` runs out and the error with this code is
    // thrown.
    assert.throws(() => save(() => written), { code: 'unreadable' })
  })

test('a file has its pages only if they are found in it, with their comments', () => {
  docs.open('a', FILE)
  const pages = pageFacts(docs.engine, docs.get('a').forReading().docPtr)
  const has = (written: Uint8Array) => hasPages(docs.engine, written, '', pages)
  const [, page, , comment] = LOSSES.map(([, written]) => written)
  assert.deepEqual([FILE, page, comment].map(has), [true, false, false])
})

const square = () => OPS.annots(docs, 'a', 0).find(({ type }) => type === 5)!

/**
 * These are functions because they need the document that each test opens first; `square()`
 * likewise looks up the annotation only when it is called.
 */
const CHANGES: [string, () => unknown][] = [
  ['a title', () => OPS.setMetadata(docs, 'a', { title: 'New' })],
  ['an answer', () => OPS.fillFields(docs, 'a', new Map([['name', 'Ann']]))],
  ["a comment's text", () => OPS.updateAnnot(docs, 'a', 0, { ...square(), contents: 'Why?' })],
  [
    "a comment's colour",
    () => OPS.updateAnnot(docs, 'a', 0, { ...square(), strokeColor: '#00ff00' })
  ],
  [
    'a drawing on the page',
    () => OPS.addRect(docs, 'a', 0, { rect: { x: 9, y: 9, w: 9, h: 9 }, fill: '#ff0000' })
  ],
  ['the place of a drawing', () => OPS.transformObjects(docs, 'a', 0, [0], [1, 0, 0, 1, 20, 0])],
  ['the order of pages', () => OPS.reorderPages(docs, 'a', [1, 0])],
  ['a bookmark', () => OPS.setBookmarks(docs, 'a', [{ title: 'Start', children: [] }])],
  [
    'a page number',
    () => OPS.setPageLabels(docs, 'a', [{ start: 0, style: 'r', prefix: '', first: 1 }])
  ],
  ['an attachment', () => OPS.addAttachment(docs, 'a', 'a.txt', toBytes('Hello'))]
]

for (const [lost, change] of CHANGES)
  test(`a result that lacks only ${lost} fails`, () => {
    docs.open('a', FILE)
    // All but the last change has been saved.
    OPS.rotatePages(docs, 'a', [1], 1)
    // A sound file with the rotation but without the change that follows, so that it can only be
    // refused for lacking that change.
    const before = docs.get('a').save()
    change()
    // A full rewrite and an appended update have to pass the same check. The stale copy is offered
    // first each time, so getting `whole` back also shows that the copy was refused.
    for (const incremental of [false, true]) {
      const whole = docs.get('a').save({ incremental })
      assert.equal(
        save(
          () => before,
          () => whole
        ),
        whole
      )
    }
    assert.throws(() => save(() => before), { code: 'unreadable' })
  })

test('a comment that only the open document has is missed on the last page of a long file, too', () => {
  // Objects 1 and 2 are the catalog and the page tree, so the pages are objects 3 to 62.
  const pages = Array.from({ length: 60 }, (_, i) => `${i + 3} 0 R`)
  const long = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    `<</Type/Pages/Count 60/Kids[${pages.join(' ')}]/MediaBox[0 0 99 99]>>`,
    // PDFium takes another size for an empty box.
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 0 0]>>',
    ...pages.slice(1).map(() => '<</Type/Page/Parent 2 0 R/Rotate 90>>')
  ]) as Uint8Array<ArrayBuffer>
  docs.open('a', long)
  const file = docs.get('a').version()
  const shown = pageFacts(docs.engine, docs.get('a').forReading().docPtr)
  assert.equal(readBack(docs.engine, '', { file, pages: shown }, [() => long]), long)
  // Claims one annotation on page 60, beyond the 50 pages that `showsPagesOf` samples. The sample
  // suffices only if the stored facts equal those of the open document. Here the size of the first
  // page and this last fact both differ, so all 60 pages are compared and the missing comment is
  // noticed.
  const withComment = [...shown.slice(0, -1), 1]
  const save = () => readBack(docs.engine, '', { file, pages: withComment }, [() => long])
  assert.throws(save, { code: 'unreadable' })
})

test('a file that was encrypted for people is read back with their key', () => {
  const seed = new Uint8Array(20).fill(7)
  docs.open('a', FILE)
  OPS.setMetadata(docs, 'a', { title: 'Old' })
  const doc = docs.get('a')
  const encrypted = OPS.encryptForRecipients(docs, doc.save(), seed, [toBytes('envelope')])
  // The seed serves as the password, as text with one character per byte.
  const written = new SavedFile(encrypted, toText(seed))
  mustSayAllOf(openSaved(doc.version()), written)
  // `written` still has the old title, so the same comparison that has just passed must now fail.
  OPS.setMetadata(docs, 'a', { title: 'New' })
  assert.throws(() => mustSayAllOf(openSaved(doc.version()), written), {
    code: 'unreadable'
  })
})

test('a recovery copy is written even if nothing checks it', () => {
  docs.open('a', FILE)
  OPS.rotatePages(docs, 'a', [0], 1)
  // The page had no /Rotate, so a quarter turn after reopening can only come from the copy.
  assert.equal(docs.open('a', docs.get('a').save({ unchecked: true })).pages[0].rot, 1)
})
