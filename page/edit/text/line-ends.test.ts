// The lines in the open editor, against those of the page before and after the edit.
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { drawnPdf } from '../../../tests/drawn-page'
import { openProgram } from '../../../tests/window'

const folder = mkdtempSync(join(tmpdir(), 'vellumora-lines-'))
after(() => rmSync(folder, { recursive: true, force: true }))
const file = join(folder, 'a.pdf')
// Narrow spaces: a browser would break the first line one word earlier.
const LINES = [
  'a line of many little words as it is set so close',
  'another long line that is set with usual spaces',
  'and the last'
]
const content = `BT /F1 10 Tf 12 TL 20 250 Td -1.2 Tw (${LINES[0]}) Tj 0 Tw (${LINES[1]})' (${LINES[2]})' ET`
writeFileSync(file, await drawnPdf({ content }))
const { page } = await openProgram([file])
await page.waitForSelector('.page:not([data-blank])')

const EDITOR = '.text-edit-box'

async function clickWord(button: 'left' | 'right', count: number): Promise<void> {
  const box = (await (await page.$('.page'))!.boundingBox())!
  const scale = box.width / 400
  await page.mouse.click(box.x + 30 * scale, box.y + 47 * scale, { button, count })
}

/** The lines as they show, each from the first to the last of its words. */
const linesInEditor = () =>
  page.$eval(EDITOR, editor => {
    const lines: string[] = []
    const walker = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT)
    for (let bottom = 0; walker.nextNode(); ) {
      const node = walker.currentNode as Text
      for (const { index, 0: word } of node.data.matchAll(/\S+/g)) {
        const range = new Range()
        range.setStart(node, index)
        range.setEnd(node, index + word.length)
        const box = range.getBoundingClientRect()
        if (box.top > bottom - 3) lines.push(word)
        else lines[lines.length - 1] += ` ${word}`
        bottom = box.bottom
      }
    }
    return lines
  })
const linesOnPage = () =>
  page.evaluate(async () => {
    const doc = window.__vellumora.doc!
    const lines = new Map<number, string>()
    for (const { text = '', base } of await doc.engine.call('objects', doc.id, 0))
      lines.set(Math.round(base![1]), (lines.get(Math.round(base![1])) ?? '') + text)
    // A space may be a gap between two objects.
    return [...lines.values()].map(line => line.replace(/\s/g, ''))
  })

test('the editor shows the lines of the page, and the page gets those of the editor', async () => {
  await page.evaluate("window.__vellumoraCmds.run('edit-content')")
  await page.waitForSelector('.edit-outlines .block')
  await clickWord('left', 2)
  await page.waitForSelector(`${EDITOR}:focus`)
  assert.deepEqual(await linesInEditor(), LINES)
  // At the end of a line that flows on, typing goes on with its last word, also after a click there.
  await page.keyboard.press('Home')
  await page.keyboard.press('End')
  await page.keyboard.type('r')
  const { x, y, width, height } = (await (await page.$(EDITOR))!.boundingBox())!
  await page.mouse.click(x + width - 3, y + height / 2)
  await page.keyboard.type('!')
  assert.deepEqual(await linesInEditor(), [`${LINES[0]}r`, `${LINES[1]}!`, LINES[2]])
  await page.keyboard.press('Backspace')
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('End')
  await page.keyboard.press('Backspace')
  await page.keyboard.press('Home')
  await page.keyboard.type('recieve')
  // A tab neither leaves the editor nor ends the edit.
  await page.keyboard.press('Tab')
  await page.waitForFunction(
    editor => document.querySelector(`${editor}:focus`)?.textContent?.startsWith('recieve a line'),
    {},
    EDITOR
  )
  await page.waitForFunction(() => window.velm.spellWrong('recieve'))
  await clickWord('right', 1)
  await (await page.waitForSelector('.menu ::-p-text(receive)'))!.click()
  await page.waitForFunction(
    editor => document.querySelector(editor)?.textContent?.startsWith('receive a line'),
    {},
    EDITOR
  )
  // The engine says where the longer text breaks.
  const asTyped = `receive ${LINES[0]}`
  const late = AbortSignal.timeout(30_000)
  let seen = await linesInEditor()
  for (let last = ''; seen[0] === asTyped || last !== seen.join(); seen = await linesInEditor()) {
    late.throwIfAborted()
    last = seen.join()
    await page.evaluate(() =>
      window.__vellumora.doc!.engine.call('info', window.__vellumora.doc!.id)
    )
  }
  await page.keyboard.down('Control')
  await page.keyboard.press('Enter')
  await page.keyboard.up('Control')
  await page.waitForSelector(EDITOR, { hidden: true })
  assert.deepEqual(
    await linesOnPage(),
    seen.map(line => line.replaceAll(' ', ''))
  )
})
