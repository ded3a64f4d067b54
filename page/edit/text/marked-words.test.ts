import assert from 'node:assert/strict'
import { test } from 'node:test'
import { HIGHLIGHT, LINK } from '../../../common/annot-subtypes'
import type { Rect } from '../../../engine/types'
import { drawnPdf } from '../../../tests/drawn-page'
import { startPage } from '../../../tests/page'
import { Doc } from '../../core/document/doc'
import { fromE, toE, unionRects } from '../../core/util'
import { pageBlocks } from '../blocks/blocks'
import { withMarksOnWords } from './marked-words'
import { runText } from './rich-runs'
import { blockRuns, changeBlock } from './set-text'

const { bridge } = startPage()
bridge.fonts = async () => []
const doc = new Doc()

const placeOf = async (word: string): Promise<Rect> =>
  unionRects((await doc.engine.call('search', doc.id, 0, word, 0))[0].rects)

const CASES: [name: string, from: string, to: string, follows: boolean][] = [
  ['moves with it', 'alpha', 'a', true],
  ['stays where its line does', 'third', '3rd', true],
  ['stays where it was when the word is gone', 'beta', 'b', false]
]

for (const [name, from, to, follows] of CASES)
  test(`the highlight of a word ${name}`, async () => {
    const lines = [
      [100, 'alpha and beta and gamma'],
      [90, 'with a second line below it'],
      [110, 'and a short third one']
    ]
    const content = lines.map(
      ([x, words], i) => `BT /F1 10 Tf ${x} ${250 - 12 * i} Td (${words}) Tj ET`
    )
    await doc.open(await drawnPdf({ content: content.join(' ') }))
    doc.invalidate('all')
    const had = await placeOf('beta')
    await doc.engine.call('createAnnot', doc.id, 0, {
      id: 'mark',
      type: HIGHLIGHT,
      rect: toE(had),
      segmentRects: [toE(had)],
      color: '#ffff00'
    })
    const [block] = (await pageBlocks(doc, 0)).blocks
    const text = runText(await blockRuns(doc, 0, block)).replace(from, to)
    await withMarksOnWords(doc, [0], () => changeBlock(doc, 0, block, { runs: [{ text }] }))
    await doc.open(await doc.saveBytes())
    const [mark] = await doc.engine.call('annots', doc.id, 0)
    const wanted = follows ? await placeOf('beta') : had
    const now = unionRects(mark.segmentRects!.map(fromE))
    for (const side of ['x', 'y', 'w', 'h'] as const)
      assert.ok(
        Math.abs(now[side] - wanted[side]) < 0.2,
        `${side}: ${now[side]}, not ${wanted[side]}`
      )
    if (from === 'alpha') assert.ok(Math.abs(now.x - had.x) > 3)
  })

test('a highlight goes with its words to the next line, and takes in what is written between them', async () => {
  const lines = [
    'some words in a line that is long',
    'and then our site follows in it',
    'to the end'
  ]
  const content = lines.map((words, i) => `BT /F1 10 Tf 20 ${250 - 12 * i} Td (${words}) Tj ET`)
  await doc.open(await drawnPdf({ content: content.join(' ') }))
  doc.invalidate('all')
  const rect = toE(await placeOf('our site'))
  const record = { id: 'mark', type: HIGHLIGHT, rect, segmentRects: [rect], color: '#ffff00' }
  await doc.engine.call('createAnnot', doc.id, 0, record)
  for (const [from, to, marked] of [
    ['then', 'then, a good deal later,', ['our', 'site']],
    ['our site', 'our new site', ['our', 'new site']]
  ] as const) {
    const [block] = (await pageBlocks(doc, 0)).blocks
    const text = runText(await blockRuns(doc, 0, block)).replace(from, to)
    await withMarksOnWords(doc, [0], () => changeBlock(doc, 0, block, { runs: [{ text }] }))
    await doc.open(await doc.saveBytes())
    doc.invalidate('all')
    const [mark] = await doc.engine.call('annots', doc.id, 0)
    const wanted = await Promise.all(marked.map(placeOf))
    const found = mark.segmentRects!.map(fromE)
    assert.equal(found.length, wanted.length, JSON.stringify(found))
    // Letters without ascenders are less high than their line.
    for (const [i, { x, y, w, h }] of found.entries()) {
      const by = [x - wanted[i].x, w - wanted[i].w, y + h - wanted[i].y - wanted[i].h]
      assert.ok(Math.hypot(...by) < 1, String(by))
    }
  }
})

test('a link goes with its words to the next line', async () => {
  const lines = [
    'some words in a line that is long',
    'and then our site follows in it',
    'to the end'
  ]
  const content = lines.map((words, i) => `BT /F1 10 Tf 20 ${250 - 12 * i} Td (${words}) Tj ET`)
  await doc.open(await drawnPdf({ content: content.join(' ') }))
  doc.invalidate('all')
  const had = await placeOf('site')
  const target = { type: 'action', action: { type: 3, uri: 'https://site.example/' } } as const
  await doc.engine.call('createAnnot', doc.id, 0, {
    id: 'link',
    type: LINK,
    rect: toE(had),
    target
  })
  const [block] = (await pageBlocks(doc, 0)).blocks
  const text = runText(await blockRuns(doc, 0, block)).replace('then', 'then, a good deal later,')
  await withMarksOnWords(doc, [0], () => changeBlock(doc, 0, block, { runs: [{ text }] }))
  await doc.open(await doc.saveBytes())
  const [link] = await doc.engine.call('annots', doc.id, 0)
  const [now, wanted] = [fromE(link.rect), await placeOf('site')]
  assert.ok(wanted.y > had.y + 5)
  assert.ok(Math.hypot(now.x - wanted.x, now.y - wanted.y) < 1, JSON.stringify([now, wanted]))
  assert.deepEqual(link.target, target)
})
