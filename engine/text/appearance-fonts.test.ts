// The fonts of text boxes, in the saved file.
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { FREE_TEXT } from '../../common/annot-subtypes'
import { textInset } from '../../common/text-box'
import { makePdf } from '../../tests/pdf'
import { EditedFile } from '../file/edited-file'
import { Ref } from '../file/pdf-syntax'
import type { OpenDocuments } from '../open-documents'
import { OPS } from '../ops'
import { findFont, startDocuments, untagged } from '../testing'

const docs = await startDocuments()
/**
 * The finder returns null for names with "KR", so this engine has no font for Hangul while its
 * other fonts are found as usual.
 */
const withoutKorean = await startDocuments(name => (name.includes('KR') ? null : findFont(name)))
after(() => {
  docs.closeAll()
  withoutKorean.closeAll()
})

const TIMES = 8
const HELVETICA = 4
const look = { type: FREE_TEXT, fontSize: 12, strokeWidth: 1, strokeColor: '#000000' }

async function addBox(to: OpenDocuments, contents: string, fontFamily = HELVETICA, width = 400) {
  to.open('doc', await makePdf([{}]))
  const rect = { origin: { x: 50, y: 50 }, size: { width, height: 60 } }
  OPS.createAnnot(to, 'doc', 0, { ...look, rect, contents, fontFamily })
}

/** The fonts of the saved file by their names, but for Helvetica, which the page has anyway. */
function fontsOf(from: OpenDocuments): string {
  // The document is saved and parsed again, so only fonts that were really written count. `addBox`
  // must have run on the same `OpenDocuments` before.
  const file = new EditedFile(from.engine, from.get('doc').save())
  const all = Array.from({ length: file.size }, (_, num) => file.dict(new Ref(num)))
  // The descendants of a Type 0 font have subtypes of their own, `/CIDFontType0` or
  // `/CIDFontType2`, so an embedded font is counted once.
  const names = all
    .filter(font => ['/Type0', '/Type1'].includes(String(font.get('Subtype'))))
    .map(font => untagged(String(font.get('BaseFont')).slice(1)))
  const own = new Set(names.filter(name => name !== 'Helvetica'))
  return [...own].sort().join(' ')
}

/**
 * "Łódź" goes to Tinos whole, though WinAnsi has its "ó", because a word stays in one font if it
 * can. Ideographs follow the text around them: with kana the Japanese font ranks 0 and takes 漢字
 * too, while without kana or Hangul it ranks 3, behind the Chinese one at 2.
 */
const SET_IN: [text: string, fontFamily: number, fonts: string][] = [
  ['Plain “text” – 5 €', TIMES, 'Times-Roman'],
  ['Łódź is one word', TIMES, 'Times-Roman Tinos-Regular'],
  ['漢字 in Times', TIMES, 'NotoSansHans-Regular Times-Roman'],
  ['かな 漢字 한국', HELVETICA, 'NotoSansJP-Regular NotoSansKR-Regular']
]
for (const [text, fontFamily, fonts] of SET_IN)
  test(`"${text}" is set in ${fonts}`, async () => {
    await addBox(docs, text, fontFamily)
    assert.equal(fontsOf(docs), fonts)
    assert.deepEqual(OPS.charactersWithoutFont(docs, text), [])
  })

test('what no font has is named, and left to readers that have one', async () => {
  const text = 'かな 한국 \u{1f1e9}'
  await addBox(withoutKorean, text)
  assert.deepEqual(OPS.charactersWithoutFont(withoutKorean, text), ['한', '국', '\u{1f1e9}'])
  // Hangul falls back to a font that is named but not embedded, and its `BaseFont` also carries
  // the CMap's name, hence a pattern.
  assert.match(fontsOf(withoutKorean), /HYSMyeongJo/)
})

const LINES = ['Great work', 'Great работа', 'Ünïcödé 漢字', 'שלום world (12)', 'One\nand two']
for (const contents of LINES)
  for (const strokeColor of ['#ff0000', undefined])
    test(`"${contents}" is drawn as it was measured, ${strokeColor ? 'with' : 'without'} a border`, async () => {
      const box = { ...look, strokeColor, strokeWidth: strokeColor ? 1 : 0, contents }
      // At a width of 1000 these texts break only at their own newlines.
      const text = OPS.textBoxExtent(docs, box, 1000)
      const frame = 2 * textInset(box)
      // The box is just as wide as the measured text, with 0.1 to spare, so text drawn wider than
      // measured would wrap.
      const size = { width: text.w + frame + 0.1, height: text.h + frame }
      docs.open('doc', await makePdf([{}]))
      const rect = { origin: { x: 50, y: 50 }, size }
      OPS.createAnnot(docs, 'doc', 0, { ...box, fontFamily: HELVETICA, rect })
      OPS.flattenAnnots(docs, 'doc', 0, OPS.annots(docs, 'doc', 0))
      docs.open('flat', docs.get('doc').save())
      const shown = OPS.extractText(docs, 'flat', [0])[0].trim()
      // A wrapped line shows up as an extra one: "One\nand two" must give 2, the others 1.
      assert.equal(shown.split(/\s*\n/).length, contents.split('\n').length, shown)
    })
