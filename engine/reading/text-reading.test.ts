/*
 * Reads small PDFs through `OPS` and compares text, boxes, flags, links and search matches with
 * what was drawn. Each test writes its own file, with `makePdf` and pdf-lib or as raw objects
 * through `pageOf`, `glyphPage` or `fileOf`, opens it under a name in the shared `docs`, and reads
 * it by that name. Many tests use the name 'doc' again, so a read has to follow the `open` whose
 * file it means. The documents are started once, before the tests, and closed after the last one.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { degrees, PDFName, PDFString, StandardFonts } from '@cantoo/pdf-lib'
import { RAISED } from '../../common/text-flags'
import { unpack } from '../../page/convert/layout/unpack'
import { makePdf } from '../../tests/pdf'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { Rect } from '../types'

const docs = await startDocuments()
after(() => docs.closeAll())

/**
 * The tolerance is just under 4 points, so that the checks hold a box to its place without
 * depending on the exact metrics of a font.
 */
const near = (value: number, wanted: number) => Math.abs(value - wanted) < 4

/** A page with this text, whose font /A is the first of the objects. */
const pageOf = (text: string, ...objects: string[]) =>
  fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Contents 4 0 R/Resources<</Font<</A 5 0 R>>>>>>',
    stream(text),
    ...objects
  ])

test('characters come with their boxes, line breaks without', async () => {
  docs.open('doc', await makePdf([{ text: ['One', 'Two'] }]))
  const { n, chars, boxes, sizes, flags } = OPS.pageText(docs, 'doc', 0)
  assert.deepEqual([n, chars.join('')], [8, 'One\n\nTwo'])
  const [x, y, w, h] = boxes
  assert.ok(near(x, 72) && near(y + h, 74) && near(w, 9), `${boxes.slice(0, 4)}`)
  // Characters 2 to 5 are the "e", the two of the line break and the "T". A break has another flag
  // than a drawn character, and the box at 12 to 15, of the first "\n", is all zeros.
  assert.deepEqual([...flags.slice(2, 6)], [4, 1, 1, 4])
  assert.deepEqual([...boxes.slice(12, 16)], [0, 0, 0, 0])
  assert.equal(sizes[0], 12)
})

test('a table that lies across a page with an upright heading keeps its lines', async () => {
  const file = await makePdf(
    [{ text: ['A heading that runs from the left of the page to its right margin'], rotate: 90 }],
    doc => {
      // Turned by 90 degrees, a line runs up the page, so the rows stand side by side: they begin
      // at x = 120, 134 and 148, all at y = 72.
      for (const [row, line] of ['Rent 725 773', 'Heating 480 478', 'Water 275'].entries())
        doc.getPage(0).drawText(line, { x: 120 + row * 14, y: 72, size: 12, rotate: degrees(90) })
    }
  )
  docs.open('doc', file)
  const text = OPS.pageText(docs, 'doc', 0).chars.join('')
  assert.match(text, /Rent 725 773\nHeating 480 478\nWater 275$/)
})

test('a stamp across the page leaves the rows of a table whole', async () => {
  const rows = [
    ['Garden hose', '2', '37.80'],
    ['Watering can', '1', '12.50']
  ]
  const file = await makePdf([{}], doc => {
    const page = doc.getPage(0)
    // The cells begin at x = 72, 192 and 312, on baselines at 700 and 680. The stamp lies below
    // them, turned by 20 degrees.
    for (const [r, cells] of rows.entries())
      for (const [c, text] of cells.entries())
        page.drawText(text, { x: 72 + 120 * c, y: 700 - 20 * r, size: 11 })
    page.drawText('PAID', { x: 400, y: 600, size: 30, rotate: degrees(20) })
  })
  docs.open('stamped', file)
  const text = OPS.textWithAnswers(docs, 'stamped', 0)
  // Only the beginning is compared, so the test leaves open where the text of the stamp comes out.
  assert.ok(text.startsWith('Garden hose 2 37.80\r\nWatering can 1 12.50'), text)
})

/** The cells of a sheet, whose texts of several lines are drawn last. */
const LATE: [what: string, late: [string, number, number][], text: string][] = [
  [
    'at the bottom of their rows',
    [
      ['Green for the', 150, 662],
      ['garden gate', 150, 650],
      ['Gift of the', 150, 638],
      ['Quills', 150, 626]
    ],
    'Steel Nails 2.10\r\nPaint Green for the garden gate 24.00\r\nGifts Gift of the Quills 8.00\r\nSum 34.10'
  ],
  [
    'at the top of their rows',
    [
      ['Green for the', 150, 650],
      ['garden gate', 150, 638],
      ['Gift of the', 150, 626],
      ['Quills', 150, 614]
    ],
    'Steel Nails 2.10\r\nPaint Green for the garden gate 24.00\r\nGifts Gift of the Quills 8.00\r\nSum 34.10'
  ],
  [
    'but not a text beside the table',
    [
      ['We deliver', 400, 662],
      ['on Mondays', 400, 650]
    ],
    'Steel Nails 2.10\r\nPaint 24.00\r\nGifts 8.00\r\nSum 34.10\r\nWe deliver\r\non Mondays'
  ]
]

for (const [what, late, expected] of LATE)
  test(`texts of several lines come back to their cells, ${what}`, () => {
    // The columns begin at x = 72, 150 and 300, the rows at y = 674, 650, 626 and 602. An empty
    // text draws nothing and leaves its cell to the late ones: "garden gate" at 650 is the last
    // line of its cell in the first case, "Green for the" at 650 the first line in the second.
    // Texts at x = 400 are right of the last column and stay lines of their own.
    const cells: [string, number, number][] = [
      ...[
        ['Steel', 'Nails', '2.10'],
        ['Paint', '', '24.00'],
        ['Gifts', '', '8.00'],
        ['Sum', '', '34.10']
      ].flatMap((row, r) =>
        row.flatMap((text, c): [string, number, number][] =>
          text ? [[text, [72, 150, 300][c]!, [674, 650, 626, 602][r]!]] : []
        )
      ),
      ...late
    ]
    // `Tm` sets an absolute place, so the cells can be drawn in any order; here, that of the
    // array, with the late texts at the end.
    const shown = cells.map(([text, x, y]) => `1 0 0 1 ${x} ${y} Tm (${text}) Tj`).join(' ')
    docs.open(
      'late',
      pageOf(`BT /A 10 Tf ${shown} ET`, '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>')
    )
    assert.equal(OPS.textWithAnswers(docs, 'late', 0), expected)
  })

// The second matrix turns the line by 90 degrees, so that it runs up from (100, 72). There,
// "raised" means further to the left instead of higher.
for (const [way, matrix] of [
  ['level', '1 0 0 1 72 700'],
  ['upward', '0 1 -1 0 100 72']
])
  test(`the number of a footnote is no digit of the figure before it in ${way} text`, () => {
    // `Ts` lifts the smaller digits by 4 points. Size and rise have to be set back behind them, or
    // the rest of the sentence would be raised as well.
    const mark = (text: string) => `/A 7 Tf 4 Ts (${text}) Tj /A 12 Tf 0 Ts`
    const text = `BT /A 12 Tf ${matrix} Tm (The pump cost 318) Tj ${mark('12')} ( and the fence 90.) Tj ${mark('3')} ET`
    docs.open(way, pageOf(text, '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>'))
    assert.equal(OPS.textWithAnswers(docs, way, 0), 'The pump cost 318¹² and the fence 90.³')
    const { chars, flags } = OPS.pageText(docs, way, 0)
    // The characters of the page text stay plain digits and only their flags tell the marks;
    // `textWithAnswers` is what writes them as superscripts.
    assert.equal(chars.join(''), 'The pump cost 31812 and the fence 90.3')
    assert.equal(chars.filter((_, i) => flags[i]! & RAISED).join(''), '123')
  })

test('a word that stands apart behind the number of a footnote keeps its blank', () => {
  // In Helvetica, "TIPA" ends at about 98.7 and the small "1" at 102.9. The next word begins at
  // 105.5, so the gap of 2.6 points is narrower than a blank of this size, which has 3.3.
  const text =
    'BT /A 12 Tf 1 0 0 1 72 700 Tm (TIPA) Tj /A 7 Tf 1 0 0 1 99 704.4 Tm (1) Tj /A 12 Tf 1 0 0 1 105.5 700 Tm (is a system) Tj ET'
  docs.open('blank', pageOf(text, '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>'))
  assert.equal(OPS.textWithAnswers(docs, 'blank', 0), 'TIPA¹ is a system')
})

test('the letter above the first entry of an index is no mark before it', () => {
  // The "T" is smaller than the entry and 11 points above it, at the same x, which resembles a
  // raised mark before a word. Splitting at white space accepts a blank as well as a line break
  // between them.
  const text = 'BT /A 10.5 Tf 72 711 Td (T) Tj /A 12 Tf 0 -11 Td (table, 24) Tj ET'
  docs.open('index', pageOf(text, '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>'))
  assert.deepEqual(OPS.textWithAnswers(docs, 'index', 0).split(/\s+/), ['T', 'table,', '24'])
})

test('a line goes on at a raised mark that stands before a word', () => {
  // The star stands 5 points above the baseline. The text before it ends at about 119 and the star
  // at 130.7, just before the word at 131, so it belongs to what follows: the blank goes before
  // it, not behind it.
  const star = (x: number) => `/A 7 Tf 1 0 0 1 ${x} 705 Tm (*) Tj`
  const text = `BT /A 12 Tf 1 0 0 1 72 700 Tm (p < 0.05,) Tj ${star(128)} /A 12 Tf 1 0 0 1 131 700 Tm (p < 0.01) Tj ET`
  docs.open('star', pageOf(text, '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>'))
  assert.equal(OPS.textWithAnswers(docs, 'star', 0), 'p < 0.05, *p < 0.01')
})

test('a figure keeps apart from its mark behind which PDFium breaks the line', () => {
  // The mark begins where the figure ends, at about 127.4, but its baseline is 9 points higher.
  // Joined without a superscript, the two would read as 31812.
  const text =
    'BT /A 12 Tf 1 0 0 1 72 700 Tm (It cost 318) Tj /A 7 Tf 1 0 0 1 127.6 709 Tm (12) Tj /A 12 Tf 1 0 0 1 139 700 Tm (in all) Tj ET'
  docs.open('cost', pageOf(text, '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>'))
  assert.equal(OPS.textWithAnswers(docs, 'cost', 0), 'It cost 318¹² in all')
})

test('in a font whose letters all stand above the line, no digit is a mark', async () => {
  const map =
    'begincmap 1 begincodespacerange <00> <ff> endcodespacerange 1 beginbfrange <20> <7e> <0020> endbfrange endcmap'
  docs.open(
    'high',
    pageOf(
      'BT /A 12 Tf 20 700 Td (A5 $50) Tj ET',
      `<</Type/Font/Subtype/Type3/FontBBox[0 0 600 1000]/FontMatrix[.001 0 0 .001 0 0]/FirstChar 32/LastChar 65/Widths[${'600 '.repeat(34)}]/CharProcs<</a 6 0 R>>/Encoding<</Differences[36/a 48/a 53/a 65/a]>>/ToUnicode 7 0 R>>`,
      stream('600 0 50 300 550 950 d1 50 300 500 650 re f'),
      stream(map)
    )
  )
  assert.deepEqual(OPS.extractText(docs, 'high', [0]), ['A5 $50'])
  // The layout for conversion gets its words another way than `extractText`, so both are checked.
  const { phrases } = unpack(await OPS.pageSource(docs, 'high', 0))
  assert.equal(phrases.flatMap(({ words }) => words.map(({ text }) => text)).join(' '), 'A5 $50')
})

test('figures behind an emoji stay what they are, also beside an answer', () => {
  // The "E" maps to an emoji, which takes two UTF-16 code units. Behind it, counting units and
  // counting characters differ by one, which would move the raised "9" onto the "4" or past the
  // end if the two were mixed up.
  const file = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 200]>>',
    '<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</A 5 0 R>>>>/Annots[7 0 R]>>',
    stream('BT /A 12 Tf 20 100 Td (E cost 1234) Tj /A 7 Tf 4 Ts (9) Tj ET'),
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica/ToUnicode 6 0 R>>',
    stream(
      'begincmap 1 begincodespacerange <00> <ff> endcodespacerange 1 beginbfchar <45> <d83dde00> endbfchar endcmap'
    ),
    '<</Type/Annot/Subtype/FreeText/Rect[20 20 120 40]/Contents(Paid)/DA(/Helv 10 Tf 0 g)/F 4>>'
  ])
  docs.open('emoji', file)
  assert.equal(OPS.textWithAnswers(docs, 'emoji', 0), '😀 cost 1234⁹\nPaid')
  // `extractText` leaves out the annotation's "Paid", which `textWithAnswers` adds in a line of
  // its own.
  assert.deepEqual(OPS.extractText(docs, 'emoji', [0]), ['😀 cost 1234⁹'])
})

for (const angle of [0, 90, 180, 270])
  for (const rotate of [0, 90, 180, 270])
    test(`words and lines at ${angle} degrees keep their order on a page rotated by ${rotate}`, async () => {
      // The cosine of `angle - 90` is the sine of `angle`, so this gives both. At 90 degrees they
      // are 0 and 1: parts advance upward, and each further row lies 15 points to the right.
      const [cos, sin] = [0, 90].map(turn => Math.cos(((angle - turn) * Math.PI) / 180))
      // Many programs draw parts of words.
      const lines = [
        ['One', ' after', ' t', 'he', ' other'],
        ['Line', ' by lo', 'ng-'],
        ['term line']
      ]
      const file = await makePdf([{ rotate }], async doc => {
        const font = await doc.embedFont(StandardFonts.Helvetica)
        for (const [row, parts] of lines.entries()) {
          let at = 0
          for (const part of parts) {
            const text = part.trimStart()
            // The blanks before a part are not drawn, only skipped: " after" leaves a gap before
            // "after", while "he" joins on to "t". The blanks in the result must therefore come
            // from the gaps.
            at += font.widthOfTextAtSize(part, 12) - font.widthOfTextAtSize(text, 12)
            doc.getPage(0).drawText(text, {
              x: 300 + at * cos + 15 * row * sin,
              y: 400 + at * sin - 15 * row * cos,
              size: 12,
              font,
              rotate: degrees(angle)
            })
            at += font.widthOfTextAtSize(text, 12)
          }
        }
      })
      docs.open('doc', file)
      const [text] = OPS.extractText(docs, 'doc', [0])
      // Upside down, PDFium takes the hyphen for one that belongs to the word.
      assert.match(text, /^One after the other *\r\nLine by long(\ufffe|- *\r\n)term line *$/)
      // The phrase runs over parts that were drawn apart, even within "the", and still has to be
      // one match.
      assert.equal(OPS.search(docs, 'doc', 0, 'after the other').length, 1)
    })

test('the words of an upside-down line stay apart where each ends with its own space', async () => {
  const file = await makePdf([{}], async doc => {
    const font = await doc.embedFont(StandardFonts.Helvetica)
    let x = 400
    for (const word of ['One ', 'after ', 'the ', 'other']) {
      doc.getPage(0).drawText(word, { x, y: 400, size: 12, font, rotate: degrees(180) })
      // A line turned by 180 degrees runs to the left, so x goes down. The width includes the
      // word's own blank, so the next word begins right behind it; the result must have one blank
      // there, not two and not none.
      x -= font.widthOfTextAtSize(word, 12)
    }
  })
  docs.open('doc', file)
  assert.equal(OPS.pageText(docs, 'doc', 0).chars.join(''), 'One after the other')
})

for (const rotate of [0, 90, 180, 270])
  test(`a match lies on its word, on a page rotated by ${rotate} degrees`, async () => {
    const file = await makePdf([{ text: ['Find the needle'], rotate, crop: [20, 30, 500, 700] }])
    docs.open('doc', file)
    const [hit] = OPS.search(docs, 'doc', 0, 'needle')
    // "Find the " has 9 characters, so the match starts at index 9 and covers the 6 of "needle".
    assert.deepEqual([hit.start, hit.count, hit.rects.length], [9, 6, 1])
    const box = docs.get('doc').geo(0)
    // Renders just the rectangle and counts its dark values. One that was off by the crop's offset
    // or by the rotation would show mostly empty paper and stay below the limit.
    const black = (rect?: Rect) =>
      OPS.render(docs, 'doc', 0, { scale: 1, rect }).data.filter(part => part < 128).length
    assert.ok(black(hit.rects[0]) > 20)
    assert.ok(hit.rects[0].x + hit.rects[0].w < box.w)
    const { chars } = OPS.pageText(docs, 'doc', 0)
    assert.equal(chars.slice(hit.start, hit.start + hit.count).join(''), 'needle')
  })

test('the words of a short table are whole where each letter is drawn by itself', async () => {
  const rows = [
    ['Code', 'Town', 'People'],
    ['01067', 'Dresden', '12.345'],
    ['50667', 'Bonn', '8.765']
  ]
  const file = await makePdf([{}], async doc => {
    const font = await doc.embedFont(StandardFonts.Helvetica)
    // Letters are set one by one, each where the last one ends. The columns are 190 points apart,
    // so the words have to be told by the distances alone: none within "Dresden", a wide one
    // before "12.345".
    for (const [row, cells] of rows.entries())
      for (const [column, cell] of cells.entries())
        for (let i = 0, x = 50 + 190 * column; i < cell.length; i++) {
          doc.getPage(0).drawText(cell[i], { x, y: 700 - 12 * row, size: 12, font })
          x += font.widthOfTextAtSize(cell[i], 12)
        }
  })
  docs.open('doc', file)
  const text = OPS.pageText(docs, 'doc', 0).chars.join('')
  // Cells are parted by one blank, rows by a break that takes two characters.
  assert.equal(text, rows.map(cells => cells.join(' ')).join('\n\n'))
  assert.equal(OPS.search(docs, 'doc', 0, 'Dresden').length, 1)
})

test('search tells what stands around a match', async () => {
  docs.open('doc', await makePdf([{ text: ['Needle at the start', 'and a needle'] }]))
  const contexts = (query: string, flags?: number) =>
    OPS.search(docs, 'doc', 0, query, flags).map(({ context }) => context)
  // The search ignores case by default, and a line break reads as a blank in the context, so both
  // matches have the same one.
  assert.deepEqual(contexts('needle'), Array(2).fill('Needle at the start and a needle'))
  // Flag 1 tells capitals from small letters, which leaves only the second match. Flag 2 asks for
  // whole words, and "need" is just a part of one.
  assert.equal(contexts('needle', 1).length, 1)
  assert.equal(contexts('need', 2).length, 0)
  assert.deepEqual(contexts(''), [])
})

test('a word hyphenated at a line end is found', async () => {
  docs.open('doc', await makePdf([{ text: ['The gate was num-', 'bered by num-', 'bers'] }]))
  const contexts = (query: string, flags?: number) =>
    OPS.search(docs, 'doc', 0, query, flags).map(({ context }) => context)
  const [first, second] = OPS.search(docs, 'doc', 0, 'Number')
  // "The gate was " has 13 characters. Each match has a rectangle for the part before the line end
  // and one for the part behind it.
  assert.deepEqual([first.start, first.rects.length, second.rects.length], [13, 2, 2])
  assert.deepEqual(contexts('numbers'), ['The gate was numbered by numbers'])
  // With flag 2, "number" fails in "numbered" and in "numbers", as the divided words count as
  // whole ones. With flag 1, the capital of "Numbers" fits nowhere.
  assert.deepEqual([contexts('number', 2).length, contexts('Numbers', 1).length], [0, 0])
  assert.equal(contexts('num').length, 2)
})

test('a compound that a line ends within is found with its hyphen', async () => {
  docs.open('doc', await makePdf([{ text: ['Parts must be FAA-', 'approved'] }]))
  const [{ start, count }, more] = OPS.search(docs, 'doc', 0, 'FAA-approved')
  // 14 characters stand before the compound. Its 12 are "FAA", the hyphen and "approved", so the
  // line break adds none to the count, and nothing else matches.
  assert.deepEqual([start, count, more], [14, 12, undefined])
})

test('a longer word is found on pages that were searched, also once they have changed', async () => {
  docs.open('doc', await makePdf([{ text: ['A nee-', 'dle'] }, { text: ['The first Thread'] }]))
  const found = (query: string) =>
    OPS.info(docs, 'doc').pages.map((_, page) => OPS.search(docs, 'doc', page, query).length)
  // The order matters: "e" is searched on both pages first, so the longer queries meet pages whose
  // text may be remembered. "needle" has to be found there although a line end divides it, and
  // "thimble", which begins like "the", must not turn up.
  const queries = ['e', 'nee', 'needle', 'a needle', 'thread', 'thimble']
  const expected = [
    [3, 2],
    [1, 0],
    [1, 0],
    [1, 0],
    [0, 1],
    [0, 0]
  ]
  assert.deepEqual(queries.map(found), expected)
  // The second page now has the number 0. A text still remembered under that number would be the
  // deleted page's, so "needle" would be found and "thread" missed.
  OPS.deletePages(docs, 'doc', [0])
  assert.deepEqual(['needle', 'thread'].map(found), [[0], [1]])
})

test('a page full of matches gives 5,000', async () => {
  const line = 'x'.repeat(120)
  // The page has 50 lines of 120 letters, which makes 6,000 matches; the search stops at 5,000.
  docs.open('doc', await makePdf([{ size: [2000, 1200], text: Array(50).fill(line) }]))
  assert.equal(OPS.search(docs, 'doc', 0, 'x').length, 5000)
})

test('web addresses in the text are found', async () => {
  docs.open('doc', await makePdf([{ text: ['See https://example.org/a and me@example.org'] }]))
  const links = OPS.webLinks(docs, 'doc', 0)
  assert.deepEqual(
    links.map(({ url, rects }) => [url, rects.length]),
    [
      ['https://example.org/a', 1],
      ['mailto:me@example.org', 1]
    ]
  )
})

test('text on a layer that is off is told from what people see, also inside a form', async () => {
  const file = await makePdf([{ text: ['Seen'] }], doc => {
    const { context, catalog } = doc
    const page = doc.getPage(0)
    const layer = context.register(context.obj({ Type: 'OCG', Name: PDFString.of('Off') }))
    // The default configuration lists the layer under OFF, which is what hides its content.
    catalog.set(PDFName.of('OCProperties'), context.obj({ OCGs: [layer], D: { OFF: [layer] } }))
    const font = context.register(
      context.obj({ Type: 'Font', Subtype: 'Type1', BaseFont: 'Helvetica' })
    )
    const show = (text: string, y: number) => `BT /F 12 Tf 72 ${y} Td (${text}) Tj ET`
    // The form belongs to the layer by its own OC entry, not by marks in the page's content. It
    // needs the font in its own resources too.
    const form = context.stream(show('secret', 600), {
      ...{ Type: 'XObject', Subtype: 'Form', BBox: [0, 0, 612, 792], OC: layer },
      Resources: { Font: { F: font } }
    })
    page.node.setXObject(PDFName.of('Fm'), context.register(form))
    // "hidden" stands in marked content of the layer, "secret" in the form. "and back" follows the
    // EMC and the form, so it shows that being hidden ends there.
    const content = context.flateStream(
      `/OC /L BDC ${show('hidden', 640)} EMC /Fm Do ${show('and back', 560)}`
    )
    page.node.addContentStream(context.register(content))
    // The name /L in the marked content is looked up here; without the entry, it would lead to no
    // layer.
    page.node.Resources()!.set(PDFName.of('Properties'), context.obj({ L: layer }))
    page.node.setFontDictionary(PDFName.of('F'), font)
  })
  docs.open('doc', file)
  const { chars, hidden } = OPS.pageText(docs, 'doc', 0)
  // `hidden` has a 1 for each character that isn't shown. The empty string at the end of the
  // second list tells that white space behind "secret" counts as hidden with it.
  const part = (isOff: number) =>
    chars
      .filter((_, i) => hidden![i] === isOff)
      .join('')
      .split(/\s+/)
  assert.deepEqual(
    [part(0), part(1)],
    [
      ['Seen', 'and', 'back'],
      ['hidden', 'secret', '']
    ]
  )
})

/** A page on which each of the letters A to K stands for a glyph, as word processors write it. */
function glyphPage(content: string, rotate = 0): Uint8Array {
  // The keys are the codes on the page, the values the UTF-16 text they stand for. A and H give
  // two characters for one glyph, D and K are marks that belong to a letter. The shapes stay
  // Helvetica's, so only the map makes the text Arabic or Thai; font /L has no map and reads as
  // Latin.
  const glyphs = {
    A: '06440627',
    B: '0644',
    C: '062E',
    D: '064B',
    E: '062F',
    F: '0633',
    G: '0627',
    H: '06440645',
    I: '0E22',
    J: '0E23',
    K: '0E49',
    // This one's ink is high above the baseline.
    "'": '064B'
  }
  const map = Object.entries(glyphs).map(
    ([letter, text]) => `<${letter.charCodeAt(0).toString(16)}> <${text}>`
  )
  const cmap = `/CIDInit /ProcSet findresource begin begincmap 1 begincodespacerange <00> <FF> endcodespacerange ${map.length} beginbfchar ${map.join('\n')} endbfchar endcmap end`
  return fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 800 800]/Rotate ${rotate}/Contents 4 0 R/Resources<</Font<</A 5 0 R/L 7 0 R>>>>>>`,
    stream(content),
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica/ToUnicode 6 0 R>>',
    stream(cmap),
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>'
  ])
}

/**
 * The replacement text of the span is two Thai characters after a byte order mark. It overrides
 * the map, by which the K inside it would be another mark.
 */
const SPAN = '/Span <</ActualText <FEFF0E230E35>>> BDC'

/**
 * Contents are drawn from left to right, Arabic texts are expected in reading order. For "BAC",
 * the glyphs are taken from the right, C, A, B, but the two characters of A keep their order: lam
 * before alef, which gives "خلال".
 */
const PLACED: [string, string, string][] = [
  ['a ligature of lam and alef', '/A 12 Tf 72 700 Td (BAC) Tj', 'خلال'],
  ['a ligature of lam and meem', '/A 12 Tf 72 700 Td (BHG) Tj', 'المل'],
  [
    'a raised mark before the rest of its line',
    '/L 12 Tf 1 0 0 1 140 700 Tm (North) Tj /A 12 Tf 1 0 0 1 73 703 Tm (D) Tj 1 0 0 1 72 700 Tm (GEF) Tj 1 0 0 1 104 700 Tm (BC) Tj',
    'North خل سداً'
  ],
  [
    'a raised mark between two parts of a right-to-left line',
    '/A 12 Tf 1 0 0 1 120 700 Tm (GEF) Tj 1 0 0 1 121 703 Tm (D) Tj 1 0 0 1 72 700 Tm (BC ) Tj',
    'سداً خل'
  ],
  [
    'a raised mark that is drawn before the part to the right of it',
    "/A 12 Tf 1 0 0 1 72 700 Tm (BC ) Tj 1 0 0 1 91.6 708 Tm (') Tj 1 0 0 1 92 700 Tm (GEF) Tj",
    'سداً خل'
  ],
  [
    'a justified word that is stretched by glyphs without a text',
    '/A 12 Tf 72 700 Td (FE\\001\\001BC) Tj',
    'خلدس'
  ],
  [
    'a letter whose mark is drawn beyond the next one',
    `/A 12 Tf ${SPAN} 1 0 0 1 72 700 Tm (J) Tj /A 4 Tf 1 0 0 1 78.5 700 Tm (K) Tj EMC /A 12 Tf 1 0 0 1 78 700 Tm (I) Tj`,
    'รีย'
  ],
  [
    'a mark that is drawn after its line',
    '/A 12 Tf 1 0 0 1 72 700 Tm (IJI) Tj /A 4 Tf 1 0 0 1 72.3 699 Tm (K) Tj',
    'ย้รย'
  ],
  [
    'a mark that is drawn apart from the only letter of its line',
    '/A 12 Tf 72 700 Td [(I)-900(K)] TJ',
    'ย้'
  ]
]

test('an oblique line is read as a whole', () => {
  // The matrix only shears the letters, its baseline is level. Taken for a slanted line, the words
  // could come out in pieces.
  const line = '/L 12 Tf 1 0 0.36 1 72 700 Tm (a slanted needle) Tj'
  docs.open('doc', glyphPage(`BT ${line} /A 12 Tf 1 0 0 1 72 600 Tm (GEF) Tj ET`))
  assert.match(OPS.pageText(docs, 'doc', 0).chars.join(''), /^a slanted needle/)
})

/**
 * Turns the content by 90 degrees to the left: (72, 700) goes to (100, 72). A page with a rotation
 * of 90 shows it upright again, so the same text is expected as without either.
 */
const TURNED = 'q 0 1 -1 0 800 0 cm'

for (const [what, content, text] of PLACED)
  test(`${what} keeps its place`, () => {
    docs.open('doc', glyphPage(`${TURNED} BT ${content} ET Q`, 90))
    assert.equal(OPS.extractText(docs, 'doc', [0])[0].trim(), text)
    docs.open('doc', glyphPage(`BT ${content} ET`))
    assert.equal(OPS.pageText(docs, 'doc', 0).chars.join('').trim(), text)
    assert.equal(OPS.extractText(docs, 'doc', [0])[0].trim(), text)
    // This searches the second file, the one without a turn, as it was opened last under the name.
    const [{ rects }] = OPS.search(docs, 'doc', 0, text)
    // One for each part of the line, not for each glyph.
    assert.ok(rects.length < 4)
  })

test('a letter whose ActualText begins with a tab stands where it is drawn', () => {
  // The ActualText is a tab and an "S", for a blank and an "S" that are drawn 90 points apart.
  // `Td` counts from the start of the line, so the "S" stands at 72 + 90 = 162 and its box has to
  // begin there, not at the blank.
  const span = '/Span <</ActualText <FEFF00090053>>> BDC ( ) Tj 90 0 Td (S) Tj EMC'
  docs.open('doc', glyphPage(`BT /L 12 Tf 72 700 Td (Way) Tj ${span} (trecke) Tj ET`))
  const { chars, boxes } = OPS.pageText(docs, 'doc', 0)
  assert.equal(chars.join(''), 'Way Strecke')
  assert.ok(Math.abs(boxes[4 * chars.indexOf('S')]! - 162) < 1)
})

test('the figures along an axis, or beside lines that are counted, are several numbers', () => {
  // With 20 the figures climb from y = 520 to 580, with -18 they go down from 482 to 428. Either
  // way they must neither join to 1234 nor change their order.
  for (const step of [20, -18]) {
    const figures = [1, 2, 3, 4].map(i => `1 0 0 1 72 ${500 + step * i} Tm (${i}) Tj`)
    docs.open('doc', glyphPage(`BT /L 12 Tf ${figures.join(' ')} ET`))
    assert.equal(OPS.pageText(docs, 'doc', 0).chars.join('').replace(/\s+/g, ' '), '1 2 3 4')
  }
})

test('words whose letters step down to the left keep to their line', () => {
  // Each glyph stands 8 points to the right of the last and 4 higher, so a word read from the
  // right goes down by 12 in all. The lines are 40 apart, so these steps must not be taken for new
  // lines.
  const word = (x: number) =>
    [...'BCEF'].map((glyph, i) => `1 0 0 1 ${x + 8 * i} ${700 + 4 * i} Tm (${glyph}) Tj`).join(' ')
  const line = (y: number) => `1 0 0 1 0 ${y} cm BT /A 12 Tf ${word(72)} ( ) Tj ${word(110)} ET`
  docs.open('doc', glyphPage(`q ${line(0)} Q q ${line(-40)} Q`))
  const [text] = OPS.extractText(docs, 'doc', [0])
  assert.equal(text.trim().replace(/\s*\n\s*/g, '|'), 'سدخل سدخل|سدخل سدخل')
  assert.equal(OPS.search(docs, 'doc', 0, 'سدخل سدخل').length, 2)
})

test('a number at the start of an Arabic line reads as if it stood in the line before', () => {
  // Behind Arabic letters, the hyphen parts the two numbers and they run from right to left, so
  // what is drawn as 34-12 was written 12-34. The 16 blanks of the second call leave about 53
  // points free at the left, where the first line ends, and the number takes only 31.
  const lines = (first: string) =>
    `BT /A 12 Tf 72 700 Td (${first}) Tj /L 12 Tf 1 0 0 1 130 680 Tm (34-12) Tj /A 12 Tf 1 0 0 1 72 680 Tm (BC BC ) Tj ET`
  const read = (first: string) => {
    docs.open('doc', glyphPage(lines(first)))
    return OPS.extractText(docs, 'doc', [0])[0]
  }
  assert.match(read('BC BC BC BC'), /\n12-34 خل خل/)
  // There was room for it above, so it begins a paragraph.
  assert.match(read('                BC'), /\n34-12 خل خل/)
})

test('letters keep to their line where their font claims to reach over the next ones', () => {
  docs.open(
    'doc',
    pageOf(
      'BT /A 1 Tf 12 0 0 12 72 692 Tm (Up) Tj ET',
      '<</Type/Font/Subtype/TrueType/BaseFont/A/FirstChar 32/LastChar 32/Widths[300]/FontDescriptor 6 0 R>>',
      '<</Type/FontDescriptor/FontName/A/Flags 32/FontBBox[-900 -1050 2900 1800]/Ascent 1800/Descent -1050/ItalicAngle 0/CapHeight 700/StemV 80>>'
    )
  )
  const [, y, , h] = OPS.pageText(docs, 'doc', 0).boxes
  // The font claims 1800 units above and 1050 below the baseline, about 34 points at size 12. The
  // baseline is 792 - 692 = 100 from the top, and the cell has to stay between 85 and 106.
  assert.ok(y > 85 && y < 92 && y + h > 102 && y + h < 106, `${y} ${h}`)
})

test('letters of a bitmap font whose size says nothing have cells of their height', () => {
  docs.open(
    'doc',
    pageOf(
      'BT /A .12 Tf 1 0 0 -1 72 692 Tm (UpU) Tj ET',
      `<</Type/Font/Subtype/Type3/FontBBox[0 0 1000 1000]/FontMatrix[1 0 0 -1 0 0]/FirstChar 85/LastChar 112/Widths[${'60 '.repeat(28)}]/CharProcs<</a85 6 0 R/a112 7 0 R>>/Encoding<</Differences[85/a85 112/a112]>>>>`,
      stream('60 0 4 0 56 70 d1 4 0 52 70 re f'),
      stream('60 0 4 -20 56 50 d1 4 -20 52 70 re f')
    )
  )
  const { boxes } = OPS.pageText(docs, 'doc', 0)
  for (const at of [0, 4]) {
    const [, y, , h] = boxes.subarray(at)
    assert.ok(near(y, 92) && near(y + h, 102), `${y} ${h}`)
  }
})

test('a currency sign stands in the line of its figure, also in narrow columns', () => {
  // A digit is about 4.9 points wide, so "77777" reaches to 25 and lies under the sign at 18 in
  // the line above. The sign's ink is only 2.4 points high, against 6.6 for a digit, and must
  // still stay with "777".
  const amounts = '(777) Tj 18 0 Td <BF> Tj -18 -12 Td (77777) Tj 0 -12 Td '.repeat(12)
  docs.open(
    'doc',
    pageOf(
      `BT /A 10 Tf 72 692 Td ${amounts} ET BT /A 10 Tf 300 700 Td ${amounts} ET`,
      `<</Type/Font/Subtype/Type3/FontBBox[-4 -17 59 58]/FontMatrix[.01204 0 0 .01204 0 0]/FirstChar 55/LastChar 191/Widths[${'41 '.repeat(136)}60]/CharProcs<</a55 6 0 R/a191 7 0 R>>/Encoding<</Differences[55/a55 191/a191]>>>>`,
      stream('41 0 4 0 36 55 d1 4 0 32 55 re f'),
      stream('60 0 3 0 56 20 d1 3 0 53 20 re f')
    )
  )
  assert.match(OPS.extractText(docs, 'doc', [0])[0], /^777 \S\s+77777\s+777 \S\s/)
})

test('columns of vertical writing are read from right to left', () => {
  const cmap = `begincmap 1 begincodespacerange <0000> <FFFF> endcodespacerange 4 beginbfchar
    <0001> <4E00> <0002> <4E8C> <0003> <4E09> <0004> <56DB> endbfchar endcmap`
  // Each string has two codes of four hex digits, and Identity-V sets them below each other. The
  // column at x = 200 has to come before the one at 180.
  const columns = '1 0 0 1 200 700 Tm <00010002> Tj 1 0 0 1 180 700 Tm <00030004> Tj'
  docs.open(
    'doc',
    pageOf(
      `BT /A 12 Tf ${columns} ET`,
      '<</Type/Font/Subtype/Type0/BaseFont/A/Encoding/Identity-V/DescendantFonts[7 0 R]/ToUnicode 6 0 R>>',
      stream(cmap),
      '<</Type/Font/Subtype/CIDFontType2/BaseFont/A/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>>>'
    )
  )
  assert.match(OPS.extractText(docs, 'doc', [0])[0], /^一二\s+三四$/)
})

test('characters that a second font draws into the gaps of a line stand where they are seen', async () => {
  const file = await makePdf([{}], doc => {
    const { context } = doc
    const page = doc.getPage(0)
    for (const name of ['Helvetica', 'Symbol'])
      page.node.setFontDictionary(
        PDFName.of(name),
        context.register(context.obj({ Type: 'Font', Subtype: 'Type1', BaseFont: name }))
      )
    // Numbers in the array are thousandths of the font size, and negative ones open a gap: -1900
    // gives 19 points, -900 gives 9. The "ffi" at 190 fits between the "o", which ends at 189.4,
    // and the "ce" at 198.4.
    const line = '/Helvetica 10 Tf 72 700 Td [(Press File)-1900(Print, then o)-900(ce)-1900(5.)] TJ'
    const gaps = '/Symbol 10 Tf 1 0 0 1 122 700 Tm (\\256) Tj 1 0 0 1 216 700 Tm (\\243) Tj'
    const ligature = '/Helvetica 10 Tf 1 0 0 1 190 700 Tm (ffi) Tj'
    page.node.addContentStream(
      context.register(context.flateStream(`BT ${line} ${gaps} ${ligature} ET`))
    )
  })
  docs.open('doc', file)
  const text = OPS.pageText(docs, 'doc', 0).chars.join('')
  assert.equal(text.trimEnd(), 'Press File → Print, then office ≤ 5.')
  assert.equal(OPS.search(docs, 'doc', 0, 'office ≤ 5').length, 1)
})

for (const isApart of [true, false])
  test(`slanted words ${isApart ? 'of single letters count as unreadable' : 'are read'}`, () => {
    const words = 'Theodora Quennell'
    const turn = '.7071 -.7071 .7071 .7071'
    // The line runs down to the right at 45 degrees. Apart, each letter gets a matrix of its own,
    // 4 points further along both axes; otherwise one string carries all words along the same
    // slope.
    const letters = Array.from(
      words,
      (letter, i) => `${turn} ${100 + 4 * i} ${600 - 4 * i} Tm (${letter}) Tj`
    )
    const shown = isApart ? letters.join(' ') : `${turn} 100 600 Tm (${words}) Tj`
    docs.open(
      'doc',
      pageOf(`BT /A 12 Tf ${shown} ET`, '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>')
    )
    const { chars, unreadable } = OPS.pageText(docs, 'doc', 0)
    assert.equal(chars.join('').includes('Theodora'), !isApart)
    // For whole words the count has to be exactly 0, so a slant alone doesn't make a text
    // unreadable.
    assert.equal(unreadable > 0, isApart)
  })
