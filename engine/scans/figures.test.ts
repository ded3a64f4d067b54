// A scanned column of figures, with what recognition makes of them.
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { degrees, PDFDocument } from '@cantoo/pdf-lib'
import { scannedPdf } from '../../tests/scanned'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { Point } from '../types'

/**
 * One store serves all the tests: "doc" stays open throughout, so tests that open another page
 * give it an id of its own.
 */
const docs = await startDocuments()
after(() => docs.closeAll())

/** What is printed, what was read, and what becomes of it where that isn't what is printed. */
const FIGURES: [printed: string, read: string | null, kept?: string][] = [
  ['1,234.56', '1,234.56'],
  ['7,890.12', '7,890.12'],
  ['-3,456.78', '-3,456.78'],
  ['9,012.34', '9,012.34'],
  ['5,678.90', '5,678.90'],
  ['8,180.38', '818038'],
  ['-3,278.35', '3,278.35'],
  ['6,543.21', '6.543.21'],
  ['4,096.17', '4,006.17'],
  ['2,345.68', '2,345.68|'],
  ['2,781.05', '2:781:05'],
  ['3,907.16', '3.907.16'],
  ['1,482.93', '148293'],
  ['=', '='],
  ['l  i  l  l  i  l', 'lillil', 'lillil'],
  ['4,711.08', '4,711.08'],
  ['8,353     =', '8.353', '8,353'],
  ['11', 'il'],
  ['5,302.96', '5,302.96'],
  ['27', null]
]
docs.open('doc', await scannedPdf([{ text: FIGURES.map(([printed]) => printed) }]))

/**
 * The advance of a digit in 12-point Helvetica, 0.556 × 12. A point or a comma takes half of it,
 * 3.336.
 */
const DIGIT = 6.672
const baseOf = (row: number) => 72 + 18 * row

/** The lines as they were read, of 12-point Helvetica. */
const LINES = FIGURES.flatMap(([printed, text], row) => {
  // A row without a reading gives no line. It has to be the last one, or the indices of `LINES`
  // and `FIGURES` would no longer match.
  if (!text) return []
  const signs = printed.replace(/\d/g, '').length
  // Where the minus was passed over, the word's box starts behind it, so that its ink lies outside
  // what was read.
  const x = printed.startsWith('-') && !text.startsWith('-') ? 76 : 72
  // "1,234.56" has six digits and two signs: 72 + 40.032 + 6.672 = 118.704.
  const right = 72 + DIGIT * (printed.length - signs) + 3.336 * signs
  const y = baseOf(row)
  const word = { text, conf: 90, angle: 0, x, y: y - 8.6, w: right - x, h: 8.8 }
  const baseline: [Point, Point] = [
    { x, y },
    { x: right, y }
  ]
  return { words: [word], baseline, size: 11.4 }
})

test('figures say what the print of their page shows, also where nothing was read', () => {
  // `missed` goes last in the comparison below, just as the unread "27" is the last row printed.
  const { lines, missed } = OPS.checkFigures(docs, 'doc', 0, LINES)
  assert.deepEqual(
    [...lines, missed].map(words => words.map(({ text }) => text)),
    FIGURES.map(([printed, , kept = printed]) => [kept])
  )
  // By now exactly one figure is known to be missed, so `every` can't pass on an empty list. Its
  // foot belongs at 72 + 18 × 19 = 414.
  assert.ok(
    missed.every(
      ({ x, y, h }) => Math.abs(x - 72) < 1 && Math.abs(y + h - baseOf(FIGURES.length - 1)) < 1
    )
  )
})

test('a page that lies on its side or upside down shows the same once its picture is turned', async () => {
  for (const turns of [1, 2, 3]) {
    const pdf = await PDFDocument.load(await scannedPdf([{ text: FIGURES.map(([text]) => text) }]))
    pdf.getPage(0).setRotation(degrees(90 * turns))
    docs.open('turned', await pdf.save())
    // Both turns add up to a full circle, so the places in `LINES` hold again without any change.
    OPS.turnPicture(docs, 'turned', 0, 4 - turns)
    const { lines, missed } = OPS.checkFigures(docs, 'turned', 0, LINES)
    const texts = [...lines, missed].map(words => words.map(({ text }) => text).join())
    assert.deepEqual(
      texts,
      FIGURES.map(([printed, , kept = printed]) => kept)
    )
    docs.close('turned')
  }
})

test('the end of a figure that was read as a word of its own, too, stands there once', () => {
  const [first, ...others] = LINES
  const [word] = first!.words
  // This box ends where the whole figure's does. That, and the same last digits, is how the
  // repetition is told and dropped.
  const end = { ...word!, text: '56', x: word!.x + word!.w - 2 * DIGIT, w: 2 * DIGIT }
  const words = [{ ...word!, text: '1/234' }, end]
  const { lines } = OPS.checkFigures(docs, 'doc', 0, [{ ...first!, words }, ...others])
  assert.deepEqual(
    lines[0]!.map(({ text }) => text),
    ['1,234.56']
  )
})

test('a share whose point was passed over is one figure', async () => {
  const printed = ['41.2%', '53.1%', '12.6%', '93.5%', '28.8%', '32.1%']
  docs.open('shares', await scannedPdf([{ text: printed }]))
  const wordAt = (text: string, row: number, from: number, to: number) => {
    const [x, y] = [72 + from, baseOf(row) - 8.6]
    return { text, conf: 90, angle: 0, x, y, w: to - from, h: 8.8 }
  }
  // Three digits, a point and the per cent sign: 20.016 + 3.336 + 10.67 = 34.022.
  const end = 3 * DIGIT + 3.336 + 10.67
  const lines = printed.map((text, row) => {
    const [x, y] = [72, baseOf(row)]
    const baseline: [Point, Point] = [
      { x, y },
      { x: x + end, y }
    ]
    // The boxes leave a gap of 3.336 between them, and the point's ink stands in it, owned by
    // neither word.
    const parts = [wordAt('32', row, 0, 2 * DIGIT), wordAt('1%', row, 2 * DIGIT + 3.336, end)]
    // Only the sixth row is divided. The five others show how the page's characters look, and keep
    // enough readings in agreement for the print to be believed.
    return { words: row < 5 ? [wordAt(text, row, 0, end)] : parts, baseline, size: 11.4 }
  })
  assert.deepEqual(
    OPS.checkFigures(docs, 'shares', 0, lines).lines.map(words => words.map(({ text }) => text)),
    printed.map(text => [text])
  )
})

test('ink that was passed over comes in a picture of its own, with its place', () => {
  const unread = OPS.unreadInk(docs, 'doc', 0, LINES.slice(1))
  const { scale } = unread!
  const { shifts, row } = unread!.sheet!
  // The middle of each row of the sheet, shifted back to its place in the picture, then divided by
  // the scale to get page points.
  const places = shifts.map(({ y }, i) => Math.round((y + (i + 0.5) * row) / scale))
  assert.equal(places.length, 2)
  // Lines are 18 points apart, so with less than 8 of tolerance a neighbouring line can't pass for
  // the right one.
  for (const [i, line] of [0, FIGURES.length - 1].entries())
    assert.ok(Math.abs(places[i]! - baseOf(line)) < 8, `${places}`)
})

test('what was read out of two lines at once is to be read again, line by line', () => {
  const [first] = LINES
  // From 63 to 91, the box reaches over the baselines at 72 and 90. The second line is left out
  // below, as this word stands for both.
  const word = { ...first!.words[0]!, text: 'Rind', y: baseOf(0) - 9, h: 28 }
  const unread = OPS.unreadInk(docs, 'doc', 0, [{ ...first!, words: [word] }, ...LINES.slice(2)])
  assert.deepEqual(unread!.misread, [0])
  // The first two lines, and the last one, which nobody has read.
  assert.equal(unread!.sheet!.shifts.length, 3)
})

test('what was hardly read, or only in part, is to be read again', () => {
  const [first, second, ...others] = LINES
  const hardly = { ...first!.words[0]!, text: 'L2gs', conf: 20 }
  const part = { ...second!.words[0]!, text: '7,8', w: 18 }
  const read = [{ ...first!, words: [hardly] }, { ...second!, words: [part] }, ...others]
  const unread = OPS.unreadInk(docs, 'doc', 0, read)
  // These are indices into the lines handed over, not rows of the sheet, which also holds the
  // unread last figure.
  assert.deepEqual(unread!.misread, [0, 1])
  assert.equal(unread!.sheet!.shifts.length, 3)
})

test('a figure is doubtful where a stamp has swallowed the rest of it', async () => {
  const isStamp = (x: number, y: number) => x > 140 && x < 210 && y > 84 && y < 104
  const text = FIGURES.map(([printed]) => printed)
  // Halving darkens the paper along with the print, so the stamp leaves ink right beside the
  // digits that can still be read.
  const scanner = (gray: number, x: number, y: number) => (isStamp(x, y) ? gray / 2 : gray)
  docs.open('stamped', await scannedPdf([{ text, scanner }]))
  const [first, ...others] = LINES
  // Four digits and a comma are 30.024 wide, so the box ends just before the part that is lost.
  const words = [{ ...first!.words[0]!, text: '1,234', w: 31 }]
  const { lines } = OPS.checkFigures(docs, 'stamped', 0, [{ ...first!, words }, ...others])
  const [cut, next] = lines.map(([word]) => word!)
  // Both words came in with 90. Doubt lowers that to 50 at most and agreement raises it to 96, so
  // 75 tells them apart.
  assert.deepEqual([cut!.text, cut!.conf < 75], ['1,234', true])
  assert.deepEqual([next!.text, next!.conf < 75], ['7,890.12', false])
})
