import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFName } from '@cantoo/pdf-lib'
import { LINK, REDACTION } from '../../../common/annot-subtypes'
import { LocalWorker, startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { fileOf, stream } from '../../../tests/raw-pdf'
import { xfaField, xfaPdf } from '../../../tests/xfa'
import { app } from '../../core/app'
import { Doc } from '../../core/document/doc'
import { cancelled } from '../../core/errors'
import type { Job } from '../../core/job'
import { flattenDoc, grayscaleDoc, reduceSize, SIZE_LEVELS } from './reduce'
import { reduceSizeCommand } from './reduce-commands'

startPage()

const job = { step() {}, signal: new AbortController().signal }
const choice = { ...SIZE_LEVELS.medium, meta: true }
const LEFTOVERS = 'editing leftovers '.repeat(200)

async function open(bytes: Uint8Array): Promise<Doc> {
  const doc = new Doc()
  await doc.open(bytes)
  return doc
}

function withLeftovers(catalog = '', ...more: string[]): Uint8Array {
  const pieceInfo = '/PieceInfo<</Editor<</Private 4 0 R>>>>'
  return fileOf([
    `<</Type/Catalog/Pages 2 0 R${pieceInfo}${catalog}>>`,
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]${pieceInfo}>>`,
    stream(LEFTOVERS),
    ...more
  ])
}

test('the promised size is that of the saved file, and a second run changes nothing', async () => {
  const doc = await open(withLeftovers())
  const { before, after } = await reduceSize(doc, choice, job)
  const saved = Buffer.from(await doc.saveBytes())
  assert.deepEqual([before, after], [withLeftovers().length, saved.length])
  assert.equal(saved.includes('PieceInfo'), false)
  assert.deepEqual(await reduceSize(doc, choice, job), { before: after, after })
  assert.equal(doc.undoStack.length, 1)
})

test('a cancelled reduction leaves no step', async () => {
  const doc = await open(withLeftovers())
  await assert.rejects(reduceSize(doc, choice, { ...job, signal: AbortSignal.abort(cancelled()) }))
  assert.deepEqual([doc.canUndo, await doc.saveBytes()], [false, withLeftovers()])
})

test('a document without colour, comments and fields counts as unchanged', async () => {
  const doc = await open(await makePdf([{ text: ['Black'] }]))
  assert.equal((await grayscaleDoc(doc, job)).hadColor, false)
  assert.deepEqual(await flattenDoc(doc), { count: 0, kept: 0 })
  assert.deepEqual([doc.canUndo, doc.dirty], [false, false])
})

for (const [op, run] of [
  ['compress', (doc: Doc, job: Job) => reduceSize(doc, choice, job)],
  ['grayscale', grayscaleDoc]
] as const)
  test(`Cancel ends "${op}" even while its engine is stuck in a picture`, async t => {
    const doc = await open(withLeftovers())
    const control = new AbortController()
    const { postMessage } = LocalWorker.prototype
    const stuck: typeof postMessage = function (this: LocalWorker, ...sent) {
      if (sent[0].op !== op) return postMessage.apply(this, sent)
      queueMicrotask(() => control.abort(cancelled()))
      assert.notEqual(this, doc.engine.worker)
    }
    t.mock.method(LocalWorker.prototype, 'postMessage', stuck)
    await assert.rejects(run(doc, { ...job, signal: control.signal }), { quiet: true })
    assert.deepEqual([doc.canUndo, await doc.saveBytes()], [false, withLeftovers()])
  })

test('a signed file is rewritten only when the user agrees, and Undo brings it back', async t => {
  const signature = '<</FT/Sig/T(s)/V<</Type/Sig/Contents<00>/ByteRange[0 1 2 3]>>>>'
  const signed = withLeftovers('/AcroForm<</Fields[5 0 R]/SigFlags 3>>', signature)
  const doc = await open(signed)
  let agrees = false
  t.mock.method(app, 'dialog', async (name: string) => (name === 'compress' ? choice : agrees))
  await reduceSizeCommand(doc)
  assert.deepEqual([doc.canUndo, doc.protection.incremental], [false, true])
  agrees = true
  await reduceSizeCommand(doc)
  assert.deepEqual([doc.canUndo, doc.protection.incremental], [true, false])
  await doc.undo()
  assert.deepEqual([doc.protection.incremental, await doc.saveBytes()], [true, signed])
  await doc.redo()
  assert.equal(doc.protection.incremental, false)
})

test('flattening takes fields and comments into the page; links and redaction marks stay', async () => {
  const bytes = await makePdf([{}], pdf => {
    const page = pdf.getPage(0)
    const field = pdf.getForm().createTextField('name')
    field.setText('Jane')
    field.addToPage(page, { x: 50, y: 500 })
    for (const Subtype of ['Square', 'Link', 'Redact'])
      page.node.addAnnot(
        pdf.context.register(
          pdf.context.obj({ Subtype: PDFName.of(Subtype), Rect: [9, 9, 50, 50] })
        )
      )
  })
  const doc = await open(bytes)
  await flattenDoc(doc)
  assert.deepEqual(
    (await doc.annots(0)).map(({ type }) => type),
    [LINK, REDACTION]
  )
  assert.match((await doc.text(0)).chars.join(''), /Jane/)
  assert.deepEqual(await doc.engine.call('fields', doc.id), [])
})

test('a form that builds its own pages is not said to be flat or gray', async () => {
  const doc = await open(xfaPdf(xfaField('name')))
  await assert.rejects(flattenDoc(doc), /Make a normal copy/)
  await assert.rejects(grayscaleDoc(doc, job), /Make a normal copy/)
  assert.equal(doc.dirty, false)
})
