// Text recognition of a scanned page beside the native tesseract, and how the window fares meanwhile.
import { spawnSync } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import { type Bench, type Figure, ms, withCorpus } from './kit'

/**
 * Recognizes a page twice in the program, with the native tools timed in between, then starts a
 * third run that is watched while scrolling and cancelled. `recognition` undoes its result, so the
 * next run finds the document as it was. The third run must have reported progress before the
 * frames are measured, and it has to be still going when Cancel is clicked.
 */
export function ocr(bench: Bench): Promise<Figure[]> {
  return withCorpus('scans/ccitt.pdf', file =>
    bench.withProgram(file, async ({ page }) => {
      const first = await recognition(page)
      const native = nativeMs(bench, file)
      const next = await recognition(page)
      const beside = (time: number) =>
        native
          ? `${(time / native).toFixed(1)} times tesseract's ${ms(native)}`
          : 'tesseract is not installed'
      await start(page)
      await page.waitForFunction('__vellumora.busy?.done > 0')
      const longestFrame = await page.evaluate(longestFrameOfASecond)
      const asked = performance.now()
      await page.click('.busy button')
      await page.waitForFunction('!__vellumora.busy')
      return [
        { name: 'recognizing the first page', value: ms(first), beside: beside(first) },
        { name: 'recognizing a further page', value: ms(next), beside: beside(next) },
        { name: '  longest frame while scrolling', value: ms(longestFrame) },
        { name: '  Cancel', value: ms(performance.now() - asked) }
      ]
    })
  )
}

/** Answers when the dialog's main button was pressed. */
async function start(page: Page): Promise<number> {
  // Emptied so that the "ok" of an earlier run can't end the wait in `recognition` at once.
  await page.evaluate(`__vellumora.toasts = []; void __vellumoraCmds.run('ocr')`)
  const button = await page.waitForSelector('.modal .button-main')
  // As long as a user looks at the dialog.
  await wait(1000)
  // Taken after the pause, so the second spent on the dialog isn't counted.
  const started = performance.now()
  await button!.click()
  return started
}

async function recognition(page: Page): Promise<number> {
  const started = await start(page)
  const isDone = '__vellumora.toasts.some(toast => toast.kind === "ok")'
  await page.waitForFunction(isDone, { polling: 50 })
  // Read before the undo, which is not part of the figure. The 50 ms polling can add about that
  // much.
  const time = performance.now() - started
  await page.evaluate('__vellumora.doc.undo()')
  return time
}

/**
 * Runs inside the page, so it uses nothing from outside its body. Each `frame()` gives the
 * browser's timestamp of that frame; scrolling by 10 pixels makes every one have something to
 * draw. A frame that starts before `end` is counted in full, so a block of 3 seconds shows as 3000
 * ms.
 */
async function longestFrameOfASecond(): Promise<number> {
  const frame = () => new Promise(requestAnimationFrame)
  let last = await frame()
  let longest = 0
  for (const end = last + 1000; last < end; ) {
    document.querySelector('.viewer')!.scrollBy(0, 10)
    const now = await frame()
    longest = Math.max(longest, now - last)
    last = now
  }
  return longest
}

/** On one thread, like ours, and with the page drawn already. Null without the programs. */
function nativeMs({ folder }: Bench, file: string): number | null {
  const options = { cwd: folder, env: { ...process.env, OMP_THREAD_LIMIT: '1' } }
  spawnSync('pdftoppm', ['-r', '300', '-png', '-singlefile', file, 'page'], options)
  const started = performance.now()
  const { status } = spawnSync('tesseract', ['page.png', 'page'], options)
  // `spawnSync` doesn't throw for a missing program but leaves `status` null, so that case and a
  // failed run both give null.
  return status === 0 ? performance.now() - started : null
}
