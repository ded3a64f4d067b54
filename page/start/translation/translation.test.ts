// The window in another language: a table that brackets every text shows what has stayed English.
import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../../../host/testing'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'

const userData = testFolder()
const file = join(userData, 'Open.pdf')
writeFileSync(file, await makePdf([{ text: ['Save'] }]))
const texts: string[] = JSON.parse(readFileSync('dist/bundle/words.json', 'utf8'))
const words = Object.fromEntries(texts.map(text => [text, `⟦${text}⟧`]))
mkdirSync(join(userData, 'lang'))
writeFileSync(
  join(userData, 'lang', 'xx.json'),
  JSON.stringify({ language: 'xx', name: 'Brackets', commands: {}, words })
)
writeFileSync(join(userData, 'settings.json'), JSON.stringify({ uiLang: 'xx', welcomed: true }))
const { page } = await openProgram([file], { userData })
await page.waitForFunction(() => document.documentElement.lang === 'xx')

/** What the window shows in plain English, where that is neither a name nor the document's own text. */
const bareTexts = () =>
  page.evaluate(() => {
    const found = new Set<string>()
    const isOwn = (element: Element | null) =>
      element?.closest('[translate="no"], .viewer, textarea, script, style, option, kbd')
    const nodes = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
    for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
      const text = node.textContent!.trim()
      if (/\p{L}{2}/u.test(text) && !text.includes('⟦') && !isOwn(node.parentElement))
        found.add(text)
    }
    for (const element of document.querySelectorAll('[title], [aria-label], [placeholder]'))
      for (const name of ['title', 'aria-label', 'placeholder']) {
        const text = element.getAttribute(name) ?? ''
        if (/\p{L}{2}/u.test(text) && !text.includes('⟦') && !isOwn(element)) found.add(text)
      }
    found.delete('Open.pdf')
    return [...found]
  })

test('no tab shows bare English', async () => {
  const bare: Record<string, string[]> = {}
  for (const tab of await page.$$('.ribbon-tabs [role=tab]')) {
    await tab.click()
    const name = await tab.evaluate(element => element.textContent)
    const texts = await bareTexts()
    if (texts.length) bare[name] = texts
  }
  assert.deepEqual(bare, {})
})

test('English comes back, and names were never touched', async () => {
  const name = () => page.$eval('.doc-tabs', tabs => tabs.textContent)
  assert.match(await name(), /^Open\.pdf/)
  await page.evaluate(() => window.__vellumora.saveSettings({ uiLang: 'en' }))
  await page.waitForFunction(() => document.documentElement.lang === 'en')
  assert.doesNotMatch(await page.$eval('body', body => body.innerHTML), /⟦/)
})
