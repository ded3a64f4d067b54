import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { PDFName, PDFString } from '@cantoo/pdf-lib'
import { judge, needs } from '../../../tests/judges'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import '../../window/features'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import {
  addAttachments,
  openAttachment,
  removeAttachment,
  saveAllAttachments
} from './attached-files'
import { runsAsProgram } from './file-safety'
import { makePortfolio } from './portfolio'

const { files, bridge } = startPage()
await app.init()

const bytesOf = (text: string) => new TextEncoder().encode(text)
let asked: string[] = []
let answer: unknown
app.dialog = async (_, props) => {
  asked.push((props as { title: string }).title)
  return answer as never
}

let doc: Doc
beforeEach(async () => {
  for (const open of [...app.docs]) await app.closeDoc(open, false)
  files.clear()
  files.set('/home/a.pdf', await makePdf([{}]))
  doc = (await app.openPath('/home/a.pdf'))!
  asked = []
  answer = true
})

const list = (of = doc) => of.engine.call('attachments', of.id)
async function carry(...names: string[]) {
  for (const name of names) await doc.engine.call('addAttachment', doc.id, name, bytesOf(name))
  return list()
}

const PROGRAMS = [
  'Invoice.pdf.exe',
  'SETUP.MSI',
  'macro.xlsm ',
  'x.exe.',
  'x.exe. .',
  'x.e\u202exe',
  'a.desktop',
  'a.AppImage',
  'a.py',
  'Budget.xlsb',
  'a.accde',
  'Server.rdp'
]
for (const name of [...PROGRAMS, 'report.pdf', 'exe', 'a.exe.txt', 'a.xlsx'])
  test(`whether ${JSON.stringify(name)} runs`, () =>
    assert.equal(runsAsProgram(name), PROGRAMS.includes(name)))

const BEGINNINGS: [name: string, begins: string, runs: boolean][] = [
  ['Invoice', 'MZ\x90', true],
  ['Invoice.2026', '#!/bin/sh', true],
  ['Invoice', '[Desktop Entry]\nExec=sh', true],
  ['README', 'Read this', false],
  // The system goes by the name, and shows it as text.
  ['install.txt', '#!/bin/sh', false]
]
for (const [name, begins, runs] of BEGINNINGS)
  test(`whether ${name} runs that begins with ${JSON.stringify(begins)}`, () =>
    assert.equal(runsAsProgram(name, new Uint8Array(Buffer.from(begins, 'latin1'))), runs))

test('nothing is written before the user agrees, and a program never', async () => {
  const opened: string[] = []
  bridge.tempPath = async name => `/temp/${name}`
  bridge.openPath = async path => (opened.push(path) ? '' : '')
  const [notes, program] = await carry('notes.txt', 'setup.exe.')
  await openAttachment(doc, program!)
  answer = false
  await openAttachment(doc, notes!)
  assert.deepEqual(asked, ['This file is a program', 'Open the file?'])
  assert.equal(files.size, 1)
  answer = true
  await openAttachment(doc, notes!)
  assert.deepEqual(opened, ['/temp/copy/notes.txt'])
  assert.deepEqual(files.get('/temp/copy/notes.txt'), bytesOf('notes.txt'))
})

test('saving all stays in the folder and replaces nothing', async () => {
  files.set('/out/mine.txt', bytesOf('mine'))
  await carry('../../mine.txt', 'Report.PDF', 'report.pdf', 'a:b?.txt')
  assert.equal(await saveAllAttachments(doc, '/out'), 4)
  const written = [...files].slice(1).map(([path, data]) => [path, new TextDecoder().decode(data)])
  assert.deepEqual(Object.fromEntries(written), {
    '/out/mine.txt': 'mine',
    '/out/mine (2).txt': '../../mine.txt',
    '/out/Report.PDF': 'Report.PDF',
    '/out/report (2).pdf': 'report.pdf',
    '/out/a_b_.txt': 'a:b?.txt'
  })
})

test('an empty file is left out and named, and the others are attached', async () => {
  files.set('/x/full.txt', bytesOf('1')).set('/x/empty.txt', bytesOf(''))
  bridge.openDialog = async () => ['/x/empty.txt', '/x/full.txt']
  await addAttachments(doc)
  assert.deepEqual(
    (await list()).map(({ name }) => name),
    ['full.txt']
  )
  assert.match(app.toasts.at(-1)!.text, /^Attached 1 file\. .*: empty\.txt\.$/)
  await doc.undo()
})

test('attaching and removing are undo steps, and a failure attaches nothing', async () => {
  files.set('/x/a.txt', bytesOf('1')).set('/y/a.txt', bytesOf('2'))
  const names = async () => (await list()).map(({ name }) => name).sort()
  bridge.openDialog = async () => ['/x/a.txt', '/missing']
  await assert.rejects(addAttachments(doc), /ENOENT/)
  assert.deepEqual(await names(), [])
  bridge.openDialog = async () => ['/x/a.txt', '/y/a.txt']
  await addAttachments(doc)
  await removeAttachment(doc, (await list())[0]!)
  assert.equal(doc.info?.attachmentCount, 1)
  await doc.undo()
  assert.deepEqual(await names(), ['a (2).txt', 'a.txt'])
})

test(
  'a portfolio lists its files in any script, and gives them back in order',
  needs('pdftotext'),
  async () => {
    const names = [
      'Отчёт.txt',
      'n'.repeat(71),
      'чёт \u{10fffd}.txt',
      ...Array.from({ length: 37 }, (_, i) => `f${i}`)
    ]
    for (const name of names) files.set(`/in/${name}`, bytesOf(name === 'f0' ? '' : name))
    const { bytes: pdf, unshown } = await makePortfolio(
      names.map(name => `/in/${name}`),
      'Дело 7'
    )
    const [first, second] = judge('pdftotext', pdf, '-').split('\f')
    for (const line of [
      'Дело 7',
      '40 files inside.',
      'Отчёт.txt',
      `\n${'n'.repeat(68)}…`,
      'чёт ?.txt',
      'f30'
    ])
      assert.ok(first!.includes(line), line)
    assert.match(second!, /^f31/)
    assert.deepEqual(unshown, [names[2]])

    const bundle = (await app.openBytes(pdf, 'b.pdf'))!
    assert.equal(app.ui.leftPane, 'attachments')
    assert.equal(bundle.info?.metadata.title, 'Дело 7')
    assert.deepEqual(
      (await list(bundle)).map(({ name }) => name),
      names
    )
    await saveAllAttachments(bundle, '/out')
    for (const name of names) assert.deepEqual(files.get(`/out/${name}`), files.get(`/in/${name}`))
  }
)

test('damaged and missing files are named, not saved as noise', async () => {
  const file = await makePdf([{}], ({ context, catalog }) => {
    const whole = context.flateStream(Array.from({ length: 999 }, (_, i) => i).join())
    const streams = {
      'cut.txt': context.stream(whole.contents.slice(0, 300), { Filter: 'FlateDecode' }),
      'gone.txt': null,
      'noise.txt': context.stream('not deflated', { Filter: 'FlateDecode' }),
      'whole.txt': whole
    }
    const Names = Object.entries(streams).flatMap(([name, stream]) => [
      PDFString.of(name),
      { F: PDFString.of(name), EF: stream && { F: context.register(stream) } }
    ])
    catalog.set(PDFName.of('Names'), context.obj({ EmbeddedFiles: { Names } }))
  })
  assert.equal(await saveAllAttachments((await app.openBytes(file, 'b.pdf'))!, '/out'), 1)
  assert.equal(
    app.toasts.at(-1)?.text,
    'Saved 1 file in out. Damaged or missing in the PDF: cut.txt, gone.txt, noise.txt.'
  )
  assert.deepEqual(
    [...files.keys()].filter(path => path.startsWith('/out')),
    ['/out/whole.txt']
  )
})
