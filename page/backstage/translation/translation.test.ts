// All that the window shows: a table that brackets every text finds what would stay English in another
// language, and the accessibility tree finds controls that screen readers can't name.
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { type PDFDocument, PDFName, type PDFObject, PDFString } from '@cantoo/pdf-lib'
import type { SerializedAXNode } from 'puppeteer-core'
import { makePdf } from '../../../tests/pdf'
import { makePng } from '../../../tests/picture-files'
import { openProgram } from '../../../tests/window'
import { dialogRegistry } from '../../core/dialogs'
import '../../window/features'

const userData = mkdtempSync(join(tmpdir(), 'vellumora-test-'))
/** Stands in every name, and in what the document says itself. */
const OWN = 'Qx'
const file = join(userData, `${OWN}open.pdf`)
writeFileSync(file, await makePdf([{ text: [`${OWN}text`] }, {}], addNames))
const texts: string[] = JSON.parse(readFileSync('dist/bundle/words.json', 'utf8'))
/** What the program puts into a text stands outside the brackets, so that English in it shows, too. */
const words = Object.fromEntries(
  texts.map(text => [text, text.replace(/(?<=^|\{\})(?!\{\}|$).+?(?=\{\}|$)/g, '⟦$&⟧')])
)
mkdirSync(join(userData, 'lang'))
writeFileSync(
  join(userData, 'lang', 'xx.json'),
  JSON.stringify({ language: 'xx', name: 'Brackets', commands: {}, words })
)
const author = `${OWN}author`
writeFileSync(
  join(userData, 'settings.json'),
  JSON.stringify({ uiLang: 'xx', welcomed: true, author, nameSet: true })
)
const { page } = await openProgram([file], { userData })
// After the program's own end.
after(() => rm(userData, { recursive: true, force: true, maxRetries: 10 }))
await page.waitForFunction(() => document.documentElement.lang === 'xx' && window.__vellumora.doc)

/** A picture, a comment, fields, an attached file, a bookmark, a layer and a named place. */
async function addNames(doc: PDFDocument): Promise<void> {
  doc.setTitle(`${OWN}title`)
  const { context, catalog } = doc
  const [first] = doc.getPages()
  const picture = await doc.embedPng(makePng(2, 2, () => [0, 0, 255]))
  first!.drawImage(picture, { x: 200, y: 300, width: 200, height: 200 })
  const text = (name: string) => PDFString.of(OWN + name)
  const form = doc.getForm()
  form.createTextField(`${OWN}field`).addToPage(first!, { x: 72, y: 500 })
  form.createCheckBox(`${OWN}box`).addToPage(first!, { x: 72, y: 400 })
  doc.attach(new Uint8Array(9), `${OWN}attached.txt`, { description: `${OWN}description` })
  const note = { Type: 'Annot', Subtype: 'Text', Rect: [300, 700, 320, 720] }
  first!.node.addAnnot(
    context.register(context.obj({ ...note, T: text('writer'), Contents: text('comment') }))
  )
  const there = [first!.ref, 'Fit']
  const outlines = context.nextRef()
  const mark = context.register(
    context.obj({ Title: text('bookmark'), Parent: outlines, Dest: there })
  )
  context.assign(outlines, context.obj({ First: mark, Last: mark, Count: 1 }))
  const layer = context.register(context.obj({ Type: 'OCG', Name: text('layer') }))
  const set = (key: string, value: PDFObject) => catalog.set(PDFName.of(key), value)
  set('Outlines', outlines)
  set('OCProperties', context.obj({ OCGs: [layer], D: { Order: [layer] } }))
  set('Dests', context.obj({ [`${OWN}place`]: there }))
}

/** What the window shows in plain English, and the names that a table could translate. */
const bareTexts = () =>
  page.evaluate(() => {
    const found = new Set<string>()
    const own =
      '[translate="no"], bdi, .viewer, textarea, [contenteditable], script, style, kbd, .menu-keys'
    /** Units, dates, colours and keys are the same in any language, or follow the system's. */
    const SAME =
      /\b([KMG]B|[ckm]?m|ft|yd|mi|in|pt|dpi)\b|\b\w{3} \d+, \d{4}(, \d+:\d+ [AP]M)?|#[\da-f]{6}|report-done|Helvetica|https:\S+|\S*Qx\S*/g
    const isBare = (text: string) =>
      /\p{L}{2}|\bp\. /u.test(text.replace(/⟦[^⟧]*⟧/g, '').replace(SAME, ''))
    const nodes = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
    for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
      const text = node.textContent!.trim()
      if (isBare(text) && !node.parentElement!.closest(own)) found.add(text)
    }
    for (const name of ['title', 'aria-label', 'placeholder', 'data-tip', 'label', 'alt'])
      for (const element of document.querySelectorAll(`[${name}]`)) {
        const text = element.getAttribute(name)!
        if (isBare(text) && !element.closest('[translate="no"], .viewer')) found.add(text)
      }
    return [...found]
  })

const CONTROL =
  /^(button|checkbox|combobox|listbox|radio|searchbox|slider|spinbutton|switch|tab|textbox)$/

/** The controls that screen readers can't name, or can't tell from another one in the same row. */
async function namelessControls(): Promise<string[]> {
  const found: string[] = []
  const visit = ({ role, name = '', children = [] }: SerializedAXNode, row?: Set<string>) => {
    if (CONTROL.test(role)) {
      if (!name || row?.has(name)) found.push(`${role} "${name}"`)
      row?.add(name)
    }
    for (const child of children) visit(child, role === 'group' ? new Set() : row)
  }
  visit((await page.accessibility.snapshot({ interestingOnly: false }))!)
  return found
}

/** Shows one thing after the other, and lists what stays English or without a name in each. */
async function check(names: string[], show: (name: string) => Promise<unknown>): Promise<void> {
  const faults: Record<string, string[]> = {}
  for (const name of names) {
    await show(name)
    const tabs = await page.$$('.modal [role=tab]')
    for (const tab of tabs.length ? tabs : [null]) {
      await tab?.click()
      const found = [...(await bareTexts()), ...(await namelessControls())]
      if (found.length) faults[name] = found
    }
  }
  assert.deepEqual(faults, {})
}

test('no tab shows bare English or a nameless control', async () => {
  const tabs = await page.$$('.ribbon-tabs [role=tab]')
  await check(Object.keys(tabs), at => tabs[Number(at)]!.click())
})

test('the bar over edited text shows no bare English or nameless control', () =>
  check(['edit-content'], async id => {
    await page.evaluate(id => window.__vellumoraCmds.run(id), id)
    await page.locator('.block-text').click({ count: 2 })
    await page.waitForSelector('.text-edit-box')
  }))

/** The panes, each with a name of the document that it lists. */
const PANES = {
  ...{ thumbs: '', search: 'text', signatures: '', tags: '' },
  ...{ comments: 'comment', fields: 'field', attachments: 'attached', bookmarks: 'bookmark' },
  ...{ layers: 'layer', dests: 'place' }
}

test('no pane shows bare English or a nameless control, or offers a name for translation', async () => {
  await page.evaluate("__vellumoraCmds.run('pane-search')")
  await page.keyboard.type(`${OWN}text\n`)
  await check(Object.keys(PANES), async pane => {
    await page.evaluate(id => {
      window.__vellumora.ui.leftPane = id
      window.__vellumora.now()
    }, pane)
    const name = PANES[pane as keyof typeof PANES]
    await page.waitForFunction(
      text => document.querySelector('.left-pane')?.textContent?.includes(text),
      {},
      name ? OWN + name : '⟦'
    )
  })
})

test('no page of the File view shows bare English or a nameless control', async () => {
  const show = (id: string | null) =>
    page.evaluate(id => {
      window.__vellumora.ui.backstage = id
      window.__vellumora.now()
    }, id)
  await check(['home', 'new', 'open', 'info', 'export', 'options', 'about'], async id => {
    await show(id)
    await page.waitForSelector('.backstage-page h1')
  })
  await show(null)
})

/** What dialogs need beside the document. Their own words are in the table, as everything else. */
const PROPS: Record<string, object> = {
  confirm: { title: 'Save', text: 'Save', ok: 'Save', cancel: 'Cancel', remember: 'x' },
  ask: { title: 'Save', text: 'Save', buttons: ['Save'] },
  prompt: { title: 'Save', label: 'Save' },
  password: { name: `${OWN}.pdf`, wrong: true },
  signature: { kind: 'sign' },
  export: { kind: 'word' },
  'ocr-text': { text: OWN },
  'color-convert': { to: 'cmyk' },
  'measure-known': { len: 100 },
  'ai-consent': { what: 'Save', service: OWN },
  'stamp-text': { kind: 'header' },
  watermark: { kind: 'watermark' },
  'fields-copy-pages': { page: 0 },
  'form-merge': { fields: [OWN] },
  'sig-details': {
    check: {
      chain: [{ name: OWN, issuer: OWN, from: '1', to: '2', fingerprint: '3', serial: '4' }]
    }
  },
  'compare-result': { changes: [], olderName: OWN, newerName: OWN },
  'archive-report': { ok: true, report: { problems: [], changes: [], notes: [] }, file: OWN }
}
/** They describe the chosen picture. */
const OF_PICTURE = ['size-position', 'opacity', 'step-repeat', 'picture-crop', 'picture-adjust']

const openDialog = (name: string) =>
  page.evaluate(
    async (name, props) => {
      const { __vellumora: app } = window
      for (const entry of app.dialogs) app.closeDialog(entry)
      app.now()
      const doc = app.doc!
      const annots = await doc.annots(0)
      const comment = annots.find(({ contents }) => contents)!
      const widget = annots.find(annot => 'field' in annot)
      const chosen = { page: 0, id: comment.id, mark: comment, widget }
      let isOpen = true
      void app.dialog(name, { doc, ...chosen, ...props }).then(() => {
        isOpen = false
      })
      const frame = () => new Promise(requestAnimationFrame)
      // One that has nothing to show says so in a notice.
      while (isOpen && !document.querySelector('.modal')) await frame()
      await frame()
    },
    name,
    PROPS[name] ?? {}
  )

test('no dialog shows bare English or a nameless control', () =>
  check(
    Object.keys(dialogRegistry).filter(name => !OF_PICTURE.includes(name)),
    openDialog
  ))

test('no dialog about a picture shows bare English or a nameless control', async () => {
  await page.evaluate(() => {
    const { __vellumora: app } = window
    for (const entry of app.dialogs) app.closeDialog(entry)
    if (!document.querySelector('.edit-outlines')) void window.__vellumoraCmds.run('edit-content')
  })
  await page.locator('.block-image').click()
  await page.waitForSelector('.edit-outlines .chosen')
  await check(OF_PICTURE, openDialog)
})

test('English comes back, and names were never touched', async () => {
  const name = () => page.$eval('.doc-tabs', tabs => tabs.textContent)
  assert.match(await name(), /^Qxopen\.pdf/)
  await page.evaluate(() => window.__vellumora.saveSettings({ uiLang: 'en' }))
  await page.waitForFunction(() => document.documentElement.lang === 'en')
  assert.doesNotMatch(await page.$eval('body', body => body.innerHTML), /⟦/)
})
