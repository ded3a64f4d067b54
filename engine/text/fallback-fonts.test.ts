/*
 * Checks the fallback fonts at two levels: the file name picked for a character set, weight and
 * slant, and a rendered page whose font isn't embedded. The second test draws the same file twice,
 * with a working loader and with one that finds nothing, so any difference in ink comes from the
 * loaded font.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { findFont, startDocuments } from '../testing'
import { fallbackFont } from './fallback-fonts'

/**
 * Columns are test name, character set, weight, italic and expected file. Weight 500 is below the
 * limit of 550, so it gets no bold face; Arabic drops the slant and Chinese the weight.
 */
const WANTED: [string, number, number, boolean, string | undefined][] = [
  ['Cyrillic', 204, 400, false, 'NotoSans-Regular.ttf'],
  ['Greek, bold and slanted', 161, 700, true, 'NotoSans-BoldItalic.ttf'],
  ['half-bold Vietnamese', 163, 500, true, 'NotoSans-Italic.ttf'],
  ['slanted Arabic', 178, 600, true, 'NotoNaskhArabic-Bold.ttf'],
  ['bold Chinese', 134, 700, false, 'cjk/NotoSansSC-Regular.otf'],
  ['English', 0, 400, false, undefined]
]
for (const [name, charset, weight, italic, file] of WANTED)
  test(`${name} has ${file ?? 'no font'} to fall back on`, () =>
    assert.equal(fallbackFont(charset, weight, italic), file))

test('Japanese text whose font is missing shows in the font for it', async () => {
  // The descriptor names no font file, which makes PDFium look for a substitute.
  const font =
    '<</Type/Font/Subtype/Type0/BaseFont/Gothic/Encoding/UniJIS-UCS2-H/DescendantFonts[<</Type/Font' +
    '/Subtype/CIDFontType0/BaseFont/Gothic/CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)' +
    '/Supplement 2>>/FontDescriptor<</Type/FontDescriptor/FontName/Gothic/Flags 4>>>>]>>'
  const file = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 100]>>',
    `<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F ${font}>>>>>>`,
    stream('BT /F 90 Tf 5 15 Td <6f22> Tj ET')
  ])
  const inkWith = async (load: typeof findFont) => {
    const docs = await startDocuments(load)
    docs.open('a', file)
    const { data } = OPS.render(docs, 'a', 0, { scale: 1 })
    docs.closeAll()
    return data.filter(part => part < 128).length
  }
  assert.ok((await inkWith(findFont)) > 1000)
  assert.equal(await inkWith(() => null), 0)
})
