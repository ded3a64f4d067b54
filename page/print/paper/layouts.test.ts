// Where pages come to lie on sheets.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { layoutSheets, type PrintSheet, type PrintSource, paperName } from './layouts'
import {
  PRINT_DEFAULTS,
  type PrintLayout,
  type PrintOptions,
  paperCount,
  printerDefaults
} from './options'

const LETTER = [612, 792]
const letters = (count: number) => Array.from({ length: count }, () => LETTER)

function laidOut(
  sizes: number[][],
  layout: Partial<PrintLayout>,
  units?: PrintSource['units']
): PrintSheet[] {
  const pages = sizes.map(([w, h]) => ({ w, h, rot: 0, label: '' }))
  const src = { name: 'a.pdf', pages, units } as PrintSource
  return layoutSheets(src, [...pages.keys()], { ...PRINT_DEFAULTS, ...layout })
}

const rounded = (...values: number[]) => values.map(value => +value.toFixed(2))

/** The first sheet's size, then its last place: x, y, w, h and rotation. */
const BOXES: [name: string, sizes: number[][], Partial<PrintLayout>, expected: number[]][] = [
  ['fit keeps a margin', [LETTER], {}, [8.5, 11, 0.25, 0.32, 8, 10.35, 0]],
  ['marks enlarge the sheet', [LETTER], { marks: true }, [10, 12.5, 0.75, 0.75, 8.5, 11, 0]],
  [
    'actual size overhangs evenly',
    [LETTER],
    { fit: 'actual', paper: 'A5' },
    [5.83, 8.27, -1.34, -1.37, 8.5, 11, 0]
  ],
  [
    'shrink never enlarges',
    [[144, 72]],
    { fit: 'shrink', paper: 'Letter' },
    [11, 8.5, 4.5, 3.75, 2, 1, 0]
  ],
  [
    'a scale on paper turned by hand',
    [LETTER],
    { fit: 'custom', scale: 50, paper: 'Letter', orient: 'landscape' },
    [11, 8.5, 3.38, 1.5, 4.25, 5.5, 0]
  ],
  ['a page smaller than the margins', [[18, 18]], {}, [1, 1, 0.25, 0.25, 0.5, 0.5, 0]],
  ['two side by side', letters(2), { layout: 'multi' }, [11, 8.5, 5.56, 0.89, 5.19, 6.72, 0]],
  [
    'a landscape page turns in its cell',
    [LETTER, [792, 612]],
    { layout: 'multi' },
    [11, 8.5, 5.56, 0.89, 5.19, 6.72, 90]
  ],
  [
    'a square page never turns',
    [LETTER, [612.5, 612]],
    { layout: 'multi' },
    [11, 8.5, 5.56, 1.66, 5.19, 5.19, 0]
  ],
  [
    'down, then across',
    letters(2),
    { layout: 'multi', perSheet: 4, order: 'down' },
    [8.5, 11, 0.25, 5.61, 3.94, 5.1, 0]
  ],
  [
    'a booklet page lies at the fold',
    letters(1),
    { layout: 'booklet' },
    [11, 8.5, 5.63, 0.93, 5.13, 6.63, 0]
  ]
]
for (const [name, sizes, layout, expected] of BOXES)
  test(name, () => {
    const [sheet] = laidOut(sizes, layout)
    const { x, y, w, h, rot } = sheet.places.at(-1)!
    assert.deepEqual(rounded(sheet.w, sheet.h, x, y, w, h, rot), expected)
  })

const BOOKLETS: [count: number, Partial<PrintLayout>, sides: string][] = [
  [8, {}, '8|1 2|7 6|3 4|5'],
  [8, { binding: 'right' }, '1|8 7|2 3|6 5|4'],
  [5, {}, '|1 2| |3 4|5'],
  [8, { bookSides: 'front' }, '8|1 6|3'],
  [8, { bookSides: 'back' }, '2|7 4|5'],
  [1, {}, '|1 |'],
  [0, {}, '']
]
for (const [count, layout, sides] of BOOKLETS)
  test(`a booklet of ${count} pages ${JSON.stringify(layout)}`, () => {
    const halves = ({ w, places }: PrintSheet) =>
      [true, false].map(isLeft =>
        places.filter(({ x }) => x < w / 2 === isLeft).map(p => p.page + 1)
      )
    const sheets = laidOut(letters(count), { layout: 'booklet', ...layout })
    assert.equal(sheets.map(sheet => halves(sheet).join('|')).join(' '), sides)
  })

test("a poster's tiles overlap as asked, by a third at most, and end with the page", () => {
  const tiles = laidOut([LETTER], { layout: 'poster' })
  const clips = tiles.map(({ places }) => places[0].clip!)
  assert.equal(tiles.length, 9)
  assert.deepEqual(rounded(clips[0].w - clips[1].x, clips[0].h - clips[3].y), [9, 9])
  assert.deepEqual(rounded(clips[8].x + clips[8].w, clips[8].y + clips[8].h), LETTER)
  assert.equal(tiles[5].marks?.info, 'a.pdf  ·  page 1  ·  row 2 of 3, column 3 of 3')
  const [left, right] = laidOut([LETTER], { layout: 'poster', paper: 'A5', overlap: 2 })
  assert.deepEqual(rounded((left.places[0].clip!.w - right.places[0].clip!.x) / 36), [1.61])
})

test('a page in units of three points prints three times as large', () => {
  const units = new Map([[0, 3]])
  const [sheet] = laidOut([[204, 264]], { fit: 'actual', paper: 'Letter' }, units)
  const { x, y, w, h } = sheet.places[0]
  assert.deepEqual(rounded(x, y, w, h), [0, 0, 8.5, 11])
  const last = laidOut([[204, 264]], { layout: 'poster' }, units).at(-1)!.places[0].clip!
  assert.deepEqual(rounded(last.x + last.w, last.y + last.h), [204, 264])
})

test('paper names', () =>
  assert.deepEqual(
    [paperName(11.05, 8.5), paperName(12.5, 10), paperName(8.27, 11.69)],
    ['Letter', '10 × 12.5 in', 'A4']
  ))

const LEGAL = [612, 1008]
const SIDES: [sides: number[][], options: Partial<PrintOptions>, count: number][] = [
  [[LETTER, LETTER, LETTER, LETTER], { layout: 'booklet', bookSides: 'both' }, 2],
  [[LETTER, LETTER, LETTER], { duplex: 'longEdge' }, 2],
  [[LETTER, LEGAL, LEGAL], { duplex: 'longEdge' }, 2],
  [[LETTER, LETTER], { duplex: 'simplex' }, 2]
]
for (const [sides, options, count] of SIDES)
  test(`${sides.length} sides ${JSON.stringify(options)} take ${count} sheets`, () => {
    const sizes = sides.map(([w, h]) => ({ w: w!, h: h! }))
    assert.equal(paperCount(sizes, { ...printerDefaults(''), ...options }), count)
  })
