import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
docs.engine.encodePicture = async () => new Uint8Array(1)
after(() => docs.closeAll())

const at = (x: number, y: number, text: string, font = 'M') =>
  `BT /${font} 10 Tf ${x} ${y} Td (${text}) Tj ET`
const bar = (x: number, y: number, w: number) => `${x} ${y} ${w} 0.5 re f`
const TEXT = at(50, 200, 'The values that were found go into this formula:', 'R')
const BELOW = at(50, 120, 'and all the others follow from it as they did before.', 'R')
const FRACTION = [at(120, 160, 'x ='), at(142, 167, 'a+b'), bar(141, 162, 20), at(147, 153, '2c')]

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
for (const [what, content, pictures] of PAGES)
  test(`a copy shows formulas as pictures: ${what}`, async () => {
    const fonts =
      '/M<</Type/Font/Subtype/Type1/BaseFont/CMMI10>>/R<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>'
    const file = fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Count 1/Kids[3 0 R]>>',
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 300]/Contents 4 0 R/Resources<</Font<<${fonts}>>>>>>`,
      stream(content.join(' '))
    ])
    docs.open('doc', file)
    const source = await OPS.pageSource(docs, 'doc', 0, { pictures: true })
    assert.deepEqual(
      source.pictures.map(({ labels }) => labels.replaceAll(' ', '')),
      pictures
    )
  })
