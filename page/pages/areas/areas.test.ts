/*
 * Drives the table tool as a person would: a test drags a box over a laid-out page, looks at the
 * menu that opens and runs its entries by position. The bridge of the test host is partly
 * replaced, so that copies land in a variable and saved files in the host's map, where the tests
 * read them back. App, host and last copy are shared by the tests, and a menu that one test opened
 * is still set when the next begins.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { drag, settle } from '../../../tests/gestures'
import { type Placed, placedPdf } from '../../../tests/laid-out'
import { startPage } from '../../../tests/page'
import { app } from '../../core/app'
import { setTool } from '../../viewer/tools/tools'
import './commands'

const host = startPage()
await app.init()
let copied: { text?: string; html?: string } = {}
host.bridge.writeClipboard = async content => {
  copied = content as typeof copied
  return true
}
// Accepts the proposed path as it is, so the names of saved files show which names were proposed.
host.bridge.saveDialog = async ({ defaultPath = '' }) => defaultPath

async function open(name: string, placed: Placed[]) {
  host.files.set(`/docs/${name}`, await placedPdf([placed]))
  await app.openPath(`/docs/${name}`)
  return app.doc!
}
const labels = () => (app.menu?.items ?? []).map(({ label }) => label)
const choose = async (at: number) => {
  await app.menu!.items[at].run!()
}

const TABLE: Placed[] = [
  ['Fruit', 100, 100],
  ['Stock & more', 300, 100],
  ['Apples', 100, 114],
  ['=1+2', 300, 114],
  ['Below', 100, 300]
]

test('a dragged table is copied for both kinds of programs, and saved', async () => {
  const doc = await open('a.pdf', TABLE)
  setTool('table')
  // This box is 40 high but just 9 wide, below the least width of 10, so it is taken for a slip
  // and no menu opens.
  await drag(doc, [
    [90, 80],
    [99, 120]
  ])
  assert.equal(app.menu, null)
  await drag(doc, [
    [90, 80],
    [400, 130]
  ])
  assert.deepEqual(labels(), ['Copy table (2 rows × 2 columns)', 'Save as Excel…', 'Save as CSV…'])
  await choose(0)
  // The cell that starts with an equals sign gets an apostrophe in front, so that a spreadsheet
  // takes it as text and not as a formula. The word at y 300 lies outside the box and is missing.
  assert.equal(copied.text, "Fruit\tStock & more\r\nApples\t'=1+2")
  assert.match(copied.html!, /<tr><td>Fruit<\/td><td>Stock &amp; more<\/td><\/tr>/)
  await choose(2)
  await choose(1)
  assert.match(
    new TextDecoder().decode(host.files.get('/docs/a table.csv')),
    /Fruit,Stock & more\r\n/
  )
  assert.ok(host.files.has('/docs/a table.xlsx'))
  // Neither the drag nor the menu entries put the tool away, so another table can be selected
  // straight after.
  assert.equal(app.ui.tool, 'table')
})

test('a table that lies on its side is read as it would be upright', async () => {
  // The same table after a quarter turn counter-clockwise of the sheet's content.
  const turned = TABLE.map(([text, x, y]): Placed => [text, y, 700 - x, { turn: 90 }])
  const doc = await open('turned.pdf', turned)
  // Removes the menu left by the test before, so that the entry chosen below can come from this
  // drag alone.
  app.menu = null
  setTool('table')
  // Each place x, y has become y, 700 - x: Fruit is at 100, 600, the cell to its right at 100, 400
  // and Apples at 114, 600. The box is therefore narrow and tall.
  await drag(doc, [
    [80, 300],
    [130, 610]
  ])
  await choose(0)
  assert.equal(copied.text, "Fruit\tStock & more\r\nApples\t'=1+2")
})

test('what goes wrong while saving is shown', async () => {
  const doc = await open('b.pdf', TABLE)
  setTool('table')
  await drag(doc, [
    [90, 80],
    [400, 130]
  ])
  const { writeFile } = host.bridge
  host.bridge.writeFile = async () => {
    throw new Error('The disk is full.')
  }
  host.expectError(/The disk is full/)
  await choose(2)
  await settle(doc)
  // Put back before the check, so that a failed check does not leave the broken writer in place.
  host.bridge.writeFile = writeFile
  assert.deepEqual(
    app.toasts.filter(({ kind }) => kind === 'error').map(({ text }) => text),
    ['The disk is full.']
  )
})
