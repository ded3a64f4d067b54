// Typing that goes on through a save, in the real window.
import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { PDFName, PDFString } from '@cantoo/pdf-lib'
import type { KeyInput } from 'puppeteer-core'
import { OPS } from '../../engine/ops'
import { startDocuments } from '../../engine/testing'
import { testFolder } from '../../host/testing'
import { makePdf } from '../../tests/pdf'
import { openProgram } from '../../tests/window'
import { xfaField, xfaPdf } from '../../tests/xfa'
import type { saveDoc } from '../core/files/saving'

declare global {
  interface Window {
    __vellumoraSave: typeof saveDoc
  }
}

const folder = testFolder()
const path = join(folder, 'a.pdf')
const rect = (y: number) => [72, 792 - y - 20, 300, 792 - y]
const bytes = await makePdf([{ text: ['Page'] }], doc => {
  const add = (entries: Record<string, unknown>) =>
    doc.context.register(doc.context.obj({ Type: 'Annot', F: 4, ...entries } as never))
  const field = add({ Subtype: 'Widget', FT: 'Tx', T: PDFString.of('field'), Rect: rect(100) })
  const look = { DA: PDFString.of('/Helv 12 Tf 0 g'), Contents: PDFString.of('Box') }
  const box = add({ Subtype: 'FreeText', NM: PDFString.of('box'), Rect: rect(140), ...look })
  const note = add({ Subtype: 'Text', NM: PDFString.of('note'), Rect: rect(180) })
  doc.getPage(0).node.set(PDFName.of('Annots'), doc.context.obj([field, box, note]))
  const form = { Fields: [field], DA: PDFString.of('/Helv 12 Tf 0 g') }
  doc.catalog.set(PDFName.of('AcroForm'), doc.context.obj(form))
})
writeFileSync(path, bytes)
const xfa = join(folder, 'xfa.pdf')
writeFileSync(xfa, xfaPdf(xfaField('Name'), { data: '<Name>Bob</Name>' }))

const program = await openProgram([path])
const { page } = program
const { keyboard } = page
const until = (condition: string) => page.waitForFunction(`(doc => ${condition})(__vellumora.doc)`)
async function isOpen(): Promise<void> {
  await page.waitForSelector('.page:not([data-blank])')
  // It moves the page down.
  await page.waitForSelector('::-p-text(This PDF is a form)')
}
await isOpen()

async function press(keys: string): Promise<void> {
  const all = keys.split('+') as KeyInput[]
  for (const key of all) await keyboard.down(key)
  for (const key of all.reverse()) await keyboard.up(key)
}
/** Where the page lies once it rests: bars that open move it. */
async function pageBox(): Promise<{ x: number; y: number; width: number }> {
  const place = () =>
    page.$eval('.page', async el => {
      // After the next frame, whatever was asked for before it is drawn.
      await new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))
      const { x, y, width } = el.getBoundingClientRect()
      return { x, y, width }
    })
  for (let last = await place(); ; ) {
    const now = await place()
    if (now.x === last.x && now.y === last.y && now.width === last.width) return now
    last = now
  }
}
async function click(x: number, y: number, count = 1): Promise<void> {
  // Until the page's comments are known, a click goes past them.
  await until('doc.cachedAnnots(0)')
  const box = await pageBox()
  const scale = box.width / 612
  await page.mouse.click(box.x + x * scale, box.y + y * scale, { count })
}
async function save(): Promise<void> {
  await page.evaluate('__vellumora.toasts = []')
  await press('Control+s')
  await until('__vellumora.toasts.some(({ text }) => text.startsWith("Saved"))')
}

const docs = await startDocuments()
after(() => docs.closeAll())

/** What the saved file says, wherever in it. */
async function saidIn(file: string): Promise<string> {
  docs.open('doc', new Uint8Array(readFileSync(file)))
  const found = [
    OPS.pageText(docs, 'doc', 0).chars.join(''),
    await OPS.annots(docs, 'doc', 0),
    OPS.bookmarks(docs, 'doc')
  ]
  return JSON.stringify(found)
}

const showPane = (pane: string) =>
  page.evaluate(pane => {
    window.__vellumora.ui.leftPane = pane
    window.__vellumora.notify()
  }, pane)

/** New text has a place of its own. */
let added = 0
const FIELDS: [name: string, open: () => Promise<unknown>][] = [
  ['a form field', () => page.locator('.page-field[title="field"]').click()],
  ['a text box', () => click(80, 150, 2)],
  [
    'a note',
    async () => {
      await click(80, 190, 2)
      await page.locator('.note-popup textarea').click()
    }
  ],
  [
    'a comment in the pane',
    async () => {
      await showPane('comments')
      await page.locator('.comment-row').click()
      await page.locator('.comment-row ::-p-text(Edit)').click()
    }
  ],
  [
    "a bookmark's title",
    async () => {
      await showPane('bookmarks')
      const first = await page.waitForSelector('.bookmark, .bookmarks-none button')
      if (await first!.evaluate(el => el.matches('button'))) await first!.click()
      await page.locator('.bookmark').click()
      await page.waitForSelector('.bookmark[aria-selected="true"]')
      await press('F2')
    }
  ],
  [
    'page text',
    async () => {
      await press('Control+e')
      await page.waitForSelector('.edit-outlines rect')
      await click(80, 68, 2)
    }
  ],
  [
    'new page text',
    async () => {
      await page.evaluate("__vellumoraCmds.run('edit-add-text')")
      await page.waitForSelector('.edit-bar')
      await click(400, 60 + 30 * added++)
    }
  ]
]

/** Opens the field and types into it. */
async function typeInto(open: () => Promise<unknown>, text: string) {
  await open()
  // Not the one that takes the keys until the editor is there.
  const field = await page.waitForSelector(
    ':is(input, textarea, [contenteditable]):focus:not([tabindex="-1"])'
  )
  await press('End')
  await keyboard.type(text)
  return field!
}

const copies = join(program.userData, 'recovery')
async function copied(text: string): Promise<void> {
  // The user looks something up elsewhere.
  await page.evaluate(() => void dispatchEvent(new Event('blur')))
  const hasText = async (name: string) =>
    name.endsWith('.pdf') && (await saidIn(join(copies, name)).catch(() => '')).includes(text)
  const end = Date.now() + 60_000
  for (let found = false; !found; ) {
    assert.ok(Date.now() < end, `No recovery copy has "${text}".`)
    for (const name of existsSync(copies) ? readdirSync(copies) : []) found ||= await hasText(name)
  }
}

for (const [i, [name, open]] of FIELDS.entries()) {
  test(`typing in ${name} goes on after a save`, async () => {
    const field = await typeInto(open, `one${i}`)
    await page.waitForSelector('.doc-tab [aria-label="Not saved"]')
    await copied(`one${i}`)
    await save()
    await page.waitForSelector('.doc-tab [aria-label="Not saved"]', { hidden: true })
    assert.match(await saidIn(path), new RegExp(`one${i}`))
    assert.equal(await field.evaluate(el => el === document.activeElement), true)
    // The caret stands where it stood, and the field still knows what was typed before the save.
    await press('ArrowLeft')
    await keyboard.type('+')
    await press('Control+z')
    await keyboard.type('-')
    await copied(`one-${i}`)
    await save()
    assert.match(await saidIn(path), new RegExp(`one-${i}`))
    assert.equal(await page.evaluate('__vellumora.doc.dirty'), false)

    await keyboard.type('!')
    await press('Control+w')
    await page.waitForSelector('.modal ::-p-text(Save changes?)')
    await press('Enter')
    await until('!doc')
    assert.match(await saidIn(path), new RegExp(`one-!${i}`))
    await page.evaluate(path => void window.__vellumora.openPath(path), path)
    await isOpen()
  })

  test(`typing in ${name} moves to a new window`, async () => {
    await typeInto(open, `two${i}`)
    // Without leaving the field first, as a click would.
    await page.evaluate("void __vellumoraCmds.run('move-to-window')")
    const moved = await program.nextPage()
    await moved.waitForFunction(() => window.__vellumora.doc?.dirty)
    await until('!doc')
    await moved.evaluate(() => window.__vellumoraSave(window.__vellumora.doc!))
    assert.match(await saidIn(path), new RegExp(`two${i}`))
    await moved.close()
    await page.evaluate(path => void window.__vellumora.openPath(path), path)
    await isOpen()
  })
}

test('typing in a form that builds its own pages goes on after a save', async () => {
  await page.evaluate(path => void window.__vellumora.openPath(path), xfa)
  await page.locator('.xfa-view [fieldid]').click()
  await press('End')
  await keyboard.type(' and')
  await save()
  await keyboard.type(' Ann')
  await until('doc.dirty')
  await save()
  await press('Control+w')
  await until('doc.path.endsWith("a.pdf")')
  await page.evaluate(path => void window.__vellumora.openPath(path), xfa)
  const field = await page.waitForSelector('.xfa-view [fieldid]')
  assert.equal(await field!.evaluate(el => (el as HTMLInputElement).value), 'Bob and Ann')
})

test('one undo too many in a text field does nothing', async () => {
  await page.evaluate(() => window.__vellumora.closeDoc(window.__vellumora.doc!, false))
  await until('doc.path.endsWith("a.pdf")')
  await page.waitForSelector('.status-page')
  await page.focus('.status-page')
  await keyboard.type('1')
  await page.evaluate("__vellumoraCmds.run('edit-content')")
  await page.waitForSelector('.edit-outlines rect')
  await click(80, 68, 2)
  await page.waitForSelector('.text-edit-box:focus')
  const text = () => page.$eval('.text-edit-box:focus', el => el.textContent)
  const before = await text()
  await keyboard.type('x')
  for (let i = 0; i < 3; i++) await press('Control+z')
  assert.equal(await text(), before)
  await press('Escape')
  await page.evaluate("__vellumoraCmds.run('tool-select')")
  await page.waitForSelector('.edit-bar', { hidden: true })
})

test('redo goes on past a note that comes back', async () => {
  for (const y of [20, 40]) {
    await page.evaluate("__vellumoraCmds.run('tool-note')")
    await click(300, y)
    await page.waitForSelector('.note-popup textarea:focus')
    await click(500, 220)
  }
  const steps = (undone: number) =>
    until(`doc.undoStack.length === ${2 - undone} && doc.redoStack.length === ${undone}`)
  for (const undone of [1, 2]) {
    await press('Control+z')
    await steps(undone)
  }
  for (const undone of [1, 0]) {
    await press('Control+y')
    await steps(undone)
    await page.waitForFunction(
      count => document.querySelectorAll('.note-popup').length === count,
      {},
      2 - undone
    )
  }
})
