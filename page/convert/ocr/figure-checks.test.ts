/*
 * Runs the checks of a recognized page against a real engine and asserts which engine calls they
 * make, in which order. One helper builds a recognition result of a single line, whose baseline
 * decides how the page lies. The other opens a document, records the calls on their way to the
 * engine and can cancel halfway.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { Doc } from '../../core/document/doc'
import { cancelled } from '../../core/errors'
import { withChecks } from './figure-checks'
import { type OcrResult, resultOf } from './ocr-result'

startPage()

/** A line of words, and how the page has to be turned for it to stand upright. */
function lineOf(texts: string[], baseline: [number, number, number, number]): OcrResult {
  const [x0, y0, x1, y1] = baseline
  const words = texts.map((text, i) => ({
    text,
    confidence: 95,
    bbox: { x0: 100, y0: 100 + 50 * i, x1: 110, y1: 140 + 50 * i }
  }))
  const line = { words, baseline: { x0, y0, x1, y1 } }
  return resultOf([{ paragraphs: [{ lines: [line] }] }], texts.join(' '))
}

async function check(read: OcrResult, control = new AbortController()) {
  const doc = new Doc()
  await doc.open(await makePdf([{ text: ['12.50', '13.50', '26.00'] }]))
  const asked: unknown[][] = []
  const { engine } = doc
  const call = engine.call.bind(engine) as (...request: unknown[]) => Promise<unknown>
  // Cancelling happens before the request is passed on, so the checks meet the aborted signal at
  // their first step.
  engine.call = ((op: string, id: string, page: number, how: unknown) => {
    asked.push(op === 'turnPicture' ? [op, how] : [op])
    if (op === 'unreadInk') control.abort(cancelled())
    return call(op, id, page, how)
  }) as typeof engine.call
  const { signal } = control
  const result = withChecks({ doc, page: 0, langs: ['eng'], signal }, read)
  // The promise is wrapped in an object, because an async function would otherwise wait for it and
  // the test could not assert its rejection. `asked` keeps filling until it settles.
  return { result, asked }
}

test('Cancel turns the picture of a page on its side back', async () => {
  const { result, asked } = await check(lineOf(['12.50', '13.50', '26.00'], [110, 300, 110, 100]))
  await assert.rejects(result, { quiet: true })
  assert.deepEqual(asked, [['turnPicture', 1], ['unreadInk'], ['turnPicture', 0]])
})

// Six words in one line just reach the six per line of running text, and no word has a digit, so
// `checkFigures` is not asked for.
test('running text without figures is only looked through for words that were passed over', async () => {
  const words = 'Thank you for the friendly letter'.split(' ')
  const { result, asked } = await check(lineOf(words, [100, 140, 300, 140]))
  assert.equal((await result).words.length, words.length)
  assert.deepEqual(asked, [['unreadInk']])
})
