// Exporting a long manual to Word, beside the time that pdftotext takes to lay out its text.
import { spawnSync } from 'node:child_process'
import { statSync } from 'node:fs'
import { join } from 'node:path'
import { type Bench, type Figure, ms, withCorpus } from './kit'
import { HAS_PROC, processorMs } from './processes'

/**
 * Times an export to Word, then starts a second one to see how soon Cancel ends it. `start` goes
 * through the dialog and returns the time of the click. `running` has to come before `ended`,
 * since "not busy" is also true before the work begins. `peerTime` gives a text for comparison,
 * and says so when pdftotext is absent or fails.
 */
function peerTime(file: string, folder: string): string {
  const started = performance.now()
  const { status } = spawnSync('pdftotext', ['-layout', file, join(folder, 'peer.txt')])
  return status === 0 ? `pdftotext -layout ${ms(performance.now() - started)}` : 'no pdftotext'
}

export function exporting(bench: Bench): Promise<Figure[]> {
  return withCorpus('long/R-exts.pdf', file =>
    bench.withProgram(file, async program => {
      const { page } = program
      // NaN carries through the subtraction below, so the figure doesn't show a false zero where
      // processor time can't be read.
      const used = () => (HAS_PROC ? processorMs(program).all : Number.NaN)
      const target = join(bench.folder, 'manual.docx')
      await page.evaluate(
        `window.__velmTest = { saveDialog: async () => ${JSON.stringify(target)} }`
      )
      const start = async () => {
        await page.evaluate(`void __vellumoraCmds.run('export-word')`)
        const button = await page.waitForSelector('.modal .button-main:enabled')
        await button!.click()
        return performance.now()
      }
      const ended = () => page.waitForFunction('!__vellumora.busy', { polling: 10, timeout: 0 })
      const running = () => page.waitForFunction('__vellumora.busy?.done > 5', { polling: 10 })

      // A blocked thread delays the timer, so the gap between two ticks shows the pause: 80 ms of
      // blocking gives a gap of at least 80. `last` also moves on while nothing is busy, which
      // keeps idle time out of the result.
      await page.evaluate(`{
        let last = performance.now()
        window.longestPause = 0
        setInterval(() => {
          if (__vellumora.busy) longestPause = Math.max(longestPause, performance.now() - last)
          last = performance.now()
        }, 5)
      }`)
      const before = used()
      const started = await start()
      await running()
      await ended()
      const whole = performance.now() - started
      const processor = used() - before
      // Read before the second export, whose pauses would otherwise count too. The same goes for
      // the file's size, as both exports get the same target.
      const pause = (await page.evaluate('longestPause')) as number
      const kilobytes = Math.round(statSync(target).size / 1000)

      await start()
      await running()
      const cancelled = performance.now()
      await page.evaluate('__vellumora.busy.cancel()')
      await ended()
      const cancelling = performance.now() - cancelled
      return [
        {
          name: `R-exts.pdf to DOCX (${kilobytes} kB)`,
          value: ms(whole),
          beside: peerTime(file, bench.folder)
        },
        { name: 'processor time of all threads', value: ms(processor) },
        { name: "the window's longest pause meanwhile", value: ms(pause) },
        { name: 'Cancel takes effect after', value: ms(cancelling) }
      ]
    })
  )
}
