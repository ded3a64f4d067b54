import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Placed, sourcesOf } from '../../tests/laid-out'
import { pageRows } from './page-rows'

test('names and values below a title are a table, not two columns of text', async () => {
  const rows = [
    ['Housing'],
    ['Colour', 'Anthracite with a clear lacquer on it, or|any other colour'],
    ['Material', 'Cast aluminium, which is painted twice|on all sides'],
    ['Size', '969 × 985 × 66 mm'],
    ['Weight', '12 kg with its packing'],
    ['Lid', 'Tempered glass that opens to the left and|stays open'],
    ['Motor'],
    ['Power', '96 W'],
    ['Noise', 'Hardly more than a whisper'],
    ['Range', '-13 to +72 °C'],
    ['Cable', 'Two metres, in a sleeve of woven nylon|that needs no care'],
    ['Plug', 'Type F and type G'],
    ['Switch', 'On the front, beside the lamp']
  ]
  const placed = rows.flatMap((row, r) =>
    row.flatMap((text, c) =>
      text.split('|').map((line, i): Placed => [line, 76 + 180 * c, 100 + 26 * r + 12 * i])
    )
  )
  const [source] = await sourcesOf([[['Data sheet', 76, 72, { size: 16 }], ...placed]])
  const found = pageRows(source!).slice(1)
  assert.deepEqual(
    found.map(row => row.length),
    rows.map(row => row.length)
  )
})
