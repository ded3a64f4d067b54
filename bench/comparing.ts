// Comparing a long manual with a copy that has three planted edits, and with one that has a new page.
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { PDFDocument } from '@cantoo/pdf-lib'
import type { Page } from 'puppeteer-core'
import { type Bench, type Figure, ms, withCorpus } from './kit'

/** Changes a word on one page, takes one out on another, and adds some on a third. */
async function plantEdits(): Promise<void> {
  const doc = window.__vellumora.doc!
  const { engine, id } = doc
  await doc.change('Plant edits', async () => {
    for (const [page, word] of [
      [20, 'one'],
      [120, '']
    ] as const) {
      const { chars, boxes } = await doc.text(page)
      const at = chars.join('').indexOf(' the ', 500) + 1
      const [x, y, w, h] = boxes.subarray(4 * at)
      await engine.call('replaceWord', id, page, { x, y, w, h }, ' the ', ` ${word} `)
    }
    const lines = [{ text: 'A planted remark', x: 90, y: 745 }]
    await engine.call('addText', id, 200, { lines, font: 'Helvetica', size: 10 })
  })
}

async function withNewPage(file: string, target: string): Promise<string> {
  const pdf = await PDFDocument.load(readFileSync(file))
  pdf.insertPage(100).drawText('Chapter 5: the new page of the manual', { x: 90, y: 600, size: 11 })
  writeFileSync(target, await pdf.save())
  return target
}

/** Compares the first tab with a file, which is the older version unless `row` is 2. */
async function start(page: Page, path: string, row: 1 | 2, way = 'The words'): Promise<number> {
  await page.evaluate(`window.__velmTest = { openDialog: async () => [${JSON.stringify(path)}] }`)
  await page.evaluate(`void __vellumoraCmds.run('compare')`)
  await page.locator(`.form-row:nth-child(${row}) .button`).click()
  const id = await page.evaluate(() => window.__vellumora.docs[0]!.id)
  await page.select(`.form-row:nth-child(${3 - row}) select`, id)
  await page.locator(`.modal ::-p-text(${way})`).click()
  await page.locator('.modal .button-main:enabled').click()
  return performance.now()
}

async function listed(page: Page, name: string, started: number): Promise<Figure> {
  const summary = await page.waitForSelector('.compare-result > p', { timeout: 0 })
  const value = ms(performance.now() - started)
  const beside = await summary!.evaluate(it => it.textContent!.split(': ').at(-1))
  await page.locator('.modal .button-main').click()
  return { name, value, beside }
}

export function comparing(bench: Bench): Promise<Figure[]> {
  return withCorpus('long/R-exts.pdf', file =>
    bench.withProgram(file, async ({ page }) => {
      const longer = await withNewPage(file, join(bench.folder, 'longer.pdf'))
      const until = (fact: string) => page.waitForFunction(fact, { polling: 10, timeout: 0 })
      const figures = [
        await listed(page, 'R-exts.pdf, a page inserted', await start(page, longer, 2))
      ]
      await page.evaluate('__vellumora.setActive(0)')
      await page.evaluate(plantEdits)
      figures.push(await listed(page, 'three planted edits', await start(page, file, 1)))

      let started = await start(page, file, 1, 'How the pages look')
      await until(`__vellumora.doc.name.startsWith('Visual')`)
      figures.push({ name: 'how the pages look', value: ms(performance.now() - started) })

      await start(page, file, 1, 'How the pages look')
      await until('__vellumora.busy?.done > 5')
      started = performance.now()
      await page.evaluate('__vellumora.busy.cancel()')
      await until('!__vellumora.busy')
      return [
        ...figures,
        { name: 'Cancel takes effect after', value: ms(performance.now() - started) }
      ]
    })
  )
}
