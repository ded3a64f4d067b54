// A page that makes room for a paragraph, with all that lies on it.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { HIGHLIGHT, LINK } from '../../../common/annot-subtypes'
import { drawnPdf } from '../../../tests/drawn-page'
import { startPage } from '../../../tests/page'
import { Doc } from '../../core/document/doc'
import { fromE, toE } from '../../core/util'
import { pageBlocks } from '../blocks/blocks'
import { withMarksOnWords } from './marked-words'
import { runText } from './rich-runs'
import { blockRuns, changeBlock } from './set-text'

const { bridge } = startPage()
bridge.fonts = async () => []
const doc = new Doc()

const line = (y: number, words: string, x = 20) => `BT /F1 10 Tf ${x} ${y} Td (${words}) Tj ET `
const CONTENT = [
  line(270, 'A paragraph that has two lines of some words'),
  line(258, 'and ends on its second'),
  '0.8 g 15 222 200 14 re f 0 g',
  line(225, 'Shaded row') + line(225, 'with a cell', 120),
  '15 220 200 0.5 re f',
  // Word processors clip each line.
  `q 15 200 200 14 re W n ${line(204, 'Clipped text')} Q`,
  'q 20 0 0 20 20 175 cm /Photo Do Q',
  line(60, 'Far below')
].join('\n')

async function setText(change: (text: string) => string, name = ''): Promise<void> {
  const block = (await pageBlocks(doc, 0)).blocks.find(({ text }) => text.includes(name))!
  const text = change(runText(await blockRuns(doc, 0, block)))
  await withMarksOnWords(doc, [0], () => changeBlock(doc, 0, block, { runs: [{ text }] }))
  await doc.open(await doc.saveBytes())
  doc.invalidate('all')
}

/** Where everything stands, by kind and text. */
async function places(): Promise<Map<string, number>> {
  const { objs } = await pageBlocks(doc, 0)
  const annots = await doc.engine.call('annots', doc.id, 0)
  return new Map([
    ...objs.map(({ type, text, box }) => [`${type} ${text ?? box.h.toFixed(1)}`, box.y] as const),
    ...annots.map(({ type, rect }) => [`annotation ${type}`, rect.origin.y] as const)
  ])
}

const MORE = ' with quite a few more words, which need another line, or rather two of them'

for (const rotate of [0, 90])
  test(`text, shading, rules, pictures and annotations make room and come back, turned by ${rotate}°`, async () => {
    // The content runs along the page as it shows.
    const content = rotate ? `q 0 1 -1 0 300 0 cm ${CONTENT} Q` : CONTENT
    await doc.open(await drawnPdf({ content, rotate }))
    doc.invalidate('all')
    const [{ rects }] = await doc.engine.call('search', doc.id, 0, 'Clipped', 0)
    const rect = toE(rects[0])
    const target = { type: 'action', action: { type: 3, uri: 'https://a.example/' } } as const
    const { engine, id } = doc
    await engine.call('createAnnot', id, 0, { id: 'link', type: LINK, rect, target })
    const mark = { id: 'mark', type: HIGHLIGHT, rect, segmentRects: [rect], color: '#ffff00' }
    await engine.call('createAnnot', id, 0, mark)
    const before = await places()
    await setText(text => text + MORE)
    const longer = await places()
    for (const [name, y] of before) {
      if (/paragraph|second/.test(name)) continue
      const by = name.includes('Far') ? 0 : 24
      assert.ok(Math.abs(longer.get(name)! - y - by) < 0.1, `${name}: ${y}, ${longer.get(name)}`)
    }
    const [{ rects: now }] = await doc.engine.call('search', doc.id, 0, 'Clipped', 0)
    const found = (await doc.engine.call('annots', doc.id, 0)).find(
      ({ type }) => type === HIGHLIGHT
    )
    assert.ok(Math.abs(fromE(found!.segmentRects![0]).y - now[0].y) < 0.1)
    await setText(text => text.replace(MORE, ''))
    for (const [name, y] of await places())
      assert.ok(Math.abs(before.get(name)! - y) < 0.05, `${name}: ${before.get(name)}, ${y}`)
  })

test('letters that share an ActualText and touch the edge of a clip read the same once they have moved', async () => {
  const shared = '/Span <</ActualText (Kou)>> BDC (K) Tj (o) Tj EMC'
  const content = `21 0 270 300 re W n ${line(270, 'A paragraph that has two lines of some words')}
    ${line(258, 'and ends on its second')} BT /F1 10 Tf 20 225 Td ${shared} ( and more) Tj ET`
  await doc.open(await drawnPdf({ content }))
  doc.invalidate('all')
  const last = async () =>
    (await doc.engine.call('extractText', doc.id, [0]))[0].trim().split('\n').at(-1)
  assert.equal(await last(), 'Kou and more')
  await setText(text => text + MORE)
  assert.equal(await last(), 'Kou and more')
})

test('a slanted note that is drawn letter by letter moves as a whole, and a watermark stays', async () => {
  const turned = (
    size: number,
    [cos, sin]: [number, number],
    x: number,
    y: number,
    words: string
  ) => `BT /F1 ${size} Tf ${cos} ${sin} ${-sin} ${cos} ${x} ${y} Tm (${words}) Tj ET `
  const note = Array.from('Free!', (letter, i) =>
    turned(10, [0.95, 0.31], 30 + 8 * i, 222 + 2.6 * i, letter)
  )
  const content = `${line(270, 'A paragraph that has two lines of some words')}
    ${line(258, 'and ends on its second')} ${note.join('')}
    ${turned(80, [0.71, 0.71], 60, 60, 'DRAFT')} ${line(150, 'Below')} ${line(138, 'the watermark')}`
  await doc.open(await drawnPdf({ content }))
  doc.invalidate('all')
  const before = await places()
  await setText(text => text + MORE)
  const after = await places()
  for (const [name, y] of before)
    if (!/paragraph|second/.test(name)) {
      const by = /^1 [Fre!]$/.test(name) ? 24 : 0
      assert.ok(Math.abs(after.get(name)! - y - by) < 0.1, `${name}: ${y}, ${after.get(name)}`)
    }
})

const CELL_EDITS: [name: string, texts: string[], moves: number][] = [
  ['wraps', ['Song of the lark by the river'], 12],
  ['gets another line', ['Song\nHymn'], 12],
  ['gets shorter again', ['Song of the lark by the river', 'Song'], 0]
]

for (const [name, texts, moves] of CELL_EDITS)
  test(`the rows of a table stay together when a cell ${name}`, async () => {
    const rows = [
      ['Overture', 'Band'],
      ['Song', 'Choir'],
      ['Dance', 'Brass'],
      ['March', 'Drums']
    ]
    const content = rows.map(
      ([piece, by], i) => line(270 - 12 * i, piece!) + line(270 - 12 * i, by!, 120)
    )
    await doc.open(await drawnPdf({ content: content.join('') }))
    doc.invalidate('all')
    for (const text of texts) await setText(() => text, 'Song')
    const bases = new Map(
      (await pageBlocks(doc, 0)).objs.map(({ text, base }) => [text?.trim(), base![1]])
    )
    for (const [i, [piece, by]] of rows.entries()) {
      const y = 30 + 12 * i + (i > 1 ? moves : 0)
      assert.ok(Math.abs(bases.get(by)! - y) < 0.1, `${by}: ${bases.get(by)}, not ${y}`)
      if (i > 1) assert.ok(Math.abs(bases.get(piece)! - y) < 0.1, `${piece}: ${bases.get(piece)}`)
    }
  })

/** For each word its last character, with the right and lower edge of that. */
async function wordEnds(): Promise<[char: string, right: number, bottom: number][]> {
  const { chars, boxes } = await doc.text(0)
  const isEnd = (i: number) => /\S/.test(chars[i]!) && !/\S/.test(chars[i + 1] ?? ' ')
  return [...chars.keys()].filter(isEnd).map(i => {
    const [x, y, w, h] = boxes.subarray(4 * i, 4 * i + 4)
    return [chars[i]!, x! + w!, y! + h!]
  })
}

const COLUMNS: [name: string, start: number[], rows: string[], besides: number[]][] = [
  ['labels', [30, 30, 30], ['(Name:)', '(Date of birth:)', '(Nationality:)'], [120]],
  // One text object for each row, with gaps between its figures.
  [
    'figures',
    [30, 35.56, 30],
    ['(176) -3000 (512)', '(48) -3556 (87)', '(391) -3000 (828)'],
    [10, 120]
  ]
]

for (const [name, starts, rows, besides] of COLUMNS)
  for (const size of [8, name === 'labels' ? 14 : 12])
    test(`${name} that become ${size} points large stay in the rows of their table`, async () => {
      const content = rows.map((row, i) => {
        const y = 270 - 12 * i
        const others = besides.map(x => line(y, 'ABC'[i]!, x)).join('')
        return `BT /F1 10 Tf ${starts[i]} ${y} Td [${row}] TJ ET ${others}`
      })
      await doc.open(await drawnPdf({ content: content.join('\n') }))
      doc.invalidate('all')
      const before = await wordEnds()
      const { blocks } = await pageBlocks(doc, 0)
      const block = blocks.find(({ lines }) => lines.length === rows.length)!
      const text = runText(await blockRuns(doc, 0, block))
      await changeBlock(doc, 0, block, { runs: [{ text, size }] })
      doc.invalidate('all')
      const after = await wordEnds()
      assert.equal(after.length, before.length)
      for (const [i, [char, right, bottom]] of before.entries()) {
        const [now, nowRight, nowBottom] = after[i]!
        assert.equal(now, char)
        // The descent grows with the size.
        assert.ok(Math.abs(nowBottom - bottom) < 1, `${char}: ${bottom}, ${nowBottom}`)
        // The letters beside the figures belong to their rows, and are flush left.
        if (/\d/.test(char))
          assert.ok(Math.abs(nowRight - right) < 0.1, `${char}: ${right}, ${nowRight}`)
      }
    })

test('the mark for folding a letter stays where it is', async () => {
  const lines =
    line(270, 'A paragraph that has two lines of some words', 60) +
    line(258, 'and ends on its second', 60)
  await doc.open(
    await drawnPdf({ content: `${lines} ${line(240, 'Below', 60)} 10 200 12 0.5 re f` })
  )
  doc.invalidate('all')
  const before = await places()
  await setText(text => text + MORE)
  const longer = await places()
  const moved = [...before].filter(([name, y]) => Math.abs((longer.get(name) ?? y) - y) > 1)
  assert.deepEqual(
    moved.map(([name]) => name),
    ['1 Below']
  )
})
