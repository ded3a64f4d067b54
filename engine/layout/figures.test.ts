// What a copy shows as a picture, and what stays text.
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { drawnPdf } from '../../tests/drawn-page'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

/** A box with round corners. */
const card = (x: number, y: number, w: number, h: number, r = 8) =>
  `${x + r} ${y} m ${x + w - r} ${y} l ${x + w - r / 2} ${y} ${x + w} ${y + r / 2} ${x + w} ${y + r} c
  ${x + w} ${y + h - r} l ${x + w} ${y + h - r / 2} ${x + w - r / 2} ${y + h} ${x + w - r} ${y + h} c
  ${x + r} ${y + h} l ${x + r / 2} ${y + h} ${x} ${y + h - r / 2} ${x} ${y + h - r} c
  ${x} ${y + r} l ${x} ${y + r / 2} ${x + r / 2} ${y} ${x + r} ${y} c h`

const circle = (x: number, y: number, r: number) => {
  const k = 0.5523 * r
  return `${x + r} ${y} m ${x + r} ${y + k} ${x + k} ${y + r} ${x} ${y + r} c
  ${x - k} ${y + r} ${x - r} ${y + k} ${x - r} ${y} c ${x - r} ${y - k} ${x - k} ${y - r} ${x} ${y - r} c
  ${x + k} ${y - r} ${x + r} ${y - k} ${x + r} ${y} c h`
}

const text = (x: number, y: number, words: string) => `BT /F1 9 Tf ${x} ${y} Td (${words}) Tj ET`

const BLUE = '0.8 0.9 1 rg'

const PAGES: [what: string, content: string, labels: string[]][] = [
  [
    'a table in a frame with round corners',
    `${card(40, 150, 300, 100)} S 40 200 m 340 200 l S ${text(50, 220, 'Rent')} ${text(280, 220, '410.00')}`,
    []
  ],
  [
    'a card with icons and circles to tick',
    `${BLUE} ${card(40, 100, 200, 150)} f 0 g ${[220, 200, 180, 160]
      .map(y => `${circle(56, y + 3, 5)} S ${circle(180, y + 3, 4)} f ${text(70, y, 'Breakfast')}`)
      .join(' ')}`,
    []
  ],
  [
    'a letterhead with a logo',
    `${BLUE} 20 220 360 60 re f 1 0 0 rg ${circle(60, 250, 20)} f 0 g ${text(280, 245, 'Abelard & Sons')}`,
    ['']
  ],
  [
    'a pie chart on a ground, with its legend',
    `${BLUE} ${card(40, 100, 200, 150)} f 1 0 0 rg ${circle(110, 175, 50)} f 190 180 6 6 re f 0 g ${text(200, 180, 'Rent')}`,
    ['Rent']
  ],
  [
    'the dots of a chart in its frame',
    `40 100 200 150 re S ${Array.from({ length: 9 }, (_, i) => `${circle(60 + 20 * i, 115 + 14 * i, 3)} f`).join(' ')} ${text(180, 110, 'cm')}`,
    ['cm']
  ],
  [
    'a title on a shading between bands',
    `0.2 g 0 290 200 10 re f 0 282 400 8 re f 0 240 400 12 re f q 0 250 400 34 re W n /Fade sh Q 1 g ${text(20, 262, 'Who eats')}`,
    []
  ],
  [
    'boxes with lines from one to the other',
    `${card(40, 200, 80, 30)} S ${card(160, 200, 80, 30)} S 120 215 m 160 215 l S ${text(60, 212, 'Wash')} ${text(180, 212, 'Pack')}`,
    ['Wash Pack']
  ]
]

for (const [what, content, labels] of PAGES)
  test(`${what} ${labels.length ? 'is a picture' : 'stays text'}`, async () => {
    docs.open('doc', await drawnPdf({ content }))
    const { pictures } = await OPS.pageSource(docs, 'doc', 0, { pictures: 'places' })
    assert.deepEqual(
      pictures.map(picture => picture.labels),
      labels
    )
  })

test('a box ticked by hand stands before its text, with those that are not', async () => {
  const box = (x: number) => `${x} 200 9 9 re S`
  const cross = '100 200 m 109 209 l S 109 200 m 100 209 l S'
  const words = `${text(40, 201, 'Card:')} ${text(113, 201, 'Adult')} ${text(213, 201, 'Child')}`
  for (const [content, expected] of [
    [`${box(100)} ${cross} ${box(200)} ${words}`, 'Card:\n☒\nAdult\n☐\nChild'],
    // Empty boxes say nothing.
    [`${box(100)} ${box(200)} ${words}`, 'Card:\nAdult\nChild']
  ] as const) {
    docs.open('doc', await drawnPdf({ content }))
    const { texts } = await OPS.pageSource(docs, 'doc', 0, { answers: true })
    assert.equal(texts, expected)
  }
})
