import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { toBytes } from '../file/pdf-syntax'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

/** Glyphs whose font tells the first ones alone: two Hindi letters, a stroke, a Tibetan and a Canadian letter. */
const pageOf = (glyphs: string) =>
  fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Contents 4 0 R/Resources<</Font<</A 5 0 R/B 8 0 R/C 10 0 R/F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/Z<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>>>>>>>',
    stream(`BT 72 700 Td ${glyphs} ET`),
    '<</Type/Font/Subtype/Type0/BaseFont/A/Encoding/Identity-H/DescendantFonts[7 0 R]/ToUnicode 6 0 R>>',
    stream(
      'begincmap 1 begincodespacerange <0000> <FFFF> endcodespacerange 5 beginbfchar <0001> <0915> <0002> <0932> <0003> <007C> <0004> <0F4C> <0005> <144D> endbfchar endcmap'
    ),
    '<</Type/Font/Subtype/CIDFontType2/BaseFont/A/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>>>',
    // Each glyph is a black square.
    '<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 32/LastChar 126/Widths[' +
      `${'1 '.repeat(95)}]/CharProcs<</x 9 0 R>>/Encoding<</Differences[32 ${'/x '.repeat(95)}]>>>>`,
    stream('1 0 0 0 1 1 d1 0 0 1 1 re f'),
    '<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 32/LastChar 97/Widths[' +
      `${'1 '.repeat(66)}]/CharProcs<</x 9 0 R>>/Encoding<</Differences[32/x 97/x]>>/ToUnicode 11 0 R>>`,
    stream(
      'begincmap 1 begincodespacerange <00> <FF> endcodespacerange 2 beginbfchar <20> <0020> <61> <0061> endbfchar endcmap'
    )
  ])

const CASES: [string, string, number][] = [
  ['a word without characters', '/A 12 Tf <0008000900080007> Tj', 4],
  ['a letter without a character in a word', '/A 12 Tf <000100080002> Tj', 1],
  ['letters of scripts that never stand in one word', '/A 12 Tf <000400050002> Tj', 3],
  ['words of two scripts', '/A 12 Tf <00010002> Tj 72 0 Td <00040004> Tj', 0],
  ['a lone glyph of a large font in Hindi text', '/A 12 Tf <00010002> Tj 72 0 Td <1234> Tj', 1],
  ['the symbols of a formula', '/A 12 Tf <00080009> Tj', 0],
  ['a row of stars', '/A 12 Tf <00080008000800080008> Tj', 0],
  ['words that are told as dingbats', `/Z 12 Tf (!"#$ %&',!) Tj`, 9],
  ['signs of a checklist', '/Z 12 Tf (333 444) Tj', 0],
  ['characters that are all known', '/A 12 Tf <00010002> Tj', 0],
  ['a blank that has ink', '/C 12 Tf (aa aa) Tj', 1],
  ['the blanks of a text layer', '3 Tr /C 12 Tf (aa aa) Tj', 0],
  ['slanted blanks', '/F 12 Tf .7 .7 -.7 .7 72 500 Tm (Not for sale) Tj', 0],
  ['letters of a font that names no glyphs', '/B 12 Tf (These are bitmaps of letters) Tj', 0],
  ['codes in the order in which letters were first used', `/B 12 Tf (!"#$ %#&# '"#$) Tj`, 12]
]

for (const [what, glyphs, count] of CASES)
  test(`${count ? 'it is known how much of a page is' : 'nothing is lost with'} ${what}`, () => {
    docs.open('doc', pageOf(glyphs))
    assert.equal(OPS.pageText(docs, 'doc', 0).unreadable, count)
  })

for (const producer of ['GPL Ghostscript 10.00.0', 'GPL Ghostscript 10.02.1'])
  test(`letters whose upper byte ${producer} has dropped`, () => {
    const file = fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Kids[3 0 R]/Count 1>>',
      '<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Contents 4 0 R/Resources<</Font<</A 5 0 R>>>>>>',
      stream('BT /A 12 Tf 72 700 Td <010200030003> Tj ET'),
      '<</Type/Font/Subtype/Type0/BaseFont/A/Encoding/Identity-H/DescendantFonts[7 0 R]/ToUnicode 6 0 R>>',
      stream(
        'begincmap 1 begincodespacerange <0000> <FFFF> endcodespacerange 2 beginbfrange <0003><0003><0061> <0102><0102><0042> endbfrange endcmap'
      ),
      '<</Type/Font/Subtype/CIDFontType2/BaseFont/A/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>>>',
      `<</Producer(${producer})>>`
    ])
    const info = new TextDecoder('latin1')
      .decode(file)
      .replace('/Root 1 0 R', '/Root 1 0 R/Info 8 0 R')
    docs.open('doc', toBytes(info))
    assert.equal(OPS.pageText(docs, 'doc', 0).unreadable, producer.includes('10.00') ? 1 : 0)
    assert.deepEqual(OPS.unclearPages(docs, 'doc', [0]), producer.includes('10.00') ? [0] : [])
  })
