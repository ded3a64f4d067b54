import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { setGlyphlessFont } from '../../../engine/text/text-layer'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { Doc } from '../../core/document/doc'
import { fixDoubt, noteDoubts, ocrDoubts } from './doubts'

startPage()
setGlyphlessFont(readFileSync('fonts/GlyphLess.ttf'))

const word = (text: string, conf: number, y = 50) => ({
  text,
  conf,
  x: 50,
  y,
  w: 40,
  h: 12,
  angle: 0
})
const texts = (doc: Doc) => ocrDoubts(doc).map(({ text }) => text)

async function open(): Promise<Doc> {
  const doc = new Doc()
  await doc.open(await makePdf([{}, {}]))
  return doc
}

test('doubtful words are listed in page order, and reading a page again replaces its own', async () => {
  const doc = await open()
  noteDoubts(doc, 1, [word('old', 30)])
  noteDoubts(doc, 0, [word('Tota1', 74.9, 90), word('--', 30), word('sure', 75), word('Жук', 40)])
  assert.deepEqual(texts(doc), ['Жук', 'Tota1', 'old'])
  noteDoubts(doc, 1, [word('new', 30)])
  assert.deepEqual(texts(doc), ['Жук', 'Tota1', 'new'])
})

test('a correction is an undo step; a word that is gone only leaves the list', async () => {
  const doc = await open()
  await doc.engine.call('addOcrText', doc.id, 0, [word('Tota1', 50)])
  noteDoubts(doc, 0, [word('Tota1', 50), word('gone', 50, 200)])
  const [there, gone] = ocrDoubts(doc)
  assert.deepEqual([await fixDoubt(doc, there, 'Total'), await fixDoubt(doc, gone, 'x')], [1, 0])
  assert.equal((await doc.text(0)).chars.join('').trim(), 'Total')
  assert.deepEqual([texts(doc), doc.undoStack.length], [[], 1])
})
