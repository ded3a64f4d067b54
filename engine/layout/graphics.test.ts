/*
 * Draws small pages from PDF operators, reads them through OPS.pageSource and checks which shapes
 * come back as rules and which as fills. The tests share one set of documents, closed after the
 * last of them, and open their page under the same name.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { drawnPdf } from '../../tests/drawn-page'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

test('a high box that a clipping path cuts down to a line is a line', async () => {
  // The clip is 1 point high, so the 20 point box comes out under the 3 points that a fill must
  // exceed. The second box is painted after Q, free of the clip.
  const line = '50 100 m 150 100 l 150 101 l 50 101 l h W n'
  docs.open(
    'doc',
    await drawnPdf({ content: `q ${line} 1 0 0 rg 50 100 100 20 re f Q 50 150 100 20 re f` })
  )
  const { rules, fills } = await OPS.pageSource(docs, 'doc', 0)
  assert.deepEqual(
    rules.map(({ w, h }) => [w, h]),
    [[100, 0]]
  )
  assert.deepEqual(
    fills.map(({ h }) => h),
    [20]
  )
})

test('a frame painted as one box without another is four lines, and round corners are none of them', async () => {
  const frame = '50 100 m 150 100 l 150 200 l 50 200 l h 51 101 98 98 re f*'
  const round =
    '60 20 m 240 20 l 245 20 250 25 250 30 c 250 60 l 50 60 l 50 30 l 50 25 55 20 60 20 c f'
  docs.open('doc', await drawnPdf({ content: `0.5 g ${frame} ${round}` }))
  const { rules, fills } = await OPS.pageSource(docs, 'doc', 0)
  assert.deepEqual(rules.map(({ w, h }) => [w, h]).sort(), [
    [0, 100],
    [0, 100],
    [100, 0],
    [100, 0]
  ])
  assert.deepEqual(
    fills.map(({ w, h }) => [w, h]),
    [[200, 40]]
  )
})

test('a white line shows only where the page is dark', async () => {
  // The first box has a mean component near 60, the second near 230, and the third line has no box
  // below it.
  const [dark, light] = ['0.1 0.2 0.4 rg 50 100 100 20 re f', '0.9 g 50 150 100 20 re f']
  const lines = '1 G 100 100 m 100 120 l S 100 150 m 100 170 l S 100 20 m 100 40 l S'
  docs.open('doc', await drawnPdf({ content: `${dark} ${light} ${lines}` }))
  const { rules } = await OPS.pageSource(docs, 'doc', 0)
  assert.deepEqual(
    rules.map(({ x, h }) => [x, h]),
    [[100, 20]]
  )
})
