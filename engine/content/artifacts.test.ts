/*
 * Runs the artifact operations end to end on small PDFs: marks are added or written by hand as
 * content operators, then searched for or removed, and the objects left on the page are compared.
 * The tests share one set of documents and reuse the id 'doc', so each opens its own PDF before
 * doing anything else. Closing waits until all tests have run.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { drawnPdf } from '../../tests/drawn-page'
import { makePdf } from '../../tests/pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

const SPEC = '{"text":"Größe „1“"}'
const addText = (page: number, text: string, sub: string, spec?: string) =>
  OPS.addText(docs, 'doc', page, {
    lines: [{ text, x: 50, y: 50 }],
    font: 'Helvetica',
    size: 10,
    mark: { sub, spec }
  })
/**
 * Keeps an entry for every object, undefined where it has no text, so the result also shows how
 * many objects there are and their order.
 */
const texts = (page: number) => OPS.objects(docs, 'doc', page).map(({ text }) => text)

test('pagination artifacts are found with their settings, and go without anything else', async () => {
  docs.open('doc', await makePdf([{ text: ['One'] }, { text: ['Two'] }, { text: ['Three'] }]))
  for (const page of [0, 1]) addText(page, 'Head', 'Header', SPEC)
  addText(1, 'Draft', 'Watermark')
  OPS.addRect(docs, 'doc', 0, {
    rect: { x: 0, y: 0, w: 612, h: 792 },
    fill: '#eeeeee',
    behind: true,
    mark: { sub: 'Background' }
  })
  // Reopening the saved bytes makes the checks below depend on what was stored in the file.
  docs.open('doc', docs.get('doc').save())
  assert.deepEqual(OPS.objects(docs, 'doc', 0)[0].marks, [
    { name: 'Artifact', sub: 'Background', tc: 'Background' }
  ])
  assert.equal(OPS.artifactSpec(docs, 'doc', ['Footer', 'Header']), SPEC)
  assert.equal(OPS.artifactSpec(docs, 'doc', ['Watermark']), null)

  // One header each on pages 0 and 1 gives 2; page 2 has none, and the watermark and background
  // don't count.
  assert.equal(await OPS.removeArtifacts(docs, 'doc', [0, 1, 2], ['Header', 'Footer']), 2)
  assert.equal(await OPS.removeArtifacts(docs, 'doc', [0, 1, 2], ['Header', 'Footer']), 0)
  docs.open('doc', docs.get('doc').save())
  assert.deepEqual(
    [texts(0), texts(1)],
    [
      [undefined, 'One'],
      ['Two', 'Draft']
    ]
  )
})

test('marks of other programs are pagination artifacts too, layout artifacts are not', async () => {
  const mark = (entries: string) => `/Artifact <<${entries}>> BDC 0 0 9 9 re f EMC`
  const content = [
    mark('/Type /Pagination /Subtype /Header'),
    mark('/Type (Pagination) /Subtype (Header)'),
    mark('/Type /Layout')
  ].join(' ')
  docs.open('doc', await drawnPdf({ content }))
  assert.equal(await OPS.removeArtifacts(docs, 'doc', [0], ['Header']), 2)
  assert.equal(OPS.objects(docs, 'doc', 0).length, 1)
})

test('what follows an artifact keeps the state that was set inside it', async () => {
  // The cm stands outside q and Q, so it outlasts EMC: the second rectangle, written at x 0, must
  // stay at 100.
  const content =
    '/Artifact <</Subtype /Header>> BDC 1 0 0 1 100 0 cm q 0 0 9 9 re f Q EMC 0 0 9 9 re f'
  docs.open('doc', await drawnPdf({ content }))
  assert.equal(await OPS.removeArtifacts(docs, 'doc', [0], ['Header']), 1)
  assert.deepEqual(
    OPS.objects(docs, 'doc', 0).map(({ box }) => box.x),
    [100]
  )
})

test('marking stops when it is called off, and leaves no trace', async t => {
  docs.open('doc', await makePdf([{}, {}]))
  let nowMs = 0
  // Each reading is a second after the last, so elapsed time doesn't depend on the machine.
  t.mock.method(performance, 'now', () => (nowMs += 1000))
  const items = [{ mark: { sub: 'Background' }, rect: { x: 0, y: 0, w: 9, h: 9 } }]
  const pages = new Map([0, 1].map(page => [page, items]))
  docs.engine.onProgress = ({ done }) => done === 1 && OPS.stopWork(docs, 'doc')
  await assert.rejects(
    OPS.addPageMarks(docs, 'doc', { pages, font: '', color: '#000' }, 1),
    /Cancelled/
  )
  // An unmarked or textless rectangle would still show up here as undefined, so an empty list
  // means no objects.
  assert.deepEqual(texts(0), [])
})
