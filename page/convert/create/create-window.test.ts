// What needs the real program: the browser's picture decoders, the Word reader and the printing of markup.
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { Document, Packer, Paragraph } from 'docx'
import { zipSync } from 'fflate'
import { testFolder } from '../../../host/testing'
import { judge, needs } from '../../../tests/judges'
import { makePng } from '../../../tests/picture-files'
import { openProgram } from '../../../tests/window'
import type { AppStore } from '../../core/app'

const folder = testFolder()
const { page } = await openProgram()

async function opened(name: string, content: string | Uint8Array): Promise<Uint8Array> {
  writeFileSync(join(folder, name), content)
  const bytes = await page.evaluate(
    async path => {
      Object.assign(window, { __velmTest: { officeToPdf: async () => null } })
      const doc = (await (window as unknown as { __vellumora: AppStore }).__vellumora.openPath(
        path
      ))!
      return doc.dirty && !doc.path ? [...(await doc.engine.call('save', doc.id))] : []
    },
    join(folder, name)
  )
  return Uint8Array.from(bytes)
}

test('a message reaches no server, whatever it holds', needs('pdftotext'), async () => {
  let connections = 0
  const server = createServer((_, response) => response.end('REMOTE')).listen(0, '127.0.0.1')
  await once(
    server.on('connection', () => connections++),
    'listening'
  )
  after(() => server.close())
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  const message = `Subject: Offer\nContent-Type: text/html\n
    <meta http-equiv=refresh content="0;url=${url}"><body background=${url} onload='location="${url}"'>
    <img src=${url} alt=Pixel><video poster=${url}></video><svg><image href=${url} /></svg>Dear reader`
  const text = judge('pdftotext', await opened('a.eml', message), '-')
  assert.deepEqual(
    [text.replace(/\s+/g, ' ').trim(), connections],
    ['Subject Offer Dear reader', 0]
  )
})

test('a Word file opens without an office program', needs('pdftotext'), async () => {
  const document = new Document({ sections: [{ children: [new Paragraph('Plain words')] }] })
  const pdf = await opened('a.docx', await Packer.toBuffer(document))
  assert.match(judge('pdftotext', pdf, '-'), /Plain words/)
})

test('the window answers while a file is read that is made to take long, and Cancel ends that', async () => {
  const path = join(folder, 'slow.docx')
  writeFileSync(path, zipSync({ 'word/document.xml': new Uint8Array(150_000_000) }, { level: 1 }))
  const [said, notices] = await page.evaluate(async path => {
    const app = (window as unknown as { __vellumora: AppStore }).__vellumora
    app.toasts = []
    const opening = app.openPath(path).then(String, ({ message }) => message)
    while (!app.busy?.cancel) await new Promise(requestAnimationFrame)
    app.busy.cancel()
    return [await opening, app.toasts.length]
  }, path)
  assert.deepEqual([said, notices], ['Cancelled.', 0])
})

test('a picture keeps its transparency, under any name', needs('pdfimages'), async () => {
  const pdf = await opened(
    'a.jpg',
    makePng(9, 5, x => [200, 0, 0, x * 30])
  )
  assert.match(judge('pdfimages', '-list', pdf), /image +9 +5 +rgb.*\n.*smask +9 +5/)
})

test('a long column breaks no number or name beside it', needs('pdftotext'), async () => {
  const csv = `id,name,note\n100234,Alexandra,${'many words '.repeat(90)}${'x'.repeat(300)}`
  assert.match(
    judge('pdftotext', await opened('a.csv', csv), '-'),
    /100234\s+(name\s+)?.*Alexandra/s
  )
})
