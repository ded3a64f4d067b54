// The program without a window: a command-line job from start to end, and pages for the file manager.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { connect, type Socket } from 'node:net'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { ask } from '../host/pictures/client'
import { STATUS, VERSION } from '../host/pictures/protocol'
import { type Bench, type Figure, median, ms } from './kit'

/**
 * Times the built program as child processes that open no window. `jobs` runs two conversions
 * through `job`, the second reading the PDF that the first wrote, so their order matters.
 * `pictures` then starts one long-lived service, reaches it over a socket and asks for pages one
 * by one; the file's bytes go along with the first request and the later ones rely on the service
 * still holding them.
 */
const TURNS = 5
const PAGES = 50

/**
 * The entries of `env` win over those inherited. Only the error stream is passed through, so a
 * failing job can still say why.
 */
const run = (args: string[], env = {}) =>
  spawn(process.execPath, ['dist/host/main.js', ...args], {
    env: { ...process.env, ...env },
    stdio: ['ignore', 'ignore', 'inherit']
  })

/**
 * Takes the median of whole process lifetimes, so starting up counts in each of the 5 turns.
 * Anything but exit code 0 throws, also the null of a process ended by a signal.
 */
async function job(env: object, ...args: string[]): Promise<string> {
  const times: number[] = []
  for (let turn = 0; turn < TURNS; turn++) {
    const begun = performance.now()
    const [code] = await once(run(args, env), 'exit')
    if (code !== 0) throw new Error(`${args.join(' ')} ended with ${code}.`)
    times.push(performance.now() - begun)
  }
  return ms(median(times))
}

/**
 * The service needs a moment before it listens. Until then a connection fails with an error, which
 * makes `once` reject and `isThere` false; a new socket is tried 10 ms later.
 */
async function reach(pipe: string): Promise<Socket> {
  for (;;) {
    const socket = connect(pipe)
    const isThere = await once(socket, 'connect').then(
      () => true,
      () => false
    )
    if (isThere) return socket
    await wait(10)
  }
}

async function pictures(bench: Bench): Promise<Figure[]> {
  const pipe = join(bench.folder, 'pictures.sock')
  // Read before the clock starts, since `bench.file()` may first have to make the PDF.
  const file = readFileSync(await bench.file())
  const begun = performance.now()
  const service = run(['--thumb-server'], { VELLUMORA_SHELL_PIPE: pipe })
  try {
    const socket = await reach(pipe)
    const draw = async (page: number, bytes: Uint8Array | null = null) => {
      const started = performance.now()
      const request = { version: VERSION, maxW: 256, maxH: 256, page, key: 1n, file: bytes }
      const { status } = await ask(socket, request)
      if (status !== STATUS.picture) throw new Error(`Page ${page + 1} was not drawn.`)
      return performance.now() - started
    }
    await draw(0, file)
    const first = performance.now() - begun
    const second = await draw(1)
    const others: number[] = []
    for (let page = 2; page < PAGES; page++) others.push(await draw(page))
    socket.destroy()
    return [
      { name: 'First picture, with the start of the service', value: ms(first) },
      {
        name: 'Second page of a file that it holds',
        value: ms(second),
        beside: `the next ones ${ms(median(others))}, at most ${ms(Math.max(...others))}`
      }
    ]
  } finally {
    service.kill()
  }
}

export async function jobs(bench: Bench): Promise<Figure[]> {
  const env = { VELLUMORA_TEST: '1', VELLUMORA_USERDATA: join(bench.folder, 'jobs') }
  const [note, pdf, text] = ['note.txt', 'note.pdf', 'note-again.txt'].map(name =>
    join(bench.folder, name)
  ) as [string, string, string]
  writeFileSync(note, 'Milk and bread')
  return [
    { name: 'Text to PDF, from start to end', value: await job(env, '--convert', note, pdf) },
    { name: 'PDF to text, from start to end', value: await job(env, '--convert', pdf, text) },
    ...(await pictures(bench))
  ]
}
