/*
 * Checks that page edits, which are held back and written later, reach whoever asks for the
 * document next and don't leak elsewhere. The tests share one set of open documents and reuse the
 * id "doc", so each opens its own bytes before editing. Results are mostly compared as lists of
 * object colors, one list per page.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { PDFName } from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { objectsOf, removeObject } from './loaded-page'
import { editPage } from './page-edit'

const docs = await startDocuments()
after(() => docs.closeAll())

const THREE_PAGES = await makePdf(['One', 'Two', 'Three'].map(text => ({ text: [text, 'more'] })))
const open = () => docs.open('doc', THREE_PAGES)

/** Changes that wait to be put into the document until something is asked of it. */
function change(): void {
  OPS.addRect(docs, 'doc', 0, { rect: { x: 0, y: 0, w: 9, h: 9 }, fill: '#00ff00' })
  OPS.setObjectsColor(docs, 'doc', 1, [0], '#ff0000')
  // Indices close up after a deletion, so index 0 twice removes both lines of the third page.
  OPS.deleteObjects(docs, 'doc', 2, [0])
  OPS.deleteObjects(docs, 'doc', 2, [0])
}
const CHANGED = [['#000000', '#000000', '#00ff00'], ['#ff0000', '#000000'], []]
const colors = (id = 'doc') =>
  docs.get(id).pages.map((_, page) => OPS.objects(docs, id, page).map(({ color }) => color))

/**
 * The first entry does nothing, so reading the colors is itself the first request.
 */
const ASKED: [string, () => void][] = [
  ['shown', () => {}],
  ['saved', () => docs.open('doc', docs.get('doc').save())],
  [
    'saved as an incremental update',
    () => docs.open('doc', docs.get('doc').save({ incremental: true }))
  ],
  ['copied to a new document', () => docs.open('doc', OPS.extractPages(docs, 'doc', [0, 1, 2]))],
  [
    'brought back after an undo',
    () => {
      // The snapshot is taken while the changes still wait, so it has to include them; the
      // deletion then empties the first page for the restore to refill.
      const snap = docs.get('doc').snapshot()
      OPS.deleteObjects(docs, 'doc', 0, [0, 1, 2])
      docs.get('doc').restore(snap)
    }
  ]
]

for (const [name, ask] of ASKED)
  test(`changes that wait are there when the document is ${name}`, () => {
    open()
    change()
    ask()
    assert.deepEqual(colors(), CHANGED)
  })

test('what is added takes no name that the page uses already', async () => {
  const names = Array.from({ length: 99 }, (_, i) => `VelmExtGState${i}`)
  const bytes = await makePdf([{}], doc => {
    const page = doc.getPage(0)
    for (const name of names) page.node.setExtGState(PDFName.of(name), doc.context.obj({ ca: 0.2 }))
    // q and Q keep each 0.2 alpha to its own square, so the last square, index 99, is opaque until
    // the test changes it.
    const squares = names.map(name => `q /${name} gs 0 0 9 9 re f Q`).join(' ')
    const content = doc.context.register(doc.context.stream(`${squares} 0 0 9 9 re f`))
    page.node.set(PDFName.of('Contents'), content)
  })
  docs.open('doc', bytes)
  // Alpha runs to 255 here: 102 / 255 = 0.4. Redefining a name already in use would alter one of
  // the 0.2 squares.
  OPS.setObjectsAlpha(docs, 'doc', 0, [99], 102)
  OPS.duplicateObjects(docs, 'doc', 0, [99], 0, 20, 20)
  const opacities = OPS.objects(docs, 'doc', 0).map(({ opacity }) => opacity?.toFixed(1))
  assert.deepEqual(opacities, [...names.map(() => '0.2'), '0.4', '0.4'])
})

test('closing a document with waiting changes leaves the next one alone', () => {
  open()
  docs.open('other', THREE_PAGES)
  change()
  docs.close('doc')
  open()
  assert.deepEqual([colors(), colors('other')], [colors('other'), colors()])
  // Equal colors alone would also pass if both documents had changed. Three pages of two lines
  // give 6 objects, while the changed document has 3 + 2 + 0 = 5.
  assert.equal(colors().flat().length, 6)
})

test('an edit that fails half-way leaves no trace', () => {
  open()
  const before = colors()
  assert.throws(
    () =>
      editPage(docs.get('doc'), 0, page => {
        // Objects are removed before the error, so that there is something to undo.
        for (const object of objectsOf(docs.engine, page)) removeObject(docs.engine, page, object)
        throw new Error('half-way')
      }),
    { message: 'half-way' }
  )
  docs.open('doc', docs.get('doc').save())
  assert.deepEqual(colors(), before)
})

test('an encrypted document stays so, and its other pages readable', async () => {
  open()
  OPS.encrypt(docs, 'doc', 'reader', 'owner', -1)
  const locked = docs.get('doc').save()
  docs.open('doc', locked, 'owner')
  change()
  const saved = docs.get('doc').save()
  assert.throws(() => docs.open('other', saved), { code: 'password' })
  for (const password of ['reader', 'owner']) {
    docs.open('doc', saved, password)
    assert.deepEqual(colors(), CHANGED)
    // The second page was only recolored, so its text must still decrypt to the original word.
    assert.equal(OPS.objects(docs, 'doc', 1)[0].text, 'Two')
  }
})

test('editing names what is not there', () => {
  open()
  assert.throws(() => OPS.deleteObjects(docs, 'none', 0, [0]), {
    message: 'This document is not open.'
  })
  // Page indices start at 0 but messages count from 1, so index 3 is reported as page 4.
  assert.throws(() => OPS.setObjectsColor(docs, 'doc', 3, [0], '#000'), {
    message: 'There is no page 4.'
  })
})
