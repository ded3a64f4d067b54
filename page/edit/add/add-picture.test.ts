// Placing pictures, and what their menu does, in the real window.
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { makePdf } from '../../../tests/pdf'
import { makePng } from '../../../tests/picture-files'
import { openProgram } from '../../../tests/window'

/**
 * All the tests below share this folder, one file and one window, so they build on each other's
 * undo steps and have to run in this order.
 */
const folder = mkdtempSync(join(tmpdir(), 'vellumora-pictures-'))
after(() => rmSync(folder, { recursive: true, force: true }))
const [file, picture] = [join(folder, 'a.pdf'), join(folder, 'a.png')]
writeFileSync(file, await makePdf([{ size: [600, 300] }]))
// Four times as wide as high, so a placed picture's height should be a quarter of its width.
writeFileSync(
  picture,
  makePng(800, 200, () => [0, 0, 255, 255])
)
const { page } = await openProgram([file])
await page.waitForSelector('.page:not([data-blank])')
const path = JSON.stringify(picture)
// The script is passed as text, so the path goes in as a JSON literal, which keeps backslashes and
// quotes in it intact.
await page.evaluate(
  `window.__velmTest = { openDialog: async () => [${path}], pathForFile: async () => ${path} }`
)

/** The page moves when the bar of a tool comes or goes. */
async function restingBox() {
  // Returns once two measurements in a row, two animation frames apart, agree. A single one could
  // be taken while the page is still moving, and the click would miss its point.
  for (let last = ''; ; ) {
    const box = (await (await page.$('.page'))!.boundingBox())!
    if (JSON.stringify(box) === last) return box
    last = JSON.stringify(box)
    await page.evaluate(
      () => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))
    )
  }
}

/**
 * Turns a point of the 600 by 300 page into window pixels. Both axes use the width's scale,
 * because the page isn't stretched.
 */
async function at(x: number, y: number): Promise<[number, number]> {
  const box = await restingBox()
  return [box.x + (x * box.width) / 600, box.y + (y * box.width) / 600]
}

/** Waits for that many undo steps, and compares the newest object's box. */
async function assertPlaced(steps: number, wanted: number[]): Promise<void> {
  // The count must match exactly, so each test passes the total of steps so far, not just its own.
  await page.waitForFunction(n => window.__vellumora.doc!.undoStack.length === n, {}, steps)
  const box = await page.evaluate(async () => {
    const doc = window.__vellumora.doc!
    return Object.values((await doc.engine.call('objects', doc.id, 0)).at(-1)!.box)
  })
  assert.ok(
    box.every((value, i) => Math.abs(value - wanted[i]) < 2),
    String(box)
  )
}

async function startTool(): Promise<void> {
  await page.evaluate(`__vellumoraMods.run('edit-add-image')`)
  await page.waitForSelector('.tool-cross')
}

test('a clicked picture takes 60% of the width and stays on the page', async () => {
  await startTool()
  // 60% of 600 is 360, so the height is 90. Centred on x = 590 the picture would start at 410; it
  // is moved back to 600 − 360 = 240. Its top is 100 − 45 = 55.
  await page.mouse.click(...(await at(590, 100)))
  await assertPlaced(1, [240, 55, 360, 90])
})

test('a dropped picture takes half the width', async () => {
  await page.evaluate(
    ([clientX, clientY]) => {
      const dataTransfer = new DataTransfer()
      dataTransfer.items.add(new File([], 'a.png'))
      const drop = new DragEvent('drop', { clientX, clientY, dataTransfer, bubbles: true })
      document.querySelector('.page')!.dispatchEvent(drop)
    },
    await at(300, 200)
  )
  // Half of 600 is 300 wide and 75 high, centred on (300, 200): 300 − 150 = 150 and 200 − 37.5 =
  // 162.5.
  await assertPlaced(2, [150, 162.5, 300, 75])
})

test('a picture is fitted into a dragged box, and its menu turns it', async () => {
  await startTool()
  await page.mouse.move(...(await at(20, 100)))
  await page.mouse.down()
  await page.mouse.move(...(await at(100, 180)))
  await page.mouse.up()
  // The dragged box is 80 by 80. The picture fills its width, is 20 high and keeps the box's top
  // left corner.
  await assertPlaced(3, [20, 100, 80, 20])
  await page.evaluate(`__vellumoraMods.run('edit-content')`)
  await page.waitForSelector('.block-image')
  await page.mouse.click(...(await at(60, 110)), { button: 'right' })
  await page.locator('[role=menu] ::-p-text(Rotate right)').click()
  // Turning swaps the sides around the centre (60, 110), so 80 by 20 becomes 20 by 80, starting at
  // (50, 70).
  await assertPlaced(4, [50, 70, 20, 80])
})

test('a double click places one code', async () => {
  // Without void, evaluate would wait for the command's promise, while its dialog still has to be
  // filled in below.
  await page.evaluate(`void __vellumoraMods.run('barcode-add')`)
  await page.locator('.modal textarea').fill('https://example.org', { typingThreshold: 0 })
  await page.locator('.modal .button-main:enabled').click()
  await page.waitForSelector('.tool-cross')
  await page.mouse.click(...(await at(100, 200)), { count: 2 })
  await assertPlaced(5, [55, 155, 90, 90])
  // The wait above ends as soon as the fifth step is there, so the count is read again, through
  // the document's queue, to notice a second code from the second click.
  const steps = () => {
    const doc = window.__vellumora.doc!
    return doc.inTurn(async () => doc.undoStack.length)
  }
  assert.equal(await page.evaluate(steps), 5)
})
