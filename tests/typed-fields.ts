// A page with every kind of field that people type into, and how to open each of them in the window.
import { randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { after } from 'node:test'
import { PDFName, PDFString } from '@cantoo/pdf-lib'
import type { KeyInput, Page } from 'puppeteer-core'
import { OPS } from '../engine/ops'
import { startDocuments } from '../engine/testing'
import { makePdf } from './pdf'

const rect = (y: number) => [72, 792 - y - 20, 300, 792 - y]
export const typedFieldsPdf = () =>
  makePdf([{ text: ['Page'] }], doc => {
    const add = (entries: Record<string, unknown>) =>
      doc.context.register(doc.context.obj({ Type: 'Annot', F: 4, ...entries } as never))
    const field = add({ Subtype: 'Widget', FT: 'Tx', T: PDFString.of('field'), Rect: rect(100) })
    const look = { DA: PDFString.of('/Helv 12 Tf 0 g'), Contents: PDFString.of('Box') }
    const box = add({ Subtype: 'FreeText', NM: PDFString.of('box'), Rect: rect(140), ...look })
    const note = add({ Subtype: 'Text', NM: PDFString.of('note'), Rect: rect(180) })
    doc.getPage(0).node.set(PDFName.of('Annots'), doc.context.obj([field, box, note]))
    const form = { Fields: [field], DA: PDFString.of('/Helv 12 Tf 0 g') }
    doc.catalog.set(PDFName.of('AcroForm'), doc.context.obj(form))
    // The memory of a file of this size is given back at once when nobody seems to need it any more.
    const ballast = doc.context.stream(randomBytes(2 ** 21))
    doc.catalog.set(PDFName.of('Ballast'), doc.context.register(ballast))
  })

const docs = await startDocuments()
after(() => docs.closeAll())

/** What a file says, wherever in it. */
export async function saidIn(file: string): Promise<string> {
  docs.open('doc', new Uint8Array(readFileSync(file)))
  const found = [
    OPS.pageText(docs, 'doc', 0).chars.join(''),
    await OPS.annots(docs, 'doc', 0),
    OPS.bookmarks(docs, 'doc')
  ]
  return JSON.stringify(found)
}

export function typedFieldsOn(page: Page) {
  const { keyboard } = page
  const until = (condition: string) =>
    page.waitForFunction(`(doc => ${condition})(__vellumora.doc)`)
  async function isOpen(): Promise<void> {
    await page.waitForSelector('.page:not([data-blank])')
    // It moves the page down.
    await page.waitForSelector('::-p-text(This PDF is a form)')
  }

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
  return { until, isOpen, press, click, FIELDS, typeInto }
}
