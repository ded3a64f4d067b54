/*
 * Checks how Tesseract's lines become words and lines, and how such a result is moved, turned and
 * completed. The lines are built by hand, without a picture or Tesseract, and go through
 * `resultOf`, which filters them by confidence, shape and overlap. What it gives is either
 * compared directly or handed on to `mapResult`, `turned` or `withFigures`. The tests share no
 * state, so their order doesn't matter.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { mapResult, resultOf, type TesseractLine, turned, withFigures } from './ocr-result'

/** Words of 40 by 10 pixels, given by their text, left edge and confidence. */
function line(top: number, words: [string, number, number?][], rowHeight = 10): TesseractLine {
  return {
    words: words.map(([text, x0, confidence = 90]) => ({
      text,
      confidence,
      bbox: { x0, y0: top, x1: x0 + 40, y1: top + 10 }
    })),
    baseline: { x0: 0, y0: top + 8, x1: 400, y1: top + 8 },
    rowAttributes: { rowHeight }
  }
}
/**
 * `isText` stays false here, so that the limits of confidence apply.
 */
const read = (...lines: TesseractLine[]) => resultOf([{ paragraphs: [{ lines }] }], '')

test('words under 25% are left out, and so are lines that have no others', () => {
  const first = line(10, [
    ['noise', 0, 24],
    [' kept ', 50, 25],
    [' ', 100]
  ])
  const { words, lines, unread } = read(first, line(30, [['speck', 0, 3]]))
  assert.deepEqual(words, [{ text: 'kept', x: 50, y: 10, w: 40, h: 10, conf: 25, angle: 0 }])
  assert.deepEqual(
    lines.map(({ text, x, w }) => [text, x, w]),
    [['kept', 50, 40]]
  )
  // These are "noise" and "speck". The blank word is passed over before its confidence is looked
  // at, so it doesn't count.
  assert.equal(unread, 2)
})

test('a word that was hardly read stays among sure ones, where a bullet or a speck does not', () => {
  // Two of the four words with letters or digits are sure, and half is enough for the line to
  // count as writing. So "178.80" stays even at 0, while "e" is a single letter and "€" is none.
  const { words, unread } = read(
    line(10, [
      ['e', 0, 0],
      ['Hosting', 50],
      ['€', 100, 12],
      ['178.80', 150, 0],
      ['due', 200]
    ])
  )
  assert.deepEqual(
    words.map(({ text, conf }) => [text, conf]),
    [
      ['Hosting', 90],
      ['178.80', 0],
      ['due', 90]
    ]
  )
  assert.equal(unread, 2)
})

test('letters that were read out of a rule are none', () => {
  const row = line(10, [
    ['Lamp', 0],
    ['2s', 50],
    ['—', 100]
  ])
  // Each box is now 40 wide and 1 high. "2s" may be 5 * 2 * 1 = 10 wide at most, so it is taken
  // for a rule. The dash holds no letter and isn't measured.
  for (const { bbox } of row.words.slice(1)) bbox.y1 = bbox.y0 + 1
  assert.deepEqual(
    read(row).words.map(({ text }) => text),
    ['Lamp', '—']
  )
})

test('an address that stands alone is kept, however unsurely it was read', () => {
  const { words } = read(
    line(10, [
      ['fiona.', 0, 8],
      ['fitzgerald@accounts.example', 50, 8]
    ]),
    line(30, [['eeSS', 0, 8]])
  )
  assert.deepEqual(
    words.map(({ text }) => text),
    ['fiona.', 'fitzgerald@accounts.example']
  )
})

test('figures that recognition overlooked stand in their rows, also on a tilted page', () => {
  const row = (top: number) => {
    const words = line(top, [
      ['Lamp', 0],
      ['35.50', 300]
    ])
    // The row falls by 12 in 400. At the middle of the missed word, x = 620, the first row has
    // sunk by 18.6 to 36.6, close to the word's foot at 36. Were the rows level, the second one at
    // 38 would take the word.
    return { ...words, baseline: { x0: 0, y0: top + 8, x1: 400, y1: top + 20 } }
  }
  const result = read(row(10), row(30))
  const missed = [{ x: 600, y: 26, w: 40, h: 10, text: '7', conf: 90, angle: 0 }]
  const [first, second] = result.lines.map(({ words }) => words)
  const [lamp, price] = second
  const changed = { ...price, text: '36.50' }
  const checked = [first, [lamp, changed]]
  const { lines } = withFigures(result, { lines: checked, missed })
  assert.deepEqual(
    lines.map(({ text }) => text),
    ['Lamp 35.50', '7', 'Lamp 36.50']
  )
  // Also where none was overlooked, all words are those of the lines.
  assert.deepEqual(withFigures(result, { lines: checked, missed: [] }).words, checked.flat())
})

for (const baseline of [
  undefined,
  { x0: 0, y0: 0, x1: 9, y1: 5 },
  { x0: 0, y0: 5, x1: 9, y1: 5, has_baseline: false }
])
  test(`the baseline ${JSON.stringify(baseline)} is guessed from the line's box`, () => {
    const [{ base, size }] = read({ words: line(100, [['a', 0]]).words, baseline }).lines
    // The box goes from 100 to 110, so the base is 100 + 0.78 * 10 and the size, without a row
    // height, 1.1 * 10. A baseline whose y0 is 0 counts as none.
    assert.deepEqual([base, size], [107.8, 11])
  })

test('words that were read upside down come back with their box and angle', () => {
  const { words } = mapResult(read(line(10, [['a', 0]])), [-1, 0, 0, -1, 400, 300])
  assert.deepEqual(words, [{ text: 'a', x: 360, y: 280, w: 40, h: 10, conf: 90, angle: 180 }])
})

test('words of a levelled picture come back to where the crooked page has them', () => {
  const centre = { x: 100, y: 100 }
  const { words, lines } = turned(read(line(95, [['a', 180]])), 10, centre)
  const [{ x, y, w, h }] = words
  const [along, down] = [x + w / 2 - 100, y + h / 2 - 100]
  // 100 to the right of the centre, on a line that now falls by 10 degrees.
  assert.ok(Math.abs((Math.atan2(down, along) * 180) / Math.PI - 10) < 0.01)
  assert.ok(Math.abs(Math.hypot(along, down) - 100) < 0.01)
  const [{ baseline }] = lines
  assert.ok(baseline[1].y > baseline[0].y)
})

test('a line of crooked paper that is also read from the blank above it stands once', () => {
  const twice = line(100, [
    ['iona', 4, 82],
    ['555-0142', 300]
  ])
  // These boxes are now 18 high against 10 in the line below, which is between 1.5 and 2.6 times.
  // "iona" shares 36 by 10 with "Fiona", more than half of its 400, and goes. The number overlaps
  // nothing and stays.
  for (const { bbox } of twice.words) bbox.y1 += 8
  const own = line(108, [
    ['Fiona', 0, 93],
    ['Head', 60]
  ])
  assert.deepEqual(
    read(twice, own).lines.map(({ text }) => text),
    ['555-0142', 'Fiona Head']
  )
})

test('the feet of figures are no words of the small line below them', () => {
  const figures = line(100, [['477,741.85', 300]])
  const small = line(107, [
    ['Ref.', 0],
    ['Ln', 310, 30]
  ])
  small.words[1]!.bbox.y1 = 110
  assert.deepEqual(
    read(figures, small).lines.map(({ text }) => text),
    ['477,741.85', 'Ref.']
  )
})
