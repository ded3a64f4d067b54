// Combining files of which some can't be read, and the PDFs of a folder.
import '../../window/file-hooks'
import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { app } from '../../core/app'
import { pdfsIn } from '../../core/files/folders'
import { combineAndOpen } from './combine'

const { files } = startPage()
await app.init()
beforeEach(() => {
  files.clear()
  app.toasts = []
})

const texts = () => app.toasts.map(({ text }) => text)
const entry = (name: string) => ({ path: `/in/${name}`, name, range: 'all' })
const OPTIONS = { bookmarks: true, sameSize: false, contents: false }

test('a file that lost its end is combined, and one that is no PDF is named', async () => {
  const bytes = await makePdf([{ text: ['One'] }, { text: ['Two'] }])
  const text = Buffer.from(bytes).toString('latin1')
  files.set('/in/cut.pdf', bytes.slice(0, text.lastIndexOf('xref\n0')))
  files.set('/in/odd.pdf', new TextEncoder().encode('Not a PDF'))
  files.set('/in/whole.pdf', bytes)
  const names = ['cut.pdf', 'odd.pdf', 'gone.pdf', 'whole.pdf']
  assert.equal(await combineAndOpen(names.map(entry), OPTIONS), true)
  assert.equal(app.doc!.count, 4)
  assert.deepEqual(texts(), [
    'Left out of Combined.pdf: odd.pdf, gone.pdf. odd.pdf is damaged or is not really a PDF. Vellumora could not read gone.pdf. The file could not be found. It may have been moved, renamed or deleted.'
  ])
  await app.closeDoc(app.doc!, false)
  await assert.rejects(combineAndOpen([entry('odd.pdf')], OPTIONS), {
    message: 'odd.pdf is damaged or is not really a PDF.'
  })
})

test('what comes of a protected file says that it is not protected itself', async () => {
  const permissions = { copying: true, modifying: true, documentAssembly: true } as const
  const lock = { ownerPassword: 'owner', permissions }
  files.set('/in/locked.pdf', await makePdf([{}], doc => doc.encrypt(lock)))
  files.set('/in/open.pdf', await makePdf([{}]))
  await combineAndOpen(['locked.pdf', 'open.pdf'].map(entry), OPTIONS)
  assert.deepEqual(texts(), ['Combined.pdf is not protected like locked.pdf.'])
  await app.closeDoc(app.doc!, false)
})

test('a folder gives its PDFs, and a notice names the rest', async () => {
  for (const name of ['b10.pdf', 'b2.PDF', 'photo.jpg', '.hidden'])
    files.set(`/in/${name}`, new Uint8Array())
  assert.deepEqual(await pdfsIn('/in'), ['/in/b2.PDF', '/in/b10.pdf'])
  assert.deepEqual(texts(), ['Left out, because only PDFs are added from a folder: photo.jpg.'])
})
