// A recipe over a hundred files. The last must cost no more than the first, in time or memory.
import { mkdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { makeMixedPdf } from './file'
import { type Bench, type Figure, median, ms } from './kit'
import { HAS_PROC, privateMemoryMb, processorMs } from './processes'

const FILES = 100
const PAGES = 5
const SAMPLE = 20
const STEPS = [
  { action: 'watermark', o: {} },
  { action: 'bates', o: {} },
  { action: 'properties', o: {} }
]

export function recipes(bench: Bench): Promise<Figure[]> {
  return bench.withProgram(null, async program => {
    const { page } = program
    const [from, to] = ['from', 'to'].map(name => join(bench.folder, `recipe-${name}`))
    for (const folder of [from, to]) mkdirSync(folder!)
    const pdf = await makeMixedPdf(PAGES)
    const names = Array.from({ length: FILES }, (_, i) => `${String(i).padStart(3, '0')}.pdf`)
    for (const name of names) writeFileSync(join(from!, name), pdf)

    const recipe = { name: 'Bench', steps: STEPS, pattern: '{name}', savePdf: true }
    await page.evaluate(`
      __vellumora.settings.recipes = [${JSON.stringify(recipe)}]
      window.__velmTest = { openDialog: async ({ title }) => [/^Add/.test(title) ? ${JSON.stringify(from)} : ${JSON.stringify(to)}] }
      void __vellumoraCmds.run('batch')`)
    await page.locator('select[aria-label=Recipe]').fill('Bench')
    await page.locator('button::-p-text(Add a folder…)').click()
    await page.locator('button::-p-text(Choose…)').click()
    const memory = () => (HAS_PROC ? privateMemoryMb(program) : Number.NaN)
    const used = HAS_PROC ? processorMs(program).all : Number.NaN
    const started = Date.now()
    await page.locator('.modal .button-main:enabled').click()
    await page.waitForFunction(`/\\(${SAMPLE} of/.test(__vellumora.busy?.label)`, { timeout: 0 })
    const early = memory()
    await page.waitForFunction(`/\\(${FILES} of/.test(__vellumora.busy?.label)`, { timeout: 0 })
    const late = memory()
    await page.waitForSelector('.batch-results', { timeout: 0 })
    const whole = Date.now() - started

    const written = names.map(name => statSync(join(to!, name)).mtimeMs)
    const times = written.slice(1).map((time, i) => time - written[i]!)
    return [
      {
        name: `${STEPS.length} steps on ${FILES} files of ${PAGES} pages`,
        value: ms(whole),
        beside: `processor time ${HAS_PROC ? ms(processorMs(program).all - used) : 'unknown'}`
      },
      {
        name: `a file among the first ${SAMPLE}`,
        value: ms(median(times.slice(0, SAMPLE))),
        beside: `among the last ${SAMPLE}: ${ms(median(times.slice(-SAMPLE)))}`
      },
      {
        name: `memory at file ${SAMPLE}`,
        value: `${Math.round(early)} MB`,
        beside: `at file ${FILES}: ${Math.round(late)} MB`
      }
    ]
  })
}
