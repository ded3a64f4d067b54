// What people do all day: opening, searching, undoing, filling in, saving.
import { copyFileSync } from 'node:fs'
import { join } from 'node:path'
import * as inPage from './in-page'
import { type Bench, type Figure, median, ms } from './kit'

/**
 * Opens and closes a copy of the bench file five times in one running window, then opens it once
 * more for the work that `inPage.everydayWork` times. Each row becomes the median of its times.
 * The copy keeps the original unchanged.
 */
export async function everyday(bench: Bench): Promise<Figure[]> {
  const file = join(bench.folder, 'everyday.pdf')
  copyFileSync(await bench.file(), file)
  return bench.withProgram(null, async ({ page }) => {
    await page.evaluate(inPage.definePresented)
    const opened: number[] = []
    for (let run = 0; run < 5; run++) opened.push(await page.evaluate(inPage.openAndClose, file))
    // This document stays open, because the work below needs one.
    await page.evaluate(async path => void (await window.__vellumora.openPath(path)), file)
    const rows = [
      { name: 'Opening in a running window to a sharp page', times: opened },
      ...(await page.evaluate(inPage.everydayWork))
    ]
    return rows.map(({ name, times }) => ({ name, value: ms(median(times)) }))
  })
}
