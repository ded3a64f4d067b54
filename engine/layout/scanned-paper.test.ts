/*
 * Checks how a scanned page is prepared for the layout analysis: its slope, baselines, sizes,
 * parted figures and rules. Some tests draw a picture pixel by pixel, place it in a PDF, add
 * recognized words and read the outcome through `OPS.pageSource`; the others hand made-up glyphs
 * straight to the functions. The former open their files under one name in the shared `docs`, so
 * they rely on running one after another, and words must be added before the page is read.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { after, test } from 'node:test'
import { makePdf } from '../../tests/pdf'
import { makePng } from '../../tests/picture-files'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { setGlyphlessFont } from '../text/text-layer'
import type { PageGeometry } from '../types'
import type { Glyph } from './glyphs'
import { evenBaselines, evenSizes, joinFigures, levelText, slopeOf } from './scanned-paper'

const docs = await startDocuments()
after(() => docs.closeAll())
setGlyphlessFont(readFileSync('fonts/GlyphLess.ttf'))

const SIDE = 300
/** The edges of a table's columns and rows, in points. */
const [COLUMNS, ROWS] = [
  [40, 140, 180, 260],
  [60, 80, 100, 120]
]
const isOn = (edges: number[], place: number) => edges.some(edge => Math.abs(place - edge) < 0.5)
/**
 * The margin of half a point is the same as in `isOn`, so that rules reach the outer side of the
 * outermost ones and the table's corners are closed.
 */
const isIn = ([first, ...rest]: number[], place: number) =>
  place > first - 0.5 && place < rest.at(-1)! + 0.5

for (const slope of [0, 0.03])
  test(`the rules of a scanned table are found, and its rows level, where lines fall by ${slope}`, async () => {
    const middle = SIDE / 2
    const scan = makePng(2 * SIDE, 2 * SIDE, (px, py) => {
      const [dx, dy] = [(px + 0.5) / 2 - middle, (py + 0.5) / 2 - middle]
      // Turns the pixel's place back into the level table, about the page's centre. With a slope
      // of 0.03, a level rule is thus drawn 3 points lower for every 100 points to the right.
      const [x, y] = [middle + dx + slope * dy, middle + dy - slope * dx]
      const isRule = (isOn(COLUMNS, x) && isIn(ROWS, y)) || (isOn(ROWS, y) && isIn(COLUMNS, x))
      const isLetter = ROWS.some(row => y > row + 8 && y < row + 14 && Math.floor(x) % 3 === 0)
      return isRule || (isLetter && isIn(COLUMNS, x) && y < 120) ? [60, 60, 60] : [240, 238, 235]
    })
    const file = await makePdf([{ size: [SIDE, SIDE] }], async doc => {
      const place = { x: 0, y: 0, width: SIDE, height: SIDE }
      doc.getPage(0).drawImage(await doc.embedPng(scan), place)
    })
    docs.open('doc', file)
    const words = ROWS.slice(0, 3).flatMap(row =>
      COLUMNS.slice(0, 3).map((column, i) => {
        const [x, y] = [column + 5, row + 14]
        const lower = slope * (x + 10 - middle)
        // The opposite shift to that of the pixels, so that each box lies on its drawn letters.
        // For row 60 and column 40 at a slope of 0.03, `lower` is 0.03 * (55 - 150) = -2.85, and
        // the box moves from (45, 66) to (47.28, 63.15).
        return { text: `${row}-${i}`, x: x - slope * (y - middle), y: y - 8 + lower, w: 20, h: 10 }
      })
    )
    OPS.addOcrText(docs, 'doc', 0, words)
    const { rules } = await OPS.pageSource(docs, 'doc', 0)
    // Upright rules have no width and level ones no height, so the size that is zero selects the
    // direction. A rule too many or one found in two pieces would fail the comparison as well.
    const places = (side: 'x' | 'y', size: 'w' | 'h') =>
      rules
        .filter(rule => !rule[size])
        .map(rule => Math.round(rule[side]))
        .sort((a, b) => a - b)
    assert.deepEqual([places('x', 'w'), places('y', 'h')], [COLUMNS, ROWS])
  })

test('a rule that was read as a stroke parts two cells, and is no text', async () => {
  const scan = makePng(2 * SIDE, 2 * SIDE, (px, py) => {
    const [x, y] = [px / 2, py / 2]
    const isRule = (isOn(COLUMNS, x) && isIn(ROWS, y)) || (isOn(ROWS, y) && isIn(COLUMNS, x))
    const isLetter = ROWS.some(row => y > row + 8 && y < row + 14 && Math.floor(x) % 3 === 0)
    return isRule || isLetter ? [60, 60, 60] : [240, 238, 235]
  })
  const file = await makePdf([{ size: [SIDE, SIDE] }], async doc => {
    const place = { x: 0, y: 0, width: SIDE, height: SIDE }
    doc.getPage(0).drawImage(await doc.embedPng(scan), place)
  })
  docs.open('doc', file)
  // Were its nine characters equally wide, the "|" of the first word would cover 178 to 182,
  // around the rule at 180. The "=" lies across the rule at 140 and has to go, while the "-" at
  // 220 touches none and has to stay.
  const words: [string, number, number][] = [
    ['12|147.55', 170, 36],
    ['=', 138, 4],
    ['5', 60, 5],
    ['-', 220, 4]
  ]
  OPS.addOcrText(
    docs,
    'doc',
    0,
    words.map(([text, x, w], i) => ({ text, x, w, y: 65 + 20 * Math.min(i, 2), h: 10 }))
  )
  const { texts } = await OPS.pageSource(docs, 'doc', 0)
  assert.deepEqual(texts.split('\n').sort(), ['-', '12', '147.55', '5'])
})

test('the words of a scan have one size a line, and look like the typed ones beside them', async () => {
  // Diagonals darken a fifth of the pixels: enough paper is left for the page not to pass for a
  // photograph, and there are no level or upright lines to find.
  const ink = makePng(2 * SIDE, 2 * SIDE, (x, y) => ((x + y) % 5 ? [240, 240, 240] : [20, 20, 20]))
  const draw = (typed: string) =>
    makePdf([{ size: [SIDE, SIDE] }], async doc => {
      const page = doc.getPage(0)
      const place = { x: 0, y: 0, width: SIDE, height: SIDE }
      page.drawImage(await doc.embedPng(ink), place)
      if (typed) page.drawText(typed, { x: 200, y: SIDE - 110, size: 12 })
    })
  // Each box is as high as its word's own ink in type of 12 points.
  const high: [string, number, number][] = [
    ['Pay', 20, 11.4],
    ['now', 50, 6],
    ['30', 90, 8.8],
    ['euros', 120, 6]
  ]
  // Only "Pay" reaches below the baseline at 110, by 11.4 - 8.8 = 2.6 points. The typed word is
  // drawn on the same baseline, as PDF measures from the bottom.
  const words = high.map(([text, x, h]) => ({ text, x, y: 110 - Math.min(h, 8.8), w: 25, h }))
  for (const typed of ['', 'typed']) {
    docs.open('doc', await draw(typed))
    OPS.addOcrText(docs, 'doc', 0, words)
    const { looks } = await OPS.pageSource(docs, 'doc', 0)
    assert.deepEqual([...new Set(looks.map(({ size }) => size))], [12])
    if (typed) assert.deepEqual([...new Set(looks.map(({ font }) => font))], ['Helvetica'])
  }
})

test('a caption on a scan is smaller than the text beside it', async () => {
  const ink = makePng(2 * SIDE, 2 * SIDE, (x, y) => ((x + y) % 5 ? [240, 240, 240] : [20, 20, 20]))
  const file = await makePdf([{ size: [SIDE, SIDE] }], async doc => {
    const place = { x: 0, y: 0, width: SIDE, height: SIDE }
    doc.getPage(0).drawImage(await doc.embedPng(ink), place)
  })
  docs.open('doc', file)
  // No word has a descender, so each box ends on the baseline. Both texts share the baselines 100
  // and 118, and have three words a line, the fewest that `textsOf` gives a size of their own.
  const lineOf = (text: string, x: number, h: number, base: number) =>
    text.split(' ').map((text, i) => ({ text, x: x + 2.2 * h * i, y: base - h, w: 1.8 * h, h }))
  OPS.addOcrText(docs, 'doc', 0, [
    ...[100, 109, 118].flatMap(base => lineOf('Half This Tall', 20, 8, base)),
    ...[100, 118].flatMap(base => lineOf('Told That Hall', 150, 12, base))
  ])
  const { looks } = await OPS.pageSource(docs, 'doc', 0)
  assert.deepEqual(
    looks.map(({ size }) => size),
    [7, 11]
  )
})

test('the words of a row have one baseline, also between the lines of the cell beside them', () => {
  const look = { size: 7, invisible: true }
  const bases = [152.9, 157, 156.7, 161, 157.1]
  const glyphs = bases.map((base, x) => ({ text: 'a', x: 50 * x, w: 4, base, look, space: 'real' }))
  // `Object.assign` changes and returns the same objects, so the new baselines can be read from
  // `glyphs`. At size 7, neighbours in a row differ by less than 0.7: 156.7, 157 and 157.1 get
  // their median, 157.
  evenBaselines(glyphs.map(glyph => Object.assign(glyph, { angle: 0 })) as unknown as Glyph[])
  assert.deepEqual(
    glyphs.map(({ base }) => base),
    [152.9, 157, 157, 161, 157]
  )
})

/** A word of a text layer whose letters are all as wide. */
const letters = (word: string, x: number, base: number, w: number, size: number): Glyph[] =>
  [...word].map((text, i) => {
    const look = { size, invisible: true } as Glyph['look']
    return { text, x: x + i * w, w, base, angle: 0, look, at: i, space: i ? null : 'real' }
  })

test('where a layer has set each line level, those of other columns tell how the scan slopes', () => {
  const slope = 0.008
  const [left, right] = [50, 350]
  const column = (x: number) =>
    [0, 1, 2, 3, 4, 5].flatMap(row =>
      letters('1,250', x, 200 + 12 * row + slope * (x - SIDE / 2), 5, 9)
    )
  // The columns' baselines differ by 0.008 * 300 = 2.4 points. Among the next five words, the
  // nearest in the other column is 9.6 points off, more than the size of 9, so `slopeOf` must fall
  // back on `slopeOfRows`.
  const glyphs = [...column(left), ...column(right)]
  assert.ok(Math.abs(slopeOf(glyphs) - slope) < 0.001)
  levelText(glyphs, slopeOf(glyphs), { w: SIDE, h: SIDE } as PageGeometry)
  const bases = glyphs.map(({ base }) => base)
  // Six rows of five characters make 30 glyphs a column, so `i + 30` is the same character in the
  // other one.
  for (const [i, base] of bases.slice(0, 30).entries())
    assert.ok(Math.abs(base - bases[i + 30]) < 0.5)
  // A single column has no other to meet, whatever slope is tried.
  assert.equal(slopeOf(column(left)), 0)
})

test('type of a fixed pitch is larger than its low letters say', () => {
  // All words state the same size, so only the width of their letters can raise it.
  const glyphs = ['account', 'number', 'agreed'].flatMap((word, i) =>
    letters(word, 50 * i, 100, 4.8, 6)
  )
  evenSizes(glyphs)
  for (const { look } of glyphs) assert.ok(look.size >= 8 && look.size <= 10)
})

test('a figure that was parted at its sign is one again, and two figures stay two', () => {
  // The gaps are 9, 1.5, 7.5, 7 and 8 points, with a median of 7.5. Only 1.5 is below 0.62 * 7.5 =
  // 4.65, so "63," and "497" join, though "12," and "13" would also fit the pattern of a figure.
  const words: [string, number][] = [
    ['from', 0],
    ['63,', 29],
    ['497', 45.5],
    ['to', 68],
    ['12,', 85],
    ['13', 108]
  ]
  const glyphs = words.flatMap(([word, x]) => letters(word, x, 100, 5, 8))
  joinFigures(glyphs)
  const text = glyphs.map(({ text, space }, i) => (i && space ? ` ${text}` : text)).join('')
  assert.equal(text, 'from 63,497 to 12, 13')
})

test('the strokes of an engraving are no rules', async () => {
  const scan = makePng(2 * SIDE, 2 * SIDE, (px, py) => {
    const [x, y] = [px / 2, py / 2]
    const isRule = isOn(ROWS, y) && isIn(COLUMNS, x)
    // The strokes stand 5 points apart, within the 7 of `HATCHING`, whereas the table's rows are
    // 20 apart.
    const isStroke = x > 60 && x < 120 && y > 160 && y < 240 && x % 5 < 1
    const isLetter = x > 60 && x < 80 && y > 68 && y < 74 && Math.floor(x) % 3 === 0
    return isRule || isStroke || isLetter ? [60, 60, 60] : [240, 238, 235]
  })
  const file = await makePdf([{ size: [SIDE, SIDE] }], async doc => {
    const place = { x: 0, y: 0, width: SIDE, height: SIDE }
    doc.getPage(0).drawImage(await doc.embedPng(scan), place)
  })
  docs.open('doc', file)
  OPS.addOcrText(docs, 'doc', 0, [{ text: 'Text', x: 60, y: 66, w: 20, h: 10 }])
  const { rules } = await OPS.pageSource(docs, 'doc', 0)
  assert.deepEqual(
    rules.map(({ y }) => Math.round(y)),
    ROWS
  )
})
