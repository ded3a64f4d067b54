// Layers in an open document, with the questions that the user is asked.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { app } from '../../core/app'
import '../../window/features'
import { run } from '../../core/commands'
import { listLayers, setLayers } from './layers'

/**
 * Takes one document through adding, hiding, merging and undoing a layer, using the commands that
 * users run. The file picker and the dialogs are replaced by prepared answers, and the questions
 * asked are collected. Each step builds on the state that the one before it left.
 */
const host = startPage()
await app.init()

const questions: unknown[] = []

/** Gives the dialogs that come up these answers, in turn. */
function answer(...answers: unknown[]): void {
  app.dialog = async <Result>(_name: string, props: Record<string, unknown> = {}) => {
    // Confirmations are recorded by their text, and prompts, which have none, by the value they
    // suggest.
    questions.push(props.text ?? props.value)
    return answers.shift() as Result
  }
}

test('another PDF becomes a layer, which is hidden, brought back and merged', async () => {
  host.files.set('/plans/Wiring.pdf', await makePdf([{ text: ['Cable'] }]))
  host.bridge.openDialog = async () => ['/plans/Wiring.pdf']
  const doc = (await app.openBytes(await makePdf([{ text: ['House'] }, {}]), 'a.pdf'))!
  const shown = async () => (await listLayers(doc)).map(({ name, visible }) => [name, visible])

  // The first answer names the layer, the second declines the first merge, so the layer must still
  // be there after it.
  answer('Wiring', false)
  await run('layers-add-pdf')
  assert.deepEqual([app.ui.leftPane, doc.undoLabel], ['layers', 'Add a layer'])
  assert.match(app.toasts.at(-1)!.text, /^Added the layer Wiring\./)
  const [layer] = await listLayers(doc)
  await setLayers(doc, new Map([[layer!.id, false]]))
  assert.deepEqual(await shown(), [['Wiring', false]])

  await run('layers-merge')
  assert.deepEqual(questions, [
    'Wiring',
    'The 1 layer becomes ordinary page content that is always shown. The hidden layer will be visible again.'
  ])
  assert.deepEqual(await shown(), [['Wiring', false]])
  answer(true)
  await run('layers-merge')
  assert.deepEqual(await shown(), [])
  await doc.undo()
  // The first undo takes back the merge and this one the hiding, so the layer is visible again but
  // still added.
  await doc.undo()
  assert.deepEqual(await shown(), [['Wiring', true]])
})
