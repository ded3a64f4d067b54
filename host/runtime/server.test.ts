import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { type IncomingHttpHeaders, request } from 'node:http'
import { connect } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { before, test } from 'node:test'
import { WebSocket } from 'ws'
import { testFolder } from '../testing'
import { PageServer } from './server'

const folder = testFolder()
const asked: unknown[][] = []
const server = new PageServer(async (...question) => {
  asked.push(question)
  return 'done'
})
let port = 0

before(async () => {
  for (const name of ['userData', 'userData-2']) {
    mkdirSync(join(folder, name))
    writeFileSync(join(folder, name, 'a.txt'), '0123456789')
  }
  port = await server.listen()
})

interface Question {
  path: string
  headers?: Record<string, string | undefined>
  method?: string
  body?: string
}

/** Asks as the program's own page does, except for what `headers` change. */
async function ask({ path, headers = {}, method, body }: Question) {
  const sent = { host: 'vellumora.localhost', cookie: `key=${server.key}`, ...headers }
  return new Promise<{ status?: number; headers: IncomingHttpHeaders; body: string }>(
    (resolve, reject) => {
      const asking = request({ host: '127.0.0.1', port, path, method }, async answer =>
        resolve({ status: answer.statusCode, headers: answer.headers, body: await text(answer) })
      )
      for (const [name, value] of Object.entries(sent)) if (value) asking.setHeader(name, value)
      asking.on('error', reject).end(body)
    }
  )
}

const FILE = '/data/a.txt'
const PAGE = '/bundle/index.html'
const ICON = '/bundle/img/icon.svg'
const CALL = { path: '/bytes/a?window=1', method: 'POST', body: 'abc' }
const OWN = { origin: 'http://vellumora.localhost' }
const ANSWERS: [string, Question, number][] = [
  ['the own page', { path: FILE }, 200],
  ['the own page, naming itself', { path: FILE, headers: OWN }, 200],
  ['no key', { path: FILE, headers: { cookie: undefined } }, 403],
  ['a wrong key', { path: FILE, headers: { cookie: `key=${'0'.repeat(64)}` } }, 403],
  ['a key of another length', { path: FILE, headers: { cookie: 'key=0' } }, 403],
  ['another name for the host', { path: FILE, headers: { host: '127.0.0.1' } }, 403],
  ['its name with a port', { path: FILE, headers: { host: 'vellumora.localhost:8080' } }, 403],
  ['a name that an attacker owns', { path: FILE, headers: { host: 'vellumora.example' } }, 403],
  ['another page', { path: FILE, headers: { origin: 'http://evil.localhost' } }, 403],
  ['a page without an origin', { path: FILE, headers: { origin: 'null' } }, 403],
  ['a request that names no origin', CALL, 403],
  ['a request of another page', { ...CALL, headers: { origin: 'https://example.com' } }, 403],
  ['the icon, without the key', { path: ICON, headers: { cookie: '' } }, 200],
  ['the first page, under another name', { path: PAGE, headers: { host: 'a.b' } }, 403],
  ['the icon, under another name', { path: ICON, headers: { host: 'a.b' } }, 403],
  [
    'a way out of the open folder',
    { path: '/bundle/img/icon/../../a', headers: { cookie: '' } },
    403
  ],
  ['steps out of the folder', { path: '/data/..%2F..%2F..%2Fetc%2Fpasswd' }, 404],
  ['a sibling folder that begins alike', { path: '/data/..%2FuserData-2%2Fa.txt' }, 404],
  ['a folder', { path: '/data/' }, 404],
  ['an unknown place', { path: '/home/a.txt' }, 404],
  ['a name of an object', { path: '/constructor/a.txt' }, 404]
]

for (const [who, question, status] of ANSWERS)
  test(`${who}: ${status}`, async () => {
    const answer = await ask(question)
    assert.equal(answer.status, status)
    if (status === 404) assert.equal(answer.body, 'Not found')
  })

const RANGES: [string, number, string, string?][] = [
  ['bytes=2-4', 206, '234', 'bytes 2-4/10'],
  ['bytes=8-', 206, '89', 'bytes 8-9/10'],
  ['bytes=-3', 206, '789', 'bytes 7-9/10'],
  ['bytes=8-99', 206, '89', 'bytes 8-9/10'],
  ['bytes=10-', 416, '', 'bytes */10'],
  ['lines=1-2', 200, '0123456789']
]

for (const [range, status, body, content] of RANGES)
  test(`${range} of 10 bytes`, async () => {
    const answer = await ask({ path: FILE, headers: { range } })
    assert.deepEqual(
      [answer.status, answer.body, answer.headers['content-range']],
      [status, body, content]
    )
  })

const SOCKETS: [string, Record<string, string>, boolean][] = [
  ['the own page', {}, true],
  ['another page', { origin: 'http://example.com' }, false],
  ['a program that names no page', { origin: '' }, false],
  ['a wrong key', { cookie: 'key=1' }, false],
  ['another name', { host: `127.0.0.1:${port}` }, false]
]

for (const [who, changed, welcome] of SOCKETS)
  test(`a connection of ${who} is ${welcome ? 'taken' : 'refused'}`, async () => {
    const headers = { host: 'vellumora.localhost', cookie: `key=${server.key}`, ...OWN, ...changed }
    const socket = new WebSocket(`ws://127.0.0.1:${port}/socket?window=7`, { headers })
    const answer = await new Promise<string>(resolve => {
      socket.on('error', error => resolve(error.message))
      socket.on('open', () => socket.send('{"id":1,"name":"exists","args":["/",null]}'))
      socket.on('message', data => resolve(String(data)))
    })
    socket.terminate()
    if (!welcome) return assert.match(answer, /403/)
    assert.deepEqual(JSON.parse(answer), { id: 1, result: 'done' })
    assert.deepEqual(asked, [[7, 'exists', ['/', undefined]]])
  })

test('a stranger who resets the connection after being refused throws nothing', async () => {
  const stranger = connect({ host: '127.0.0.1', port, allowHalfOpen: true })
  stranger.write('GET / HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n')
  const [answer] = await once(stranger, 'data')
  assert.match(String(answer), /^HTTP\/1.1 403/)
  stranger.resetAndDestroy()
  // The reset has arrived by the time that a later request is answered.
  assert.equal((await ask({ path: FILE })).status, 200)
})
