// The picture service of the built program, asked as file managers ask it.
import assert from 'node:assert/strict'
import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import { rgb } from '@cantoo/pdf-lib'
import { needs } from '../../tests/judges'
import { makePdf } from '../../tests/pdf'
import { fileOf, stream } from '../../tests/raw-pdf'
import { openProgram } from '../../tests/window'
import { testFolder } from '../testing'
import { ask } from './client'
import { type PictureRequest, requestHeader, STATUS, VERSION } from './protocol'

const folder = testFolder()
const pipe = join(folder, 'pictures.sock')
const startService = (idleMs: number) =>
  spawn(process.execPath, ['dist/host/main.js', '--thumb-server'], {
    env: { ...process.env, VELLUMORA_SHELL_PIPE: pipe, VELLUMORA_SHELL_IDLE: String(idleMs) },
    stdio: 'inherit'
  })
const until = async (isSo: () => boolean) => {
  while (!isSo()) await wait(20)
}

const service = startService(60_000)
after(() => service.kill())
before(() => until(() => existsSync(pipe)))

const red = await makePdf([{}, {}, { size: [100, 50] }], doc =>
  doc.getPage(0).drawRectangle({ x: 0, y: 0, width: 612, height: 792, color: rgb(1, 0, 0) })
)
const locked = await makePdf([{}], doc => doc.encrypt({ userPassword: 'x' }))
const broken = Buffer.from('%PDF-1.7 and nothing else')

const request = (given: Partial<PictureRequest>): PictureRequest => ({
  version: VERSION,
  maxW: 256,
  maxH: 256,
  page: 0,
  key: 1n,
  file: null,
  ...given
})

/** A shading whose functions are nested deeper than PDFium's stack: drawing it ends the engine. */
function bomb(): Uint8Array {
  const nested = (inner: number) =>
    `<</FunctionType 3/Domain[0 1]/Bounds[]/Encode[0 1]/Functions[${inner} 0 R]>>`
  const shading = '<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 600 0]/Function 5 0 R>>'
  return fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 600 800]>>',
    `<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Shading<</S ${shading}>>>>>>`,
    stream('/S sh'),
    ...Array.from({ length: 5000 }, (_, depth) => nested(depth + 6)),
    '<</FunctionType 2/Domain[0 1]/N 1>>'
  ])
}

const ROUNDS: [what: string, given: Partial<PictureRequest>, answer: number[]][] = [
  ['a file that it has never seen', {}, [STATUS.unknownFile, 0, 0, 0]],
  ['the file itself', { file: red }, [STATUS.picture, 198, 256, 3]],
  ['a page past the end', { page: 50 }, [STATUS.picture, 256, 128, 3]],
  ['another version', { version: 2 }, [STATUS.failed, 0, 0, 0]],
  ['no width', { maxW: 0 }, [STATUS.failed, 0, 0, 0]],
  ['a damaged file', { key: 2n, file: broken }, [STATUS.failed, 0, 0, 0]],
  ['a file with a password', { key: 2n, file: locked }, [STATUS.needsPassword, 0, 0, 0]],
  ['the same without its bytes', { key: 2n }, [STATUS.unknownFile, 0, 0, 0]],
  ['a second file', { key: 3n, file: red }, [STATUS.picture, 198, 256, 3]],
  ['a third file', { key: 4n, file: red }, [STATUS.picture, 198, 256, 3]],
  ['the first again', {}, [STATUS.picture, 198, 256, 3]],
  ['a fourth file', { key: 5n, file: red }, [STATUS.picture, 198, 256, 3]],
  ['the one not used for longest', { key: 3n }, [STATUS.unknownFile, 0, 0, 0]]
]
test('it holds three files and answers each request by its status', async () => {
  const socket = connect(pipe)
  for (const [what, given, answer] of ROUNDS) {
    const { status, w, h, pageCount, pixels } = await ask(socket, request(given))
    assert.deepEqual([status, w, h, pageCount], answer, what)
    assert.equal(pixels.length, w * h * 4)
  }
  const { pixels } = await ask(socket, request({}))
  assert.deepEqual([...pixels.subarray(4000, 4004)], [0, 0, 255, 255])
  socket.destroy()
})

const impossible = requestHeader(request({}))
new DataView(impossible.buffer).setBigUint64(32, 2n ** 31n + 1n, true)
for (const [what, bytes] of [
  ['another protocol', Buffer.from('GET / HTTP/1.1\r\nHost: localhost\r\n\r\n      ')],
  ['a file of more than 2 GB', impossible]
] as const)
  test(`${what} closes the connection`, async () => {
    const socket = connect(pipe).resume()
    let answered = 0
    socket.on('data', ({ length }) => {
      answered += length
    })
    socket.write(bytes)
    await once(socket, 'close')
    assert.equal(answered, 0)
  })

test('a file that ends the engine costs only its own picture', async () => {
  const [hostile, other] = [connect(pipe), connect(pipe)]
  const lost = ask(hostile, request({ key: 9n, file: bomb() }))
  const drawn = ask(other, request({ key: 10n, file: red }))
  assert.equal((await lost).status, STATUS.failed)
  assert.equal((await drawn).status, STATUS.picture)
  for (const socket of [hostile, other]) socket.destroy()
})

test('whoever asks on and on without reading the answers is left', async () => {
  const large = request({ key: 20n, file: red, maxW: 4096, maxH: 4096 })
  const deaf = connect(pipe).on('error', () => {})
  deaf.write(requestHeader(large))
  deaf.write(red)
  while (!deaf.destroyed) {
    deaf.write(requestHeader({ ...large, file: null }))
    await wait(20)
  }
})

test('only its owner may ask, and a second service leaves it alone', async () => {
  assert.equal(statSync(pipe).mode & 0o077, 0)
  const [code] = await once(startService(60_000), 'exit')
  assert.equal(code, 0)
  const socket = connect(pipe)
  assert.equal((await ask(socket, request({ file: red }))).status, STATUS.picture)
  socket.destroy()
})

test('killed, it is replaced; without requests it ends', async () => {
  service.kill('SIGKILL')
  await once(service, 'exit')
  assert.ok(existsSync(pipe))
  const [code] = await once(startService(200), 'exit')
  assert.equal(code, 0)
  assert.equal(existsSync(pipe), false)
})

const TUMBLER = '../share/dbus-1/services/org.xfce.Tumbler.Thumbnailer1.service'
test(
  'once previews are on, a thumbnail service gets its pictures here',
  needs(TUMBLER, 'dbus-run-session', 'dbus-send'),
  async () => {
    const env = {
      XDG_DATA_HOME: join(folder, 'data'),
      XDG_CACHE_HOME: join(folder, 'cache'),
      XDG_CURRENT_DESKTOP: 'XFCE',
      VELLUMORA_SHELL_PIPE: pipe,
      VELLUMORA_SHELL_IDLE: '5000'
    }
    const { page } = await openProgram([], { env })
    const previews = (on: boolean) => page.evaluate(`velm.shellPreviews(${on})`)
    assert.deepEqual(await previews(true), { available: true, on: true, installed: false })

    const file = join(folder, '100 % red.pdf')
    writeFileSync(file, red)
    const thumbnails = join(env.XDG_CACHE_HOME, 'thumbnails', 'normal')
    mkdirSync(thumbnails, { recursive: true })
    // On a busy machine, D-Bus gives up before the thumbnail service has started.
    const call = `until dbus-send --session --print-reply --dest=org.freedesktop.thumbnails.Thumbnailer1 \
      /org/freedesktop/thumbnails/Thumbnailer1 org.freedesktop.thumbnails.Thumbnailer1.Queue \
      "array:string:$0" array:string:application/pdf string:normal string:foreground uint32:0
      do sleep 0.1; done
      until ls "$1" | grep -q 'png$'; do sleep 0.1; done`
    const words = ['--', 'sh', '-c', call, pathToFileURL(file).href, thumbnails]
    let [wasAsked, isOver] = [false, false]
    const session = promisify(execFile)('dbus-run-session', words, {
      env: { ...process.env, ...env }
    }).finally(() => {
      isOver = true
    })
    // Our service ends again when nobody asks any more.
    const watching = until(() => {
      wasAsked ||= existsSync(pipe)
      return wasAsked || isOver
    })
    await Promise.all([session, watching])
    assert.ok(wasAsked, 'the thumbnail service drew it by itself')
    assert.equal(readdirSync(thumbnails).length, 1)
    assert.deepEqual(await previews(false), { available: true, on: false, installed: false })
    assert.deepEqual(readdirSync(join(env.XDG_DATA_HOME, 'thumbnailers')), [])
  }
)
