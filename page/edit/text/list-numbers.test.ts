/*
 * Checks how a list counts on when it gets a new entry, from single strings up to the blocks of a
 * page. The first two tests run tables of cases through functions that need nothing but text: one
 * for the entries behind a new one, one for the marker that a new one would get. The last draws a
 * PDF with each entry as a text of its own, and asks which blocks would change, without changing
 * them.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { drawnPdf } from '../../../tests/drawn-page'
import { startPage } from '../../../tests/page'
import { Doc } from '../../core/document/doc'
import { pageBlocks } from '../blocks/blocks'
import { markerBehind, nextEntries, recounted } from './list-numbers'

startPage().bridge.fonts = async () => []

/**
 * The "|" stands before the new entry, which has the same number as the one behind it. In the
 * first case 3 and 4 become 4 and 5, and "more" is passed over.
 */
const COUNTED: [name: string, text: string, changed: string[]][] = [
  ['the next entries count on', '1. a\n2. b\n|3. \n3. c\nmore\n4. d', ['4', '5']],
  ['up to another list', '1. a\n|2. \n2. b\n7. c\n3. d', ['3']],
  ['and none does that has its own number', '1. a\n|2. \n3. b', []],
  ['nor does a bullet', '• a\n|• \n• b', []],
  ['letters do, too', '1. a\na) b\n|b) \nb) c\n2. d\na) e', ['c']],
  ['and Roman numerals', '(iv) a\n|(v) \n(v) b\n(vi) c', ['vi', 'vii']]
]

for (const [name, shown, numbers] of COUNTED)
  test(`behind a new entry ${name}`, () => {
    const text = shown.replace('|', '')
    // Without the "|", its index is where the new marker begins; two further on is still in that
    // line.
    const changes = recounted(text, shown.indexOf('|') + 2)
    assert.deepEqual(
      changes.map(({ number }) => number),
      numbers
    )
    // Each stands at the beginning of its line.
    for (const { at, length } of changes) assert.match(text.slice(0, at + length), /\n\(?[\da-z]+$/)
  })

// The lines of a page, of which the last but one is meant.
const BEHIND: [lines: string[], next: string | undefined][] = [
  [['a) Write down the time.', 'b) Call the warden.', ''], 'c) '],
  [['(h) Keys', '(i) Locks', ''], '(j) '],
  [['(i) Keys', ''], '(ii) '],
  [['A. Doors', 'B. Keys', 'C. Locks', ''], 'D. '],
  [['J. Smith', 'K. Jones', ''], undefined],
  [['A. Smith', 'The caretaker'], undefined],
  [['z. B. am Montag', ''], undefined],
  [['12. März 2026', ''], undefined]
]

// "(i)" is a letter behind "(h)" and gives "(j)", but alone it is a Roman one and gives "(ii)".
test('the entry behind one of a list has its next marker, and other lines have none', () => {
  assert.deepEqual(
    BEHIND.map(([lines]) => markerBehind(lines, lines.length - 2)),
    BEHIND.map(([, next]) => next)
  )
})

test('entries that are texts of their own count on, too, and other lists keep their numbers', async () => {
  const entry = (number: number, x: number, y: number) =>
    `BT /F1 10 Tf ${x} ${y} Td (${number}. The caretaker looks at the heating of all the rooms) Tj 0 -12 Td (and leaves the keys at the office.) Tj ET`
  const content = [1, 2, 3, 4].map(number => entry(number, 20, 290 - 40 * number))
  const doc = new Doc()
  // The fifth entry has the next number but begins 40 points further right, so it belongs to
  // another list.
  await doc.open(await drawnPdf({ content: [...content, entry(5, 60, 80)].join(' ') }))
  const { blocks } = await pageBlocks(doc, 0)
  const [, second] = blocks
  const next = (text: string) => nextEntries(doc, 0, second!, '2. a', text)
  const texts = (await next('2. a\n3. b')).map(([, { runs }]) => runs[0]!.text.slice(0, 6))
  assert.deepEqual(texts, ['4. The', '5. The'])
  // Neither text has more entries than before, so nothing counts on, even where the number itself
  // has changed.
  assert.deepEqual([await next('2. a and b'), await next('3. a')], [[], []])
})
