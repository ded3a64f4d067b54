import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { BlockSource } from './editing-types'

const docs = await startDocuments()
after(() => docs.closeAll())

/** What the codes of the page's font read as. Others are unknown. */
const LETTERS = { ' ': ' ', a: 'א', b: 'ב', c: 'ג', w: 'שלום עולם', k: 'ব', i: 'ি' }

const hex = (text: string) =>
  Array.from(text, char => char.charCodeAt(0).toString(16).padStart(4, '0')).join('')

function open(...texts: [x: number, y: number, shown: string][]): void {
  const rows = Object.entries(LETTERS).map(
    ([code, text]) => `<${hex(code).slice(2)}> <${hex(text)}>`
  )
  const content = texts.map(([x, y, shown]) => `BT /F 10 Tf ${x} ${y} Td (${shown}) Tj ET`)
  const widths = new Array(95).fill(500).join(' ')
  const file = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 100]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>',
    stream(content.join('\n')),
    `<</Type/Font/Subtype/Type1/BaseFont/Helvetica/FirstChar 32/LastChar 126/Widths[${widths}]/ToUnicode 6 0 R>>`,
    stream(`${rows.length} beginbfchar\n${rows.join('\n')}\nendbfchar`)
  ])
  docs.open('doc', file)
}

const blockOf = (...ks: number[]): BlockSource => ({
  lines: ks.map((k, i) => ({ ks: [k], bars: [], soft: i > 0 })),
  align: 0
})

/** Puts the block's last word before it once more. */
function addWord(source: BlockSource): void {
  const text = OPS.readBlock(docs, 'doc', 0, source)
    .map(run => run.text)
    .join('')
  OPS.rewriteBlock(docs, 'doc', 0, source, {
    runs: [{ text: `${text.split(/\s/).at(-1)} ${text}` }]
  })
}

test('right-to-left lines that stand below each other can be changed', () => {
  open([20, 60, 'abc cab'], [20, 48, 'cba bac'])
  addWord(blockOf(0, 1))
})

const REFUSED: Record<string, [RegExp, source: BlockSource, ...texts: Parameters<typeof open>]> = {
  'the rest of the line is a text of its own': [
    /separate texts/,
    blockOf(0),
    [20, 60, 'abc cab'],
    [55, 60, 'cba']
  ],
  'letters are stacked in the line': [
    /overlap/,
    blockOf(0, 1),
    [20, 60, 'abc cab'],
    [30, 65, 'cb']
  ],
  'a glyph is said to be two words': [/tells wrongly/, blockOf(0), [20, 60, 'abc w']]
}

for (const [what, [reason, source, ...texts]] of Object.entries(REFUSED))
  test(`a line is refused, and stays as it is, where ${what}`, () => {
    open(...texts)
    const before = OPS.objects(docs, 'doc', 0)
    assert.throws(() => addWord(source), reason)
    assert.deepEqual(OPS.objects(docs, 'doc', 0), before)
  })

test('a word keeps its glyphs where a vowel sign stands before a letter that nobody can tell', () => {
  open([20, 60, 'k kiz'])
  const [{ text }] = OPS.readBlock(docs, 'doc', 0, blockOf(0))
  OPS.rewriteBlock(docs, 'doc', 0, blockOf(0), { runs: [{ text: text.slice(2) }] })
  const { data: after } = OPS.render(docs, 'doc', 0, { scale: 1 })
  open([20, 60, 'kiz'])
  assert.deepEqual(after, OPS.render(docs, 'doc', 0, { scale: 1 }).data)
})
