/*
 * Runs the copy commands, preflight and the colour and trim-box changes against real engines in
 * LocalWorker, with a fake host whose files live in a map. The setup below answers the hooks,
 * starts the app and replaces the save dialog and `app.dialog`, so that commands which normally
 * ask the user run straight through. The tests then look at the written files, the recorded
 * report, the toasts and the state of the document. They share one app and one host, so each opens
 * a document under a name of its own.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { LocalWorker, startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { cancelled } from '../../core/errors'
import { drawEarly, isCertLocked } from '../../core/files/hooks'
import { convertColors } from '../colour/convert-colors'
import { makeArchival } from './copies'
import { preflight, setTrimBoxes } from './preflight'
import type { CopyOutcome } from './report-dialog'
import { saveArchivalCopy, savePdfx } from './saving'

const host = startPage()
// Both hooks need an answer before a document is opened. These say that no file is locked for
// certificates and that there is nothing to draw early.
isCertLocked.answer(() => false)
drawEarly.answer(() => {})
await app.init()
const PROFILE = '/press.icc'
host.files.set(PROFILE, new Uint8Array(readFileSync('icc/Tindlecraft-Coated.icc')))
// Accepts the proposed path, so a copy lands exactly where askTarget suggests, such as
// `/docs/flyer (X-1a).pdf`.
host.bridge.saveDialog = async options => options.defaultPath ?? null

let reported: CopyOutcome | undefined
// Answers the options dialog with fixed choices. Any other dialog counts as the report: its props
// are kept in `reported` for the test to examine, and it closes with null.
app.dialog = (async (name, props) => {
  if (name === 'pdfx') return { std: 'X-1a', profilePath: PROFILE, intent: 1, keepBlack: true }
  reported = props as unknown as CopyOutcome
  return null
}) as typeof app.dialog

async function open(name: string): Promise<Doc> {
  host.files.set(`/docs/${name}.pdf`, await makePdf([{ text: ['Hello'] }]))
  return (await app.openPath(`/docs/${name}.pdf`))!
}

/**
 * The smallest job that the functions under test accept: a signal that can be aborted and a `step`
 * that does nothing. Without an argument, the signal is one that nobody aborts.
 */
const job = (signal = new AbortController().signal) => ({ signal, step() {} })

test('a print-shop copy is written beside the document, which stays as it is', async () => {
  const doc = await open('flyer')
  const before = await doc.saveBytes()
  await savePdfx(doc)
  assert.deepEqual([reported?.ok, reported?.issues], [true, []])
  assert.ok(host.files.get('/docs/flyer (X-1a).pdf')?.length)
  assert.deepEqual(await doc.saveBytes(), before)
  assert.equal(doc.dirty, false)
  // A worker counts as a scratch engine if it was asked to make the copy or to check it. None of
  // these may still be running once savePdfx has resolved.
  const isScratch = ({ asked }: LocalWorker) =>
    asked.includes('makePdfx') || asked.includes('preflight')
  assert.ok(![...LocalWorker.running].some(isScratch), 'the scratch engines have ended')
})

test('a password that is not saved yet stops the copies and shows in preflight', async () => {
  const doc = await open('secret')
  // The password exists just as an unsaved change here, so the check must follow the document's
  // present state and not the file on disk.
  await doc.change('Add password', () => doc.encrypt('u', 'o', 0))
  await saveArchivalCopy(doc)
  assert.match(app.toasts.at(-1)!.text, /^An archival copy cannot have a password/)
  assert.ok(!host.files.has('/docs/secret (archival).pdf'))
  // The finding is first because preflight puts it in front of the engine's own. Under 'basic' it
  // is a warning; under another standard it would be an error.
  const [first] = await preflight(doc, 'basic', { profilePath: PROFILE }, job())
  assert.deepEqual([first.sev, first.fix], ['warn', 'password'])
})

test('Cancel ends the work quietly', async () => {
  const control = new AbortController()
  // Not awaited yet, so that the abort below reaches work already begun. The rejection carries the
  // `quiet` mark of the error given as the abort reason.
  const making = makeArchival(await open('long'), job(control.signal))
  control.abort(cancelled())
  await assert.rejects(making, { quiet: true })
})

test('Cancel ends a change of colours even while its engine is stuck in a picture', async t => {
  const doc = await open('poster')
  const control = new AbortController()
  const { postMessage } = LocalWorker.prototype
  // Swallows the convertColors message, so the engine gives no answer, and cancels right
  // afterwards. The conversion can then end through the signal alone. Other messages pass through
  // unchanged.
  const stuck: typeof postMessage = function (this: LocalWorker, ...sent) {
    if (sent[0].op === 'convertColors') queueMicrotask(() => control.abort(cancelled()))
    else postMessage.apply(this, sent)
  }
  t.mock.method(LocalWorker.prototype, 'postMessage', stuck)
  const converting = convertColors(doc, 'cmyk', { profilePath: PROFILE }, job(control.signal))
  await assert.rejects(converting, { quiet: true })
  // The document has no change and no undo step, and its engine still works: setting trim boxes
  // afterwards succeeds on the one page.
  assert.deepEqual([doc.dirty, doc.canUndo, await setTrimBoxes(doc)], [false, false, 1])
})

test('a fix that finds nothing to do leaves no undo step', async () => {
  const doc = await open('trim')
  assert.deepEqual([await setTrimBoxes(doc), await setTrimBoxes(doc)], [1, 0])
  // Had the second call, which changed 0 pages, left a step, this undo would take back that empty
  // step. The boxes would still be there and the last call would answer 0, not 1.
  await doc.undo()
  assert.equal(await setTrimBoxes(doc), 1)
})
