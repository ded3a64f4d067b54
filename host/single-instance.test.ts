import assert from 'node:assert/strict'
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { createInterface } from 'node:readline'
import { after, test } from 'node:test'
import { fileURLToPath } from 'node:url'
import { isFirstInstance, type Start } from './single-instance'
import { testFolder } from './testing'

/** Started by the tests below as a copy of the program: it says what it is and what it is given. */
async function copy(name: string) {
  const first = await isFirstInstance({ args: [name], cwd: '/here' }, (later: Start) =>
    console.log(`${later.args} from ${later.cwd}`)
  )
  console.log(first ? 'first' : 'later')
  if (!first) process.exit()
}

const [, , role, name] = process.argv
if (role === 'copy') await copy(name)
else tests()

function tests() {
  testFolder()
  const copies: ChildProcess[] = []
  after(() => copies.map(child => child.kill('SIGKILL')))

  /** Starts a copy; `next` gives the lines that it writes, one by one. */
  function start(name: string) {
    const child = spawn(process.execPath, [fileURLToPath(import.meta.url), 'copy', name])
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
    const starts = ['c', 'd', 'e', 'f'].map(start)
    const said = await Promise.all(starts.map(each => each.next()))
    assert.deepEqual(said.sort(), ['first', 'later', 'later', 'later'])
  })
}
