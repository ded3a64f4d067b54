// Every dialog by the keyboard, in the real program: from its first field to its last by Tab, typing into each,
// and back by Shift+Tab. Each field has what was typed, and Enter uses it.
import assert from 'node:assert/strict'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import type { KeyInput } from 'puppeteer-core'
import { addNames, choosePicture, OF_PICTURE, openDialog } from '../../tests/every-dialog'
import { makePdf } from '../../tests/pdf'
import { openProgram } from '../../tests/window'
import { dialogRegistry } from '../core/dialogs'
import './features'

interface Stop {
  field: HTMLInputElement
  name: string
  typed?: string
}

interface Walk {
  stops: Stop[]
  /** What had the focus on the way back, and its name as a stop. */
  way: { field: Element; name?: string }[]
  /** What leaves the dialog once Enter was pressed: requests to the engine and the host, and its answer. */
  used: string[] | null
}

declare global {
  interface Window {
    walk: Walk
    isChanging: boolean
  }
}

/** Their Enter gives nothing on that has the typed text in it. */
const KEEPS_TO_ITSELF: Record<string, string> = {
  help: 'it searches while one types',
  'shortcut-editor': 'it searches while one types',
  'search-folder': 'the page itself looks for the words',
  'size-position': 'the engine gets a matrix',
  separations: 'the page itself adds up the inks',
  preflight: 'only its button checks again',
  'make-id': 'the password locks what it makes',
  templates: 'the page itself makes the document',
  toc: 'a blank page comes first',
  'ai-translate': 'no service is set up',
  welcome: 'its first page leads to the next',
  'properties, number "Page"': 'it chooses what shows',
  'reading-order, number "Page"': 'it chooses what shows'
}

/** A field that changes with another one. */
const FOLLOWS: Record<string, RegExp> = { 'size-position': /^number "(Width|Height)"/ }

const PAGES = 40
const userData = mkdtempSync(join(tmpdir(), 'vellumora-test-'))
const file = join(userData, 'open.pdf')
writeFileSync(file, await makePdf(Array(PAGES).fill({}), addNames))
const settings = { welcomed: true, author: 'Ann', nameSet: true, units: 'pt' }
writeFileSync(join(userData, 'settings.json'), JSON.stringify(settings))
const { page } = await openProgram([file], { userData })
// After the program's own end.
after(() => rm(userData, { recursive: true, force: true, maxRetries: 10 }))
// Each key draws the window anew: a small one, without movement, takes far less of the processor's time.
await page.setViewport({ width: 1000, height: 700 })
await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }])
await page.waitForSelector('.page canvas')

/** Notes what a dialog sends after Enter. None of its work is done, so that the next one finds the same document. */
function listen(): void {
  const { __vellumora: app } = window
  const doc = app.doc!
  const isListening = 'walk' in window
  window.walk = { stops: [], way: [], used: null }
  if (isListening) return
  addEventListener('focusin', ({ target }) => {
    const { stops, way } = window.walk
    const known = stops.find(({ field }) => field === target)
    way.push({ field: target as Element, name: known?.name })
  })
  const plain = (_: string, value: unknown) =>
    value instanceof Map || value instanceof Set
      ? [...value]
      : ArrayBuffer.isView(value)
        ? null
        : value
  const note = (facts: unknown) => window.walk.used?.push(JSON.stringify(facts, plain) ?? '')
  const stop = () => {
    throw Object.assign(new Error('Stopped by the test.'), { quiet: true })
  }
  window.isChanging = false
  const engine = Object.getPrototypeOf(doc.engine)
  const { callT } = engine
  engine.callT = async function (...request: unknown[]) {
    note(request)
    const isReading = /^(bitmap|render|measure|userUnits)/.test(String(request[0]))
    return window.walk.used && window.isChanging && !isReading ? stop() : callT.apply(this, request)
  }
  doc.change = async (_, work) => {
    window.isChanging = true
    try {
      return await work()
    } finally {
      window.isChanging = false
    }
  }
  const acting = (name: string) => async (request: unknown) => {
    note([name, request])
    return name === 'openDialog' ? ['/nowhere'] : stop()
  }
  const ACTS =
    /^((open|save)Dialog|(write|copy|delete|rename|fetch|find|keep|print|scan|temp)[A-Z].*|print|scan|email|htmlToPdf|newWindow|idsSave|aiKeySet|setSettings)$/
  window.__velmTest = new Proxy(
    {},
    { get: (_, name: string) => (window.walk.used && ACTS.test(name) ? acting(name) : undefined) }
  )
  const { closeDialog } = app
  app.closeDialog = (entry, answer) => {
    note(answer)
    closeDialog.call(app, entry, answer)
  }
  // Such a list stays closed: what is chosen in it would be carried out.
  HTMLSelectElement.prototype.showPicker = () => {}
}

/** All at once, as somebody types who doesn't look. */
const press = (...keys: string[]) =>
  Promise.all(keys.map(key => page.keyboard.press(key as KeyInput)))

async function pressWith(held: KeyInput, ...keys: string[]): Promise<void> {
  await Promise.all([page.keyboard.down(held), press(...keys)])
  await page.keyboard.up(held)
}

/** What has the focus; `isNew` until the way has come round to it again. `typed` went into the stop before. */
const stopHere = (typed?: string) =>
  page.evaluate(async typed => {
    // What the dialog has read meanwhile may replace the field; the dialog itself has the focus a moment later.
    const end = performance.now() + 10_000
    while (document.activeElement === document.body && performance.now() < end)
      await new Promise(requestAnimationFrame)
    const field = document.activeElement as HTMLInputElement
    const { stops } = window.walk
    if (typed !== undefined) stops.at(-1)!.typed = typed
    const label = field.getAttribute('aria-label') ?? field.textContent?.slice(0, 30)
    const name = `${field.type ?? field.tagName} "${label}"`
    const known = stops.findIndex(stop => stop.field === field)
    if (known < 0) stops.push({ field, name })
    const { type, value, min, max } = field
    const isInside = field.closest('.modal') !== null
    return { name, type, value, min, max, isInside, isNew: known < 0 }
  }, typed)

/** The fields that have something else than what was typed. */
const lost = () =>
  page.evaluate(() => {
    const there = [...document.querySelectorAll<HTMLInputElement>('.modal [aria-label]')]
    return window.walk.stops.flatMap(({ name, field, typed }) => {
      // Another choice may have taken it away, or another field stands in its place.
      const now = field.isConnected
        ? field
        : there.find(other => other.ariaLabel === field.ariaLabel)
      const isLost = typed !== undefined && now && now.value !== typed
      return isLost ? `${name} has "${now.value}", not "${typed}"` : []
    })
  })

type Field = Awaited<ReturnType<typeof stopHere>>

const TYPED_IN = /^(text|search|password|number|email|url|textarea)$/
/** Even pages, which every choice of pages has. */
const FIRST = 12
let last = 0

/** Another one for each field: an even page, which every choice of pages has, or as near as the field allows. */
function textFor({ type, value, min, max }: Field): string {
  last = last < PAGES ? Math.max(FIRST, last + 2) : FIRST
  if (type === 'password') return 'secret'
  if (value.startsWith('https://')) return `https://a.example/${last}`
  if (type !== 'number') return String(last)
  const low = Math.max(1, Math.ceil(Number(min)))
  const number =
    max && last > Number(max) ? low + (last % (Number(max) - low + 1)) : Math.max(low, last)
  return String(number)
}

/** From the first field to the last, and round to the first again. */
async function goOn(): Promise<number> {
  let text: string | undefined
  for (let count = 0; ; count++) {
    const here = await stopHere(text)
    text = undefined
    if (!here.isNew) return count
    assert.ok(here.isInside, `The focus left for ${here.name}.`)
    if (TYPED_IN.test(here.type)) {
      text = textFor(here)
      // Tab selects what a field has, but not in a text area.
      if (count === 0 || here.type === 'textarea') await pressWith('Control', 'a')
      await press(...text, 'Tab')
    } else if (here.type === 'select-one') {
      // The last choice is often one that asks for more.
      await press('End', 'Tab')
    } else await press('Tab')
  }
}

/** Back by Shift+Tab past all `count` stops, and on to the last field in which Enter can be pressed. */
async function goBack(count: number): Promise<Field | null> {
  await page.evaluate(() => {
    window.walk.way = []
  })
  await pressWith('Shift', ...Array(count).fill('Tab'))
  const { passedBy, outside } = await page.evaluate(() => {
    const { stops, way } = window.walk
    const names = new Set(way.map(({ name }) => name))
    const typed = stops.filter(({ typed, field }) => typed && field.isConnected)
    const passedBy = typed.flatMap(({ name }) => (names.has(name) ? [] : name))
    const left = way.filter(({ field }) => field.isConnected && !field.closest('.modal'))
    return { passedBy, outside: left.map(({ field }) => field.outerHTML.slice(0, 100)) }
  })
  assert.deepEqual(passedBy, [], 'Shift+Tab passes fields by.')
  assert.deepEqual(outside, [], 'The focus left the dialog.')
  for (let left = count; left > 0; left--) {
    await pressWith('Shift', 'Tab')
    const here = await stopHere()
    assert.ok(here.isInside, `The focus left for ${here.name}.`)
    if (TYPED_IN.test(here.type) && here.type !== 'textarea') return here
  }
  return null
}

/** Types another text into the field that has the focus; Enter at once gives it on, if the main button can be pressed. */
async function finish(field: Field): Promise<void> {
  const text = textFor(field)
  await press(...text)
  const canEnter = await page.evaluate(() => {
    window.walk.used = []
    return (
      document.querySelector('.modal-footer :is(.button-main, .button-danger):enabled') !== null
    )
  })
  if (!canEnter) return
  await press('Enter')
  // Pages count from 0.
  const pattern = `(?<![\\d.])(${text}|${Number(text) - 1})(?![\\d.])`
  await page
    .waitForFunction(
      pattern => window.walk.used?.some(fact => new RegExp(pattern).test(fact)),
      { polling: 20, timeout: 30_000 },
      pattern
    )
    .catch(async () => {
      const used = await page.evaluate(() => window.walk.used?.join('\n').slice(0, 1000))
      assert.fail(`Enter in ${field.name} doesn't use ${text}, but:\n${used}`)
    })
  // What it began must not go on beside the next dialog.
  await page.waitForFunction(() => {
    const footer = document.querySelector('.modal-footer')
    const isWorking = footer && !footer.querySelector(':is(.button-main, .button-danger):enabled')
    return !isWorking && !window.isChanging && !window.__vellumora.busy
  })
}

test('clicks and arrows go from one number to the next, and none is lost, nor its comma', async () => {
  const size = () =>
    page.evaluate(() => {
      const { w, h } = window.__vellumora.doc!.pages[0]!
      return [w, h].map(points => Math.round(points * 10) / 10)
    })
  const [w, h] = await size()
  await openDialog(page, 'crop')
  const field = (label: string) => page.waitForSelector(`.modal [aria-label="${label}"]`)
  for (const [label, margin] of Object.entries({
    Top: '10',
    Bottom: '20',
    Left: '30,5',
    Right: '40'
  })) {
    await (await field(label))!.click()
    await pressWith('Control', 'a')
    await press(...margin)
  }
  // The arrow that counts up.
  const { x, y, width } = (await (await field('Top'))!.boundingBox())!
  await page.mouse.click(x + width - 8, y + 8)
  await (await field('Pages'))!.click()
  await pressWith('Control', 'a')
  await press('1', 'Enter')
  await page.waitForFunction(() => window.__vellumora.doc!.undoLabel === 'Crop pages')
  // The step is there before the pages are read anew.
  await page.evaluate(() => window.__vellumora.doc!.inTurn(async () => {}))
  const cropped = await size()
  await page.evaluate(() => window.__vellumora.doc!.undo())
  // Some of the dialogs that follow are about it.
  await choosePicture(page)
  // One step is a tenth.
  assert.deepEqual(cropped, [w! - 70.5, h! - 30.1])
})

test('a zoom keeps its comma', async () => {
  await page.evaluate(() => void window.__vellumoraCmds.run('zoom-to'))
  await page.waitForSelector('.modal input:focus')
  await press(...'133,5', 'Enter')
  await page.waitForFunction(() => Math.abs(window.__vellumora.doc!.view.zoom - 1.335) < 1e-6)
})

const LENGTHS: [typed: string, real: number][] = [
  ['1,000', 1000],
  ['1,5', 1.5],
  ['10,000.5', 10_000.5],
  ['1,000,000', 1_000_000],
  ['0,125', 0.125],
  // Over a selected fraction.
  ['.5', 0.5]
]
for (const [typed, real] of LENGTHS)
  test(`a length typed as "${typed}" is ${real}, also after a turn of the wheel`, async () => {
    await page.evaluate(() => void window.__vellumoraCmds.run('measure-scale'))
    const field = (await page.waitForSelector('.modal ::-p-aria(Is in real life)'))!
    await field.click({ count: 3 })
    await press(...typed)
    await field.hover()
    await page.mouse.wheel({ deltaY: -100 })
    await press('Enter')
    await page.waitForSelector('.modal', { hidden: true })
    assert.equal(await page.evaluate(() => window.__vellumora.settings.measureScale?.real), real)
  })

test('a fraction that Undo brings back is none of the thousands typed over it', async () => {
  await page.evaluate(() => {
    const { measureScale } = window.__vellumora.settings
    return window.__vellumora.saveSettings({ measureScale: { ...measureScale!, real: 1.375 } })
  })
  await page.evaluate(() => void window.__vellumoraCmds.run('measure-scale'))
  const field = (await page.waitForSelector('.modal ::-p-aria(Is in real life)'))!
  await field.click({ count: 3 })
  await press(...'1,5')
  await pressWith('Control', 'z')
  await page.waitForFunction("document.activeElement.value === '1.375'")
  await press('Enter')
  await page.waitForSelector('.modal', { hidden: true })
  assert.equal(await page.evaluate(() => window.__vellumora.settings.measureScale?.real), 1.375)
})

async function open(name: string, tab: number): Promise<number> {
  await page.evaluate(listen)
  await page.evaluate(async () => {
    const { __vellumora: app } = window
    // Some dialogs make a document.
    for (const doc of app.docs.slice(1)) await app.closeDoc(doc, false)
  })
  // A page that has changed since lets go of it.
  if (OF_PICTURE.includes(name) && !(await page.$('.edit-outlines .chosen')))
    await choosePicture(page)
  await openDialog(page, name)
  const tabs = await page.$$('.modal [role=tab]')
  await tabs[tab]?.click()
  return tabs.length
}

for (const name of Object.keys(dialogRegistry))
  test(`${name} keeps what is typed, and Enter uses it`, async () => {
    const keepsAll = async () => {
      const faults = (await lost()).filter(fault => !FOLLOWS[name]?.test(fault))
      assert.deepEqual(faults, [])
    }
    for (let tab = 0, tabs = 1; tab < tabs; tab++) {
      tabs = await open(name, tab)
      if (!(await page.$('.modal :is(input, textarea, select):enabled'))) continue
      const count = await goOn()
      await keepsAll()
      const field = await goBack(count)
      await keepsAll()
      if (field && !KEEPS_TO_ITSELF[name] && !KEEPS_TO_ITSELF[`${name}, ${field.name}`])
        await finish(field)
    }
  })
