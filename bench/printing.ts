// Preparing sheets for the printer, beside pdftoppm's time for the same pictures; and its memory.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Program } from '../tests/program'
import { type Bench, type Figure, ms, withCorpus } from './kit'
import { childrenMs, HAS_PROC, privateMemoryMb, processorMs } from './processes'

const TIMED_PAGES = 20

/** Prints the first pages at 300 dpi, up to the moment when the host would be asked to send them. */
async function print(program: Program, count: number, sample = () => {}): Promise<number> {
  const { page } = program
  await page.evaluate(`window.__velmTest = { print: async () => ({ ok: true, reason: '' }) }`)
  await page.evaluate(`void __vellumoraCmds.run('print')`)
  await page.waitForSelector('.print canvas:not([hidden])')
  await page.select('select[aria-label="Pages"]', 'range')
  await page.locator('input[aria-label="Which pages"]').fill(`1-${count}`, { typingThreshold: 0 })
  await page.waitForSelector(`::-p-text(${count} pages on)`)
  const started = performance.now()
  await page.click('.modal .button-main')
  await page.waitForFunction('__vellumora.busy', { polling: 10 })
  while (await page.evaluate('!!__vellumora.busy')) {
    sample()
    await wait(100)
  }
  if (await page.$('.print')) throw new Error('Printing failed.')
  return performance.now() - started
}

function timed(bench: Bench, name: string): Promise<Figure[]> {
  return withCorpus(name, file =>
    bench.withProgram(file, async program => {
      const before = processorMs(program).all
      const whole = await print(program, TIMED_PAGES)
      const used = processorMs(program).all - before
      const [started, peerBefore] = [performance.now(), childrenMs()]
      const args = [
        '-r',
        '300',
        '-png',
        '-l',
        String(TIMED_PAGES),
        file,
        join(bench.folder, 'peer')
      ]
      const hasPeer = spawnSync('pdftoppm', args).status === 0
      const peer = (time: number) => (hasPeer ? `pdftoppm -r 300 -png ${ms(time)}` : 'no pdftoppm')
      return [
        {
          name: `${TIMED_PAGES} sheets of ${name}`,
          value: ms(whole),
          beside: peer(performance.now() - started)
        },
        { name: '  processor time', value: ms(used), beside: peer(childrenMs() - peerBefore) }
      ]
    })
  )
}

async function memory(bench: Bench, count: number): Promise<Figure> {
  return bench.withProgram(await bench.file(), async program => {
    let most = 0
    await print(program, count, () => {
      most = Math.max(most, privateMemoryMb(program))
    })
    return { name: `most memory while printing ${count} pages`, value: `${Math.round(most)} MB` }
  })
}

export async function printing(bench: Bench): Promise<Figure[]> {
  if (!HAS_PROC) return [{ name: 'printing', value: 'skipped', beside: 'measured on Linux only' }]
  return [
    ...(await timed(bench, 'long/R-exts.pdf')),
    await memory(bench, 20),
    await memory(bench, 500)
  ]
}
