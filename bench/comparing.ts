// Comparing a long manual with a copy that has three planted edits, and with one that has a new page.
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { decodePDFRawStream, PDFDocument, PDFName, type PDFRawStream } from '@cantoo/pdf-lib'
import type { Page } from 'puppeteer-core'
import { type Bench, type Figure, ms, withCorpus } from './kit'

/** What the first "the" of a page becomes, as part of a TJ array. */
const EDITS = { 20: '(one)', 130: '()', 200: '(the)-333(new)' }

/**
 * Changes one word on each page named in `EDITS`, whose keys are page indexes counted from 0. The
 * page's content must be a single stream, because it is decoded as one and replaced by one.
 */
function plantEdits(pdf: PDFDocument): void {
  for (const [page, planted] of Object.entries(EDITS)) {
    const { node } = pdf.getPage(Number(page))
    const content = Buffer.from(decodePDFRawStream(node.Contents() as PDFRawStream).decode())
    // Latin-1 maps each byte to one character, so the rest of the content survives the round trip.
    // The word must stand between two three-digit kerning numbers, which stay: `-250(the)-333`
    // becomes `-250(one)-333`. Without the g flag only the first match changes.
    const edited = content.toString('latin1').replace(/(?<=-\d{3})\(the\)(?=-\d{3})/, planted)
    if (edited === content.toString('latin1'))
      throw new Error(`Page ${Number(page) + 1} has no "the".`)
    node.set(PDFName.of('Contents'), pdf.context.register(pdf.context.flateStream(edited)))
  }
}

/**
 * Index 100 puts the new page after the first 100, so the document needs at least that many.
 */
function insertPage(pdf: PDFDocument): void {
  pdf.insertPage(100).drawText('Chapter 5: the new page of the manual', { x: 90, y: 600, size: 11 })
}

/** Compares the first tab with a file. */
async function start(page: Page, path: string, way = 'The words'): Promise<number> {
  // The replaced `openDialog` answers with the path, so no system dialog waits for a person. The
  // first tab is made active because an earlier comparison may have opened another. `void` keeps
  // `evaluate` from waiting for a command that itself needs the clicks below.
  await page.evaluate(`{
    window.__velmTest = { openDialog: async () => [${JSON.stringify(path)}] }
    __vellumora.setActive(0)
    void __vellumoraCmds.run('compare')
  }`)
  await page.locator('.form-row:nth-child(2) .button').click()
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
      // Loads the file afresh, so the edits of one version don't reach the next. The function's
      // own name becomes the file name, which keeps the versions apart.
      const version = async (edit: (pdf: PDFDocument) => void) => {
        const pdf = await PDFDocument.load(readFileSync(file))
        edit(pdf)
        const path = join(bench.folder, `${edit.name}.pdf`)
        writeFileSync(path, await pdf.save())
        return path
      }
      const until = (fact: string) => page.waitForFunction(fact, { polling: 10, timeout: 0 })
      const edited = await version(plantEdits)
      const figures = [
        await listed(page, 'R-exts.pdf, three planted edits', await start(page, edited)),
        await listed(page, 'a page inserted', await start(page, await version(insertPage)))
      ]

      let started = await start(page, edited, 'How the pages look')
      await until(`__vellumora.doc.name.startsWith('Visual')`)
      figures.push({ name: 'how the pages look', value: ms(performance.now() - started) })

      await start(page, edited, 'How the pages look')
      // While `busy` is unset the comparison with 5 is false, so this waits until the work is well
      // under way and Cancel has something to stop.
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
