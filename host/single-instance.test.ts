import assert from 'node:assert/strict'
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { afterEach, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { isFirstInstance, type Start } from './single-instance'
import { testFolder } from './testing'
import { userFolder } from './this-run'

/** Started by the tests below as a copy of the program: it says what it is and what it is given. */
async function copy(name: string) {
  const first = await isFirstInstance({ args: [name], cwd: '/here' }, async (later: Start) => {
    console.log(`${later.args} from ${later.cwd}`)
    return name !== 'ending'
  })
  console.log(first ? 'first' : 'later')
  if (!first) process.exit()
}

const [, , role, name] = process.argv
if (role === 'copy') await copy(name)
else tests()

function tests() {
  testFolder()
  const copies: ChildProcess[] = []
  afterEach(async () => {
    const running = copies.splice(0).filter(child => child.kill('SIGKILL'))
    await Promise.all(running.map(child => once(child, 'exit')))
  })

  /** Starts a copy; `next` gives the lines that it writes, one by one. */
  function start(name: string, userData = process.env.VELLUMORA_USERDATA) {
    const env = { ...process.env, VELLUMORA_USERDATA: userData }
    const child = spawn(process.execPath, [fileURLToPath(import.meta.url), 'copy', name], { env })
    copies.push(child)
    const lines = createInterface(child.stdout)[Symbol.asyncIterator]()
    return { child, next: async () => (await lines.next()).value as string }
  }

  test('a later start hands its command line over and ends; a killed copy is replaced', async () => {
    const first = start('a')
    assert.equal(await first.next(), 'first')
    const later = start('b.pdf')
    assert.equal(await later.next(), 'later')
    assert.equal(await first.next(), 'b.pdf from /here')

    first.child.kill('SIGKILL')
    await once(first.child, 'exit')
    const starts = ['c', 'd', 'e', 'f'].map(name => start(name))
    const said = await Promise.all(starts.map(each => each.next()))
    assert.deepEqual(said.sort(), ['first', 'later', 'later', 'later'])
  })

  test('a start that comes while the program ends waits for that, and is the next one', async () => {
    const ending = start('ending')
    assert.equal(await ending.next(), 'first')
    const later = start('b.pdf')
    assert.equal(await ending.next(), 'b.pdf from /here')
    ending.child.kill()
    assert.equal(await later.next(), 'first')
  })

  test('without a folder of its own, each copy is the first', async () => {
    const folder = join(fileURLToPath(import.meta.url), 'no-folder')
    for (const name of ['a', 'b']) assert.equal(await start(name, folder).next(), 'first')
  })

  const skip = process.platform === 'win32'
  test("a start that clears a killed copy's socket away takes no new one", { skip }, async () => {
    // This test is that start: it has found that nobody answers, and is slow to go on.
    const socket = join(userFolder(), 'instance.sock')
    rmSync(socket, { force: true })
    mkdirSync(`${socket}.lock`)
    const quick = start('a').next()
    await Promise.race([quick, wait(1000)])
    rmSync(socket, { force: true })
    rmSync(`${socket}.lock`, { recursive: true })

    assert.equal(await quick, 'first')
    assert.equal(await start('b').next(), 'later')
  })
}
