/*
 * Checks the list of doubtful words that a document keeps: which words enter it, how a correction
 * changes page and list, and how entries follow their pages. Each test opens a fresh two-page
 * document and notes words by hand, so no recognition runs. Expected places are written as text,
 * page, x, y and angle.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { setGlyphlessFont } from '../../../engine/text/text-layer'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { Doc } from '../../core/document/doc'
import { fixDoubt, noteDoubts, ocrDoubts, shareDoubts } from './doubts'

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
  // 74.9 is listed and 75 is not, which pins the limit; '--' has no letters or digits and stays
  // out despite its 30. 'Жук' comes first because it stands higher, at 50 against 90.
  noteDoubts(doc, 0, [word('Tota1', 74.9, 90), word('--', 30), word('sure', 75), word('Жук', 40)])
  assert.deepEqual(texts(doc), ['Жук', 'Tota1', 'old'])
  noteDoubts(doc, 1, [word('new', 30)])
  assert.deepEqual(texts(doc), ['Жук', 'Tota1', 'new'])
})

test('a correction is an undo step; a word that is gone only leaves the list', async () => {
  const doc = await open()
  // Only 'Tota1' is put on the page, so 'gone' has nothing to correct: its fix returns 0 and adds
  // no undo step.
  await doc.engine.call('addOcrText', doc.id, 0, [word('Tota1', 50)])
  noteDoubts(doc, 0, [word('Tota1', 50), word('gone', 50, 200)])
  const [there, gone] = ocrDoubts(doc)
  assert.deepEqual([await fixDoubt(doc, there, 'Total'), await fixDoubt(doc, gone, 'x')], [1, 0])
  assert.equal((await doc.text(0)).chars.join('').trim(), 'Total')
  assert.deepEqual([texts(doc), doc.undoStack.length], [[], 1])
})

test('doubtful words go with their page when it moves, turns, is deleted, comes back or is cut', async () => {
  const doc = await open()
  noteDoubts(doc, 0, [word('left', 50)])
  noteDoubts(doc, 1, [word('first', 50), { ...word('last', 50), x: 500, y: 700 }])
  const { engine, id } = doc
  const places = () =>
    ocrDoubts(doc).map(({ text, page, x, y, angle }) => [text, page, x, y, angle])
  const before = places()
  const [, first, last] = before
  await doc.change('Move', () => engine.call('reorderPages', id, [1, 0]))
  assert.deepEqual(places(), [
    ['first', 0, 50, 50, 0],
    ['last', 0, 500, 700, 0],
    ['left', 1, 50, 50, 0]
  ])
  await doc.change('Turn', () => engine.call('rotatePages', id, [0], 1))
  // After a quarter turn the old distance from the bottom becomes x: 792 - 700 - 12 = 80, and the
  // old x of 500 becomes y.
  assert.deepEqual(places()[1], ['last', 0, 792 - 700 - 12, 500, 270])
  await doc.change('Delete', () => engine.call('deletePages', id, [1]))
  assert.deepEqual(texts(doc), ['first', 'last'])
  // One undo for each of the move, the turn and the deletion.
  for (let steps = 0; steps < 3; steps++) await doc.undo()
  assert.deepEqual(places(), before)
  await doc.change('Split', () => engine.call('splitPages', id, [0, 1], 2, 1))
  shareDoubts(doc, [0, 1], 2)
  // Two pages cut into two columns make four. 'last' at x 500 falls in the right half, which
  // begins at 306, so it lands on page 3 at 194.
  assert.deepEqual(places(), [
    before[0],
    ['first', 2, ...first!.slice(2)],
    ['last', 3, 194, 700, 0]
  ])
  assert.equal(last![2], 500)
})
