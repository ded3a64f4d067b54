// All that the window shows: a table that brackets every text finds what would stay English in another
// language, and the accessibility tree finds controls that screen readers can't name.
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import type { SerializedAXNode } from 'puppeteer-core'
import { addNames, choosePicture, OF_PICTURE, OWN, openDialog } from '../../../tests/every-dialog'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'
import { dialogRegistry } from '../../core/dialogs'
import '../../window/features'

const userData = mkdtempSync(join(tmpdir(), 'vellumora-test-'))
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

const show = (name: string) => openDialog(page, name)

test('no dialog shows bare English or a nameless control', () =>
  check(
    Object.keys(dialogRegistry).filter(name => !OF_PICTURE.includes(name)),
    show
  ))

test('no dialog about a picture shows bare English or a nameless control', async () => {
  await choosePicture(page)
  await check(OF_PICTURE, show)
})

test('English comes back, and names were never touched', async () => {
  const name = () => page.$eval('.doc-tabs', tabs => tabs.textContent)
  assert.match(await name(), /^Qxopen\.pdf/)
  await page.evaluate(() => window.__vellumora.saveSettings({ uiLang: 'en' }))
  await page.waitForFunction(() => document.documentElement.lang === 'en')
  assert.doesNotMatch(await page.$eval('body', body => body.innerHTML), /⟦/)
})
