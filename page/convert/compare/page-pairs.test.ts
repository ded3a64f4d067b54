// Which pages belong together when some have come or gone, with the real engine in process.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { Doc } from '../../core/document/doc'
import { matchingPages, type PagePair, pairsByText } from './page-pairs'

startPage()

/**
 * Only the signal is used by `matchingPages`. This one never aborts, so its check before each page
 * lets the pairing run on.
 */
const job = { step() {}, signal: new AbortController().signal }

/** A drawing on each page, further right with each number, under the same stamp. */
async function drawings(...places: number[]): Promise<Doc> {
  // Without digits each stamp is just "ABC", fewer than the 40 letters that `matchingPages` needs
  // to go by text, so it compares sketches of the drawings instead.
  const bytes = await makePdf(
    places.map((_, i) => ({ text: [`ABC00${i}`] })),
    pdf => {
      for (const [i, place] of places.entries())
        pdf.getPage(i).drawRectangle({ x: 60 * place, y: 300, width: 50, height: 200 })
    }
  )
  const doc = new Doc()
  await doc.open(bytes)
  return doc
}

/**
 * Places in the older version, places in the newer, pairs wanted. With equal page counts, pairs by
 * likeness win only if more of them are alike: two against none in the second case, but two
 * against two in the third, so pages stay in place.
 */
const VERSIONS: [string, number[], number[], PagePair[]][] = [
  [
    'one has come',
    [1, 2, 3],
    [1, 7, 2, 3],
    [
      [0, 0],
      [null, 1],
      [1, 2],
      [2, 3]
    ]
  ],
  [
    'the first has gone and another has come at the end',
    [1, 2, 3],
    [2, 3, 7],
    [
      [0, null],
      [1, 0],
      [2, 1],
      [null, 2]
    ]
  ],
  [
    'one was drawn anew',
    [1, 2, 3],
    [1, 7, 3],
    [
      [0, 0],
      [1, 1],
      [2, 2]
    ]
  ]
]
for (const [what, was, is, wanted] of VERSIONS)
  test(`drawings without words are known by their looks when ${what}`, async () => {
    const [older, newer] = [await drawings(...was), await drawings(...is)]
    const pairs = await matchingPages(older, newer, job)
    older.dispose()
    newer.dispose()
    assert.deepEqual(pairs, wanted)
  })

test('an inserted page is known although all others have changed a little', () => {
  // The numerals survive the removal of digits, so no two pages are equal and shared words decide.
  // Passing over the new page scores 3/4 + 4/5 + 3/4 = 2.3; passing over the last one instead
  // gives 3/4 + 1/5 + 1/5 = 1.15.
  const older = ['Rent and costs i', 'Pets in the house ii', 'Signed by both iii']
  const newer = ['Rent and fees i', 'A new garden ii', 'Pets in the house iii', 'Signed by both iv']
  const inserted = [
    [0, 0],
    [null, 1],
    [1, 2],
    [2, 3]
  ]
  assert.deepEqual(pairsByText(older, newer), inserted)
  assert.deepEqual(
    pairsByText(newer, older),
    inserted.map(([a, b]) => [b, a])
  )
})
