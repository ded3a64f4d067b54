/*
 * Runs one-page PDFs written by hand through the page copy and checks what becomes of their
 * formulas. The first table gives the labels of the pictures expected from formulas and their
 * look-alikes; the second puts signs and bars inside a line of text. Both groups share one set of
 * documents, started once, and one helper that opens every page under the same name.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
// No check looks at image data, so encoding is cut down to one byte.
docs.engine.encodePicture = async () => new Uint8Array(1)
after(() => docs.closeAll())

/**
 * The text enters a PDF string as it is, so brackets in it need a backslash. The baseline starts
 * at x and y, with y counted upwards.
 */
const at = (x: number, y: number, text: string, font = 'M') =>
  `BT /${font} 10 Tf ${x} ${y} Td (${text}) Tj ET`
const bar = (x: number, y: number, w: number) => `${x} ${y} ${w} 0.5 re f`
const TEXT = at(50, 200, 'The values that were found go into this formula:', 'R')
const BELOW = at(50, 120, 'and all the others follow from it as they did before.', 'R')
/**
 * Raised by 0.3 em, the baselines at 167 and 153 become 170 and 156, about 8 and 6 from the bar at
 * 162. `isFractionBar` allows less than 13 at this size.
 */
const FRACTION = [at(120, 160, 'x ='), at(142, 167, 'a+b'), bar(141, 162, 20), at(147, 153, '2c')]

/**
 * "else" is short and starts right of the formula, so it joins the picture as a remark. "so we
 * have" stands at the left, within 1.2 em, and holds the fraction in its line. The table's cells
 * start 40 apart, too far for neighbours at one bar.
 */
const PAGES: [what: string, content: string[], pictures: string[]][] = [
  ['a fraction', [TEXT, ...FRACTION, BELOW], ['x=a+b2c']],
  ['its number', [TEXT, ...FRACTION, at(330, 160, '\\(12\\)', 'R')], ['x=a+b2c(12)']],
  ['a condition', [TEXT, ...FRACTION, at(168, 160, 'else', 'R')], ['x=a+b2celse']],
  [
    'a line with a number',
    [TEXT, at(120, 160, 'x = a+b'), at(330, 160, '\\(12\\)', 'R')],
    ['x=a+b(12)']
  ],
  ['a line without one', [TEXT, at(120, 160, 'x = a+b')], []],
  ['a fraction in a text', [TEXT, ...FRACTION, at(74, 160, 'so we have', 'R')], []],
  [
    'a table of signs',
    [0, 15].flatMap(y => [
      at(100, 150 - y, 'x'),
      at(140, 150 - y, '-2'),
      at(180, 150 - y, '+3'),
      bar(95, 146 - y, 105)
    ]),
    []
  ]
]
const FONTS =
  '/M<</Type/Font/Subtype/Type1/BaseFont/CMMI10>>/R<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>'

async function copied(content: string[]) {
  const file = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 300]/Contents 4 0 R/Resources<</Font<<${FONTS}>>>>>>`,
    stream(content.join(' '))
  ])
  docs.open('doc', file)
  return OPS.pageSource(docs, 'doc', 0, { pictures: true })
}

for (const [what, content, pictures] of PAGES)
  test(`a copy shows formulas as pictures: ${what}`, async () => {
    const { pictures: found } = await copied(content)
    assert.deepEqual(
      found.map(({ labels }) => labels.replaceAll(' ', '')),
      pictures
    )
  })

const small = (x: number, y: number, text: string) => `BT /M 7 Tf ${x} ${y} Td (${text}) Tj ET`

/**
 * Null means that no picture may come out. "so" and "it" are set in the formula font as well, so
 * that font and a line are not enough.
 */
const LINES: [what: string, content: string[], word: string | null][] = [
  ['a fraction', [small(95, 164, 'a+b'), bar(94, 162, 14), small(99, 156, '2')], '(a+b)/2'],
  ['a high fraction', [at(95, 167, '1'), bar(94, 162, 8), at(95, 153, '3')], '1/3'],
  ['a sum over figures', [at(95, 175, '1'), bar(94, 172, 8), at(95, 163, '3')], null],
  ['a word with a line below it', [at(95, 160, 'so'), bar(94, 158, 12), at(95, 148, 'it')], null],
  [
    'a heading with a line between it and the names of its columns',
    [
      at(95, 167, 'Tax', 'R'),
      bar(91, 162, 21),
      at(91, 153, 'A', 'R'),
      at(106, 153, 'B', 'R'),
      at(200, 160, 'x')
    ],
    null
  ]
]
for (const [what, content, word] of LINES)
  test(`a formula in a line of text stays at its place: ${what}`, async () => {
    const line = [at(50, 160, 'the mean', 'R'), ...content, at(112, 160, 'is known.', 'R')]
    const { texts, looks } = await copied(line)
    const drawn = looks.filter(({ picture }) => picture)
    assert.equal(drawn.length, word ? 1 : 0)
    // Several signs above the bar get brackets, as in (a+b)/2, while a single figure gets none, as
    // in 1/3.
    if (word) assert.equal(texts.split('\n').join(' '), `the mean ${word} is known.`)
  })
