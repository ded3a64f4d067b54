// The AI helper in the real program, against a service on this computer.
import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { type ServiceAnswer, STREAMS, startAiService } from '../../tests/ai-service'
import { makePdf } from '../../tests/pdf'
import { openProgram } from '../../tests/window'

const folder = mkdtempSync(join(tmpdir(), 'vellumora-ai-'))
const file = join(folder, 'letter.pdf')
writeFileSync(file, await makePdf([{ text: ['The rent is due in May.'] }, { text: ['Page two'] }]))

let answer: ServiceAnswer
const service = await startAiService((request, response) =>
  request.path.endsWith('/models')
    ? JSON.stringify({ data: [{ id: 'small' }] })
    : answer(request, response)
)
after(() => {
  service.close()
  rmSync(folder, { recursive: true, force: true })
})

const program = await openProgram([file])
const { page, userData } = program
await page.waitForSelector('.page canvas')
const press = (label: string) => page.locator(`::-p-aria([name="${label}"][role="button"])`).click()
const shows = (text: string) =>
  page.waitForFunction(`document.body.innerText.includes(${JSON.stringify(text)})`)
const KEY = 'sk-0123456789'

test('set up by hand, the pane answers, and Stop keeps what has come', async () => {
  await page.evaluate(`void __vellumoraMods.run('ai-summary')`)
  await shows('Choose an AI service first.')
  await page.waitForSelector('.ai-setup')
  await page.select('.ai-setup select', 'custom')
  await page.type('[aria-label="Server address"]', service.base)
  await page.evaluate('__vellumora.now()')
  await page.keyboard.type('/v1')
  await page.keyboard.press('Tab')
  await page.waitForSelector('[aria-label="Your key"]:enabled')
  await page.type('[aria-label="Your key"]', KEY)
  await page.keyboard.press('Enter')
  await page.waitForSelector('select[aria-label="Model"]')
  await press('Done')

  answer = () => STREAMS.openai(['In <i>May</i>', ' (p. 1).'], 'stop')
  await page.waitForSelector('.ai-box textarea')
  await page.type('.ai-box textarea', 'When?')
  await page.keyboard.press('Enter')
  await shows('In <i>May</i> (p. 1).')
  const [, { body, headers }] = service.requests
  assert.match(body.messages[0].content, /--- Page 1 ---\nThe rent is due in May\./)
  assert.equal(headers.authorization, `Bearer ${KEY}`)

  answer = (_, response) => {
    response.write(STREAMS.openai(['Half an']))
    return undefined
  }
  await press('Summarize')
  await shows('Half an')
  await press('Stop')
  await page.waitForFunction(`document.querySelectorAll('.ai-answer-tools').length === 2`)
})

test('the pane takes the focus only when somebody opens it, and keys work inside', async () => {
  const isTyping = () => page.evaluate(`!!document.activeElement.closest('.ai-box')`)
  const toggle = async () => {
    for (const key of ['Control', 'Shift'] as const) await page.keyboard.down(key)
    await page.keyboard.press('A')
    for (const key of ['Control', 'Shift'] as const) await page.keyboard.up(key)
  }
  await page.focus('.ai-box textarea')
  await page.keyboard.press('F1')
  await page.waitForSelector('.modal')
  await page.keyboard.press('Escape')
  await page.waitForSelector('.modal', { hidden: true })
  assert.equal(await isTyping(), true)
  await toggle()
  await page.waitForSelector('.ai-pane', { hidden: true })
  await toggle()
  await page.waitForSelector('.ai-box textarea:focus')

  await page.focus('.viewer')
  for (const isOn of [true, false]) {
    await page.evaluate(`void __vellumoraCmds.run('read-mode')`)
    await page.waitForSelector('.ai-box', { hidden: isOn })
  }
  assert.equal(await isTyping(), false)
})

test('a translation opens as a new document', async () => {
  answer = ({ body }) =>
    STREAMS.openai([body.messages[1].content.includes('rent') ? 'Die Miete' : 'Seite zwei'], 'stop')
  await page.evaluate(`void __vellumoraMods.run('ai-translate-doc')`)
  await press('Translate')
  await page.waitForFunction(`__vellumora.doc.name === 'letter (Spanish).pdf'`)
  const text = `__vellumora.doc.engine.call('extractText', __vellumora.doc.id, [0, 1])`
  const [first, second] = (await page.evaluate(text)) as string[]
  assert.match(first!, /^Page 1 of the original.*\s+Die Miete/)
  assert.match(second!, /Seite zwei/)
})

test('the key is in no file in the clear, and in no page', async () => {
  const isSecret = (text: string) =>
    text.includes(KEY) || text.includes(Buffer.from(KEY).toString('base64'))
  const names = readdirSync(userData, { recursive: true, withFileTypes: true })
  const files = names.filter(entry => entry.isFile() && !entry.parentPath.includes('browser'))
  assert.ok(files.some(({ name }) => name === 'settings.json'))
  for (const { parentPath, name } of files)
    assert.equal(isSecret(readFileSync(join(parentPath, name), 'latin1')), false, name)
  const shown = `JSON.stringify([__vellumora.settings, [...document.querySelectorAll('input')].map(({ value }) => value)])`
  assert.equal(isSecret(`${await page.evaluate(shown)}${program.print()}`), false)
})
