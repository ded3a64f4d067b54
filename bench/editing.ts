// Editing page text in a long manual: opening a paragraph, typing, finishing, and moving it.
import type { Page } from 'puppeteer-core'
import { type Bench, type Figure, median, ms, percentile, withCorpus } from './kit'

/**
 * Times four steps of editing one paragraph: moving, opening, typing and finishing. `measure` goes
 * to the page, turns editing on and repeats the steps in a fixed order, because each leaves the
 * selection or focus that the next key press needs. `untilRedrawn` and `typeLetters` take their
 * times with the page's own clock, so puppeteer's round trips aren't counted.
 */
const PAGE = 10
/** Inside the page's longest paragraph, in points. */
const SPOT = { x: 300, y: 450 }
const RUNS = 7

export function editing(bench: Bench): Promise<Figure[]> {
  return withCorpus('long/R-exts.pdf', file => bench.withProgram(file, ({ page }) => measure(page)))
}

async function measure(page: Page): Promise<Figure[]> {
  await page.evaluate(
    (index, y) => window.__vellumora.doc!.goTo({ page: index, y }),
    PAGE,
    SPOT.y - 100
  )
  await page.evaluate("window.__vellumoraCmds.run('edit-content')")
  const times = { open: [], type: [], finish: [], move: [] } as Record<string, number[]>
  for (let run = 0; run < RUNS; run++) {
    await selectParagraph(page)
    // Alternating directions keep the paragraph near `SPOT`, where the next run clicks. Seven runs
    // make four moves down and three up.
    times.move.push(await untilRedrawn(page, { key: run % 2 ? 'ArrowUp' : 'ArrowDown' }))
    await page.waitForSelector('.edit-outlines .chosen')
    times.open.push(await untilRedrawn(page, { key: 'Enter' }))
    // Five characters give five times a run, 35 in all, against seven for each other step.
    times.type.push(...(await page.evaluate(typeLetters, ' more')))
    times.finish.push(await untilRedrawn(page, { key: 'Enter', ctrlKey: true }))
  }
  const figure = (name: string, values: number[]): Figure => ({
    name,
    value: ms(median(values)),
    beside: `slowest ${ms(percentile(values, 1))}`
  })
  return [
    figure('Opening a paragraph, until the page is drawn without it', times.open),
    figure('Typing a letter, until it is laid out', times.type),
    figure('Finishing an edit, until the page is redrawn', times.finish),
    figure('Moving a paragraph, until the page is redrawn', times.move)
  ]
}

async function selectParagraph(page: Page): Promise<void> {
  const shown = `.page[data-page="${PAGE}"]`
  // A click before the page is drawn and its outlines exist would choose nothing.
  await page.waitForSelector(`${shown}:not([data-blank]) .edit-outlines .block`)
  const box = (await (await page.$(shown))!.boundingBox())!
  // Pixels on the screen for each point of the page. A box 900 wide for a page of 600 points gives
  // 1.5, so x = 300 is clicked 450 pixels from the left edge.
  const scale = box.width / (await page.evaluate(i => window.__vellumora.doc!.pages[i].w, PAGE))
  await page.mouse.click(box.x + SPOT.x * scale, box.y + SPOT.y * scale)
  await page.waitForSelector('.edit-outlines .chosen')
}

/** From a key press until the page shows a new picture. */
function untilRedrawn(page: Page, key: KeyboardEventInit): Promise<number> {
  return page.evaluate(
    async (index, key) => {
      const { bitmaps } = window.__vellumora.doc!
      // Read before the key press, so that a quick redraw can't be missed. It is undefined when
      // the page has no bitmap yet, and then the first one ends the wait.
      const before = bitmaps.get(index)?.ver
      const started = performance.now()
      document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { ...key, bubbles: true }))
      // Polls with a timer, because waiting for frames would round the time up to the next frame.
      while (bitmaps.get(index)?.ver === before) await new Promise(next => setTimeout(next, 2))
      return performance.now() - started
    },
    PAGE,
    key
  )
}

async function typeLetters(text: string): Promise<number[]> {
  const times: number[] = []
  for (const letter of text) {
    // Starting at a new frame keeps work left over from the previous letter out of this time.
    await new Promise(requestAnimationFrame)
    const started = performance.now()
    document.execCommand('insertText', false, letter)
    // Asking for the box forces the browser to lay the text out now, inside the measured time.
    document.activeElement!.getBoundingClientRect()
    times.push(performance.now() - started)
  }
  return times
}
