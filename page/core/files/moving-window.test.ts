// Documents that move to another window while somebody types, in the real program.
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../../../host/testing'
import { saidIn, typedFieldsOn, typedFieldsPdf } from '../../../tests/typed-fields'
import { openProgram } from '../../../tests/window'
import type { saveDoc } from './saving'

declare global {
  interface Window {
    __vellumoraSave: typeof saveDoc
  }
}

const path = join(testFolder(), 'a.pdf')
writeFileSync(path, await typedFieldsPdf())
const program = await openProgram([path])
const { page } = program
const { until, isOpen, FIELDS, typeInto } = typedFieldsOn(page)
await isOpen()

for (const [i, [name, open]] of FIELDS.entries())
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
