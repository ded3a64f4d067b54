/*
 * Builds one-page PDFs whose letters PDFium alone would misread, and checks that the engine gives
 * back the text as people type it. Content streams are written by hand, so that accents, ligatures
 * and bitmap glyphs stand exactly where a case needs them. The tests open their file under the one
 * name 'doc' in a shared set of documents, then read it through OPS, so a test has to open its own
 * file before it reads. The table of words also goes through rendering, to compare the ink with
 * the boxes.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { PDFName } from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

/** The codes of accents and of the dotless i, as WinAnsi has the others. */
const NAMES = {
  1: 'grave',
  2: 'acute',
  3: 'dieresis',
  4: 'tilde',
  5: 'caron',
  6: 'cedilla',
  7: 'ogonek',
  8: 'hungarumlaut',
  14: 'dotlessi',
  15: 'circumflex',
  16: 'Asmall',
  17: 'Bsmall',
  18: 'oneoldstyle',
  19: 'f_t',
  20: 'f_f_i.alt'
}

/**
 * Differences becomes a flat list of a code and its glyph name by turns, so that low codes,
 * written as octal escapes in the content, draw accents and odd glyphs while the rest stays
 * WinAnsi.
 */
const open = async (content: string) => {
  const file = await makePdf([{}], doc => {
    const { context } = doc
    const page = doc.getPage(0)
    const Differences = Object.entries(NAMES).flatMap(([code, name]) => [Number(code), name])
    page.node.setFontDictionary(
      PDFName.of('F'),
      context.register(
        context.obj({
          Type: 'Font',
          Subtype: 'Type1',
          BaseFont: 'Helvetica',
          Encoding: { BaseEncoding: 'WinAnsiEncoding', Differences }
        })
      )
    )
    page.node.addContentStream(context.register(context.flateStream(`BT /F 10 Tf ${content} ET`)))
  })
  docs.open('doc', file)
}

/**
 * Tm sets the place outright, where Td would add to the one before, so pieces can be drawn in any
 * order.
 */
const at = (x: number, y = 700) => `1 0 0 1 ${x} ${y} Tm`

/**
 * A number in TJ moves back by thousandths of the font size: after the acute, 3.33 wide at size
 * 10, 445 goes back 4.45, which puts the middle of the 5.56 wide a under the accent's. An octal
 * escape ends after three digits, so \0222 is code 18 and then a plain 2.
 */
const WORDS: [what: string, content: string, word: string][] = [
  ['an accent before its letter', `${at(72)} [(matem\\002)445(atica)] TJ`, 'matemática'],
  ['an accent behind its letter', `${at(72)} [(Gru)445(\\003)111(\\337en)] TJ`, 'Grüßen'],
  ['a cedilla', `${at(72)} [(c)417(\\006)167(a va)] TJ`, 'ça va'],
  ['an ogonek', `${at(72)} [(ksi)-50(a)330(\\007)-3(zka)] TJ`, 'ksiązka'],
  ['a dotless i', `${at(72)} [(art\\002)306(\\016culo)] TJ`, 'artículo'],
  [
    'the raised accent of a capital, which is drawn after its line',
    `${at(72)} (Uber uns) Tj ${at(74, 702)} (\\003) Tj`,
    'Über uns'
  ],
  [
    'a raised accent in the middle of a word',
    `${at(72)} (CAP) Tj ${at(92.3, 702)} (\\002) Tj ${at(92.6)} (ITULO) Tj`,
    'CAPÍTULO'
  ],
  [
    'two accents on one letter',
    `${at(72)} (Ti) Tj ${at(81.4)} (\\017) Tj ${at(80.3)} (e) Tj ${at(81.4, 702)} (\\002) Tj ${at(85.9)} (n) Tj`,
    'Tiến'
  ],
  ['small capitals', `${at(72)} (Mr \\020\\021\\020) Tj`, 'Mr aba'],
  [
    'a ligature that only its glyph names',
    `${at(72)} (So\\023ware o\\024ce) Tj`,
    'Software office'
  ],
  ['old-style figures', `${at(72)} (No. \\0222) Tj`, 'No. 12']
]

for (const [what, content, word] of WORDS)
  test(`a word with ${what} reads as people type it`, async () => {
    await open(content)
    const { chars, boxes } = OPS.pageText(docs, 'doc', 0)
    assert.equal(chars.join('').trim(), word)
    assert.equal(OPS.extractText(docs, 'doc', [0])[0].trim(), word)
    // Without a hit this destructuring throws, which fails the test as well.
    const [{ rects }] = OPS.search(docs, 'doc', 0, word)
    // An accent with a Tj of its own must still join the rectangle of its word.
    assert.equal(rects.length, 1)
    // The accents are black, too: what is marked covers them.
    const rect = { x: 60, y: 70, w: 100, h: 40 }
    const { data, w: width } = OPS.render(docs, 'doc', 0, { scale: 4, rect })
    const areas = [
      rects,
      chars.map((_, i) => ({
        x: boxes[4 * i],
        y: boxes[4 * i + 1],
        w: boxes[4 * i + 2],
        h: boxes[4 * i + 3]
      }))
    ]
    // The search's rectangles and the characters' boxes must each cover the ink on their own.
    for (const area of areas)
      for (let i = 0; i < data.length; i += 4) {
        if (data[i] > 128) continue
        // The first 4 is the bytes of a pixel, the last the scale. In a picture 400 wide, i = 6480
        // is pixel 1620, column 20 of row 4, hence the point 65, 71.
        const [x, y] = [rect.x + ((i / 4) % width) / 4, rect.y + Math.floor(i / 4 / width) / 4]
        // One point of tolerance is four pixels at this scale.
        const isIn = area.some(
          box => x > box.x - 1 && x < box.x + box.w + 1 && y > box.y - 1 && y < box.y + box.h + 1
        )
        assert.ok(isIn, `ink at ${x}, ${y}`)
      }
  })

test('signs that stand beside a letter stay signs', async () => {
  await open(`${at(72)} (ls ~user \\001a\\002 x^2) Tj`)
  // The grave and the acute are next to the a in the text, but their middles lie beyond its sides
  // by more than the reach allowed, so neither joins it.
  assert.equal(OPS.extractText(docs, 'doc', [0])[0].trim(), 'ls ~user `a´ x^2')
})

test('ligatures of a bitmap font without names are letters', () => {
  // The codes are 14, 79, 99 and 101, which is why Widths has 88 entries, from 14 to 101. A
  // glyph's name only repeats its code, and all share one drawing.
  const codes = [...'Oce', '\x0e'].map(char => char.charCodeAt(0)).sort((a, b) => a - b)
  docs.open(
    'doc',
    fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Kids[3 0 R]/Count 1>>',
      '<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Contents 4 0 R/Resources<</Font<</A 5 0 R>>>>>>',
      stream('BT /A 10 Tf 72 700 Td (O\\016ce) Tj ET'),
      `<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 14/LastChar 101/Widths[${'.6 '.repeat(88)}]/CharProcs<<${codes.map(code => `/a${code} 6 0 R`).join('')}>>/Encoding<</Differences[${codes.map(code => `${code}/a${code}`).join(' ')}]>>>>`,
      stream('.6 0 0 0 .5 .7 d1 0 0 .5 .7 re f')
    ])
  )
  assert.equal(OPS.extractText(docs, 'doc', [0])[0].trim(), 'Office')
  // Without flags a search ignores case, so the capital O matches.
  assert.equal(OPS.search(docs, 'doc', 0, 'office').length, 1)
})

/** Bitmap letters whose ToUnicode CMap is false for one of them. */
const falselyMapped = (words: string, code: string, unicode: string) =>
  fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Contents 4 0 R/Resources<</Font<</A 5 0 R>>>>>>',
    stream(`BT /A 10 Tf 72 700 Td (${words}) Tj ET`),
    '<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 33/LastChar 126/Widths[' +
      `${'.6 '.repeat(94)}]/CharProcs<</x 6 0 R>>/Encoding<</Differences[33 ${'/x '.repeat(94)}]>>/ToUnicode 7 0 R>>`,
    stream('.6 0 0 0 .5 .7 d1 0 0 .5 .7 re f'),
    stream(
      `begincmap 1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfchar ${code} ${unicode} endbfchar endcmap`
    )
  ])

for (const [what, unicode] of [
  ['a line end', '<000D>'],
  ['a space', '<0020>'],
  ['nothing', '<0000>']
])
  test(`a letter that a false table turns into ${what} is read by its font, or counted as lost`, () => {
    // Code 63 is the c, the only letter with an entry in the table.
    docs.open('doc', falselyMapped('package', '<63>', unicode))
    const { chars, unreadable } = OPS.pageText(docs, 'doc', 0)
    assert.deepEqual([chars.join('').trim(), unreadable], ['package', 0])
    assert.equal(OPS.search(docs, 'doc', 0, 'package').length, 1)
    // Here the codes stand for other letters.
    docs.open('doc', falselyMapped('"#$%&#%$*', '<24>', unicode))
    // Code 24 is the dollar sign, which stands twice in this text, so both must count as lost.
    assert.ok(OPS.pageText(docs, 'doc', 0).unreadable > 1)
  })
