import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFDocument, StandardFonts } from '@cantoo/pdf-lib'
import { pageRows } from '../../page/convert/layout/page-rows'
import { type Placed, sourcesOf } from '../../tests/laid-out'
import { pageModel } from './page-model'

const [LEFT, FULL] = [100, 'Removal of the old wall']
const font = (await PDFDocument.create()).embedStandardFont(StandardFonts.Helvetica)
const widthOf = (text: string) => font.widthOfTextAtSize(text, 10)

/** The words of a line that reaches from edge to edge of a column as wide as the longest one. */
function stretched(line: string, y: number): Placed[] {
  const words = line.split(' ')
  const room = widthOf(FULL) - words.reduce((sum, word) => sum + widthOf(word), 0)
  let x = LEFT
  return words.map(word => {
    const placed: Placed = [word, x, y]
    x += widthOf(word) + room / (words.length - 1)
    return placed
  })
}

const ENTRIES = [
  [FULL, 'and gate'],
  ['Gravel, washed,', 'in layers'],
  [FULL, 'with care'],
  ['Window frames', 'in larch'],
  ['Paint in grey', 'for 12 doors']
]

test('in a table, lines that are stretched to the edges of a narrow column stay in their cells', async () => {
  const rows = ENTRIES.flatMap(([line, rest], i): Placed[] => {
    const y = 100 + 24 * i
    return [
      [`${i + 1}`, 80, y],
      ...stretched(line!, y),
      [`${i + 3}0.50`, 280, y, { right: true }],
      [rest!, LEFT, y + 12]
    ]
  })
  const [source] = await sourcesOf([rows])
  assert.deepEqual(
    pageRows(source!),
    ENTRIES.map(([line, rest], i) => [`${i + 1}`, `${line} ${rest}`, `${i + 3}0.50`])
  )
})

test('a telephone number in a stretched line is no row of figures', async () => {
  const [source] = await sourcesOf([
    [...stretched(FULL, 100), ...stretched('call 020 7946 or', 112), ['write to us', LEFT, 124]]
  ])
  assert.deepEqual(pageRows(source!), [[FULL], ['call 020 7946 or'], ['write to us']])
})

test('the years and figures of a stretched text are no columns', async () => {
  const lines = [
    'In the 2019',
    'meeting of 12',
    'members it was',
    'decided that 14',
    'new houses are'
  ]
  const [source] = await sourcesOf([
    [...lines.flatMap((line, i) => stretched(line, 100 + 12 * i)), ['built by 2025.', LEFT, 160]]
  ])
  assert.ok(pageModel(source!, 10).blocks.every(({ kind }) => kind === 'p'))
})
