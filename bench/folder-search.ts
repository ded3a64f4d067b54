// Searching a folder of real files: the first time, with its index, and called off.
import { execFileSync } from 'node:child_process'
import { cpSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { type Bench, type Figure, ms, withCorpus } from './kit'

/** Their purpose is to keep readers busy: pdftotext comes to no end on one of them. */
const LEFT_OUT = 'hostile'

/** Milliseconds that pdftotext takes for the files one after the other; null when it isn't here. */
function pdftotext(folder: string): number | null {
  const files = readdirSync(folder, { recursive: true }).map(String)
  const begun = performance.now()
  for (const file of files.filter(name => /\.pdf$/i.test(name))) {
    try {
      execFileSync('pdftotext', [join(folder, file), '-'], { stdio: 'pipe', maxBuffer: 1e9 })
    } catch (failure) {
      // It refuses those that are damaged or need a password, as the program does.
      if ((failure as NodeJS.ErrnoException).code === 'ENOENT') return null
    }
  }
  return performance.now() - begun
}

async function search(page: Page): Promise<{ time: number; summary: string }> {
  const begun = performance.now()
  await page.locator('.modal .button-main:enabled').click()
  const isDone = `document.querySelector('.modal-footer').textContent.includes('Close')`
  await page.waitForFunction(`!${isDone}`, { polling: 'mutation' })
  await page.waitForFunction(isDone, { polling: 'mutation', timeout: 0 })
  const time = performance.now() - begun
  return { time, summary: await page.$eval('.form-extra', line => line.textContent ?? '') }
}

export function folderSearch(bench: Bench): Promise<Figure[]> {
  return withCorpus('', corpus =>
    bench.withProgram(null, async ({ page }) => {
      const folder = join(bench.folder, 'papers')
      cpSync(corpus, folder, { recursive: true, filter: path => basename(path) !== LEFT_OUT })
      await page.evaluate(folder => {
        window.__vellumora.settings.tools.folderSearch = { folder, deep: true, index: true }
        void window.__vellumora.dialog('search-folder')
      }, folder)
      await page.waitForSelector('.modal .text-field')
      await page.type('.modal .text-field', 'the state')
      const first = await search(page)
      const other = pdftotext(folder)
      const again = await search(page)

      await page.locator('.folder-index .button').click()
      await page.locator('.modal .button-main:enabled').click()
      await page.waitForFunction(`document.querySelector('.folder-hits section')`)
      const begun = performance.now()
      await page.evaluate(`document.querySelector('.modal-footer .button').click()`)
      await page.waitForFunction(
        `document.querySelector('.form-extra').textContent.includes('stopped')`
      )
      return [
        {
          name: 'A folder for the first time',
          value: ms(first.time),
          beside: `pdftotext: ${other === null ? 'not found' : ms(other)}; ${first.summary}`
        },
        { name: 'again, from its index', value: ms(again.time) },
        { name: 'Stop takes effect after', value: ms(performance.now() - begun) }
      ]
    })
  )
}
