// Typing answer after answer into a large form.
import { type Bench, type Figure, median, ms, percentile, withCorpus } from './kit'

/**
 * Fills in a form field by field and times two results of pressing Tab: the cursor leaving the
 * field, and the answer reaching the undo stack. `filling` opens the first field, then calls
 * `answerAndMoveOn` in the page for each answer. Each call relies on the focus that the last one
 * left behind.
 */
const ANSWERS = 30

/** Runs in the page: types an answer, presses Tab, and times what follows. */
async function answerAndMoveOn(text: string) {
  const { doc } = (window as unknown as { __vellumora: { doc: { undoStack: unknown[] } } })
    .__vellumora
  const control = document.activeElement as HTMLInputElement
  // Null tells the caller that the focus is in no field, and its loop then ends with fewer than
  // `ANSWERS` times.
  if (!control.matches('.field-control')) return null
  const steps = doc.undoStack.length
  document.execCommand('insertText', false, text)
  // Lets the page deal with the typed text first, so that the clock covers only what Tab sets off.
  await new Promise(requestAnimationFrame)
  const begun = performance.now()
  const until = async (isSo: () => unknown) => {
    while (!isSo()) await new Promise(resolve => setTimeout(resolve))
    return performance.now() - begun
  }
  control.dispatchEvent(new KeyboardEvent('keydown', { key: 'Tab', bubbles: true }))
  const cursorMs = await until(() => document.activeElement !== control)
  // Counts from the same start as `cursorMs` but is awaited after it, so it can't be the smaller
  // of the two.
  const storedMs = await until(() => doc.undoStack.length > steps)
  // Not timed: it lets closing editors go before the next answer is typed.
  await until(() => !document.querySelector('.field-editor:not([data-open])'))
  return { cursorMs, storedMs }
}

export function filling(bench: Bench): Promise<Figure[]> {
  return withCorpus('forms/with_combed_fields.pdf', path =>
    bench.withProgram(path, async ({ page }) => {
      await page.locator('.page-field-text').click()
      await page.waitForSelector('.field-control')
      const times = []
      for (let n = 0; n < ANSWERS; n++) {
        const time = await page.evaluate(answerAndMoveOn, String(n + 1))
        if (!time) break
        times.push(time)
      }
      const row = (name: string, all: number[]) => {
        return {
          name,
          value: ms(median(all)),
          beside: `slowest of ${all.length}: ${ms(percentile(all, 1))}`
        }
      }
      return [
        row(
          'Tab until the next field has the cursor',
          times.map(time => time.cursorMs)
        ),
        row(
          'Tab until the answer is in the document',
          times.map(time => time.storedMs)
        )
      ]
    })
  )
}
