// Every command that may change a document, in the real program, where whatever it asks is cancelled.
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../../host/testing'
import { makePdf } from '../../tests/pdf'
import { openProgram } from '../../tests/window'

declare const __vellumoraCmds: typeof import('../core/commands')

/** What these take away may be much work. */
const MUST_ASK = [
  'close',
  'revert',
  'comments-delete-all',
  'comments-flatten',
  'form-clear',
  'form-flatten',
  'flatten-all'
]

const file = join(testFolder(), 'form.pdf')
const pdf = await makePdf([{ text: ['One'] }, { text: ['Two'] }], doc => {
  const field = doc.getForm().createTextField('name')
  field.setText('Jane Doe')
  field.addToPage(doc.getPage(0), { x: 72, y: 600, width: 200, height: 20 })
})
writeFileSync(file, pdf)
const { page } = await openProgram([file])
await page.waitForSelector('.page:not([data-blank])')

/** Runs a command and cancels its questions; the answer tells which there were, and what changed. */
const cancelled = (id: string) =>
  page.evaluate(async id => {
    const app = window.__vellumora
    const doc = app.doc!
    const rect = { origin: { x: 90, y: 90 }, size: { width: 20, height: 20 } }
    if (!doc.dirty) await doc.addAnnot(1, { type: 1, rect, contents: 'Not saved yet' })
    const state = () => [doc.closed, doc.dirty, doc.edits, doc.undoStack.length].join()
    const before = state()
    const steps = doc.undoStack.length
    const asked: string[] = []
    let isRunning = true
    void __vellumoraCmds.run(id).finally(() => {
      isRunning = false
    })
    while (isRunning || app.dialogs.length) {
      const question = app.dialogs.at(-1)
      const buttons = [...document.querySelectorAll<HTMLElement>('.modal:last-of-type button')]
      const button =
        buttons.find(({ textContent }) => textContent === 'Cancel') ??
        buttons.find(({ ariaLabel }) => ariaLabel === 'Close')
      if (question && button) {
        asked.push(question.name)
        button.click()
      } else app.busy?.cancel?.()
      await new Promise(requestAnimationFrame)
    }
    await doc.inTurn(async () => {})
    const after = state()
    // The next command finds the same document.
    while (doc.undoStack.length > steps) await doc.undo()
    return { asked, change: before === after ? null : `${before} > ${after}` }
  }, id)

test('Cancel in whatever a command asks leaves the document as it is', async () => {
  const ids = await page.evaluate(() => {
    const changing = new Set<unknown>(['modify', 'annotate', 'fill', 'assemble'])
    const commands = [...__vellumoraCmds.CMDS.values()]
    // Whatever can be on is a tool or a view, and asks nothing.
    const found = commands.filter(({ act, checked }) => changing.has(act) && !checked)
    return ['close', 'revert', ...found.map(({ id }) => id)]
  })
  const asking = []
  for (const id of ids) {
    const { asked, change } = await cancelled(id)
    if (asked.length) asking.push({ id, asked, change })
  }
  assert.deepEqual(
    asking.filter(({ change }) => change),
    []
  )
  const have = new Set(asking.map(({ id }) => id))
  assert.deepEqual(
    MUST_ASK.filter(id => !have.has(id)),
    []
  )
})
