// From the command to the first page on a screen, in turns with the browser's own PDF viewer. The screen
// is an Xvfb, whose pixels lie in a file: so both are timed by the same eye.
import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { PDFDocument, rgb } from '@cantoo/pdf-lib'
import { findBrowser } from '../host/runtime/browser'
import { type Bench, type Figure, median, ms } from './kit'
import { HAS_PROC, privateMemoryMb } from './processes'

const TURNS = 5
const SCREEN = { w: 1600, h: 1000 }
/** The colour of the first page, as the screen stores it. */
const MAGENTA = Buffer.from([255, 0, 255])
/** The first start makes the browser's profile and fills its cache. */
const FIRST_STAY_MS = 8000
const STAY_MS = 500
const LONGEST_MS = 30_000
/** By then nothing is drawn or loaded any more. */
const SETTLED_MS = 15_000

export async function start({ folder, file }: Bench): Promise<Figure[]> {
  if (spawnSync('Xvfb', ['-help']).error)
    return [{ name: 'Start to first page', value: 'skipped', beside: 'needs Xvfb (package xvfb)' }]
  const marked = join(folder, 'marked.pdf')
  await markFirstPage(await file(), marked)
  const peer = [
    findBrowser()!,
    `--user-data-dir=${join(folder, 'peer')}`,
    ...['--no-first-run', '--test-type', '--password-store=basic', '--ozone-platform=x11'],
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    marked
  ]
  const commands = [
    peer,
    [process.execPath, 'dist/host/main.js', marked],
    ['npm', 'start', '--', marked]
  ]

  const screen = ['-screen', '0', `${SCREEN.w}x${SCREEN.h}x24`]
  const xvfb = spawn('Xvfb', ['-displayfd', '1', '-noreset', '-fbdir', folder, ...screen])
  try {
    const [display] = await once(xvfb.stdout, 'data')
    const env = {
      ...process.env,
      DISPLAY: `:${Number(display)}`,
      WAYLAND_DISPLAY: '',
      VELLUMORA_USERDATA: join(folder, 'start'),
      // The program's entry stays out of the user's menu.
      HOME: folder,
      XDG_DATA_HOME: folder
    }
    const times: number[][] = commands.map(() => [])
    for (let turn = 0; turn <= TURNS; turn++)
      for (const [at, command] of commands.entries()) {
        const stayMs = turn === 0 && at === 1 ? FIRST_STAY_MS : STAY_MS
        const took = await timeStart(command, env, join(folder, 'Xvfb_screen0'), stayMs)
        if (turn) times[at]!.push(took)
      }
    const [peers, direct, byNpm] = times as [number[], number[], number[]]
    const figure = (name: string, ours: number[]) => ({
      name,
      value: ms(median(ours)),
      beside: `${median(ours.map((took, turn) => took / peers[turn]!)).toFixed(2)} × the browser's own viewer (${ms(median(peers))})`
    })
    const figures = [
      figure('Start to first page', direct),
      figure('The same through npm start', byNpm)
    ]
    if (!HAS_PROC) return figures
    const memory: number[] = []
    for (const command of commands.slice(0, 2))
      await timeStart(command, env, join(folder, 'Xvfb_screen0'), SETTLED_MS, host =>
        memory.push(privateMemoryMb({ host }))
      )
    const [theirs, ours] = memory as [number, number]
    const name = 'Memory with the document open'
    const beside = `${(ours / theirs).toFixed(2)} × the browser's own viewer (${theirs.toFixed(0)} MB)`
    return [...figures, { name, value: `${ours.toFixed(0)} MB`, beside }]
  } finally {
    xvfb.kill()
  }
}

async function markFirstPage(from: string, to: string): Promise<void> {
  const doc = await PDFDocument.load(readFileSync(from))
  const page = doc.getPage(0)
  page.drawRectangle({ ...page.getMediaBox(), color: rgb(1, 0, 1) })
  writeFileSync(to, await doc.save())
}

async function timeStart(
  [program, ...args]: string[],
  env: NodeJS.ProcessEnv,
  pixels: string,
  stayMs: number,
  look?: (program: ChildProcess) => void
): Promise<number> {
  await untilPage(pixels, false)
  const begun = performance.now()
  const child = spawn(program!, args, { env, stdio: 'ignore', detached: true })
  try {
    await untilPage(pixels, true)
    const took = performance.now() - begun
    await wait(stayMs)
    look?.(child)
    return took
  } finally {
    await end(child)
  }
}

async function end(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null) return
  process.kill(-child.pid!)
  await once(child, 'exit')
  // Its browser is still putting its profile away.
  await wait(STAY_MS)
}

/** Waits until the row across the middle of the screen shows the page, or no longer does. */
async function untilPage(pixels: string, shows: boolean): Promise<void> {
  const row = Buffer.alloc(SCREEN.w * 4)
  const screen = await open(pixels)
  try {
    for (const end = Date.now() + LONGEST_MS; Date.now() < end; await wait(4)) {
      await screen.read(row, 0, row.length, (SCREEN.h / 2) * row.length)
      if (row.includes(MAGENTA) === shows) return
    }
    throw new Error(shows ? 'The first page never showed.' : 'A window stayed on the screen.')
  } finally {
    await screen.close()
  }
}
