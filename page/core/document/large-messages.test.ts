// What is too large for one message between a page and its engine goes there in parts, whatever it is for.
import '../../window/file-hooks'
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { MESSAGE } from '../../../common/large-arrays'
import { joinPieces } from '../../../common/pieces'
import { type LocalWorker, startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { app } from '../app'
import { takeFile } from '../files/taken-file'
import type { Doc } from './doc'
import { currentBytes, withScratch } from './scratch'
import { dropTyping, openTyping, type Typing } from './typing'

const host = startPage()
// One test below makes an engine stop on purpose, so the error that this reports is expected.
host.expectError(/stopped on a\.pdf/)
await app.init()

// As if each of these small files had more than 2 GB.
const before = { ...MESSAGE }
// The shared object is changed in place, so that the modules that import it see the small limits;
// `before` is a copy from which they are put back.
Object.assign(MESSAGE, { mostBytes: 1000, partBytes: 700 })
after(() => Object.assign(MESSAGE, before))

async function open(): Promise<Doc> {
  host.files.set('/docs/a.pdf', await makePdf([{ text: ['One'] }, { text: ['Two'] }]))
  return (await app.openPath('/docs/a.pdf'))!
}

const job = { signal: new AbortController().signal, step() {} }
/**
 * Has another engine open the bytes and count the pages, so parts that were joined wrongly would
 * show here.
 */
const pagesOf = async (bytes: Uint8Array): Promise<number> =>
  withScratch(bytes, '', job, async ({ engine, id }) => (await engine.call('info', id)).pageCount)

const WAYS: Record<string, [way: (doc: Doc) => Promise<number>, pages: number]> = {
  'worked on in another engine': [async doc => pagesOf(await currentBytes(doc)), 2],
  split: [
    async doc => {
      // Asks for one file that holds only the page with index 1. `files[0]` lists ranges within
      // `bytes`, which joined in order make up that file.
      const { files, bytes } = await doc.engine.call('extractParts', doc.id, [[1]])
      return pagesOf(joinPieces(files[0]!.map(([from, to]) => bytes.subarray(from, to))))
    },
    1
  ],
  'put into another': [
    async doc => {
      // The document is inserted into itself, so 2 + 2 = 4 pages.
      await doc.engine.call('importPages', doc.id, await currentBytes(doc), 0)
      return (await doc.engine.call('info', doc.id)).pageCount
    },
    4
  ]
}

for (const [name, [way, pages]] of Object.entries(WAYS))
  test(`a very large document can be ${name}`, async () => {
    const doc = await open()
    assert.equal(await way(doc), pages)
    await app.closeDoc(doc, false)
  })

test('the engine of a very large document can be replaced', async () => {
  const doc = await open()
  const { engine } = doc
  await doc.change('Delete', () => engine.call('deletePages', doc.id, [1]))
  // The count checked at the end relies on the deletion being in what is kept before the engine
  // stops.
  while (!doc.kept.isCurrent) await engine.rested()
  ;(engine.worker as LocalWorker).deadly.add('info')
  // Refreshing sends the request "info", on which the worker now dies, so this call fails.
  await assert.rejects(doc.refreshInfo())
  while (doc.engine === engine) await new Promise(setImmediate)
  await doc.settled(60_000)
  assert.deepEqual([doc.count, doc.dirty], [1, true])
  await app.closeDoc(doc, false)
})

test('while a paragraph of a large document is edited, its file is taken in parts', async () => {
  const doc = await open()
  // Only the stated size is raised; the real file stays tiny.
  doc.info!.fileSize = 50_000_000
  let text = 'before'
  const typing: Typing = {
    doc,
    closesWhenWritten: true,
    text: () => text,
    write: copy => copy.engine.call('deletePages', copy.id, [1]),
    leave() {},
    giveUp() {}
  }
  openTyping(typing)
  // Changed after the typing was opened, so that there is text not yet written.
  text = 'typed'
  const { bytes, file, end } = await takeFile(doc)
  assert.deepEqual([bytes, file.length], [null, 0])
  end()
  dropTyping(typing)
  await app.closeDoc(doc, false)
})
