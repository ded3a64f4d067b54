// The bookmarks pane in the real window.
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { makePdf } from '../../../tests/pdf'
import { fileOf } from '../../../tests/raw-pdf'
import { openProgram } from '../../../tests/window'

const folder = mkdtempSync(join(tmpdir(), 'vellumora-bookmarks-'))
after(() => rmSync(folder, { recursive: true, force: true }))
const file = join(folder, 'a.pdf')
writeFileSync(file, await makePdf([{ text: ['One'] }, { text: ['Two'] }, { text: ['Three'] }]))
/**
 * One window serves all the tests, and their order matters: the last one works on the document
 * that the second one opened and changed.
 */
const { page } = await openProgram([file])
await page.waitForSelector('.page:not([data-blank])')

/** The tree as the file has it: "A(b) C". */
const tree = () =>
  page.evaluate(async () => {
    // This function runs in the page, so its helper is defined inside it. It asks the engine, not
    // the drawn rows, so the asserts see what was written.
    const doc = window.__vellumora.doc!
    type Node = { title: string; children?: Node[] }
    const text = (nodes: Node[] = []): string =>
      nodes
        .map(({ title, children }) => title + (children?.length ? `(${text(children)})` : ''))
        .join(' ')
    return text(await doc.inTurn(() => doc.engine.call('bookmarks', doc.id)))
  })
const row = (title: string) => page.waitForSelector(`.bookmark[title="${title}"]`)
/**
 * The new name is typed without clearing the field, so the old text has to be selected when the
 * field gets the focus. Rows are found by title, so each new "Page 1" is renamed before the next
 * one is added.
 */
async function rename(from: string, to: string): Promise<void> {
  await (await row(from))!.click()
  await page.keyboard.press('F2')
  await page.waitForSelector('.bookmark-field:focus')
  await page.keyboard.type(to)
  await page.keyboard.press('Enter')
  await row(to)
}
/**
 * `part` is how far down the target row the drop lands, from 0 at its top to 1 at its bottom.
 */
async function drag(from: string, to: string, part: number): Promise<void> {
  const [a, b] = await Promise.all([from, to].map(async title => (await row(title))!.boundingBox()))
  await page.mouse.move(a!.x + 60, a!.y + a!.height / 2)
  await page.mouse.down()
  await page.mouse.move(b!.x + 70, b!.y + part * b!.height, { steps: 4 })
  await page.mouse.up()
}

test('bookmarks are added, named, moved and removed, each in a step of its own', async () => {
  await page.evaluate("window.__vellumoraCmds.run('pane-bookmarks')")
  await (await page.waitForSelector('::-p-text(Add one for this page)'))!.click()
  await rename('Page 1', 'A')
  const add = (await page.$('[aria-label^="Add a bookmark"]'))!
  for (const title of ['B', 'C']) {
    await add.click()
    await rename('Page 1', title)
  }
  assert.equal(await tree(), 'A B C')

  await drag('A', 'C', 0.2)
  assert.equal(await tree(), 'B A C')
  // The drop at 0.2 put A before its target; at 0.8 of B, C becomes B's child.
  await drag('C', 'B', 0.8)
  assert.equal(await tree(), 'B(C) A')

  await (await row('C'))!.click()
  // The second press comes before the first deletion was written.
  await page.keyboard.press('Delete')
  await (await row('A'))!.click()
  await page.keyboard.press('Delete')
  assert.equal(await tree(), 'B')
  // Each undo brings back one deletion, the last one first: A, then C inside B.
  await page.evaluate("window.__vellumoraCmds.run('undo')")
  await row('A')
  await page.evaluate("window.__vellumoraCmds.run('undo')")
  await row('C')
  assert.equal(await tree(), 'B(C) A')
})

test('an outline of a thousand levels is shown to its end and can be changed', async () => {
  // The numbers follow the order of the objects below: 4 is the outline's root and level i is
  // object i + 5. So L0 is 5, with parent 4 and child 6, and L999 is 1004, with no child.
  const levels = Array.from({ length: 1000 }, (_, i) => {
    const child = `${i + 6} 0 R`
    const below = i < 999 ? `/First ${child}/Last ${child}/Count 1` : ''
    return `<</Title(L${i})/Parent ${i + 4} 0 R/Dest[3 0 R/Fit]${below}>>`
  })
  const deep = join(folder, 'deep.pdf')
  writeFileSync(
    deep,
    fileOf([
      '<</Type/Catalog/Pages 2 0 R/Outlines 4 0 R>>',
      '<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 200 200]>>',
      '<</Type/Page/Parent 2 0 R>>',
      '<</First 5 0 R/Last 5 0 R/Count 1>>',
      ...levels
    ])
  )
  await page.evaluate(path => window.__vellumora.openPath(path).then(() => {}), deep)
  await (await row('L0'))!.click()
  await page.locator('::-p-aria([name="Expand all"][role="button"])').click()
  await page.focus('.bookmarks')
  await page.keyboard.press('End')
  await rename('L999', 'Last')
  // In this notation brackets hold children and a space parts siblings. So the pattern expects the
  // first levels nested, but L998 and its former child side by side at the end.
  assert.match(await tree(), /^L0\(L1\(.* L998 Last\)+$/)
})

test('bookmarks that could not be read can not be changed', async () => {
  await page.evaluate(() => {
    const doc = window.__vellumora.doc!
    const { call } = doc.engine
    // Only the reading of bookmarks fails; other calls go on to the old function, with the engine
    // as its `this`.
    doc.engine.call = ((op: string, ...args: unknown[]) =>
      op === 'bookmarks'
        ? Promise.reject(new Error('Broken.'))
        : Reflect.apply(call, doc.engine, [op, ...args])) as typeof call
    // The rename in the test before left this step. With it gone, the outline's state differs from
    // the one last read, so refresh reads again.
    doc.undoStack.pop()
    doc.touch()
  })
  await page.waitForSelector('.pane-empty[role="alert"]')
  assert.ok(await page.$('[aria-label^="Add a bookmark"]:disabled'))
})
