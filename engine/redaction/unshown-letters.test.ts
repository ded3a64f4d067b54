// Papers that show "Ruth" in a font of its own, and redact it.
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { EditedFile } from '../file/edited-file'
import { type PdfValue, Ref, writeValue } from '../file/pdf-syntax'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

/**
 * The codes follow the order of first use, so that the font's tables spell the name. When the
 * second page shows "Hut", it uses codes 6, 2 and 3, and leaves 1 and 4 of the redacted ones
 * unshown.
 */
const CODES = { R: 1, u: 2, t: 3, h: 4, ' ': 5, H: 6 }
/**
 * A simple font has codes of one byte, Identity-H of two: R is 01 or, with four digits, 0001.
 */
const codesOf = (text: string, digits = 2) =>
  Array.from(text, char => CODES[char as 'R'].toString(16).padStart(digits, '0')).join('')

const letters = Object.entries(CODES)
/**
 * In a CMap a percent sign begins a comment, so the line after the six mappings must not map code
 * 02 anew.
 */
const LETTERS = stream(
  `6 beginbfchar ${letters.map(([char]) => `<${codesOf(char)}> <00${char.charCodeAt(0).toString(16)}>`).join('\n')}
%<02><0000>
endbfchar`
)
/**
 * The first range lists a target for each code, the second counts up from a single one. When codes
 * 1 and 4 go, the first has to shrink to 2 and 3, and its list with it.
 */
const RANGE = stream(
  '2 beginbfrange <0001> <0004> [<0052> <0075> <0074> <0068>]\n<0005> <0006> <0020> endbfrange'
)
/**
 * Each width ends in its code, so a 701 or 704 left in the output gives away which letter the font
 * still tells.
 */
const SIMPLE = `/Type/Font/Subtype/TrueType/FirstChar 1/LastChar 6/Widths[701 702 703 704 705 706]`
const NAMES = '/Encoding<</Differences[1/R/u/t/h/space/H]>>'
const subset = `<<${SIMPLE}/BaseFont/ABCDEF+Own/ToUnicode 6 0 R${NAMES}>>`
/**
 * W has both of its forms here: a list of widths from a first CID on, and one width for a range.
 * CIDs 3 and 4 share 703, which must stay for the t although the h goes.
 */
const composite = `<</Type/Font/Subtype/Type0/BaseFont/ABCDEF+Own/Encoding/Identity-H/ToUnicode 6 0 R/DescendantFonts[
  <</Type/Font/Subtype/CIDFontType2/BaseFont/ABCDEF+Own/W[1[701 702]3 4 703 5[705 706]]
    /CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>>>]>>`

interface Paper {
  /** Object 5, whose ToUnicode CMap is object 6. */
  font: string
  table?: string
  /** What the second page shows in the font, and all else it does. */
  shown?: string
  content?: string
  catalog?: string
  digits?: number
  /** What makes the second page one. */
  type?: string
  /** More objects, from 9 on. */
  objects?: string[]
}

/** All that the font says once the name is redacted; '' when it is gone. */
async function fontWithoutName(paper: Paper): Promise<string> {
  const {
    font,
    table = LETTERS,
    shown = '',
    content = '',
    catalog = '',
    digits,
    type = '/Type/Page',
    objects = []
  } = paper
  const text = (codes: string) => `BT /F 10 Tf 20 100 Td <${codes}> Tj ET`
  // The references count on each object's number being its place in this list, from 1. F, T and X
  // are resources of the page tree, so both pages inherit them.
  const pdf = fileOf([
    `<</Type/Catalog/Pages 2 0 R${catalog}>>`,
    '<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 200 200]/Resources<</Font<</F 5 0 R/T 10 0 R>>/XObject<</X 9 0 R>>>>>>',
    '<</Type/Page/Parent 2 0 R/Contents 7 0 R>>',
    `<<${type}/Parent 2 0 R/Contents 8 0 R>>`,
    font,
    table,
    stream(text(codesOf('Ruth', digits))),
    stream(`${shown && text(codesOf(shown, digits))} ${content}`),
    ...objects
  ])
  docs.open('doc', pdf)
  // Measured from the top, 80 to 110 takes in the baseline, which is at 100 from either edge of a
  // page 200 high. The name runs from x = 20 to about 48.
  const area = { origin: { x: 10, y: 80 }, size: { width: 100, height: 30 } }
  const mark = { type: 28, rect: area, segmentRects: [area], color: '#c00000', contents: 'Ruth' }
  OPS.createAnnot(docs, 'doc', 0, mark)
  await OPS.redact(docs, 'doc', [0])
  // Reading the saved bytes anew shows what the file itself still holds. A composite font keeps
  // its widths in its descendant, so that is written out too.
  const file = new EditedFile(docs.engine, docs.get('doc').save())
  const found = file.dict(new Ref(5))
  const own = file.list(found.get('DescendantFonts')).map(one => file.dict(one))
  return [found, ...own]
    .map((value: PdfValue) => writeValue(value))
    .concat(file.joined(found.get('ToUnicode')))
    .join('\n')
}

test('a font that showed nothing else leaves the file', async () => {
  // Once removed, object 5 reads as an empty dictionary.
  assert.equal((await fontWithoutName({ font: subset })).trim(), '<<>>')
})

/**
 * What is left must match the first pattern and must not match the second. Code 5 stays in the
 * "Hut" cases though no text shows it, since it was never redacted. In the case with a space's
 * width, 25 zeros stand for codes 7 to 31 and 250 for code 32. Where a font's uses can't all be
 * told, it must stay whole.
 */
const TABLES: Record<string, [paper: Paper, left: RegExp, gone?: RegExp]> = {
  'a simple font': [
    { font: subset, shown: 'Hut' },
    /702 703 0 705 706.*\/u ?\/t.*\/space ?\/H.*<02> <0075>\s*<03> <0074>\s*<05> <0020>\s*<06> <0048>/s,
    /70[14]|\/R|\/h|<0052>|<0068>/
  ],
  'a composite font': [
    { font: composite, table: RANGE, shown: 'Hut', digits: 4 },
    /702.*703.*705.*706.*<0002> <0003> \[<0075> <0074>\]\s*<0005> <0006> <0020>/s,
    /701|<0052>|<0068>/
  ],
  'a font with the width of a space that no text shows': [
    {
      font: subset
        .replace('LastChar 6', 'LastChar 32')
        .replace('706]', `706${' 0'.repeat(25)} 250]`),
      shown: 'Hut'
    },
    /702 703 0 705 706 .* 250\]/s,
    /70[14]/
  ],
  'a font of which a page shows the same letters': [
    { font: subset, shown: 'Ruth' },
    /701 702 703 704 705 706.*<0020>/s
  ],
  'a font with more letters than the paper ever showed': [
    { font: subset.replace('ABCDEF+', ''), shown: 'Hut' },
    /701 702 703 704 705 706.*\/R.*<0052>/s
  ],
  'the font of a form field': [
    {
      font: subset,
      catalog: '/AcroForm<</DR<</Font<</F 5 0 R>>>>/Fields[<</FT/Tx/T(a)/DA(/F 9 Tf 0 g)>>]>>'
    },
    /701 702 703 704 705 706.*<0052>/s
  ],
  'a font that a form XObject takes from its page': [
    {
      font: subset,
      content: '/X Do',
      objects: [stream(`BT /F 10 Tf <${codesOf('Ruth')}> Tj ET`, '/Subtype/Form/BBox[0 0 99 99]')]
    },
    /701 702 703 704 705 706.*<0052>/s
  ],
  "a font of a page that doesn't say that it is one": [
    { font: subset, shown: 'Ruth', type: '' },
    /701 702 703 704 705 706.*<0052>/s
  ],
  'a font that the glyphs of another one take from their page': [
    {
      font: subset,
      content: 'BT /T 1 Tf (a) Tj ET',
      objects: [
        'null',
        '<</Type/Font/Subtype/Type3/FontMatrix[1 0 0 1 0 0]/FontBBox[0 0 9 9]/CharProcs<</a 11 0 R>>/Encoding<</Differences[97/a]>>/FirstChar 97/LastChar 97/Widths[9]>>',
        stream(`9 0 d0 BT /F 10 Tf <${codesOf('Ruth')}> Tj ET`)
      ]
    },
    /701 702 703 704 705 706.*<0052>/s
  ],
  'a font that only moves something': [
    { font: subset, content: 'BT /F 10 Tf [-300] TJ ET' },
    /Helvetica/,
    /Own|70\d|<0052>/
  ]
}
for (const [name, [paper, left, gone]] of Object.entries(TABLES))
  test(`what ${name} still tells`, async () => {
    const font = await fontWithoutName(paper)
    assert.match(font, left)
    if (gone) assert.doesNotMatch(font, gone)
  })
