// The edit tool and its editor in the real window.
import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import type { KeyInput } from 'puppeteer-core'
import { judge, needs } from '../../../tests/judges'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'

const folder = mkdtempSync(join(tmpdir(), 'vellumora-editing-'))
after(() => rmSync(folder, { recursive: true, force: true }))
const file = join(folder, 'a.pdf')
writeFileSync(file, await makePdf([{ text: ['Hello world'], size: [400, 200] }]))
const { page, userData, expectError } = await openProgram([file])
await page.waitForSelector('.page:not([data-blank])')

const EDITOR = '.text-edit-box'

async function press(keys: string): Promise<void> {
  const all = keys.split('+') as KeyInput[]
  for (const key of all) await page.keyboard.down(key)
  for (const key of all.reverse()) await page.keyboard.up(key)
}
async function click(x: number, y: number, count = 1): Promise<void> {
  const box = (await (await page.$('.page'))!.boundingBox())!
  await page.mouse.click(box.x + (x * box.width) / 400, box.y + (y * box.width) / 400, { count })
}
async function openEditor(): Promise<void> {
  await page.waitForSelector('.edit-outlines rect')
  await click(120, 68, 2)
  await page.waitForSelector(`${EDITOR}:focus`)
  await press('End')
}
const closed = () => page.waitForSelector(EDITOR, { hidden: true })
const steps = () => page.evaluate(() => window.__vellumora.doc!.undoStack.map(step => step.label))
const objects = () =>
  page.evaluate(() => {
    const doc = window.__vellumora.doc!
    return doc.engine.call('objects', doc.id, 0)
  })
/** Whether the page's thumbnail shows its latest content. */
const hasFreshThumb = () => {
  const { thumbs, pageVer } = window.__vellumora.doc!
  return Math.floor(thumbs.get(0)!.ver / 100_000) === pageVer[0]
}
const shown = async () => (await objects()).filter(one => one.active).map(one => one.text)

test('Escape, and finishing without a change, leave no undo step', async () => {
  await press('Control+e')
  for (const [typed, key] of [
    ['!', 'Escape'],
    ['', 'Control+Enter']
  ]) {
    await openEditor()
    await page.keyboard.type(typed)
    await press(key)
    await closed()
    assert.deepEqual([await steps(), await shown()], [[], ['Hello world']])
  }
})

test('keys that follow the double click at once go into the text', async () => {
  await page.waitForSelector('.edit-outlines rect')
  await click(120, 68, 2)
  await page.keyboard.type('vh')
  await page.waitForSelector(`${EDITOR}:focus`)
  await press('Control+Enter')
  await closed()
  assert.equal((await shown()).join().replace('vh', ''), 'Hello world')
  assert.equal((await shown()).join().length, 'Hello worldvh'.length)
  await press('Control+z')
  await page.waitForFunction(() => !window.__vellumora.doc!.canUndo)
})

test('the words behind a lowered figure are as large as the text', async () => {
  await openEditor()
  await press('Control+=')
  await page.keyboard.type('1 more words')
  await press('Control+Enter')
  await closed()
  const sizes = new Map((await objects()).map(({ text, size }) => [text?.trim(), size]))
  assert.ok(sizes.get('1')! < sizes.get('Hello world')!)
  assert.equal(sizes.get('more words'), sizes.get('Hello world'))
  await press('Control+z')
  await page.waitForFunction(() => !window.__vellumora.doc!.canUndo)
})

test('what Escape threw away can be kept after all', async () => {
  await openEditor()
  await page.keyboard.type('!')
  await press('Escape')
  await closed()
  await page.locator('::-p-text(Keep it)').click()
  await page.waitForFunction(() => window.__vellumora.doc!.canUndo)
  assert.deepEqual([await steps(), await shown()], [['Edit text'], ['Hello world!']])
  await press('Control+z')
  await page.waitForFunction(() => !window.__vellumora.doc!.canUndo)
})

test(
  'an edit that fails stays open with its typing, and saving takes it in',
  needs('pdftotext'),
  async () => {
    await openEditor()
    await page.keyboard.type(' again')
    expectError(/No font on this computer can write/)
    await page.keyboard.sendCharacter('\u{10ff00}')
    await press('Control+Enter')
    await page.waitForFunction(() => window.__vellumora.toasts.some(({ kind }) => kind === 'error'))
    assert.deepEqual([await steps(), await shown()], [[], []])
    await press('Backspace')
    await press('Control+s')
    await page.waitForFunction(() =>
      window.__vellumora.toasts.some(({ text }) => text.startsWith('Saved'))
    )
    assert.equal(judge('pdftotext', readFileSync(file), '-').trim(), 'Hello world again')
    // The editor is still open. Ending it changes nothing more.
    assert.deepEqual([await steps(), await shown()], [[], []])
    await press('Control+Enter')
    await closed()
    assert.deepEqual([await steps(), await shown()], [['Edit text'], ['Hello world again']])
    assert.equal(await page.evaluate(() => window.__vellumora.doc!.dirty), false)
  }
)

test(
  'a recovery copy has the typing of the open editor, until Escape',
  needs('pdftotext'),
  async () => {
    const recovery = join(userData, 'recovery')
    await openEditor()
    await page.keyboard.type(' and on')
    await page.evaluate('window.__vellumoraMods.recovery.keepWork()')
    const copy = join(recovery, readdirSync(recovery).find(name => name.endsWith('.pdf'))!)
    assert.equal(judge('pdftotext', readFileSync(copy), '-').trim(), 'Hello world again and on')
    assert.deepEqual(await shown(), [])
    // It keeps the text that is hidden behind the editor.
    assert.equal(await page.evaluate(hasFreshThumb), false)
    await press('Escape')
    await page.waitForFunction(hasFreshThumb)
    await page.waitForFunction(() => window.__vellumora.doc!.recoverVer === undefined)
    assert.deepEqual(await shown(), ['Hello world again'])
  }
)

test('a file that forbids changes says so before anything is typed', async () => {
  const protect = (encrypted: boolean) =>
    page.evaluate(encrypted => {
      Object.assign(window.__vellumora.doc!.info!, {
        encrypted,
        ownerUnlocked: false,
        permissions: 0
      })
    }, encrypted)
  await protect(true)
  await page.waitForSelector('.edit-outlines .block')
  await click(120, 68, 2)
  await page.waitForFunction(() =>
    window.__vellumora.toasts.some(({ text }) => text.includes('do not allow changing it'))
  )
  assert.equal(await page.$(EDITOR), null)
  await protect(false)
  await press('Escape')
})

test('quick arrow keys all move the selection, and after an undo it names nothing', async () => {
  await page.waitForSelector('.edit-outlines .block')
  await click(90, 68)
  for (let i = 0; i < 3; i++) await press('Shift+ArrowRight')
  await page.waitForFunction(() => window.__vellumora.doc!.undoStack.length === 4)
  assert.deepEqual((await objects())[0].base, [102, 72])
  await page.waitForSelector('.edit-outlines .chosen')
  await press('Control+z')
  await page.waitForSelector('.edit-outlines .block')
  await press('Delete')
  assert.deepEqual(await shown(), ['Hello world again'])
})

test('the Undo button takes back the typing, not the change before it', async () => {
  await openEditor()
  await page.keyboard.type('!')
  const before = await steps()
  await page.click('button[aria-label^="Undo"]')
  await closed()
  await page.waitForFunction(() => window.__vellumora.doc!.redoLabel === 'Edit text')
  assert.deepEqual([await steps(), await shown()], [before, ['Hello world again']])
})

test('new text takes lists and looks, and the bar does not end the edit', async () => {
  await page.evaluate("window.__vellumoraCmds.run('edit-add-text')")
  await click(200, 15)
  await page.waitForSelector(`${EDITOR}:focus`)
  await page.keyboard.type('one')
  await (await page.waitForSelector('.edit-bar [aria-label="Numbering"]'))!.click()
  await page.keyboard.type('\ntwo\n\n')
  await press('Control+b')
  await page.keyboard.type('end')
  await click(30, 30)
  await closed()
  const added = (await objects()).slice(1).map(({ text, bold }) => [text, bold])
  assert.deepEqual(added, [
    ['1. one', false],
    ['2. two', false],
    ['end', true]
  ])
  assert.equal((await steps()).at(-1), 'Add text')
})

test('an engine that stops leaves the text of the open editor on the page, once', async () => {
  await page.evaluate("window.__vellumoraCmds.run('edit-add-text')")
  await click(300, 120)
  await page.waitForSelector(`${EDITOR}:focus`)
  await page.keyboard.type('zebra')
  await page.evaluate('window.__vellumoraMods.recovery.keepWork()')
  expectError(/It was a test/)
  const stop = async () => {
    // The change before is kept as soon as the engine has a moment for that.
    await page.waitForFunction(() => window.__vellumora.doc!.kept.isCurrent)
    await page.evaluate(() => window.__vellumora.doc!.engine.crashed('It was a test.'))
  }
  const words = async () => {
    await page.waitForSelector('::-p-text(Nothing is lost)')
    await closed()
    const text = await page.evaluate(async () =>
      (await window.__vellumora.doc!.text(0)).chars.join('')
    )
    return text.match(/zebra|Hello|giraffe/g)
  }
  await stop()
  assert.deepEqual(await words(), ['Hello', 'zebra'])

  await page.evaluate(() => {
    window.__vellumora.toasts = []
    window.__vellumora.doc!.lastRestart = 0
  })
  await press('Control+e')
  await openEditor()
  await page.keyboard.type(' giraffe')
  await stop()
  assert.deepEqual(await words(), ['Hello', 'giraffe', 'zebra'])
})
