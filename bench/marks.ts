// Page marks on a long document: adding them through their dialogs, and removing them.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { makeMixedPdf } from './file'
import { type Bench, type Figure, ms } from './kit'

/**
 * Makes a PDF of 2400 pages, then adds and removes each kind of mark in turn. Adding goes through
 * the dialog's main button, removing runs a command directly, and `timeChange` times both by
 * watching the document's undo stack grow.
 */
const PAGES = 2400

const MARKS = [
  ['Bates numbers', 'bates'],
  ['header and footer', 'hf'],
  ['watermark', 'wm']
]

/** From the click until the change can be undone. */
async function timeChange(page: Page, start: () => Promise<unknown>): Promise<string> {
  // Runs inside the page. The count is taken before `start`, as a quick change could otherwise be
  // missed and the wait would never end.
  const steps = () => window.__vellumora.doc!.undoStack.length
  const before = await page.evaluate(steps)
  const started = performance.now()
  await start()
  await page.waitForFunction(n => window.__vellumora.doc!.undoStack.length > n, {}, before)
  return ms(performance.now() - started)
}

export async function marks(bench: Bench): Promise<Figure[]> {
  const file = join(bench.folder, 'marks.pdf')
  writeFileSync(file, await makeMixedPdf(PAGES))
  return bench.withProgram(file, async ({ page }) => {
    // `void` drops the command's promise, so the call doesn't wait for a command that lasts as
    // long as its dialog.
    const run = (id: string) => page.evaluate(`void __vellumoraCmds.run('${id}')`)
    const figures: Figure[] = []
    for (const [name, command] of MARKS) {
      await run(`${command}-add`)
      const add = await page.waitForSelector('.modal .button-main:enabled')
      const adding = await timeChange(page, () => add!.click())
      // The dialog has to be gone before the next command, or its button could be found again for
      // the next mark.
      await page.waitForSelector('.modal', { hidden: true })
      const removing = await timeChange(page, () => run(`${command}-remove`))
      figures.push({
        name: `${name} on ${PAGES} pages`,
        value: adding,
        beside: `removing ${removing}`
      })
    }
    return figures
  })
}
