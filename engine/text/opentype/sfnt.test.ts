/*
 * Builds a font collection in memory from two font files and checks that the face for the wanted
 * language moves to the front, while a language that neither face has leaves the order alone.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findFont } from '../../testing'
import { postScriptName, putLanguageFirst, readTables, viewOf } from './sfnt'

/** A collection of these fonts, each with its own tables. */
function collectionOf(fonts: Uint8Array[]): Uint8Array {
  const head = 12 + 4 * fonts.length
  // The first font begins behind the 12-byte header and one 4-byte offset per font: at 20 for two
  // fonts.
  const starts = fonts.map((_, i) => fonts.slice(0, i).reduce((sum, one) => sum + one.length, head))
  const file = new Uint8Array(starts.at(-1)! + fonts.at(-1)!.length)
  const view = viewOf(file)
  file.set(new TextEncoder().encode('ttcf'))
  view.setUint32(8, fonts.length)
  for (const [i, font] of fonts.entries()) {
    file.set(font, starts[i])
    view.setUint32(12 + 4 * i, starts[i])
    for (let table = 0; table < view.getUint16(starts[i] + 4); table++) {
      const offset = starts[i] + 12 + 16 * table + 8
      // Offsets count from the start of the whole file, so each grows by its font's new position.
      view.setUint32(offset, view.getUint32(offset) + starts[i])
    }
  }
  return file
}

test('a collection gives the face of the wanted language', () => {
  const fonts = ['JP', 'KR'].map(code => findFont(`cjk/NotoSans${code}-Regular.otf`)!)
  const file = collectionOf(fonts)
  const names = () => [0, 1].map(face => postScriptName(readTables(file, face)))
  const before = names()
  putLanguageFirst(file, 'SC')
  assert.deepEqual(names(), before)
  putLanguageFirst(file, 'KR')
  assert.deepEqual(names(), before.toReversed())
  assert.match(names()[0], /KR/)
})
