// The main road through the program, by mouse and keys in the real window: open, comment, edit, arrange
// pages, fill in, sign, save and export. Other programs judge the files.
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { KeyInput } from 'puppeteer-core'
import { PASSWORD, startAuthority } from './authority'
import { judge, needs } from './judges'
import { makePdf } from './pdf'
import { ACCEPTED, pdfsigVerdicts } from './signing'
import { openProgram } from './window'

test(
  'from opening to a signed file and its export',
  needs('openssl', 'certutil', 'pdfsig', 'pdftotext', 'qpdf'),
  async t => {
    const authority = await startAuthority()
    t.after(authority.close)
    const { put } = authority
    const bytes = await makePdf(
      [{ text: ['The first draft'] }, { text: ['Name:'] }, { text: ['Not needed'] }],
      pdf => {
        const field = pdf.getForm().createTextField('name')
        field.addToPage(pdf.getPage(1), { x: 150, y: 700, width: 200, height: 24 })
      }
    )
    const path = put('letter.pdf', bytes)
    const { page } = await openProgram([path])
    await page.setViewport({ width: 1500, height: 1000 })
    await page.waitForSelector('.page canvas')
    // It comes a little later, and moves the pages down.
    await page.waitForSelector('.message ::-p-text(This PDF is a form)')

    const until = (condition: string) => page.waitForFunction(condition, { polling: 30 })
    const press = async (keys: string) => {
      const all = keys.split('+') as KeyInput[]
      for (const key of all) await page.keyboard.down(key)
      for (const key of all.reverse()) await page.keyboard.up(key)
    }
    const lastStep = (label: string) => until(`__vellumora.doc.undoLabel === '${label}'`)
    const says = (text: string) =>
      until(`__vellumora.toasts.some(({ text }) => text.includes('${text}'))`)
    const choose = async (tab: string, id: string) => {
      await page.locator(`.ribbon-tab[data-tab="${tab}"]`).click()
      await page.locator(`.ribbon-body [data-cmd="${id}"]`).click()
    }
    const button = (label: string) =>
      page.locator(`[role=dialog] ::-p-aria([name="${label}"][role="button"])`)
    /** A point of a page, in points from its top left. */
    const at = async (index: number, x: number, y: number) => {
      await page.evaluate(`__vellumoraGo(__vellumora.doc, ${index})`)
      await until('!__vellumora.doc.scrollTo')
      const element = await page.waitForSelector(`.page[data-page="${index}"]`)
      await element!.scrollIntoView()
      const { x: left, y: top, width } = (await element!.boundingBox())!
      return [left + (x * width) / 612, top + (y * width) / 612] as const
    }

    await choose('comment', 'tool-highlight')
    const [x, y] = await at(0, 74, 68)
    await page.mouse.move(x, y)
    await page.mouse.down()
    await page.mouse.move(x + 60, y, { steps: 4 })
    await page.mouse.up()
    await lastStep('Add highlight')
    await press('Escape')

    await press('Control+e')
    await page.waitForSelector('.edit-outlines rect')
    await page.mouse.click(...(await at(0, 120, 68)), { count: 2 })
    await page.waitForSelector('.text-edit-box:focus')
    await press('End')
    await page.keyboard.type(' is done')
    await press('Control+Enter')
    await lastStep('Edit text')
    await press('Control+e')

    await at(2, 0, 0)
    await until('__vellumora.doc.view.page === 2')
    await choose('pages', 'pages-delete')
    await until('__vellumora.doc.count === 2')

    await page.mouse.click(...(await at(1, 200, 80)))
    await until(`document.activeElement?.matches('input, textarea')`)
    await page.keyboard.type('Jane Doe')
    await press('Tab')
    await lastStep('Fill in field')

    await page.evaluate(
      id => {
        Object.assign(window, { __velmTest: { openDialog: async () => [id] } })
      },
      put('id.p12', authority.issue('Ann').p12())
    )
    await choose('sign', 'sign-digital')
    await button('Import a .pfx or .p12 file…').click()
    await page.locator('[role=dialog] [aria-label="Password"]').fill(PASSWORD)
    await page.locator('[role=dialog] ::-p-text(Save over)').click()
    await button('Next: place it').click()
    await page.waitForSelector('[role=dialog]', { hidden: true })
    await page.mouse.click(...(await at(1, 200, 300)))
    await says('Signed and saved letter.pdf')

    const signed = readFileSync(path)
    assert.deepEqual(pdfsigVerdicts(authority, signed), ACCEPTED)
    judge('qpdf', '--check', signed)
    const text = judge('pdftotext', signed, '-')
    assert.match(text, /The first draft is done/)
    assert.match(text, /Jane Doe/)
    assert.doesNotMatch(text, /Not needed/)
    assert.match(judge('qpdf', '--qdf', signed, '-'), /\/Subtype \/Highlight/)

    const exported = join(authority.folder, 'letter.txt')
    await page.evaluate(path => {
      Object.assign(window, { __velmTest: { saveDialog: async () => path } })
    }, exported)
    await choose('convert', 'export-text')
    await button('Export…').click()
    await says('letter.txt')
    assert.match(readFileSync(exported, 'utf8'), /The first draft is done[\s\S]*Jane Doe/)
  }
)
