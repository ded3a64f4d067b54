// Pages whose texts and lines stand where chance has put them: whatever a table lacks, its page is copied.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { pageRows } from '../../page/convert/layout/page-rows'
import { pageModel } from './page-model'
import type { Look, PageSource, Phrase } from './source-types'

const LOOK: Look = {
  font: 'Helvetica',
  generic: 'sans',
  size: 10,
  color: '000000',
  b: false,
  i: false
}
const TEXTS = [
  '8',
  '10',
  '2.8',
  '18,668',
  '09:58',
  'Total',
  'Oak',
  'Some details',
  '. . . . . 9',
  '(1)',
  '12.50 €'
]
const PLACES = [40, 72, 146, 150, 190, 260, 262, 340, 414, 480]

/** The same ones in each run. */
function chance(seed: number): (below: number) => number {
  let state = seed
  return below => {
    state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff
    return Math.floor((state / 0x80000000) * below)
  }
}

function pageOf(seed: number): PageSource {
  const below = chance(seed)
  const one = <Value>(values: Value[]) => values[below(values.length)]!
  const phrases: Phrase[] = []
  let base = 60
  for (let row = 4 + below(10); row > 0; row--) {
    base += one([8, 12, 12, 12, 14, 24, 40])
    for (const x of PLACES.filter(() => !below(4))) {
      const text = one(TEXTS)
      const box = { x: x - (below(2) ? 0 : 5 * text.length), w: 5 * text.length }
      const parts = text.split(' ')
      const words = parts.map((text, i) => {
        const before = 5 * parts.slice(0, i).join(' ').length + (i ? 5 : 0)
        const own = { x: box.x + before, w: 5 * text.length, advance: 5 * text.length }
        return {
          text,
          ...own,
          base,
          order: phrases.length,
          look: LOOK,
          spaced: i > 0,
          isStretched: false
        }
      })
      phrases.push({ ...box, y: base - 8, h: 10, base, size: 10, angle: 0, words })
    }
  }
  const rules = Array.from({ length: below(6) }, () =>
    below(3)
      ? { x: one(PLACES), y: 60 + below(200), w: 100 + below(400), h: 0 }
      : { x: one(PLACES), y: 60 + below(100), w: 0, h: 3 + below(150) }
  )
  return { i: 0, w: 595, h: 842, phrases, rules, fills: [], pictures: [] }
}

test('a page is copied whatever stands on it', () => {
  const failures: string[] = []
  for (let seed = 1001; seed <= 1400; seed++) {
    const page = pageOf(seed)
    try {
      const isCopied = pageRows(structuredClone(page)).length && pageModel(page, 10).blocks.length
      if (!isCopied && page.phrases.length) failures.push(`${seed}: nothing`)
    } catch (failure) {
      failures.push(`${seed}: ${failure}`)
    }
  }
  assert.deepEqual(failures, [])
})
