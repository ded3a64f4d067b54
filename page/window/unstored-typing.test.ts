// What can't be stored stays where it was typed, and keeps nothing else from the file, in the real window.
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../../host/testing'
import { saidIn, typedFieldsOn, typedFieldsPdf } from '../../tests/typed-fields'
import { openProgram } from '../../tests/window'

/**
 * Makes the engine refuse chosen words, and checks that a save stores the rest, says what it left
 * out and keeps the refused text in its field. `refuse` swaps the engine's `call` in the page, and
 * the loop runs one test for each kind of field. Each test first saves and closes against the
 * refusal, then lifts it, saves again and reopens the file for the next round.
 */
const path = join(testFolder(), 'a.pdf')
writeFileSync(path, await typedFieldsPdf())
const program = await openProgram([path])
const { page } = program
const { until, isOpen, press, FIELDS, typeInto } = typedFieldsOn(page)
await isOpen()

/** The engine refuses whatever has this word, or no longer. */
const refuse = (word: string) =>
  page.evaluate(word => {
    const { engine } = window.__vellumora.doc!
    // Searches a request at any depth. Maps are spread into arrays first, because `Object.values`
    // finds none of their entries.
    const has = (value: unknown): boolean => {
      if (typeof value === 'string') return value.includes(word)
      if (value instanceof Map) return has([...value])
      return !!value && typeof value === 'object' && Object.values(value).some(has)
    }
    // Taken from the prototype, not from the engine itself, so a second `refuse` replaces the
    // first instead of wrapping it.
    const { call } = Object.getPrototypeOf(engine)
    engine.call = word
      ? ((async (...request: unknown[]) => {
          if (has(request)) throw new Error('It was a test.')
          return call.apply(engine, request)
        }) as never)
      : call
  }, word)

const said = (start: string) =>
  page.waitForFunction(
    start => window.__vellumora.toasts.some(({ text }) => text.startsWith(start)),
    {},
    start
  )

for (const [i, [name, open]] of FIELDS.entries())
  test(`what can't be stored of ${name} waits there while the rest is saved`, async () => {
    program.expectError(/It was a test/)
    // A note that the engine accepts. It must reach the file although the field's text is refused
    // in the same save.
    await page.evaluate(contents => {
      const rect = { origin: { x: 500, y: 500 }, size: { width: 20, height: 20 } }
      return window.__vellumora.doc!.addAnnot(0, { type: 1, rect, contents })
    }, `other${i}`)
    await refuse(`unset${i}`)
    await page.evaluate('__vellumora.toasts = []')
    await typeInto(open, `unset${i}`)
    // Inputs and text areas have a `value`. Editable elements have none, so their text is taken
    // instead.
    const shown = () =>
      page.waitForFunction(() =>
        [...document.querySelectorAll('input, textarea, [contenteditable]')].some(el =>
          ((el as HTMLInputElement).value ?? el.textContent).includes('unset')
        )
      )
    await press('Control+s')
    await said('Saved a.pdf without what you typed last. It was a test.')
    assert.match(await saidIn(path), new RegExp(`other${i}`))
    assert.doesNotMatch(await saidIn(path), new RegExp(`unset${i}`))
    await page.waitForSelector('.doc-tab [aria-label="Not saved"]')
    await shown()

    // Closing names the reason too, and Escape keeps both the document and the typed text.
    await press('Control+w')
    await page.waitForSelector('.modal ::-p-text(It was a test.)')
    await press('Escape')
    await page.waitForSelector('.modal', { hidden: true })
    await shown()

    await refuse('')
    await page.evaluate('__vellumora.toasts = []')
    await press('Control+s')
    // Compares the whole text, since the notice of the partial save also begins with "Saved
    // a.pdf".
    await page.waitForFunction(() =>
      window.__vellumora.toasts.some(({ text }) => text === 'Saved a.pdf')
    )
    assert.match(await saidIn(path), new RegExp(`unset${i}`))
    await page.evaluate(() => window.__vellumora.closeDoc(window.__vellumora.doc!, false))
    await page.evaluate(path => void window.__vellumora.openPath(path), path)
    await isOpen()
    // Opening the saved file alone must not count as a change, and the next round starts from that
    // state.
    await until('!doc.dirty')
  })
