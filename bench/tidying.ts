// Layers, repair and the space report on a long document of many small objects.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { makePdf } from '../tests/pdf'
import { type Bench, type Figure, median, ms, withCorpus } from './kit'

const RUNS = 5

/**
 * The figures share one window and one document, and the order matters: the added layer is there
 * before it is toggled, and the repair and the report then run on the document with it.
 */
export function tidying(bench: Bench): Promise<Figure[]> {
  return withCorpus('long/linearized_with_object_streams.pdf', file =>
    bench.withProgram(file, async ({ page }) => {
      const markup = join(bench.folder, 'markup.pdf')
      writeFileSync(markup, await makePdf([{ text: ['Markup'] }]))
      const copy = join(bench.folder, 'repaired.pdf')
      // Set before any command runs, so that the command that adds layers gets markup.pdf and the
      // repaired copy goes to repaired.pdf without a dialog of the system.
      await page.evaluate(
        (path, target) => {
          window.__velmTest = { openDialog: async () => [path], saveDialog: async () => target }
        },
        markup,
        copy
      )
      // `void` drops the command's promise; `evaluate` would otherwise wait for it while the modal
      // still needs the click below.
      await page.evaluate(`void __vellumoraCmds.run('layers-add-pdf')`)
      await page.locator('.modal .button-main').click()
      await page.waitForSelector('.layer')
      const toggles: number[] = []
      for (let run = 0; run < RUNS; run++)
        toggles.push(
          await page.evaluate(async () => {
            const layer = document.querySelector<HTMLElement>('.layer')!
            const before = layer.ariaPressed
            const started = performance.now()
            layer.click()
            // The clock runs inside the page, so no round trip to this process is counted.
            while (layer.ariaPressed === before) await new Promise(next => setTimeout(next, 2))
            return performance.now() - started
          })
        )
      const timed = (work: string) =>
        page.evaluate(
          `(async () => { const started = performance.now(); ${work}; return performance.now() - started })()`
        ) as Promise<number>
      const repairMs = await timed(`await __vellumoraCmds.run('repair')`)
      // Again not awaited: the time ends at the first list item.
      const reportMs = await timed(
        `void __vellumoraCmds.run('slim');
        while (!document.querySelector('.space li')) await new Promise(next => setTimeout(next, 2))`
      )
      return [
        { name: 'Showing or hiding a layer, 206 pages, until listed', value: ms(median(toggles)) },
        { name: 'Saving a repaired copy of it', value: ms(repairMs) },
        { name: 'Saying what takes space in it', value: ms(reportMs) }
      ]
    })
  )
}
