// Enter in the lists of slides, whose bullets and numbers have looks of their own.
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { drawnPdf } from '../../../tests/drawn-page'
import { openProgram } from '../../../tests/window'

const folder = mkdtempSync(join(tmpdir(), 'vellumora-entries-'))
after(() => rmSync(folder, { recursive: true, force: true }))
const file = join(folder, 'slide.pdf')

const item = (y: number, marker: string, words: string) =>
  `${marker} BT 0 g /F1 10 Tf 40 ${y} Td (${words}) Tj ET`
const inRed = (y: number, number: number) => `BT 1 0 0 rg /F1 10 Tf 26 ${y} Td (${number}.) Tj ET`
const onBall = (y: number, number: number) =>
  `q .45 0 0 .45 26 ${y - 1} cm /Form Do Q BT 1 g /F1 7 Tf 28.5 ${y + 1} Td (${number}) Tj ET`
const content = [
  item(250, inRed(250, 1), 'Send the letters'),
  item(236, inRed(236, 2), 'Count the answers'),
  item(150, onBall(150, 1), 'Book the hall'),
  item(136, onBall(136, 2), 'Ask the choir')
].join('\n')
writeFileSync(file, await drawnPdf({ content }))
const { page } = await openProgram([file])
await page.waitForSelector('.page:not([data-blank])')
await page.evaluate("window.__vellumoraCmds.run('edit-content')")

/** What stands in each row from the left: the texts with their colours, and balls. */
const rows = () =>
  page.evaluate(async () => {
    const doc = window.__vellumora.doc!
    const rows = new Map<number, string[]>()
    const objects = await doc.engine.call('objects', doc.id, 0)
    for (const { box, text, color } of objects.sort((a, b) => a.box.x - b.box.x)) {
      const row = Math.round((box.y + box.h / 2) / 12)
      const what = text === undefined ? 'ball' : `${text.trim()}${color}`
      if (text?.trim() !== '') rows.set(row, [...(rows.get(row) ?? []), what])
    }
    return [...rows].sort(([a], [b]) => a - b).map(([, row]) => row.join(' '))
  })

/** Adds an entry with the keys, behind the one that is so far down the page. */
async function addBehind(y: number, words: string): Promise<void> {
  await page.waitForSelector('.edit-outlines .block')
  const box = (await (await page.$('.page'))!.boundingBox())!
  const scale = box.width / 400
  await page.mouse.click(box.x + 60 * scale, box.y + y * scale, { count: 2 })
  await page.waitForSelector('.text-edit-box:focus')
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  await page.keyboard.type(words)
  await page.keyboard.down('Control')
  await page.keyboard.press('Enter')
  await page.keyboard.up('Control')
  await page.waitForSelector('.text-edit-box', { hidden: true })
}

test('a new entry has the marker of its list, and the next ones count on', async () => {
  await addBehind(47, 'Buy stamps')
  await addBehind(147, 'Pay for it')
  assert.deepEqual(await rows(), [
    '1.#ff0000 Send the letters#000000',
    '2.#ff0000 Buy stamps#000000',
    '3.#ff0000 Count the answers#000000',
    'ball 1#ffffff Book the hall#000000',
    'ball 2#ffffff Pay for it#000000',
    'ball 3#ffffff Ask the choir#000000'
  ])
})
