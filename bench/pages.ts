// Combining and splitting beside qpdf, and the organise view of a long document.
import { spawnSync } from 'node:child_process'
import { copyFileSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import { makeMixedPdf } from './file'
import { type Bench, type Figure, median, ms, percentile, withCorpus } from './kit'

/**
 * Measures three things: combining files, splitting a document, and moving about in the organise
 * view. The first two go through dialogs, are timed inside the page by `timeDialog` and stand
 * beside `qpdf` doing the same work; they need the corpus. The third makes its own PDF and lets
 * `framesOf` record the frames while the mouse drags and scrolls.
 */
const RUNS = 3
const GRID_PAGES = 2400

export async function pages(bench: Bench): Promise<Figure[]> {
  return [
    ...(await withCorpus('text', folder => combining(bench, folder))),
    ...(await withCorpus('long/R-exts.pdf', file => splitting(bench, file))),
    ...(await organizing(bench))
  ]
}

/**
 * Gives undefined when qpdf can't be started, which leaves the column empty. `args` is a function
 * because it is called anew for each run: splitting needs a fresh folder every time.
 */
function qpdf(args: () => string[]): string | undefined {
  if (spawnSync('qpdf', ['--version']).error) return
  const times = Array.from({ length: RUNS }, () => {
    const started = performance.now()
    spawnSync('qpdf', ['--no-warn', ...args()])
    return performance.now() - started
  })
  return `qpdf ${ms(median(times))}`
}

/** From pressing the open dialog's main button until the dialog has closed. */
async function timeDialog(page: Page): Promise<number> {
  const button = await page.waitForSelector('.modal .button-main:enabled')
  // The clock runs in the page, so the way between the bench and the browser isn't in the figure.
  // Looking every 2 ms limits the error to about that.
  return button!.evaluate(async element => {
    const started = performance.now()
    ;(element as HTMLElement).click()
    while (window.__vellumora.dialogs.length) await new Promise(next => setTimeout(next, 2))
    const time = performance.now() - started
    // Until the next frame, the button of this dialog could be taken for that of the next one.
    while (element.isConnected) await new Promise(requestAnimationFrame)
    return time
  })
}

function combining(bench: Bench, folder: string): Promise<Figure[]> {
  // Files of their own: qpdf reads a file that is named again only once, and shares its objects.
  const files = Array.from({ length: 10 }, (_, round) =>
    readdirSync(folder).map(name => {
      const copy = join(bench.folder, `${round}-${name}`)
      copyFileSync(join(folder, name), copy)
      return copy
    })
  ).flat()
  return bench.withProgram(null, async ({ page }) => {
    const times: number[] = []
    for (let run = 0; run < RUNS; run++) {
      await page.evaluate(files => void window.__vellumora.dialog('combine', { files }), files)
      // The list has to be there and free of "…", which marks entries that are still being read;
      // the click would otherwise time that reading too.
      await page.waitForFunction(
        () =>
          document.querySelector('.combine-list small') &&
          !document.querySelector('.combine-list')!.textContent.includes('…')
      )
      times.push(await timeDialog(page))
    }
    const count = await page.evaluate(() => window.__vellumora.doc!.count)
    const beside = qpdf(() => ['--empty', '--pages', ...files, '--', join(bench.folder, 'all.pdf')])
    return [
      {
        name: `Combining ${files.length} files, ${count} pages, until open`,
        value: ms(median(times)),
        beside
      }
    ]
  })
}

function splitting(bench: Bench, file: string): Promise<Figure[]> {
  const newFolder = () => mkdtempSync(join(bench.folder, 'split-'))
  return bench.withProgram(file, async ({ page }) => {
    const times: number[] = []
    for (let run = 0; run < RUNS; run++) {
      await page.evaluate(folder => {
        window.__velmTest = { openDialog: async () => [folder] }
        void window.__vellumora.dialog('split', { doc: window.__vellumora.doc })
      }, newFolder())
      times.push(await timeDialog(page))
    }
    const beside = qpdf(() => ['--split-pages', file, join(newFolder(), 'page.pdf')])
    return [{ name: 'Splitting R-exts.pdf into single pages', value: ms(median(times)), beside }]
  })
}

/** The times between frames while the work runs. */
async function framesOf(page: Page, name: string, work: () => Promise<void>): Promise<Figure> {
  // The handle keeps `watch` in the page, where the frames go on filling it while `work` drives
  // the mouse from outside. A plain `evaluate` would return a copy.
  const watch = await page.evaluateHandle(() => {
    const watch = { stamps: [] as number[], ended: false }
    requestAnimationFrame(function frame(now) {
      watch.stamps.push(now)
      if (!watch.ended) requestAnimationFrame(frame)
    })
    return watch
  })
  await work()
  // Ends the loop and fetches the stamps in one call; the loop stops at its next frame.
  const stamps = await watch.evaluate(own => Object.assign(own, { ended: true }).stamps)
  // Stamps 0, 16 and 50 give the gaps 16 and 34: after `slice(1)`, `stamps[i]` is the one before.
  const frames = stamps.slice(1).map((stamp, i) => stamp - stamps[i]!)
  const beside = `95th percentile ${ms(percentile(frames, 0.95))}`
  return { name: `${name}: median frame`, value: ms(median(frames)), beside }
}

async function organizing(bench: Bench): Promise<Figure[]> {
  const file = join(bench.folder, 'grid.pdf')
  writeFileSync(file, await makeMixedPdf(GRID_PAGES))
  return bench.withProgram(file, async ({ page }) => {
    await page.evaluate("__vellumoraCmds.run('pages-organize')")
    const { x, y } = await (await page.waitForSelector('.organize #thumb-1'))!.clickablePoint()
    await page.mouse.move(x, y)
    await page.mouse.down()
    const dragging = await framesOf(page, `Dragging among ${GRID_PAGES} thumbnails`, async () => {
      // 120 steps of 5 and 4 pixels end 595 to the right and 476 below. The pause of 16 ms leaves
      // about one frame at 60 Hz between two moves.
      for (let step = 0; step < 120; step++) {
        await page.mouse.move(x + step * 5, y + step * 4)
        await wait(16)
      }
    })
    // Escape comes while the button is still down, so the drag is broken off before the release
    // could drop the page somewhere.
    await page.keyboard.press('Escape')
    await page.mouse.up()
    // Back over the first thumbnail, since the wheel acts on what lies under the pointer.
    await page.mouse.move(x, y)
    const scrolling = await framesOf(page, `Scrolling ${GRID_PAGES} thumbnails`, async () => {
      for (let turn = 0; turn < 150; turn++) {
        await page.mouse.wheel({ deltaY: 120 })
        await wait(16)
      }
    })
    return [dragging, scrolling]
  })
}
