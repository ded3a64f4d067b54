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
import { HAS_PROC, privateMemoryMb, processorMs } from './processes'

const TURNS = 5
const SCREEN = { w: 1600, h: 1000 }
/** The colour of the first page, as the screen stores it. */
const MAGENTA = Buffer.from([255, 0, 255])
const STAY_MS = 500
/** Many times what a start takes when nothing else runs. */
const LONGEST_MS = 120_000
/** Nothing is drawn or loaded any more once so little is computed in this time. */
const REST_MS = 1500
const REST_SHARE = 0.05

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
    const pixels = join(folder, 'Xvfb_screen0')
    const memory: number[] = []
    // The first start makes the browser's profile and fills its cache.
    for (const command of commands.slice(0, 2))
      await timeStart(command, env, pixels, async host => {
        await untilRest(host)
        if (HAS_PROC) memory.push(privateMemoryMb({ host }))
      })
    const starts: Start[][] = commands.map(() => [])
    for (let turn = 0; turn < TURNS; turn++)
      for (const [at, command] of commands.entries())
        starts[at]!.push(await timeStart(command, env, pixels, () => wait(STAY_MS)))
    const [peers, direct, byNpm] = starts as [Start[], Start[], Start[]]
    const figure = (name: string, ours: Start[]) => {
      const [own, theirs] = [ours, peers].map(all => median(all.map(({ tookMs }) => tookMs)))
      const ratio = median(ours.map(({ tookMs }, turn) => tookMs / peers[turn]!.tookMs))
      const used = HAS_PROC ? `; processor ${ms(median(ours.map(({ usedMs }) => usedMs)))}` : ''
      const beside = `${ratio.toFixed(2)} × the browser's own viewer (${ms(theirs!)})${used}`
      return { name, value: ms(own!), beside }
    }
    const figures = [
      figure('Start to first page', direct),
      figure('The same through npm start', byNpm)
    ]
    if (!HAS_PROC) return figures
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

interface Start {
  tookMs: number
  /** The processor time until then, which depends less on what else the computer does. */
  usedMs: number
}

async function timeStart(
  [program, ...args]: string[],
  env: NodeJS.ProcessEnv,
  pixels: string,
  stay: (program: ChildProcess) => Promise<void>
): Promise<Start> {
  await untilPage(pixels, false)
  const begun = performance.now()
  const child = spawn(program!, args, { env, stdio: 'ignore', detached: true })
  try {
    await untilPage(pixels, true)
    const tookMs = performance.now() - begun
    const usedMs = HAS_PROC ? processorMs({ host: child }).all : Number.NaN
    await stay(child)
    return { tookMs, usedMs }
  } finally {
    await end(child)
  }
}

async function untilRest(host: ChildProcess): Promise<void> {
  let used = 0
  do {
    used = HAS_PROC ? processorMs({ host }).all : 0
    await wait(REST_MS)
  } while (HAS_PROC && processorMs({ host }).all - used > REST_SHARE * REST_MS)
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
