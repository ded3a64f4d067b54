/*
 * Opens the program once and puts a textarea and an editable box with the same two lines on its
 * page. Each is double-clicked at measured spots, and what is typed next replaces the selection,
 * so the text that results shows what the double click had picked.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openProgram } from '../../tests/window'

const { page } = await openProgram()
await page.evaluate(() => {
  const style =
    'position: fixed; inset: 0 auto auto 0; z-index: 9; width: 300px; font: 20px/30px serif'
  const text = 'one two\nthree'
  document.body.insertAdjacentHTML(
    'beforeend',
    `<textarea id="area" style="${style}">${text}</textarea>
    <div id="box" contenteditable="plaintext-only" style="${style}; top: 200px">${text}</div>`
  )
})

for (const id of ['area', 'box'])
  test(`a double click behind a line in the ${id} selects its last word, and between words the space`, async () => {
    const text = () =>
      page.$eval(`#${id}`, el => (el instanceof HTMLTextAreaElement ? el.value : el.textContent))
    // Lines are 30px high, so y 15 is the middle of the first one; x 250 lies far behind its two
    // short words.
    await page.click(`#${id}`, { count: 2, offset: { x: 250, y: 15 } })
    await page.keyboard.type('2')
    assert.equal(await text(), 'one 2\nthree')
    // The middle of the gap after "one": that word's width plus half a space, measured in the
    // fields' font.
    const space = await page.evaluate(() => {
      const canvas = document.createElement('canvas').getContext('2d')!
      canvas.font = '20px serif'
      return canvas.measureText('one').width + canvas.measureText(' ').width / 2
    })
    const { x, y } = await page.$eval(`#${id}`, el => {
      const { paddingLeft, paddingTop, borderLeftWidth } = getComputedStyle(el)
      const [left, top, edge] = [paddingLeft, paddingTop, borderLeftWidth].map(Number.parseFloat)
      return { x: left! + edge!, y: top! + edge! }
    })
    await page.click(`#${id}`, { count: 2, offset: { x: x + space, y: y + 15 } })
    await page.keyboard.type('-')
    assert.equal(await text(), 'one-2\nthree')
  })
