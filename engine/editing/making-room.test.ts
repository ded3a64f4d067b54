/*
 * Checks how makeRoom shifts and stretches the things on a page when a paragraph becomes taller or
 * shorter. Small builders place lines of text and boxes by hand on a page whose y grows downwards,
 * and the constants made with them are the layouts. A table of cases runs through one loop that
 * compares what moved, and how far, with what was expected. The tests after it add what the table
 * has no place for, such as known columns, tables, cell ends, stretched frames and a second call
 * that undoes the first. The constants are shared between tests, so they rely on makeRoom leaving
 * its input as it was.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Area, makeRoom, type Paragraph, type Thing } from './making-room'

/**
 * Roomy on purpose: a line at the bottom of the default paragraph is at 124, so pushes run out of
 * space only in the tests that fill the page with about fifty lines.
 */
const PAGE = { left: 0, top: 0, right: 600, bottom: 800 }
/** A line of text in 10 points. */
const line = (baseline: number, left = 60, width = 480, text = 'words'): Thing => ({
  kind: 'text',
  left,
  right: left + width,
  top: baseline - 7.5,
  bottom: baseline + 2.2,
  baseline,
  size: 10,
  text
})
/**
 * The step of 12 equals the paragraph's lead, so lines(144, 3) has baselines at 144, 156 and 168,
 * and one added line of the paragraph is one step here.
 */
const lines = (from: number, count: number, left?: number, width?: number) =>
  Array.from({ length: count }, (_, i) => line(from + 12 * i, left, width))
const box = (kind: Thing['kind'], left: number, top: number, w: number, h: number): Thing => ({
  kind,
  left,
  top,
  right: left + w,
  bottom: top + h
})

/** A paragraph of three lines from 100 on that gets so many more. */
function paragraph(more: number, left = 60, width = 480): Paragraph {
  // These are the edges that line() gives to baselines 100 and 124: 100 - 7.5 and 124 + 2.2. With
  // two more lines the bottom goes from 126.2 to 150.2. Change them together with the baselines
  // below.
  const old = { left, right: left + width, top: 92.5, bottom: 126.2 }
  return {
    old,
    now: { ...old, bottom: old.bottom + 12 * more },
    baselines: [100, 112, 124],
    size: 10,
    lead: 12,
    pushed: []
  }
}

/**
 * Its top is at 136.5, just 10.3 below the paragraph, so even one more line of 12 points reaches
 * it.
 */
const NEXT = lines(144, 3)
/**
 * Its top is at 292.5, so a growth of 24 points, down to 150.2, ends far above it.
 */
const FAR = lines(300, 2)
const FOOTER = line(770, 250, 80, 'Page 1')
/**
 * Reaches from 85 to 132 and so encloses the paragraph, which ends at 138.2 after one more line.
 * The frame must therefore grow, not move.
 */
const FRAME = box('path', 50, 85, 500, 47)
const COLUMN = lines(100, 50, 320, 220)
/**
 * The baselines are those of NEXT and LABELS, which makes the amounts cells of the same rows
 * although nothing of them stands under a narrow paragraph.
 */
const AMOUNTS = [144, 156, 168].map(y => line(y, 480, 40))
const LABELS = [144, 156, 168].map(y => line(y, 60, 90))
const CELLS = [60, 320].flatMap(left => [144, 176].flatMap(y => lines(y, 2, left, 220)))
/**
 * Ends at 190, and the caption's top is at 194.5. That small gap is what ties the two together,
 * while the picture itself begins beside the paragraph.
 */
const PICTURE = box('picture', 320, 90, 200, 100)
const CAPTION = line(202, 340, 120)
const BESIDE = lines(100, 12, 60, 220)
/** A frame of four lines in the right column, with what stands below it. */
const FRAME_FOOT = box('path', 322, 131, 210, 1)
/**
 * Four thin boxes instead of one, so the foot can move by itself while the other three stay.
 */
const FRAMED = [
  box('path', 322, 86, 210, 1),
  box('path', 322, 86, 1, 46),
  box('path', 531, 86, 1, 46),
  FRAME_FOOT
]
const UNDER_FRAME = lines(152, 3, 320, 220)
/** The head of the next entry of a list, with its date, and a side bar with a background. */
const ENTRY = [line(160, 60, 120), line(160, 330, 50)]
/**
 * The background covers the whole height of the page and the lines have uneven distances, so some
 * are near the baseline of ENTRY without belonging to its row.
 */
const BAR = [
  box('path', 400, 0, 200, 800),
  ...[97, 109, 140, 152, 190, 205].map(y => line(y, 420, 90))
]
/** The entries of a list behind a rule, with a heading that begins further left, and a side bar at the left. */
const TIMES = [box('path', 185, 85, 1.5, 100), ...lines(160, 2, 200, 250), line(200, 180, 90)]
const LEFT_BAR = [
  box('path', 0, 0, 165, 800),
  ...[97, 109, 140, 152, 183, 195, 214].map(y => line(y, 20, 90))
]
/** A caption beside the end of the paragraph, and the next paragraph, which is narrow at first. */
const NOTE = [line(127.5, 320, 180), line(139.5, 320, 60)]
const AFTER = [line(148, 60, 220), ...lines(160, 2)]
/** The rows of a form, whose labels have more lines than their answers. */
const FORM = [148, 184, 220].flatMap(y => [line(y, 200, 150), ...lines(y, 3, 60, 100)])
/** Narrow columns at both sides. The paragraphs of the second begin where its own next one does. */
const NARROW = [
  ...lines(100, 4, 60, 95).map(one => ({ ...one, flow: 1 })),
  ...lines(150, 4, 60, 95),
  ...lines(100, 3, 280, 95),
  ...lines(138, 4, 280, 95)
]
/** A table below a heading, whose amounts end where its rules do, and the next column. */
const RULED = [144, 160, 176].flatMap(y => [
  line(y, 60, 90),
  line(y, 250, 30),
  box('path', 60, y + 4, 220, 1)
])
/**
 * None of these baselines equals one of RULED, whose rows are at 144, 160 and 176.
 */
const SHORT_COLUMN = [106, 138, 150, 168, 180].map(y => line(y, 320, 90))
/** The entries of a list, whose numbers are drawn small at half their height. */
const ENTRIES = [141, 155, 169].map(y => line(y, 60, 200))
/**
 * The first number belongs to the paragraph's own first line at 100, which is why its case expects
 * all but that one to move.
 */
const SMALL = [100, 141, 155, 169].map(y => ({
  ...line(y - 1.8, 40, 3),
  top: y - 5.5,
  bottom: y - 0.8,
  size: 5
}))
/** A table that begins below the paragraph, beside the next entries. */
const ASIDE = [150, 164, 178, 192].flatMap(y => [line(y, 320, 40), line(y, 400, 20)])
/** Lines that begin further left than the paragraph, drawn letter by letter. */
const LETTERS = [144, 156].flatMap(y =>
  Array.from({ length: 30 }, (_, i) => line(y, 320 + 7 * i, 6))
)

// biome-ignore format: one case a row
const CASES: [name: string, more: number, things: Thing[], moved: Thing[], at?: [left: number, width: number]][] = [
  ['the next paragraph moves, and what stands far below stays', 2, [...NEXT, ...FAR], NEXT],
  ['all stays when the space below takes it', 2, FAR, []],
  ['all stays when nothing stands under it, but further down at its side', 2, lines(144, 3, 320, 90), [], [60, 200]],
  ['a footer stays', 2, [...lines(144, 49), FOOTER], lines(144, 49)],
  ['another column stays', 2, [...lines(144, 3, 60, 220), ...COLUMN], lines(144, 3, 60, 220), [60, 220]],
  ['so does one behind a narrow gutter', 2, [...lines(144, 3, 60, 253), ...COLUMN], lines(144, 3, 60, 253), [60, 253]],
  ['narrow columns beside it stay whole', 1, [...lines(138, 4, 170, 95), ...NARROW], lines(138, 4, 170, 95), [170, 95]],
  ['the other cells of the rows below go along', 2, [...LABELS, ...AMOUNTS], [...LABELS, ...AMOUNTS], [60, 90]],
  ['but not the column beside a table with rules', 1, [...RULED, ...SHORT_COLUMN], RULED, [60, 60]],
  ['the small numbers of the next entries go along', 1, [...ENTRIES, ...SMALL], [...ENTRIES, ...SMALL.slice(1)], [60, 200]],
  ['a table beside the next entries stays', 1, [...ENTRIES, ...ASIDE], ENTRIES, [60, 200]],
  ['so do rows of whole sentences', 2, [...lines(100, 3, 320, 220), ...CELLS], CELLS, [60, 220]],
  ['the column beside a framed note stays', 2, [...BESIDE, ...FRAMED, ...UNDER_FRAME], [FRAME_FOOT, ...UNDER_FRAME], [333, 190]],
  ['so does one beside text that is drawn letter by letter', 2, [...BESIDE, ...LETTERS], LETTERS, [334, 190]],
  ['the dates at the end of the rows go along, and the side bar behind them stays', 1, [...ENTRY, ...BAR], ENTRY, [60, 200]],
  ['a side bar behind the rule of a list stays whole', 1, [...TIMES, ...LEFT_BAR], TIMES.slice(1), [200, 250]],
  ['the long labels of the rows below go along', 1, FORM, FORM, [200, 300]],
  ['a caption that begins beside it stays whole', 1, [...NOTE, ...AFTER], AFTER, [60, 220]],
  ['a picture beside it stays with its caption', 2, [...lines(144, 3, 60, 220), PICTURE, CAPTION], lines(144, 3, 60, 220), [60, 220]]
]

/**
 * Compares by position, since many rows of the table build their expected lines with a second call
 * of lines(), which gives equal but not identical objects.
 */
const isSame = (a: Thing, b: Thing) => a.top === b.top && a.left === b.left

for (const [name, more, things, moved, at = []] of CASES)
  test(`when a paragraph grows, ${name}`, () => {
    // Without a fifth entry in the row, the spread adds nothing and the paragraph keeps its
    // default left edge and width.
    const room = makeRoom(paragraph(more, ...at), things, PAGE, () => true)
    // The counts are compared first: the loop only shows that nothing unexpected has moved, and
    // would not notice an expected thing that stayed.
    const found = [...room.moves]
    assert.equal(found.length, moved.length)
    for (const [thing, by] of found) {
      assert.ok(moved.some(other => isSame(other, thing)))
      assert.ok(Math.abs(by - 12 * more) < 0.001)
    }
  })

test('the columns of the page stay apart, whatever stands in them', () => {
  // The gutter runs from 280 to 320. With the columns given, the things in the second one must
  // stay even though two of its lines share baselines with the first.
  const [own, beside] = [60, 320].map(left => ({ left, top: 90, right: left + 220, bottom: 300 }))
  // Level with the lines of the first column, as the rows of a table are.
  const others = [line(144, 320, 40), line(156, 320, 90), box('picture', 320, 310, 90, 60)]
  const next = lines(144, 3, 60, 40)
  const heading = { ...paragraph(1, 60, 90), columns: [own!, beside!] }
  const { moves } = makeRoom(heading, [...next, ...others], PAGE, () => true)
  assert.deepEqual([...moves.keys()], next)
})

test('rows stay whole in a column into which the next one seems to reach', () => {
  // The columns overlap from 200 to 310, and the figures from 280 to 310 lie in both. Each must
  // still go with its label.
  const columns = [60, 200].map(left => ({ left, top: 90, right: left + 250, bottom: 300 }))
  const rows = [144, 160, 176].flatMap(y => [line(y, 60, 90), line(y, 280, 30)])
  const { moves } = makeRoom({ ...paragraph(1, 60, 120), columns }, rows, PAGE, () => true)
  assert.equal(moves.size, rows.length)
})

test('the labels of a form and its boxes stay together', () => {
  const field = (y: number) => ({ ...box('picture', 230, y - 11, 200, 17), isField: true })
  const below = [
    ...[148, 172, 196].flatMap(y => [line(y, 60, 50), field(y)]),
    ...[60, 230].map(left => line(220, left, 50))
  ]
  // The paragraph stands once above the boxes, at 350, and once above the labels, at 60. Whichever
  // half lies under it has to take the other half along.
  const moved = (beside: Thing, left: number) => [
    ...makeRoom(paragraph(1, left, 90), [beside, ...below], PAGE, () => true).moves.keys()
  ]
  for (const keys of [moved(line(100, 60, 50), 350), moved(field(121), 60)])
    assert.deepEqual(new Set(keys), new Set(below))
})

test('boxes in a row stay together, also when a gap above them becomes narrower than others', () => {
  const own = paragraph(1, 400, 150)
  const columns = [60, 400].map(left => ({ left, right: left + 150, top: 80, bottom: 210 }))
  // After a push of 12 this line ends at 150.2, above the highest box at 170, so the boxes needn't
  // move.
  const next = line(136, 400, 150)
  const figures = [60, 230, 400].map(left => line(190, left + 10, 60))
  // Those of slides are as tall as their words need.
  for (const heights of [
    [40, 40, 40],
    [40, 28, 16]
  ]) {
    // Centred on 190, the tops are at 170, 176 and 182 for the uneven heights. The gap under the
    // pushed line shrinks from 43.8 to 31.8 there, but the row must not be split.
    const boxes = heights.map((h, i) => box('path', 60 + 170 * i, 190 - h / 2, 150, h))
    const things = [next, ...boxes, ...figures, line(242), line(278)]
    const { moves } = makeRoom({ ...own, columns }, things, PAGE, () => true)
    assert.deepEqual([...moves.keys()], [next])
  }
})

test('the rows of a table move as wholes, and a table beside the text stays whole', () => {
  // The third column has more lines than the first, so it looks like a side bar.
  const rows = [100, 112, 124, 144, 160, 176].map(y => line(y, 320, 40))
  const below = [144, 160, 176].flatMap(y => [line(y, 60, 90), line(y, 400, 40)])
  const area = { left: 60, top: 90, right: 450, bottom: 190 }
  const moved = (tables: Area[], things: Thing[]) => [
    ...makeRoom({ ...paragraph(1, 60, 90), tables }, things, PAGE, () => true).moves.keys()
  ]
  // The first three lines of the middle column are level with the paragraph and stay; from 144 on,
  // whole rows move.
  assert.deepEqual(
    new Set(moved([area], [...rows, ...below])),
    new Set([...rows.slice(3), ...below])
  )
  const box = { left: 320, top: 90, right: 450, bottom: 190 }
  const next = lines(150, 3, 60, 200)
  // Reaches from 60 to 460, below both the text and the table, so it goes along with the text
  // while the table stays.
  const across = line(196, 60, 400)
  assert.deepEqual(moved([box], [...rows, ...next, across]), [...next, across])
})

test('the rows of a table move as wholes where figures end beside the heading above them', () => {
  const heads = [60, 350].map(left => line(124, left, 40))
  const rows = [136, 148, 160].flatMap(y => [line(y, 60, 30), line(y, 330, 14), line(y, 400, 10)])
  // The last name has two lines.
  const below = [...rows, line(172, 60, 20)]
  const heading = paragraph(1, 280, 40)
  // The heading also becomes wider, from 320 to 340, and now hangs over the figures that begin at
  // 330.
  const own = { ...heading, now: { ...heading.now, right: 340 } }
  const { moves } = makeRoom(own, [...heads, ...below], PAGE, () => true)
  assert.deepEqual(new Set(moves.keys()), new Set(below))
})

test('the first amount of a table below a picture is no caption', () => {
  // The amount at 202 has its top 4.5 below the picture, just as CAPTION has. Only the table's
  // area tells that it belongs to a row, which must move without the picture.
  const rows = [202, 218].flatMap(y => [line(y, 60, 90), line(y, 480, 40)])
  const table = { left: 60, top: 192, right: 530, bottom: 224 }
  const own = { ...paragraph(2, 60, 220), tables: [table] }
  const text = [...lines(144, 4, 60, 220), ...rows]
  const { moves } = makeRoom(own, [PICTURE, ...text], PAGE, () => true)
  assert.deepEqual(new Set(moves.keys()), new Set(text))
})

test('a text that fits its cell moves nothing, also where rows beside it are lower', () => {
  // One more line ends at 138.2, still inside the cell that ends at 140, so nothing moves although
  // the tops of the next lines are at 136.5.
  const own = { ...paragraph(1, 60, 90), cellEnd: 140 }
  const { moves } = makeRoom(own, [line(136, 320, 40), ...NEXT], PAGE, () => true)
  assert.equal(moves.size, 0)
})

test('a raised figure at the end of a column is no line of the next one', () => {
  const columns = [60, 320].map(left => ({ left, top: 90, right: left + 220, bottom: 300 }))
  const next = lines(144, 3, 320, 220)
  // Stands in the gutter, from 302 to 306, near the column that grows. Exactly the three lines of
  // that column may move.
  const figure = { ...line(132, 302, 4), size: 6 }
  const own = { ...paragraph(1, 320, 220), columns }
  assert.equal(makeRoom(own, [figure, ...next], PAGE, () => true).moves.size, 3)
})

test('columns that begin below a heading move with it when it grows over them', () => {
  // The columns begin at 138.6 and 141.2, so their lines are not level, and the second can't
  // follow the first as part of its rows.
  const columns = [60, 320].flatMap(left => lines(138 + left / 100, 6, left, 220))
  const heading = paragraph(1, 60, 90)
  const moved = (right: number) => {
    const now = { ...heading.now, right }
    return makeRoom({ ...heading, now }, columns, PAGE, () => true).moves.size
  }
  // Over its new width up to 540 the heading covers both columns, and all 12 lines move; up to 150
  // it covers the first one, and 6 do.
  assert.deepEqual([moved(540), moved(150)], [12, 6])
})

test('the texts of a justified column are known as such, however wide their spaces are', () => {
  // Under a short heading the first gap of the next line looks like a gutter.
  const column = (left: number, y: number, flow: number) =>
    Array.from({ length: 5 }, (_, i) => {
      // The first parts are 60, 83 or 106 wide and the second ones fill up to 170, so the gap
      // wanders but the right edge holds. Both parts carry the same line and flow, which is how
      // those beyond the heading's end at 105 are known to belong to the column.
      const [first, place] = [60 + 23 * (i % 3), { line: flow + i, flow }]
      const rest = line(y + 12 * i, left + first + 8, 162 - first)
      return [line(y + 12 * i, left, first), rest].map(part => ({ ...part, ...place }))
    }).flat()
  const [own, beside] = [column(60, 144, 10), column(260, 108, 20)]
  const room = makeRoom(paragraph(1, 60, 45), [...own, ...beside], PAGE, () => true)
  assert.deepEqual(new Set(room.moves.keys()), new Set(own))
})

test('the frame around a paragraph grows with it when that bends nothing, or else all stays', () => {
  const things = [FRAME, ...NEXT]
  const room = makeRoom(paragraph(1), things, PAGE, () => true)
  assert.deepEqual([...room.stretches.keys()], [FRAME])
  assert.equal(room.moves.size, 3)
  // Refusing every cut from 120 on must still leave a place where the frame can be stretched.
  const rounded = makeRoom(paragraph(1), things, PAGE, (_, cut) => cut < 120)
  assert.deepEqual([rounded.stretches.size, rounded.moves.size], [1, 3])
  // With no cut allowed the frame can't grow, and then the text below may not move either, as it
  // would leave the frame behind.
  const torn = makeRoom(paragraph(1), things, PAGE, () => false)
  assert.equal(torn.moves.size + torn.stretches.size, 0)
})

test('of a rule with a part for each line, the last part grows', () => {
  // The last part runs from 114 to 127 and holds the paragraph's end at 126.2. The next part
  // begins right at 127 and has to be pushed, or the grown one would run into it.
  const parts = [90, 102, 114].map(top => box('path', 50, top, 1, top === 114 ? 13 : 12))
  const below = box('path', 50, 127, 1, 12)
  const room = makeRoom(paragraph(1), [...parts, below, line(136)], PAGE, () => true)
  assert.deepEqual([...room.stretches.keys()], parts.slice(2))
  assert.ok(room.moves.has(below))
})

test('beside a cell of two rows, the part of a rule that belongs to the second one grows', () => {
  // The parts meet at 121, so the second reaches from there to the cell's end at 140. Two more
  // lines end at 150.2, beyond the cell, which makes that part grow.
  const parts = [90, 121].map(top => box('path', 50, top, 1, top === 90 ? 31 : 19))
  const own = { ...paragraph(2), cellEnd: 140 }
  const room = makeRoom(own, [...parts, line(154)], PAGE, () => true)
  assert.deepEqual([...room.stretches.keys()], parts.slice(1))
})

test('a line beside the paragraph that is drawn in parts is never torn', () => {
  const parts = [line(136, 320, 50), line(136, 372, 168)]
  const things = [line(124, 372, 168), ...parts, ...lines(150, 3, 60, 190)]
  const { moves } = makeRoom(paragraph(2, 60, 190), things, PAGE, () => true)
  // Either both parts move equally or neither does; two missing entries are equal as well.
  assert.equal(moves.get(parts[0]!), moves.get(parts[1]!))
})

test('on a page with no free space the texts go on into its margin, as far as printers reach', () => {
  // The last line ends at 758.2. One more line takes it to 770.2, which is accepted; three would
  // take it to 794.2, still on the page but too near its edge, and then nothing moves at all.
  const below = lines(144, 52)
  for (const [more, moved] of [
    [1, below.length],
    [3, 0]
  ] as const)
    assert.equal(makeRoom(paragraph(more), below, PAGE, () => true).moves.size, moved)
})

test('on a full page all stays', () => {
  // The last line ends at 734.2 and the footer begins at 762.5, so a push of 36 points doesn't
  // fit. No line may move part of the way.
  const room = makeRoom(paragraph(3), [...lines(144, 50), FOOTER], PAGE, () => true)
  assert.equal(room.moves.size, 0)
})

test('a paragraph that is shortened again draws up what it has pushed, and nothing else', () => {
  // The space between the two just takes the growth, and is then like any other.
  const below = lines(213, 3)
  // The first group ends at 170.2 and the second begins at 205.5. A push of 24 leaves 11.3 between
  // them, so the second stays.
  const things = [...NEXT, ...below]
  const long = paragraph(2)
  const { moves, pushed } = makeRoom(long, things, PAGE, () => true)
  assert.deepEqual([...moves.keys()], NEXT)
  const now = things.map(thing => {
    const by = moves.get(thing) ?? 0
    return { ...thing, top: thing.top + by, bottom: thing.bottom + by }
  })
  // Old and new edges change places, and `pushed` from the first call is handed back, so that what
  // was pushed can be told from what always stood there. Afterwards the list must be empty again.
  const short = { ...long, old: long.now, now: long.old, pushed }
  const back = makeRoom(short, now, PAGE, () => true)
  assert.deepEqual(
    Array.from(back.moves, ([thing, by]) => [thing, Math.round(by)]),
    now.slice(0, 3).map(thing => [thing, -24])
  )
  assert.deepEqual(back.pushed, [])
})

test('larger text beside the last line takes no room from the next one', () => {
  const next = line(136, 60, 220)
  // Its bottom at 131 is lower than the next line's top at 128.5, but it stands beside that line,
  // not over it. The push must still be the full 12 points.
  const larger = { ...line(126, 320, 220), size: 15, bottom: 131 }
  const { moves } = makeRoom(paragraph(1, 60, 220), [next, larger], PAGE, () => true)
  assert.equal(Math.round(moves.get(next)!), 12)
})
