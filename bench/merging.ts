// Mail merge of a thousand rows: the last must cost no more than the first.
import { mkdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Bench, type Figure, median, ms, withCorpus } from './kit'

/**
 * Fills a form from a CSV through the program's own dialog and reads the cost of a row from the
 * times at which the finished files were last written. Comparing the first 50 gaps with the last
 * 50 shows whether rows get slower as the merge goes on.
 */
const ROWS = 1000
/** One row alone says little on a busy machine. */
const SAMPLE = 50

export function merging(bench: Bench): Promise<Figure[]> {
  return withCorpus('forms/libreoffice-form.pdf', path =>
    bench.withProgram(path, async ({ page }) => {
      const [sheet, folder] = [join(bench.folder, 'rows.csv'), join(bench.folder, 'merged')]
      const rows = Array.from({ length: ROWS }, (_, row) => `${row},Person ${row}`)
      writeFileSync(sheet, ['First Name,Last Name', ...rows].join('\n'))
      mkdirSync(folder)
      // Stands in for the system's file dialogs: a request for a folder gets `folder`, any other
      // gets the sheet.
      await page.evaluate(`
        window.__velmTest = { openDialog: async ({ folder }) => [${JSON.stringify([sheet, folder])}[folder ? 1 : 0]] }
        void __vellumoraCmds.run('form-merge')`)
      await page.locator('button::-p-text(Choose…)').click()
      await page.locator(`button::-p-text(Fill ${ROWS} forms)`).click()
      // No time limit, since all 1000 forms are written before the files are looked at.
      await page.waitForFunction('__vellumora.toasts.length', { timeout: 0, polling: 200 })
      const written = rows.map(
        (_, row) => statSync(join(folder, `libreoffice-form - ${row}.pdf`)).mtimeMs
      )
      // After `slice(1)`, index `row` in `written` is the file before: the first gap is file 1
      // minus file 0. So 1000 files give 999 gaps, and the start of the merge is in none.
      const times = written.slice(1).map((time, row) => time - written[row]!)
      return [
        {
          name: `Mail merge, a row among the first ${SAMPLE}`,
          value: ms(median(times.slice(0, SAMPLE))),
          beside: `among the last ${SAMPLE} of ${ROWS}: ${ms(median(times.slice(-SAMPLE)))}`
        }
      ]
    })
  )
}
