// Start, drawing, scrolling and everyday work.
import { spawnSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { type Program, startProgram } from '../tests/program'
import * as inPage from './in-page'
import { type Bench, type Figure, median, ms, percentile } from './kit'

const STARTS = 5
/** How many pages are drawn for the time of one. */
const DRAWN_PAGES = 40

/**
 * The starts come first and are awaited, so they never compete with the second measurement's
 * window.
 */
export async function viewer(bench: Bench): Promise<Figure[]> {
  const file = await bench.file()
  return [await start(file, join(bench.folder, 'start')), ...(await window(file, bench.folder))]
}

async function start(file: string, userData: string): Promise<Figure> {
  const times: number[] = []
  // The first start makes the browser's profile and doesn't count.
  for (let run = 0; run <= STARTS; run++) {
    // `Date.now()` because the start is taken in this process and the end in the page;
    // `performance.now()` counts from a different origin in each.
    const started = Date.now()
    const program = await startProgram([file], userData)
    const drawn = await program.page.evaluate(inPage.firstPageDrawn)
    // Run 0 is falsy and is left out, so six starts give five times.
    if (run) times.push(drawn - started)
    await program.close()
  }
  return { name: 'Start of the program to first page', value: ms(median(times)) }
}

/**
 * One window serves all these figures. The file is opened and closed for the first one, then
 * opened once more and kept open for the rest.
 */
async function window(file: string, folder: string): Promise<Figure[]> {
  const program = await startProgram([], join(folder, 'window'))
  const { page } = program
  try {
    await page.waitForFunction('window.__vellumoraStarted')
    const opened: number[] = []
    for (let run = 0; run < STARTS; run++) {
      opened.push(await page.evaluate(inPage.openAndClose, file))
    }
    await page.evaluate(inPage.open, file)
    const drawing: number[] = []
    for (let run = 0; run < 3; run++)
      drawing.push(await page.evaluate(inPage.drawPages, DRAWN_PAGES))
    const scrolled = await scroll(program)
    // Read after drawing and scrolling but before the everyday work, so the figure holds what the
    // former left in memory and nothing of the latter.
    const memory = memoryMb(program)
    const work = await page.evaluate(inPage.everydayWork)
    return [
      { name: 'Opening in a running window to first page', value: ms(median(opened)) },
      {
        name: 'Drawing a page at 150 dpi',
        value: ms(median(drawing)),
        beside: mutool(file, folder)
      },
      {
        name: 'Scrolling 100 pages: median frame',
        value: ms(median(scrolled.frames)),
        beside: `95th percentile ${ms(percentile(scrolled.frames, 0.95))}`
      },
      {
        name: 'Scrolling 100 pages: frames with an undrawn page',
        value: `${((100 * scrolled.undrawn) / scrolled.frames.length).toFixed(1)} %`
      },
      { name: 'Memory with the file open', value: memory },
      ...work.map(({ name, times }) => ({ name, value: ms(median(times)) }))
    ]
  } finally {
    // Also runs when a measurement throws, so that no program stays behind.
    await program.close()
  }
}

/** Turns the wheel through 100 pages, as fast as people do when they look for something. */
async function scroll({ page }: Program): Promise<{ frames: number[]; undrawn: number }> {
  const { x, y, height } = await page.evaluate(inPage.prepareScrolling)
  // Wheel events go to what lies under the pointer.
  await page.mouse.move(x, y)
  // Not awaited here: the page has to watch its frames while the wheel turns. The promise is
  // returned after `endWatching` has told it to stop.
  const done = page.evaluate(inPage.watchFrames)
  // 400 pixels every 16 ms at the fastest: a height of 80,000 takes 200 turns and at least 3.2
  // seconds.
  for (let turned = 0; turned < height; turned += 400) {
    await page.mouse.wheel({ deltaY: 400 })
    await wait(16)
  }
  await page.evaluate(inPage.endWatching)
  return done
}

/** Memory that the host and the browser's processes don't share with others. */
function memoryMb({ host }: Program): string {
  if (process.platform !== 'linux') return 'only on Linux'
  const parents = new Map<number, number>()
  for (const name of readdirSync('/proc').filter(entry => /^\d+$/.test(entry))) {
    try {
      const stat = readFileSync(`/proc/${name}/stat`, 'utf8')
      // The name in parentheses may itself hold blanks and parentheses, so the line is cut at the
      // last one. ") S 812 …" splits into ")", "S" and "812", and the third is the parent's
      // number.
      parents.set(Number(name), Number(stat.slice(stat.lastIndexOf(')')).split(' ')[2]))
    } catch {} // The process has just ended.
  }
  // Climbs from parent to parent until it meets the host, or a number that isn't in the map, such
  // as the 0 above the first process.
  const isOurs = (pid: number): boolean =>
    pid === host.pid || (parents.has(pid) && isOurs(parents.get(pid)!))
  const kb = [...parents.keys()].filter(isOurs).map(pid => {
    const facts = readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8')
    // Pss divides a shared page among the processes that map it, so the sum counts a page shared
    // only by ours once.
    return Number(/^Pss:\s+(\d+)/m.exec(facts)?.[1] ?? 0)
  })
  return `${Math.round(kb.reduce((sum, one) => sum + one, 0) / 1024)} MB`
}

/** The same pages drawn by another tool, where it is installed: only drawn, and also handed over. */
function mutool(file: string, folder: string): string | undefined {
  // `error` is set when the tool can't be started; the figure then has nothing beside it.
  if (spawnSync('mutool', ['-v']).error) return
  const draw = (...output: string[]) => {
    const times = Array.from({ length: 3 }, () => {
      const args = ['draw', '-st', '-r150', ...output, file, `1-${DRAWN_PAGES}`]
      const { stderr } = spawnSync('mutool', args)
      // The timing is read from stderr. A total of 2000 ms for 40 pages gives 50 ms a page.
      const [, total, pages] = /^total (\d+)ms .* (\d+) pages/m.exec(String(stderr)) ?? []
      return Number(total) / Number(pages)
    })
    return ms(median(times))
  }
  return `mutool ${draw()}, with its pictures written ${draw('-o', join(folder, 'page%d.pam'))}`
}
