/*
 * Checks what becomes of hyphens that the font's ToUnicode map turns into soft or typographic
 * ones, inside a word and at the end of a line. `read` writes a one-page file whose font has the
 * given map, opens it as 'doc' and returns its joined characters. The last test takes the flags
 * from that same open document, so it has to call `read` first.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

const SOFT: [what: string, mapped: string, text: string][] = [
  ['a hyphen that reads as a soft one', '<2d> <00ad>', 'time-table'],
  [
    'a soft hyphen that shares the glyph of the next letter',
    '<2d> <002d>\n<61> <00ad0061>',
    'time-table'
  ],
  [
    'a soft hyphen that shares the glyph of the letter before',
    '<2d> <002d>\n<65> <006500ad>',
    'time-table'
  ]
]
for (const [what, mapped, text] of SOFT)
  test(what, () => assert.equal(read('(time-table) Tj', mapped), text))

test('a typographic hyphen at the end of a line divides a word as any other', () => {
  const lines = "(a time-table) Tj 12 TL (infor-) ' (mation) '"
  assert.equal(read(lines, '<2d> <2010>'), 'a time\u2010table\n\ninfor mation')
  const { chars, flags } = OPS.pageText(docs, 'doc', 0)
  // The hyphen at the line end comes out as the blank in "infor mation", which is the last one of
  // the text.
  assert.equal(flags[chars.lastIndexOf(' ')], 6)
})

function read(content: string, mapped: string): string {
  // A code that `mapped` sets gets no second row. With its blank, "<61> " matches only the left
  // side of an entry, so "a" drops out for `<61> <00ad0061>`.
  const letters = [...'abefilmnort'].filter(
    letter => !mapped.includes(`<${letter.charCodeAt(0).toString(16)}> `)
  )
  const rows = letters.map(letter => {
    const code = letter.charCodeAt(0).toString(16)
    return `<${code}> <00${code}>`
  })
  const all = [...rows, ...mapped.split('\n'), '<20> <0020>']
  const cmap = `1 begincodespacerange <00> <ff> endcodespacerange\n${all.length} beginbfchar\n${all.join('\n')}\nendbfchar`
  const font =
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding/ToUnicode 5 0 R>>'
  const file = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Contents 4 0 R/Resources<</Font<</F ${font}>>>>>>`,
    stream(`BT /F 10 Tf 50 100 Td ${content} ET`),
    stream(cmap)
  ])
  docs.open('doc', file)
  return OPS.pageText(docs, 'doc', 0).chars.join('')
}
