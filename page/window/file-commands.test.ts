import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { startPage } from '../../tests/page'
import './features'
import { app } from '../core/app'
import { can, run } from '../core/commands'
import type { Doc } from '../core/document/doc'
import { blankPdf, newBlank } from '../core/files/blank'
import { emailDoc } from '../core/files/mail'
import { pdfFileName } from '../core/files/results'
import { saveDoc } from '../core/files/saving'
import { uid } from '../core/util'
import { renameFile, revert, saveCopy } from './file-commands'

const host = startPage()
const { files, bridge } = host
await app.init()

/** What the user answers, in order, and what was asked. */
let answers: unknown[] = []
let asked: string[] = []
app.dialog = async (name, props = {}) => {
  asked.push(`${name}: ${props.title}`)
  assert.ok(answers.length, `nobody expected the question "${props.title}"`)
  return answers.shift() as never
}

beforeEach(async () => {
  for (const doc of [...app.docs]) await app.closeDoc(doc, false)
  files.clear()
  answers = []
  asked = []
  app.toasts = []
  bridge.renameFile = async (from, to) => {
    files.set(to, files.get(from)!)
    files.delete(from)
    return true
  }
  bridge.removeRecent = async () => true
})

async function openFile(path: string): Promise<Doc> {
  files.set(path, await blankPdf())
  return (await app.openPath(path))!
}

/** Draws a square, which is a change that isn't saved. */
async function draw(doc: Doc) {
  const rect = { origin: { x: 10, y: 10 }, size: { width: 50, height: 50 } }
  await doc.addAnnot(0, { id: uid(), type: 5, pageIndex: 0, rect, strokeColor: '#ff0000' })
}

const FILE_NAMES: [typed: string, name: string][] = [
  [' Scan ', 'Scan.pdf'],
  ['Scan.PDF', 'Scan.PDF'],
  ['a/b: "c"?', 'a_b_ _c__.pdf']
]
for (const [typed, name] of FILE_NAMES)
  test(`the name "${typed}" makes the file ${name}`, () => assert.equal(pdfFileName(typed), name))

test('new blank documents are numbered, have the wanted paper and count as changed', async () => {
  const first = (await newBlank())!
  const second = (await newBlank('A4', true))!
  const number = (doc: Doc) => Number(/^Untitled (\d+)\.pdf$/.exec(doc.name)![1])
  assert.equal(number(second), number(first) + 1)
  assert.deepEqual([first.pages[0]!.w, first.pages[0]!.h], [612, 792])
  assert.deepEqual([Math.round(second.pages[0]!.w), Math.round(second.pages[0]!.h)], [842, 595])
  assert.equal(second.dirty, true)
})

test('renaming moves the file; a name that is taken changes nothing', async () => {
  const doc = await openFile('/home/a.pdf')
  files.set('/home/taken.pdf', new Uint8Array(1))
  answers = ['taken']
  await renameFile(doc)
  assert.equal(app.toasts[0]!.kind, 'error')
  assert.equal(doc.path, '/home/a.pdf')

  answers = ['b']
  await renameFile(doc)
  assert.equal(doc.name, 'b.pdf')
  assert.deepEqual([...files.keys()], ['/home/taken.pdf', '/home/b.pdf'])
})

test('renaming a changed document saves it first, or not at all', async () => {
  const doc = await openFile('/home/a.pdf')
  await draw(doc)
  answers = ['b', false]
  await renameFile(doc)
  assert.deepEqual([doc.path, doc.dirty], ['/home/a.pdf', true])

  answers = ['b', true]
  await renameFile(doc)
  assert.deepEqual([doc.path, doc.dirty], ['/home/b.pdf', false])
})

test('going back to the saved file keeps the view and drops the changes', async () => {
  const doc = await openFile('/home/a.pdf')
  await draw(doc)
  doc.view.mode = 'single'
  answers = [true]
  await revert(doc)
  assert.equal(app.docs.length, 1)
  const saved = app.doc!
  assert.deepEqual([saved.view.mode, saved.dirty], ['single', false])
  assert.equal((await saved.annots(0)).length, 0)
})

test('going back behind a new password needs no question', async () => {
  const doc = await openFile('/home/a.pdf')
  const protect = (user: string) =>
    doc.change('Add password', () => doc.encrypt(user, `${user}-owner`, 0))
  await protect('old')
  assert.ok(await saveDoc(doc))
  await protect('new')
  answers = [true]
  await revert(doc)
  assert.deepEqual([asked.length, app.doc!.info!.ownerUnlocked], [1, true])
})

test('a document stays when the file to go back to is damaged', async () => {
  const doc = await openFile('/home/a.pdf')
  files.set('/home/a.pdf', new TextEncoder().encode('no longer a document'))
  host.expectError(/could not open a\.pdf/)
  await revert(doc)
  assert.deepEqual(app.docs, [doc])
  assert.equal(doc.closed, false)
})

test('saving a copy leaves the document as it is', async () => {
  const doc = await openFile('/home/a.pdf')
  await draw(doc)
  bridge.saveDialog = async ({ defaultPath }) => defaultPath!
  await saveCopy(doc)
  assert.ok(files.has('/home/a (copy).pdf'))
  assert.deepEqual([doc.path, doc.dirty], ['/home/a.pdf', true])
})

test('closing all documents stops at the first that stays open', async () => {
  await openFile('/home/a.pdf')
  const second = await openFile('/home/b.pdf')
  const third = await openFile('/home/c.pdf')
  await draw(second)
  answers = [2]
  await run('close-all')
  assert.deepEqual(app.docs, [second, third])
})

test('the next document after the last is the first, and a closed one comes back', async () => {
  const first = await openFile('/home/a.pdf')
  await openFile('/home/b.pdf')
  await run('next-doc')
  assert.equal(app.doc, first)
  await run('close')
  assert.equal(can('next-doc'), false)
  await run('reopen-closed')
  assert.equal(app.doc?.path, '/home/a.pdf')
})

test('a copied comment is pasted beside the first, as one more comment', async () => {
  const doc = await openFile('/home/a.pdf')
  await draw(doc)
  const [drawn] = await doc.annots(0)
  doc.sel = { kind: 'annots', page: 0, ids: [drawn!.id] }
  await run('copy')
  await run('paste')
  const [, pasted] = await doc.annots(0)
  assert.deepEqual(
    [pasted!.rect.origin, pasted!.strokeColor?.toLowerCase()],
    [{ x: drawn!.rect.origin.x + 12, y: drawn!.rect.origin.y + 12 }, '#ff0000']
  )
  assert.notEqual(pasted!.id, drawn!.id)
  assert.deepEqual(doc.sel, { kind: 'annots', page: 0, ids: [pasted!.id] })
})

test('a saved document is mailed itself, a changed one as a copy with its name', async () => {
  const doc = await openFile('/home/a.pdf')
  const sent: unknown[] = []
  bridge.tempPath = async name => `/tmp/${name}`
  bridge.email = async request => {
    sent.push((request as { file: string }).file)
    return { via: 'mailto' }
  }
  await emailDoc(doc)
  await draw(doc)
  doc.name = 'Scan'
  await emailDoc(doc)
  assert.deepEqual(sent, ['/home/a.pdf', '/tmp/mail/Scan.pdf'])
  assert.ok(files.has('/tmp/mail/Scan.pdf'))
})

test('work that ends because its document was closed is not reported as a failure', async () => {
  const doc = await openFile('/a.pdf')
  // As with a long document, the answer is still to come when the tab closes.
  doc.engine.worker.onmessage = null
  const selecting = run('select-all')
  await app.closeDoc(doc)
  await selecting
  assert.deepEqual(app.toasts, [])
})
