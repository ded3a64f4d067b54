import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readingsOf } from './text-readings'

const READ: [what: string, text: string, words: string][] = [
  ['a hyphen', 'Konstantino-\npoulos', 'Konstantinopoulos'],
  ['a blank that stood for a soft hyphen', 'Konstantino ‐\npoulos', 'Konstantinopoulos'],
  ['a hyphen of its own', 'Smith‐\nJones', 'Smith-Jones']
]

for (const [what, text, words] of READ)
  test(`a word goes on past ${what} at a line’s end`, () => {
    const chars = Array.from(text)
    const boxes = new Float32Array(4 * chars.length)
    const readings = readingsOf({ chars, boxes, flags: new Uint8Array(chars.length) }, [])
    assert.ok(readings.some(reading => reading.text === words))
  })
