// The reading view of a long document: how soon it shows text, and how it scrolls.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { makeMixedPdf } from './file'
import * as inPage from './in-page'
import { type Bench, type Figure, median, ms, percentile } from './kit'

const PAGES = 2400
const TURNS = 5

export async function readingView(bench: Bench): Promise<Figure[]> {
  const file = join(bench.folder, 'long.pdf')
  writeFileSync(file, await makeMixedPdf(PAGES))
  return bench.withProgram(file, async ({ page }) => {
    await page.evaluate(inPage.definePresented)
    const opened: number[] = []
    for (let turn = 0; turn < TURNS; turn++)
      opened.push(await page.evaluate(openReadingView, turn < TURNS - 1))
    await page.evaluate(() => document.querySelector<HTMLElement>('.reading-scroller')!.focus())
    const { x, y } = await page.evaluate(() => {
      const { x, y, width, height } = document
        .querySelector('.reading-scroller')!
        .getBoundingClientRect()
      return { x: x + width / 2, y: y + height / 2 }
    })
    await page.mouse.move(x, y)
    const watched = page.evaluate(inPage.watchFrames)
    for (let turn = 0; turn < 300; turn++) {
      await page.mouse.wheel({ deltaY: 300 })
      await wait(16)
    }
    await page.evaluate(inPage.endWatching)
    const { frames } = await watched
    return [
      { name: `Reading view of ${PAGES} pages: command to text`, value: ms(median(opened)) },
      {
        name: 'Scrolling it: median frame',
        value: ms(median(frames)),
        beside: `95th percentile ${ms(percentile(frames, 0.95))}`
      }
    ]
  })
}

/** Milliseconds from the command until text is on the screen. */
async function openReadingView(closes: boolean): Promise<number> {
  const { presented, __vellumoraCmds: commands } = self as unknown as {
    presented(): Promise<number>
    __vellumoraCmds: { run(id: string): Promise<void> }
  }
  const asked = performance.now()
  void commands.run('reflow')
  while (!document.querySelector('.reading-page p')) await new Promise(requestAnimationFrame)
  const took = (await presented()) - asked
  if (closes) await commands.run('reflow')
  await new Promise(done => setTimeout(done, 300))
  return took
}
