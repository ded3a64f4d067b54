// Pages on their way to the screen: one page, a jump, scrolling, and the memory that it takes.
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Program } from '../tests/program'
import * as inPage from './in-page'
import { type Bench, type Figure, median, ms, percentile, withCorpus } from './kit'
import { childrenMs, HAS_PROC, privateMemoryMb, processorMs } from './processes'

const TURNS = 3
/** How many pages are drawn for the time of one. */
const DRAWN_PAGES = 40
/** Longer than the viewer and the browser keep spare memory. */
const IDLE_MS = 12_000

export async function drawing(bench: Bench): Promise<Figure[]> {
  const measure = (file: string, name: string) =>
    bench.withProgram(file, program => onePage(program, file, name, bench.folder))
  return [
    ...(await measure(await bench.file(), 'A page at 150 dpi')),
    ...(await withCorpus('long/R-exts.pdf', path => measure(path, 'A page of a manual')))
  ]
}

async function onePage(
  program: Program,
  file: string,
  name: string,
  folder: string
): Promise<Figure[]> {
  const { page } = program
  await page.evaluate(inPage.definePresented)
  const count = Math.min(DRAWN_PAGES, await page.evaluate(() => window.__vellumora.doc!.count))
  const hasPeer = HAS_PROC && !spawnSync('mutool', ['-v']).error
  const shown = await page.evaluate(inPage.showPages, count, true)
  const figures: Figure[] = [{ name: `${name}: request to screen`, value: ms(median(shown)) }]
  if (!hasPeer) return figures

  // In turns and by processor time, so that a busy machine favours neither.
  const turns: Record<'worker' | 'page' | 'all' | 'peer' | 'bare', number>[] = []
  for (let turn = 0; turn < TURNS; turn++) {
    const before = processorMs(program)
    await page.evaluate(inPage.showPages, count, false)
    const after = processorMs(program)
    const used = (by: keyof typeof after) => (after[by] - before[by]) / count
    const ours = { worker: used('worker'), page: used('page'), all: used('all') }
    turns.push({ ...ours, peer: mutoolMs(file, count, folder), bare: mutoolMs(file, count) })
  }
  const of = (key: keyof (typeof turns)[0]) => median(turns.map(turn => turn[key]))
  const ratio = (to: 'peer' | 'bare') =>
    `${median(turns.map(turn => (turn.worker + turn.page) / turn[to])).toFixed(2)} ×`
  return [
    ...figures,
    {
      name: `${name}: worker and page's thread`,
      value: ms(of('worker') + of('page')),
      beside: `${ms(of('worker'))} + ${ms(of('page'))}; all processes ${ms(of('all'))}`
    },
    {
      name: '  against mutool draw, writing its pixels',
      value: ratio('peer'),
      beside: ms(of('peer'))
    },
    {
      name: '  against mutool draw, dropping its pixels',
      value: ratio('bare'),
      beside: ms(of('bare'))
    }
  ]
}

/** Processor time for a page, less that for starting. With a folder, the pixels are written there. */
function mutoolMs(file: string, count: number, folder?: string): number {
  const run = (pages: string) => {
    // New files each time: replacing one would wait for the disk.
    const into = folder && mkdtempSync(join(folder, 'mutool-'))
    const output = into ? ['-o', join(into, '%d.pam')] : []
    const before = childrenMs()
    spawnSync('mutool', ['draw', '-st', '-r150', ...output, file, pages])
    if (into) rmSync(into, { recursive: true })
    return childrenMs() - before
  }
  return (run(`1,1-${count}`) - run('1')) / count
}

export async function reading(bench: Bench): Promise<Figure[]> {
  return bench.withProgram(await bench.file(), async program => {
    const { page } = program
    await page.evaluate(inPage.definePresented)
    const jumps = await page.evaluate(inPage.jump, 20)
    const memory: number[] = []
    const note = () => HAS_PROC && memory.push(privateMemoryMb(program))
    const { frames, undrawn } = await scroll(program, note)
    const figures: Figure[] = [
      { name: 'Jump to a sharp page on the screen', value: ms(median(jumps)) },
      {
        name: 'Scrolling 100 pages: median frame',
        value: ms(median(frames)),
        beside: `95th percentile ${ms(percentile(frames, 0.95))}`
      },
      {
        name: 'Scrolling 100 pages: frames with a blank or blurred page',
        value: `${((100 * undrawn) / frames.length).toFixed(1)} %`
      }
    ]
    if (!HAS_PROC) return figures
    const mb = (value: number) => `${Math.round(value)} MB`
    const afterRest = async (name: string) => {
      await wait(IDLE_MS)
      figures.push({ name, value: mb(privateMemoryMb(program)) })
    }
    figures.push({
      name: 'Private memory while reading',
      value: mb(median(memory)),
      beside: `at most ${mb(Math.max(...memory))}`
    })
    await afterRest('Private memory when idle')
    await page.evaluate(() => window.__vellumora.closeDoc(window.__vellumora.doc!, false))
    await afterRest('Private memory after closing')
    return figures
  })
}

/**
 * Turns the wheel through 100 pages, as fast as people do when they look for something, then reads on
 * more slowly and calls `whileReading` now and then.
 */
async function scroll({ page }: Program, whileReading: () => void) {
  const { x, y, height } = await page.evaluate(inPage.prepareScrolling)
  await page.mouse.move(x, y)
  const done = page.evaluate(inPage.watchFrames)
  for (let turned = 0; turned < height; turned += 400) {
    await page.mouse.wheel({ deltaY: 400 })
    await wait(16)
  }
  await page.evaluate(inPage.endWatching)
  for (let step = 0; step < 40; step++) {
    await page.mouse.wheel({ deltaY: height / 100 })
    await wait(150)
    if (step % 4 === 3) whileReading()
  }
  return done
}
