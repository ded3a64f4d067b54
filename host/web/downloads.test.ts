import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { after, test } from 'node:test'
import { stopRequest } from '../requests'
import { testFolder } from '../testing'
import { downloadHandlers } from './downloads'
import { webRequest } from './request'

testFolder()
const { download, fetchUrl } = downloadHandlers

/** Answers with the status, headers and body that the address's parameters name. */
const server = createServer(async (request, response) => {
  const { pathname, searchParams } = new URL(request.url ?? '', 'http://server')
  const { status = '200', ...headers } = Object.fromEntries(searchParams)
  if (pathname === '/silent') return
  if (pathname === '/gone') return response.writeHead(404).end()
  if (pathname === '/circle') return response.writeHead(302, { location: '/circle' }).end()
  if (pathname === '/away')
    return response.writeHead(302, { location: origin.replace('127.0.0.1', 'localhost') }).end()
  response.writeHead(Number(status), headers)
  if (pathname !== '/endless') return response.end(`${request.method} ${await text(request)}`)
  const pour = () => response.write(Buffer.alloc(65_536), error => error || setImmediate(pour))
  pour()
}).listen(0, '127.0.0.1')
await once(server, 'listening')
after(() => server.close().closeAllConnections())
const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
process.env.VELLUMORA_DOWNLOAD_FROM = origin
const LIMITS = { timeoutMs: 30_000, maxBytes: 2 ** 20 }

const REFUSED: [string, RegExp][] = [
  ['/endless', /larger than 1 MB/],
  ['/?content-length=2000000', /larger than 1 MB/],
  ['/circle', /in a circle/],
  ['/?status=302&location=file:///etc/passwd', /not allowed/]
]
for (const [path, sentence] of REFUSED)
  test(`a request for ${path} is given up`, () =>
    assert.rejects(webRequest(origin + path, LIMITS), sentence))

test('a silent server ends in a timeout, or when the page calls the request off', async () => {
  await assert.rejects(webRequest(`${origin}/silent`, { ...LIMITS, timeoutMs: 50 }), /timed out/)
  const fetching = fetchUrl(`${origin}/silent`)
  stopRequest(`${origin}/silent`)
  await assert.rejects(fetching, /Cancelled/)
})

test('a server without encryption is told from one with a doubtful certificate', () =>
  assert.rejects(webRequest(origin.replace('http:', 'https:'), LIMITS), /no secure connection/))

test('a POST keeps its body through a redirect, except through "See Other"', async () => {
  const post = async (status: number) =>
    `${(await webRequest(`${origin}/?status=${status}&location=/`, { ...LIMITS, body: 'x' })).data}`
  assert.deepEqual(
    [await post(301), await post(307), await post(303)],
    ['POST x', 'POST x', 'GET ']
  )
})

test('a download that fails leaves the file as it was', async () => {
  const from = 'https://cdn.jsdelivr.net'
  const pin = createHash('sha256').update('GET ').digest('hex')
  const { path, size } = await download(`${from}/a`, 'ocr/a%20b', pin)
  const FAILURES: [Parameters<typeof download>, RegExp][] = [
    [['http://cdn.jsdelivr.net/a', 'ocr/a b'], /address is not allowed/],
    [[`${from}.example/a`, 'ocr/a b'], /address is not allowed/],
    [[`${from}/away`, 'ocr/a b'], /download address is not allowed/],
    [[`${from}/a`, '%2e%2e/a'], /Bad download location/],
    [[`${from}/gone`, 'ocr/a b'], /failed \(404\)/],
    [[`${from}/a`, 'ocr/a b', '00'], /not the one/]
  ]
  for (const [args, sentence] of FAILURES) await assert.rejects(download(...args), sentence)
  assert.deepEqual([readFileSync(path, 'utf8'), size, path.endsWith('a b')], ['GET ', 4, true])
})

const NAMES: [string, string][] = [
  ['/x?content-disposition=attachment; filename="a:b?.pdf"; size=1', 'a_b_.pdf'],
  ["/x?content-disposition=inline; filename*=UTF-8''..%252F%25C3%25A9.pdf", '.._é.pdf'],
  ['/?status=302&location=/files/my%2520file.pdf', 'my file.pdf'],
  ['/%E0', '']
]
for (const [path, name] of NAMES)
  test(`the file at ${path} is named "${name}"`, async () =>
    assert.equal((await fetchUrl(origin + path)).name, name))
