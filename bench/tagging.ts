// Tagging a long document, checking it, and showing the reading order of one of its pages.
import { type Bench, type Figure, ms, withCorpus } from './kit'

const FILE = 'long/R-exts.pdf'
const PAGE = 100

export function tagging({ withProgram }: Bench): Promise<Figure[]> {
  return withCorpus(FILE, path =>
    withProgram(path, async ({ page }) => {
      const count = await page.evaluate(() => window.__vellumora.doc!.count)
      const timed = async (command: string, done: string) => {
        const started = performance.now()
        await page.evaluate(`void __vellumoraCmds.run('${command}')`)
        await page.waitForFunction(done, { timeout: 120_000 })
        return ms(performance.now() - started)
      }
      const tagged = await timed('a11y-autotag', '__vellumora.toasts.length > 0')
      const checked = await timed('a11y-check', `document.querySelector('.check-rows') !== null`)
      await page.evaluate(`__vellumora.closeDialog(__vellumora.dialogs[0], null)`)
      await page.evaluate(`__vellumora.doc.view.page = ${PAGE}`)
      const order = await timed('a11y-order', `document.querySelector('.order-parts li') !== null`)
      return [
        { name: `tagging the ${count} pages of ${FILE}`, value: tagged },
        { name: 'accessibility check of the same', value: checked },
        { name: 'reading order of one page', value: order }
      ]
    })
  )
}
