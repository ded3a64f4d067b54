/*
 * Builds one-page PDFs in memory and checks the letter counts that `textTurns` gives for each
 * quarter turn. Each case has two or four letters, far below the hundred that suffice by
 * themselves, so an answer other than null hinges on two ideographs being found one below the
 * other.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

const IDEOGRAPHS = `begincmap 1 begincodespacerange <0000> <FFFF> endcodespacerange 4 beginbfchar
  <0001> <4E00> <0002> <4E8C> <0003> <4E09> <0004> <56DB> endbfchar endcmap`

/** A page whose fonts /V and /H write the same ideographs down and to the right. */
function pageOf(content: string, rotate: number): Uint8Array {
  const font = (mode: string) =>
    `<</Type/Font/Subtype/Type0/BaseFont/A/Encoding/Identity-${mode}/DescendantFonts[7 0 R]/ToUnicode 8 0 R>>`
  // The references count places in this list from 1: 4 is the content, 5 and 6 the fonts, 7 their
  // descendant, 8 the Unicode map. Inserting an entry shifts them.
  return fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 300]/Rotate ${rotate}/Contents 4 0 R/Resources<</Font<</V 5 0 R/H 6 0 R>>>>>>`,
    stream(`BT ${content} ET`),
    font('V'),
    font('H'),
    '<</Type/Font/Subtype/CIDFontType2/BaseFont/A/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>>>',
    stream(IDEOGRAPHS)
  ])
}

/**
 * Placed one by one, the second ideograph is 14 lower and 0 aside, and 0 < 14 / 4 makes it
 * vertical. In level lines, the step to the next line also goes back a letter's width, 12, which
 * is more than 3.5.
 */
const FEW_LETTERS: [what: string, content: string, rotate: number, turns: number[] | null][] = [
  ['vertical writing', '/V 12 Tf 50 200 Td <00010002> Tj', 0, [2, 0, 0, 0]],
  ['vertical writing on its side', '/V 12 Tf 50 200 Td <00010002> Tj', 90, [0, 2, 0, 0]],
  [
    'ideographs placed one by one',
    '/H 12 Tf 50 200 Td <0001> Tj 0 -14 Td <0002> Tj',
    0,
    [2, 0, 0, 0]
  ],
  ['short level lines', '/H 12 Tf 50 200 Td <00010002> Tj 0 -14 Td <00030004> Tj', 0, null],
  ['invisible vertical writing', '3 Tr /V 12 Tf 50 200 Td <00010002> Tj', 0, null]
]
for (const [what, content, rotate, turns] of FEW_LETTERS)
  test(`${what}: ${turns ? 'tells' : "doesn't tell"} which way a page stands`, () => {
    docs.open('doc', pageOf(content, rotate))
    assert.deepEqual(OPS.textTurns(docs, 'doc', 0), turns)
  })
