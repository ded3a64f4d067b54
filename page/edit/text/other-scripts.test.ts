// Words are added to text in scripts whose letters, marks and signs are drawn in any order, and in several fonts.
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { startPage } from '../../../tests/page'
import { fileOf, stream } from '../../../tests/raw-pdf'
import '../../core/app'
import { Doc } from '../../core/document/doc'
import { pageBlocks } from '../blocks/blocks'
import '../fonts/prepare'
import { runText } from './rich-runs'
import { blockRuns, setBlockText } from './set-text'

const { bridge } = startPage()
bridge.fonts = async () => []
bridge.fontsCovering = async () => []

const doc = new Doc()
after(() => doc.dispose())

/** What the codes of font /A mean. Those of /B are in a font for what the first one lacks. */
const LETTERS = {
  ' ': ' ',
  a: 'א',
  b: 'ב',
  c: 'ג',
  d: 'ד',
  t: 'ท',
  n: 'น',
  k: 'ด',
  g: 'g',
  u: 'u',
  y: 'y',
  e: 'đ'
}
const MARKS = { i: 'ี', j: '่' }
const SIGNS = { 1: 'ễ', 2: 'ở', 3: 'ó', '.': '.', ',': ',', '(': '(', ')': ')' }

/** A font whose marks have no width, and whose other glyphs are half an em wide. */
function font(map: number): string {
  const widths = Array.from({ length: 95 }, (_, i) =>
    String.fromCharCode(32 + i) in MARKS ? 0 : 500
  )
  return `<</Type/Font/Subtype/Type1/BaseFont/Helvetica/FirstChar 32/LastChar 126/Widths[${widths.join(' ')}]/ToUnicode ${map} 0 R>>`
}

function cmap(texts: Record<string, string>): string {
  const hex = (text: string) => text.charCodeAt(0).toString(16).padStart(4, '0')
  const rows = Object.entries(texts).map(([code, text]) => `<${hex(code).slice(2)}> <${hex(text)}>`)
  return stream(`${rows.length} beginbfchar\n${rows.join('\n')}\nendbfchar`)
}

async function open(content: string): Promise<void> {
  const file = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 100]/Contents 4 0 R/Resources<</Font<</A 5 0 R/B 6 0 R>>>>>>',
    stream(content),
    font(7),
    font(8),
    cmap({ ...LETTERS, ...MARKS }),
    cmap(SIGNS)
  ])
  await doc.open(file)
  doc.invalidate('all')
}

const show = (font: string, x: number, rise: number, shown: string) =>
  `BT /${font} 10 Tf 1 0 0 1 ${x} ${50 + rise} Tm [${shown}] TJ ET\n`

async function reopened(): Promise<void> {
  await doc.open(await doc.saveBytes())
  doc.invalidate('all')
}
const block = async () => {
  const { blocks } = await pageBlocks(doc, 0)
  assert.equal(blocks.length, 1)
  return blocks[0]!
}
const read = async () => runText(await blockRuns(doc, 0, await block()))
const picture = async () => (await doc.engine.call('render', doc.id, 0, { scale: 2 })).data

const LINES: [what: string, typed: string, added: string, content: string][] = [
  [
    'Hebrew whose signs come from a second font',
    'אב, גד.',
    'גד ',
    show('A', 25, 0, '(dc ) -500 (ba)') + show('B', 20, 0, '(.) -1500 (,)')
  ],
  [
    'Vietnamese of which some letters come from a second font',
    'guyễu ở đó',
    'ở ',
    show('A', 20, 0, '(guy) -500 (u ) -500 ( e)') + show('B', 35, 0, '(1) -1000 (2) -1000 (3)')
  ],
  [
    'Thai whose tone marks are raised, each by itself',
    'ที่นี่ดี',
    'ดี',
    [
      show('A', 20, 0, '(ti)'),
      show('A', 25, 0.7, '(j)'),
      show('A', 25, 0, '(ni)'),
      show('A', 30, 0.7, '(j)'),
      show('A', 30, 0, '(ki)')
    ].join('')
  ]
]

for (const [what, typed, added, content] of LINES)
  test(`a word is added to ${what}, and taken out again`, async () => {
    await open(content)
    const before = await picture()
    assert.equal(await read(), typed)
    await setBlockText(doc, 0, await block(), added + typed)
    await reopened()
    assert.equal(await read(), added + typed)
    await setBlockText(doc, 0, await block(), typed)
    await reopened()
    assert.equal(await read(), typed)
    const after = await picture()
    assert.ok(after.every((value, i) => Math.abs(value - before[i]!) < 40))
  })

test('a letter that nobody can read stays, but is not written anew', async () => {
  await open(show('A', 20, 0, '(b~a c)'))
  assert.equal(await read(), 'ג א\ufffdב')
  await assert.rejects(
    setBlockText(doc, 0, await block(), 'ג א\ufffdב א\ufffd'),
    /does not say which letters “א\ufffd” has/
  )
  await setBlockText(doc, 0, await block(), 'ד א\ufffdבב')
  await reopened()
  assert.equal(await read(), 'ד א\ufffdבב')
})

test('a word that is added to a right-to-left cell wraps before the rule at its left', async () => {
  await open(`60 20 1 60 re f ${show('A', 70, 0, '(ba)')}`)
  const cell = async () => (await pageBlocks(doc, 0)).blocks.find(({ kind }) => kind === 'text')!
  const [{ text }] = await blockRuns(doc, 0, await cell())
  await setBlockText(doc, 0, await cell(), `${text} גד`)
  await reopened()
  const { lines, box } = await cell()
  assert.equal(lines.length, 2)
  assert.ok(box.x > 61)
})
