import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { degrees, StandardFonts } from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

const TEXT = 'All bookkeepers still call 555 0147'

test('a line with a shadow, whose letters are drawn one by one, reads once', async () => {
  const bytes = await makePdf([{}], async pdf => {
    const font = await pdf.embedFont(StandardFonts.Helvetica)
    for (const shift of [0.8, 0])
      for (const [i, letter] of [...TEXT].entries()) {
        const x = 80 + shift + font.widthOfTextAtSize(TEXT.slice(0, i), 10)
        pdf.getPage(0).drawText(letter, { x, y: 400 - shift, size: 10, font })
      }
  })
  docs.open('doc', bytes)
  assert.equal(OPS.pageText(docs, 'doc', 0).chars.join(''), TEXT)
})

test('the shadows of narrow letters are no letters either, however far they fall', async () => {
  const lines = ["Mrs O'Sullivan and Miller", 'will fill in all little bills']
  for (const [shift, isInTurn] of [
    [1, true],
    [2, true],
    [2, false]
  ] as const) {
    const bytes = await makePdf([{}], async pdf => {
      const font = await pdf.embedFont(StandardFonts.Helvetica)
      const draw = (line: string, i: number, shift: number) => {
        const x = 80 + shift + font.widthOfTextAtSize(line.slice(0, i), 12)
        const y = 400 - 20 * lines.indexOf(line) - shift
        if (line[i] !== ' ') pdf.getPage(0).drawText(line[i]!, { x, y, size: 12, font })
      }
      for (const line of lines)
        if (isInTurn)
          for (const i of line.split('').keys()) for (const by of [shift, 0]) draw(line, i, by)
        else for (const by of [shift, 0]) for (const i of line.split('').keys()) draw(line, i, by)
    })
    docs.open('doc', bytes)
    const read = OPS.pageText(docs, 'doc', 0).chars.join('').trim().split(/\n+/)
    for (const line of lines) assert.ok(read.includes(line), read.join('|'))
  }
})

test('letters that climb one by one keep their double ones', async () => {
  const line = 'Bill Miller will call'
  const bytes = await makePdf([{}], async pdf => {
    const font = await pdf.embedFont(StandardFonts.Helvetica)
    for (const [i, letter] of [...line].entries()) {
      const before = font.widthOfTextAtSize(line.slice(0, i), 12)
      const place = { x: 80 + before, y: 300 + 0.14 * before }
      if (letter !== ' ') pdf.getPage(0).drawText(letter, { ...place, size: 12, font })
    }
  })
  docs.open('doc', bytes)
  assert.equal(OPS.pageText(docs, 'doc', 0).chars.join('').replace(/\s+/g, ' '), line)
})

test('marks of one kind on two letters are no shadows of each other', () => {
  const font = '<</Type/Font/Subtype/Type1/BaseFont/Helvetica/ToUnicode 5 0 R>>'
  const file = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Contents 4 0 R/Resources<</Font<</F ${font}>>>>>>`,
    stream('BT /F 10 Tf 50 100 Td (lo) Tj 0 1 Td (`) Tj 2.7 1 Td (`) Tj ET'),
    stream(
      'begincmap 1 begincodespacerange <00> <ff> endcodespacerange 3 beginbfchar <60> <064e> <6c> <0644> <6f> <0648> endbfchar endcmap'
    )
  ])
  docs.open('doc', file)
  assert.equal(
    OPS.pageText(docs, 'doc', 0)
      .chars.join('')
      .match(/\u064e/g)?.length,
    2
  )
})

test('equal figures below each other are no shadows, however high their bitmap font claims to be', () => {
  const font =
    '<</Type/Font/Subtype/Type3/FontMatrix[1 0 0 1 0 0]/FontBBox[0 0 1000 1000]/FirstChar 49/LastChar 49/Widths[45]/Encoding<</Differences[49/one]>>/CharProcs<</one 5 0 R>>>>'
  const file = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Contents 4 0 R/Resources<</Font<</F ${font}>>>>>>`,
    stream('BT /F 0.12 Tf 50 100 Td (11) Tj 0 -14 Td (11) Tj ET'),
    stream('45 0 3 0 42 62 d1 3 0 39 62 re f')
  ])
  docs.open('doc', file)
  assert.deepEqual(OPS.pageText(docs, 'doc', 0).chars.join('').split(/\n+/), ['11', '11'])
})

test('a line with a shadow that is drawn in other pieces is told of as unreadable', async () => {
  const bytes = await makePdf([{}], async pdf => {
    const font = await pdf.embedFont(StandardFonts.Helvetica)
    const draw = (pieces: string[], shift: number) => {
      let x = 80 + shift
      for (const piece of pieces) {
        pdf.getPage(0).drawText(piece, { x, y: 400 - shift, size: 10, font })
        x += font.widthOfTextAtSize(piece, 10)
      }
    }
    draw(['All bookkeepers st', 'ill call'], 0.8)
    draw(['All bookkeepers still', ' call'], 0)
  })
  docs.open('doc', bytes)
  const { chars, unreadable } = OPS.pageText(docs, 'doc', 0)
  assert.ok(unreadable, chars.join(''))
})

test('slanted words keep their double letters beside a line to write on', async () => {
  const bytes = await makePdf([{ text: ['Name ________'] }], async pdf => {
    const font = await pdf.embedFont(StandardFonts.Helvetica)
    const look = { x: 200, y: 300, size: 20, font, rotate: degrees(45) }
    pdf.getPage(0).drawText('Will Miller call 555 0111', look)
  })
  docs.open('doc', bytes)
  assert.match(OPS.pageText(docs, 'doc', 0).chars.join(''), /Will Miller call 555 0111/)
})

const DRAWN: [what: string, content: string, text: string][] = [
  [
    'double letters that are set close',
    '-1.2 Tc (Miller 0111 ________) Tj',
    'Miller 0111 ________'
  ],
  ['a ligature that is drawn twice', '(of\\256ce) Tj 1 0 0 1 50 100 Tm (of\\256ce) Tj', 'office']
]
for (const [what, content, text] of DRAWN)
  test(`${what}: "${text}"`, () => {
    const font = '/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>'
    const file = fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Count 1/Kids[3 0 R]>>',
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Contents 4 0 R${font}>>`,
      stream(`BT /F 10 Tf 1 0 0 1 50 100 Tm ${content} ET`)
    ])
    docs.open('doc', file)
    assert.equal(OPS.pageText(docs, 'doc', 0).chars.join(''), text)
  })
