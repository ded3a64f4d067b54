import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { resolve } from 'node:path'
import { after, type TestContext, test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { OPS } from '../../engine/ops'
import { startDocuments } from '../../engine/testing'
import { closePrinters, printToPdf } from '../runtime/html-printer'
import { htmlToPdf } from './html-to-pdf'

after(closePrinters)

const LOCAL_FILE = pathToFileURL(resolve('LICENSE'))

async function read(pdf: Uint8Array) {
  const docs = await startDocuments()
  const info = docs.open('printed', pdf)
  const text = OPS.pageText(docs, 'printed', 0).chars.join('').replace(/\s+/g, ' ').trim()
  return { info, text, outline: OPS.bookmarks(docs, 'printed') }
}

async function listen(t: TestContext, html: string, type = 'text/html', status = 200) {
  const seen = { connections: 0 }
  const headers = { 'content-type': type, 'www-authenticate': 'Basic realm="x"' }
  const server = createServer((_, response) => response.writeHead(status, headers).end(html)).on(
    'connection',
    () => seen.connections++
  )
  await once(server.listen(0, '127.0.0.1'), 'listening')
  t.after(() => server.close().closeAllConnections())
  return { seen, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` }
}

test('markup reaches neither the network nor local files, and runs no scripts', async t => {
  const { seen, url } = await listen(t, 'REMOTE')
  const html = `<link rel=stylesheet href="${url}/link"><link rel=preconnect href="${url}">
    <meta http-equiv=refresh content="0;url=${url}/refresh">
    <style>@import "${url}/import"; p { background: url(${url}/css) }</style>
    <h1>Hello</h1><p>text</p><script>document.write('SCRIPT')</script>
    <img srcset="${url}/srcset 1x"><iframe src="${url}/frame"></iframe>
    <iframe src="${LOCAL_FILE}"></iframe><object data="${LOCAL_FILE}"></object>`
  const pdf = await htmlToPdf({ html })
  const { info, text, outline } = await read(pdf)
  assert.match(
    Buffer.from(pdf).toString('latin1'),
    /\/Creator \(Vellumora\) +\n\/Producer \(Vellumora\)/
  )
  assert.deepEqual([text, seen.connections], ['Hello text', 0])
  assert.deepEqual([info.pages[0]!.w, info.pages[0]!.h, info.tagged], [612, 792, true])
  assert.match(JSON.stringify(outline), /Hello/)
})

test('markup that is wider than the paper is shrunk, not cut off', async () => {
  const html = '<table style="width:3000px"><td>Left<td align=right>Right</table>'
  assert.equal((await read(await htmlToPdf({ html }))).text, 'Left Right')
})

test('a page that takes for ever is called off at once, and another one beside it is printed', async () => {
  const control = new AbortController()
  const endless = `<table><tr><td>`.repeat(400)
  const paper = { paperWidth: 8.5, paperHeight: 11 }
  const first = printToPdf({ html: endless }, paper, control.signal)
  const second = htmlToPdf({ html: 'Beside' })
  control.abort(new Error('Cancelled.'))
  await assert.rejects(first, /Cancelled/)
  assert.equal((await read(await second)).text, 'Beside')
})

test('an address that leads to a PDF gives that PDF, not a picture of a viewer', async t => {
  for (const type of ['application/pdf', 'application/octet-stream']) {
    const { url } = await listen(t, '%PDF-1.7 the file', type)
    assert.equal(Buffer.from(await htmlToPdf({ url })).toString(), '%PDF-1.7 the file')
  }
})

test('a web page runs its scripts, but asks nobody and shows no local file', async t => {
  const page = `<script>alert(1); document.write('Made')</script><iframe src="${LOCAL_FILE}"></iframe>`
  const { url } = await listen(t, page)
  const pdf = await htmlToPdf({ url: url.replace('http', 'HTTP'), landscape: true })
  const { info, text } = await read(pdf)
  assert.deepEqual([text, info.pages[0]!.w], ['Made', 792])
  await assert.rejects(htmlToPdf({ url: String(LOCAL_FILE) }), /starts with http/)
  await assert.rejects(htmlToPdf({ url: 'http://127.0.0.1:1/' }), /could not be loaded/)
})

test('a page that asks for a login, and one that fails, say so', async t => {
  for (const [html, status, expected] of [
    ['', 401, /asks for a login/],
    ['Unauthorized', 401, /asks for a login/],
    ['', 503, /answered with an error \(503\)/]
  ] as const) {
    const { url } = await listen(t, html, 'text/html', status)
    await assert.rejects(htmlToPdf({ url }), expected)
  }
  const { url } = await listen(t, 'This page has moved', 'text/html', 404)
  assert.equal((await read(await htmlToPdf({ url }))).text, 'This page has moved')
})
