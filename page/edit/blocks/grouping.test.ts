/*
 * Checks how a page's objects are grouped into blocks, by drawing small pages and comparing the
 * texts, alignments, ids or keys that `groupBlocks` returns. Small builders make objects without a
 * key; their place in the array then becomes the key `k`, so the order in which a case lists them
 * is part of its input. Tables of cases become one test per entry, and further tests stand alone.
 * Most tables go through `group`, which gives no layout, while other tests pass a hand-made layout
 * as fifth argument to see where the grouping follows it and where the text overrules it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { friendlyFont } from '../../../common/font-names'
import type { PageObject } from '../../../engine/content/content-types'
import type { Rect } from '../../../engine/types'
import { groupBlocks } from './grouping'

/**
 * An object has no key until a whole page is put together, so cases can spread and combine these
 * freely; the index in the final array becomes `k`.
 */
type Drawn = Omit<PageObject, 'k'>

/** Text whose characters are half an em wide. */
function text(words: string, x: number, y: number, more: Partial<PageObject> = {}): Drawn {
  // The size is read before the box is built because the box depends on it: with a size of 4.5,
  // one character is 2.25 wide.
  const { size = 10 } = more
  // Here `y` is the baseline and grows downwards. At size 10 and `y` 9 the box reaches from 2 to
  // 11, and 19 characters make it 95 wide. The positions in all cases are reckoned with these
  // numbers.
  const box = { x, y: y - 0.7 * size, w: (words.length * size) / 2, h: 0.9 * size }
  // `more` comes last, so a `box`, `base` or `angle` given there replaces the derived value, but
  // nothing else is reckoned anew from it.
  return { type: 1, active: true, text: words, base: [x, y], size, font: 'A', box, ...more }
}
/**
 * Unlike `text`, this takes the upper edge of the box as `y`, not a baseline: a path at 10 with
 * height 0.5 lies just below text whose baseline is 9.
 */
const path = (x: number, y: number, w: number, h: number, filled = true): Drawn => ({
  type: 2,
  active: true,
  box: { x, y, w, h },
  filled
})
/**
 * Baselines are 12 apart, the plain line spacing for size 10: `lines(0, 9, 'a', 'b', 'c')` puts
 * them at 9, 21 and 33. Cases that need a gap between paragraphs leave this step.
 */
const lines = (x: number, y: number, ...all: string[]) =>
  all.map((one, i) => text(one, x, y + 12 * i))
/**
 * The page is 600 wide and 800 high, which cases about margins and backgrounds rely on. Without a
 * fifth argument the grouping has nothing but the objects to go by.
 */
const group = (drawn: Drawn[], byLine = false) =>
  groupBlocks(
    drawn.map((object, k) => ({ ...object, k })),
    600,
    800,
    byLine
  )

/**
 * 19 characters, so 95 wide at size 10. Lines made of it end at exactly the same place, and a
 * second column at 105 leaves a gutter of 10.
 */
const FULL = 'aaa bbb ccc ddd eee'

/**
 * Each entry holds a name, the objects, and the expected blocks in order. In the expected text a
 * space means that a line flows on into the next and `\n` that the break is kept. In the first
 * case 'a' ends at 5 and 'b' starts at 7, a gap of 2 that reads as a space; 'c' follows after a
 * gap of 1, which does not.
 */
const GROUPED: [string, Drawn[], string[]][] = [
  [
    'a gap is a space, a kern is none',
    [text('a', 0, 9), text('b', 7, 9), text('c', 13, 9)],
    ['a bc']
  ],
  [
    'the dots of a leader belong to their line, also when they are drawn from the right',
    [text('a b', 0, 9), { ...text('.'.repeat(20), 15, 9), base: [115, 9] }, text('7', 117, 9)],
    [`a b${'.'.repeat(20)} 7`]
  ],
  ['a wide gap divides a line', [text('a', 0, 9), text('b', 27, 9)], ['a', 'b']],
  [
    'a narrow gutter divides columns',
    [...lines(0, 9, FULL, FULL, 'x'), ...lines(105, 9, FULL, FULL, 'y')],
    [`${FULL} ${FULL} x`, `${FULL} ${FULL} y`]
  ],
  [
    'the cells of a table with high rows stay apart',
    [9, 40, 71].flatMap(y => [text('40.50', 0, y), text('336.00', 42, y)]),
    ['40.50', '336.00', '40.50', '336.00', '40.50', '336.00']
  ],
  [
    'a single space of a typewriter is no gutter',
    [0, 103].flatMap(x => [9, 21, 33].map(y => text(FULL, x, y, { mono: true }))),
    [Array(6).fill(FULL).join(' ')]
  ],
  [
    'the small bullet of a slide, which is raised, belongs to its line',
    [6, 18].flatMap(y => [text('●', 0, y, { size: 4.5 }), text('a b', 12, y + 3)]),
    ['● a b\n● a b']
  ],
  [
    'and so does its small number',
    [6, 18].flatMap((y, i) => [text(`${i + 1}.`, 0, y, { size: 4.5 }), text('a b', 12, y + 3)]),
    ['1. a b\n2. a b']
  ],
  [
    'the sum of a formula, which hangs from its baseline, stands in the line of its other letters',
    [
      text(FULL, 0, 9),
      { ...text('∑', 0, 13.5), box: { x: 0, y: 13.5, w: 10, h: 10 } },
      text('of all is 1', 13, 21)
    ],
    [`${FULL} ∑ of all is 1`]
  ],
  [
    'the gap after list markers is no gutter',
    [...lines(0, 9, '•', '•', '•'), ...lines(18, 9, 'a', 'b', 'c')],
    ['• a\n• b\n• c']
  ],
  [
    'the entries of a list that reads from the right go on at its right',
    [
      text('ההה דדד גגג בבב אאא .1', 0, 9),
      text('זז ווו', 65, 21),
      text('בבב אאא .2', 60, 33),
      text('ההה דדד גגג בבב אאא .3', 0, 45),
      text('ווו', 80, 57)
    ],
    ['ההה דדד גגג בבב אאא .1 זז ווו\nבבב אאא .2\nההה דדד גגג בבב אאא .3 ווו']
  ],
  [
    'a bullet that is drawn at the right belongs to a text that reads from there',
    [text('בבב אאא', 0, 9), path(40, 4, 4, 4), text('aaa bbb', 200, 9), path(240, 4, 4, 4)],
    ['בבב אאא', 'aaa bbb', 'shape']
  ],
  [
    'rules divide table cells',
    [text('a', 0, 9), text('b', 15, 9), text('c', 0, 23), path(10, 0, 1, 30), path(0, 13, 40, 1)],
    ['a', 'b', 'c', 'line', 'line']
  ],
  [
    'the upper line of a table is no underline of the text above it',
    [...lines(0, 9, FULL, 'a'), path(0, 11, 40, 0.5), path(0, 11, 0.5, 14), path(40, 11, 0.5, 14)],
    [FULL, 'a', 'line', 'line', 'line']
  ],
  [
    'the numbered rows of a form do not flow on',
    lines(0, 9, `1 ${FULL} ${FULL}`, `2 ${FULL} ${FULL}`, `${FULL} ${FULL} x`, `3 ${FULL}`),
    [`1 ${FULL} ${FULL}\n2 ${FULL} ${FULL} ${FULL} ${FULL} x\n3 ${FULL}`]
  ],
  [
    'the lines of an address do not flow on',
    lines(0, 9, 'Ann Smith', '12 High Street', 'Springfield'),
    ['Ann Smith\n12 High Street\nSpringfield']
  ],
  [
    'nor do those of an address with one long line',
    lines(0, 9, 'Smith and Sons Stationery and Paper Company', '12 High Street', 'Springfield'),
    ['Smith and Sons Stationery and Paper Company\n12 High Street\nSpringfield']
  ],
  [
    'the items of a price list do not flow on',
    [...lines(0, 9, 'pears', 'red cabbage', 'milk'), ...lines(200, 9, '7.00', '103.00', '2.50')],
    ['pears\nred cabbage\nmilk', '7.00\n103.00\n2.50']
  ],
  [
    'a line beside a paragraph is apart when its column has only a heading above it',
    [
      ...lines(0, 60, ...Array(4).fill(`${FULL} ${FULL} ${FULL}`)),
      ...lines(305, 0, FULL, FULL),
      text('References', 305, 38, { font: 'B' }),
      text(`${FULL} ${FULL}`, 305, 60)
    ],
    [
      `${FULL} ${FULL}`,
      'References',
      Array(4).fill(`${FULL} ${FULL} ${FULL}`).join(' '),
      `${FULL} ${FULL}`
    ]
  ],
  [
    'the lines of a centred title do not flow on',
    [text('A report on the state of', 0, 9), text('the roads', 37.5, 21)],
    ['A report on the state of\nthe roads']
  ],
  [
    'the lines of a verse do not flow on, however even they are',
    lines(0, 9, `${FULL},`, `${FULL} –`, `${FULL},`, `${FULL}.`),
    [`${FULL},\n${FULL} –\n${FULL},\n${FULL}.`]
  ],
  [
    'a paragraph below a short line flows on',
    lines(0, 9, 'note this:', `${FULL} ${FULL}`, `${FULL} ${FULL}`, 'end'),
    [`note this:\n${FULL} ${FULL} ${FULL} ${FULL} end`]
  ],
  [
    'the entries of a table of contents do not flow on',
    lines(0, 9, 'one . . . . . . 1', 'two . . . . . . 2', 'three . . . . . 3'),
    ['one . . . . . . 1\ntwo . . . . . . 2\nthree . . . . . 3']
  ],
  [
    'the low underline of typewriter text is its own',
    [text('link', 0, 9), path(0, 11.4, 20, 0.5)],
    ['link']
  ],
  [
    'an indent starts a paragraph',
    [...lines(0, 9, FULL, 'end.'), text(FULL.slice(2), 10, 33), text('z', 0, 45)],
    [`${FULL} end.`, `${FULL.slice(2)} z`]
  ],
  [
    'the short last line of a list item flows on, whatever comes next',
    [
      ...lines(0, 9, `1. ${FULL}`),
      ...lines(15, 21, 'x'),
      ...lines(0, 33, `2. ${FULL.slice(0, 11)}`)
    ],
    [`1. ${FULL} x\n2. ${FULL.slice(0, 11)}`]
  ],
  [
    'a line that is further down because of its superscript stays in its paragraph',
    [...lines(0, 9, FULL, FULL), text('x', 0, 35.5), text('2', 5, 31, { size: 6 })],
    [`${FULL} ${FULL} x2`]
  ],
  [
    'a larger gap starts a paragraph',
    [...lines(0, 9, FULL, FULL), ...lines(0, 38, FULL, 'z')],
    [`${FULL} ${FULL}`, `${FULL} z`]
  ],
  [
    'a heading stays apart',
    [text('Big', 0, 9, { size: 12 }), text('Bold', 0, 22, { font: 'B' }), text('z', 0, 34)],
    ['Big', 'Bold', 'z']
  ],
  [
    'a wholly bold line inside a sentence stays in its paragraph',
    [text(FULL, 0, 9), text(FULL, 0, 21, { font: 'B' }), text('Z', 0, 33)],
    [`${FULL} ${FULL} Z`]
  ],
  [
    'a heading as long as a line stays apart',
    [text(`${FULL}.`, 0, 9), text(`A${FULL}`, 0, 21, { font: 'B' }), text('Z', 0, 33)],
    [`${FULL}.`, `A${FULL}`, 'Z']
  ],
  ['a full stop keeps a line break', lines(0, 9, `${FULL}.`, 'next'), [`${FULL}.\nnext`]],
  ['a hyphen joins without a space', lines(0, 9, `${FULL}\x02`, 'next'), [`${FULL}-next`]],
  [
    'a superscript stays in its line',
    [text('x', 0, 9), text('2', 5, 5, { size: 6 }), text('y', 12, 9)],
    ['x2 y']
  ],
  [
    'invisible, tiny and hidden text is left out',
    [
      text('a', 0, 9, { mode: 3 }),
      text('b', 0, 9, { size: 0.5 }),
      text('c', 0, 9, { active: false })
    ],
    []
  ],
  [
    'backgrounds and unpainted paths are left out',
    [path(0, 0, 570, 760), path(0, 0, 570, 400), path(0, 0, 9, 9, false), path(700, 0, 9, 9)],
    ['shape']
  ]
]

// Blocks with a `what` are compared by that label, such as 'line' or 'shape', and the others by
// their text. The whole list is compared, so a surplus block or another order fails too.
for (const [name, drawn, expected] of GROUPED)
  test(name, () =>
    assert.deepEqual(
      group(drawn).map(block => block.what ?? block.text),
      expected
    )
  )

/**
 * The numbers are 0 for left, 1 for centred, 2 for right and 3 for justified. In the centred case
 * the lines reach from 0 to 95 and from 20 to 75, so both have their middle at 47.5; in the last
 * case both end at 95.
 */
const ALIGNED: [string, Drawn[], number][] = [
  ['two even lines are flush left', lines(0, 9, FULL, FULL), 0],
  ['three even lines are justified', lines(0, 9, FULL, FULL, FULL), 3],
  [
    'justified lines may start with an indent',
    [text(FULL.slice(4), 20, 9), ...lines(0, 21, FULL, FULL)],
    3
  ],
  ['centred', [text(FULL, 0, 9), text('aaa bbb ccc', 20, 21)], 1],
  [
    'justified lines that read from the right',
    [...lines(0, 9, ...Array(3).fill('דדד גגג בבב אאא')), text('בבב אאא', 40, 45)],
    3
  ],
  [
    'the entries of a table of contents are flush left',
    [text('one . . . . . . 1', 0, 9), text('two . . . . 2', 20, 21)],
    0
  ],
  ['flush right', [text(FULL, 0, 9), text('aaa bbb ccc', 40, 21)], 2]
]

// The expected list has a single entry, so a case also fails when its lines fall apart into
// several blocks.
for (const [name, drawn, align] of ALIGNED)
  test(name, () =>
    assert.deepEqual(
      group(drawn).map(block => block.align),
      [align]
    )
  )

test('two lines of nearly one length are flush left, whatever white their first letters have', () => {
  const drawn = lines(0, 9, FULL, FULL)
  // Both ends of the second box move inwards by 0.8, to 0.8 and 94.2. Its middle stays at 47.5, so
  // by the boxes alone the two lines could pass for centred.
  Object.assign(drawn[1]!.box, { x: drawn[1]!.box.x + 0.8, w: drawn[1]!.box.w - 1.6 })
  assert.equal(group(drawn)[0]!.align, 0)
})

test('a paragraph of two lines is justified if it reaches the edge that the others of its column show', () => {
  // Full stops and hyphens end a little before it.
  const wide = (y: number, short: number) => {
    // The first line is 57 characters or 285 wide, the last only 95, so a paragraph has just one
    // line that can show where the right edge is.
    const [line, last] = lines(0, y, FULL.repeat(3), FULL)
    // Only the right end moves: with a `short` of 2.5 the line ends at 282.5 instead of 285.
    Object.assign(line!.box, { w: line!.box.w - short })
    return [line!, last!]
  }
  // The paragraphs start 50 apart, far more than the line step of 12, so each yields its own
  // alignment in the result.
  const alignOf = (...shorts: number[]) =>
    group(shorts.flatMap((short, i) => wide(9 + 50 * i, short))).map(({ align }) => align)
  // The first lines end at 282.5, 285, 284 and 284.5. Together they show the edge, and even the
  // one that is 2.5 short of it counts as justified.
  assert.deepEqual(alignOf(2.5, 0, 1, 0.5), [3, 3, 3, 3])
  // Two paragraphs that end at 282.5 and 285 do not show a common edge, so both stay at the left,
  // the full one included.
  assert.deepEqual(alignOf(2.5, 0), [0, 0])
})

/**
 * A quarter of the size for each character is half the width that `text` gives them. 'aaa' at size
 * 10 is 15 wide and starts at 292.5; the default middle is that of the page.
 */
const centred = (words: string, y: number, middle = 300, size = 10) =>
  text(words, middle - 0.25 * size * words.length, y, { size })

/** The first line of each is the title. */
const CENTRED: [string, Drawn[]][] = [
  [
    'other centred lines',
    [centred('aaa bbb', 50, 300, 20), centred(FULL, 90), centred('aaa', 102)]
  ],
  [
    'text that is narrower',
    [centred('aaa bbb ccc ddd', 50, 300, 20), ...lines(250, 90, 'aaa', FULL)]
  ],
  [
    'text that is not in the middle of the page',
    [centred('aaa bbb', 50, 247.5), ...lines(200, 90, FULL, 'z')]
  ]
]

// Only the first block is looked at. In the last case the title's middle is 247.5, like that of
// the line from 200 to 295 below it, though the page has its middle at 300.
for (const [name, drawn] of CENTRED)
  test(`a title over ${name} is centred`, () => assert.equal(group(drawn)[0]!.align, 1))

/**
 * The right ends are what matters here. The header is 44 characters or 220 wide and ends at 550,
 * as the date does, which leaves 50 at the right, just what the lines below leave at the left.
 */
const AT_RIGHT: [string, Drawn[]][] = [
  [
    'the header of a letter',
    [
      text('The 19 friends of the old garden in our town', 330, 50),
      ...lines(50, 80, 'a', 'bb', 'ccc')
    ]
  ],
  ['the date of a letter', [text('21 March 2026', 485, 50), ...lines(50, 80, 'a', 'bb', 'ccc')]],
  ['amounts of one length', [text('2,100.00 €', 300, 50), text('3,540.00 €', 300, 90)]],
  ['sums of nearly one width', [text('Net 12.50', 300, 50), text('VAT 17.10', 301.5, 62)]],
  [
    'the bold first line of a sender',
    [text('No. 7', 475, 50, { font: 'B' }), ...lines(475, 62, 'aaaaa'), text('bbb cc', 470, 74)]
  ]
]
// The last line of sums ends where the first does: its letters are narrower.
AT_RIGHT[3]![1][1]!.box.w -= 1.5

// The block to check is the first with a digit, so the text in question needs one and the filler
// lines must have none.
for (const [name, drawn] of AT_RIGHT)
  test(`${name} stay at the right when they change`, () =>
    assert.equal(group(drawn).find(({ text }) => /\d/.test(text))!.align, 2))

test('a heading that ends where entries of the table below do starts at the left', () => {
  // The first two names end at 80, exactly where the heading from 60 to 80 ends. That shared edge
  // must not make the heading flush right. The third name ends at 95.
  const rows = ['aaa bb', 'aaaaaa', 'aaaa bbbb'].flatMap((name, i) => [
    text(name, 50, 80 + 20 * i),
    text('2.50', 500 - 5 * i, 80 + 20 * i)
  ])
  const [heading] = group([text('aaaa', 60, 50), ...rows, text('bbb', 50, 200)])
  assert.equal(heading!.align, 0)
})

test("entries stay apart although they look like one paragraph, and prose doesn't", () => {
  // The second value is what stands between the lines in the block's text. It is empty after a
  // soft hyphen, where the word goes on, and the hyphen characters themselves stay in the text.
  const GROUPS: [string[], string][] = [
    [['3.10 11 24', '3.11 12 25', '7.50 99 26'], '\n'],
    [['Jacob Jacob Jac.', 'Moses Moses Mos.'], '\n'],
    [['r1-a', 'r1-b', 'r1-c'], '\n'],
    [['2.1 Sums and the rest', '2.2 Names of all of us'], '\n'],
    [['Both sides get a cop\u00ad\u2010', 'y. It is free'], ''],
    [['We ask all of you for the', 'Minutes of the meeting. It', 'Ended late'], ' ']
  ]
  for (const [texts, joint] of GROUPS) {
    const objects = lines(0, 9, ...texts).map((object, k) => ({ ...object, k }))
    const ks = objects.map(({ k }) => k)
    // All lines are in one part and one flow, so the layout itself would let them run on. The
    // entries must keep their breaks against it.
    const parts = { parts: [{ ks, isNamed: true }], flows: [ks], rows: [], columns: [], tables: [] }
    assert.deepEqual(
      groupBlocks(objects, 600, 800, false, parts).map(block => block.text),
      [texts.join(joint)]
    )
  }
})

/** Where the layout finds one part, which `except` some objects no character tells. */
function groupPart(
  drawn: Drawn[],
  except: number[] = [],
  flows: number[][] = [],
  cell: { column?: string; room?: number } = {}
): string[] {
  const objects = drawn.map((object, k) => ({ ...object, k }))
  // Excepted objects are still on the page that is grouped; only the layout doesn't know them.
  const ks = objects.map(({ k }) => k).filter(k => !except.includes(k))
  // Without `flows` all known objects form one flow. A caller that passes `[[0], [1]]` says that
  // the layout holds these lines apart.
  const parts = {
    parts: [{ ks, isNamed: true, ...cell }],
    flows: flows.length ? flows : [ks],
    rows: [],
    columns: [],
    tables: []
  }
  return groupBlocks(objects, 600, 800, false, parts).map(block => block.text)
}

test('a heading takes no word of another column along', () => {
  // The boxes overlap in height, 2 to 11 and 5.2 to 17.8, so by height alone the two could be one
  // line, and the layout has them in one part.
  const drawn = [text('guests.', 300, 9), text('Breakfast', 20, 15, { size: 14 })]
  assert.deepEqual(groupPart(drawn), ['guests.', 'Breakfast'])
})

test('the spaces of a justified line may be as wide as a gutter', () => {
  // The gaps are 25 wide, more than the 22 that divides a line in the table of cases above. The
  // last word ends at 95 like the full lines, and the layout has all of it in one part.
  const wide = [text('aaa', 0, 21), text('b', 40, 21), text('ccccc', 70, 21)]
  assert.deepEqual(groupPart([text(FULL, 0, 9), ...wide, ...lines(0, 33, FULL, 'ccc')]), [
    `${FULL} aaa b ccccc ${FULL} ccc`
  ])
})

test('the lines of a cell that had room for the next word are entries', () => {
  const cell = { column: '0 0', room: 100 }
  // 'Sender' is 30 wide; with a space and the next word it would be 50, well within the room of
  // 100. As the word would have fitted, the break was meant.
  const entries = ['Sender', 'Ada Hargreaves', '12 Mill Lane']
  assert.deepEqual(groupPart(lines(0, 9, ...entries), [], [], cell), [entries.join('\n')])
  // 'The roof is repaired' fills the 100 completely, so 'next' had to go to a new line and the
  // text flows on. After 'Remarks' there was room, and the break stays.
  const remarks = lines(0, 9, 'Remarks', 'The roof is repaired', 'next week. Use doors')
  assert.deepEqual(groupPart(remarks, [], [], cell), [
    'Remarks\nThe roof is repaired next week. Use doors'
  ])
  // The second line is 105 wide, so this cell needs more room than the others. 'with' would have
  // fitted after 'Leek soup', which is why the break stays despite the small letter.
  const dish = ['Leek soup', 'with chives and cream']
  const room = { ...cell, room: 150 }
  assert.deepEqual(groupPart(lines(0, 9, ...dish), [], [], room), [dish.join('\n')])
  // The first line is 110 wide, so room does not explain this break. It must be kept all the same
  // before a line that begins with a label and a colon.
  const facts = ['Ball valve, brass, for', 'Batches: 22-0817']
  assert.deepEqual(groupPart(lines(0, 9, ...facts), [], [], cell), [facts.join('\n')])
})

test('addresses, ingredients and the notes below a name are no running text, however full their lines look', () => {
  const LISTS = [
    lines(0, 9, 'Kerstin Haugaard', 'Vesterbrogade 88, tv', '1620 Copenhagen V'),
    lines(0, 9, '1.2 kg plums and', '250 g very cold butter', '180 g sugar'),
    lines(0, 9, 'Ada Hargreaves', 'ada@example.org', '0113 496 0000'),
    [text('Trout with almonds', 0, 9), text('potatoes and lemon butter', 0, 21, { size: 8 })]
  ]
  // `groupPart` gets no flows here and so puts each list in a single flow; the line breaks have to
  // come from the texts themselves. One expected string also means one block.
  for (const drawn of LISTS)
    assert.deepEqual(groupPart(drawn), [drawn.map(one => one.text).join('\n')])
})

test('lines that the layout knows apart are verse where most of them end with a pause', () => {
  // Three of the four lines end with a comma or full stop. The third has no such mark, yet its
  // break must be kept like the others.
  const verse = ['the stairs are steep,', 'the garden deep,', 'who come at night', 'will find it.']
  const objects = lines(0, 9, ...verse).map((object, k) => ({ ...object, k }))
  const flows = objects.map(({ k }) => [k])
  const parts = flows.map(ks => ({ ks, isNamed: false }))
  const found = { parts, flows, rows: [], columns: [], tables: [] }
  assert.equal(groupBlocks(objects, 600, 800, false, found)[0]!.text, verse.join('\n'))
})

test('a sentence that goes on below a picture at its left is one paragraph, but not in another column', () => {
  // The first line reaches from 200 to 355 and the second from 20 to 120. They share no horizontal
  // range, so only the unfinished sentence ties them together.
  const drawn = [text(`${FULL} we bring it`, 200, 9), text('to the agreed place.', 20, 21)]
  const objects = drawn.map((object, k) => ({ ...object, k }))
  const count = (columns: Rect[][]) =>
    groupBlocks(objects, 600, 800, false, {
      parts: [],
      flows: [],
      rows: [],
      tables: [],
      columns
    }).length
  assert.equal(count([]), 1)
  // Now the two lines begin in different columns, 20 to 170 and 200 to 350, and the same sentence
  // must not be joined across them.
  assert.equal(count([[20, 200].map(x => ({ x, y: 0, w: 150, h: 100 }))]), 2)
})

test('ragged lines that end together by chance flow on where the layout says so', () => {
  // The second and third lines are both 90 wide, which looks like an edge, while the first ends at
  // 70 with a full stop. The single flow that `groupPart` gives decides for running text.
  const drawn = lines(0, 9, 'We add a copy.', 'Suppliers bring it', 'to us and bear all', 'of it.')
  assert.equal(groupPart(drawn)[0], drawn.map(one => one.text).join(' '))
})

test('a first line that is indented leaves its paragraph at the left, where both lines are full', () => {
  const long = Array(6).fill(FULL).join(' ')
  // Both lines end at 625, one starting at 30 and the other at 20. A common right end with
  // different starts would otherwise look flush right.
  const drawn = [text(long, 30, 9), text(`${long} zz`.slice(0, -1), 20, 21)]
  // The remainder is 0 for both left (0) and justified (3), so either will do, while centred and
  // flush right fail.
  assert.equal(group(drawn)[0]!.align % 3, 0)
})

test('the rows of a listing whose columns blanks make do not flow on, however even they are', () => {
  const rows = ['name      kind    size', 'alpha     text      12', 'beta      picture  410']
  const drawn = rows.map((row, i) => {
    // This box replaces the one `text` derives and gives each character 6 instead of 5. With 22
    // characters in each row all are 132 wide, as even as a justified paragraph.
    const box = { x: 0, y: 2 + 12 * i, w: 6 * row.length, h: 9 }
    return text(row, 0, 9 + 12 * i, { mono: true, box })
  })
  assert.equal(group(drawn)[0]!.text, rows.join('\n'))
})

test('three lines that share their middle exactly are centred, however near to each other they begin', () => {
  // The lines start at 230, 230 and 227.5. So small a difference could pass for flush left, but
  // all three have their middle at 300.
  const drawn = [
    centred('All of us may bring a friend', 9),
    centred('with them, but the seats are', 21),
    centred('limited, as they were before.', 33)
  ]
  assert.equal(group(drawn)[0]!.align, 1)
})

test('a line that stands closer to the paragraph below it is no part of the heading above', () => {
  // 'Anyone' is 17 below the heading but only 12 above the next line. It ends up in a block of its
  // own, joined to neither.
  const drawn = [
    text('Delivery', 0, 9),
    text('Anyone', 0, 26),
    ...lines(0, 38, `a ${FULL}`, 'b c.')
  ]
  const flows = [[0], [1], [2, 3]]
  const parts = {
    parts: flows.map(ks => ({ ks, isNamed: false })),
    flows,
    rows: [],
    columns: [],
    tables: []
  }
  const objects = drawn.map((object, k) => ({ ...object, k }))
  assert.deepEqual(
    groupBlocks(objects, 600, 800, false, parts).map(block => block.text),
    ['Delivery', 'Anyone', `a ${FULL} b c.`]
  )
})

test('a larger line that stands apart from the one below it is a heading, in whatever font', () => {
  // Both texts have the same font, so only the size of 11 against 10 and the step of 18 instead of
  // 12 tell the heading.
  const drawn = [text('Thanks', 0, 9, { size: 11 }), text('We thank all of you.', 0, 27)]
  assert.equal(group(drawn).length, 2)
})

test('a numbered sentence that looks like the row of a table flows on', () => {
  const drawn = lines(0, 9, '1. She covers 18 km in 45 minutes. Find her usual speed', 'in metres.')
  const objects = drawn.map((object, k) => ({ ...object, k }))
  // The layout calls the first line a table row, which would keep it apart; the sentence that goes
  // on in the next line must overrule that.
  const parts = { parts: [], flows: [], rows: [[0]], columns: [], tables: [] }
  const [block] = groupBlocks(objects, 600, 800, false, parts)
  assert.equal(block!.text, drawn.map(one => one.text).join(' '))
})

test('each entry of a dictionary begins with its word in bold, however full the line above is', () => {
  // The rest starts 3 after the end of the bold word, a gap that reads as a space: 'bac' ends at
  // 15 and its text starts at 18.
  const entry = (y: number, head: string, rest: string) => [
    text(head, 0, y, { font: 'B', bold: true }),
    text(rest, 5 * head.length + 3, y)
  ]
  const drawn = [
    ...entry(9, 'bac', 'a flat boat for carts.'),
    ...entry(21, 'bief', 'the way of a canal.')
  ]
  assert.deepEqual(groupPart(drawn), ['bac a flat boat for carts.\nbief the way of a canal.'])
})

test('the hyphen of a line stays with it, also where PDFium reads it as a part of the last letter', () => {
  const drawn = [text('an old foun\x02', 0, 9), text('', 61.5, 9), text('tain', 0, 21)]
  // The box now reaches from 61.5 to 64.5, right behind the first text, which ends at 60.
  drawn[1]!.box.w = 3
  const objects = drawn.map((object, k) => ({ ...object, k }))
  // The layout leaves out key 1, so the grouping has to find the line of that object by its place.
  const parts = [{ ks: [0, 2], isNamed: true }]
  const [block] = groupBlocks(objects, 600, 800, false, {
    parts,
    flows: [],
    rows: [],
    columns: [],
    tables: []
  })
  assert.deepEqual(
    block!.lines.map(({ ks }) => ks),
    [[0, 1], [2]]
  )
})

test('an accent that is drawn by itself stays with its letter', () => {
  // The accent from 16 to 21 lies over the first letter of 'edef', which starts at 15, and is
  // drawn before it. The layout does not know it, but it must not split the word off.
  const drawn = [text('abc', 0, 9), text('´', 16, 9), text('edef', 15, 9)]
  assert.equal(groupPart(drawn, [1]).length, 1)
  // The vowel signs of Indian letters follow each other.
  const signs = [text('abc', 0, 9), text('´', 15, 9), text('´', 18, 9), text('def', 22, 9)]
  assert.equal(groupPart(signs, [1, 2]).length, 1)
})

test('justified lines flow on however few words they have, and up to a drawn bullet', () => {
  // Padding to 20 characters makes each of these lines reach from 20 to 120, whether it has one
  // word or two.
  const set = (y: number, ...words: string[]) => text(words.join(' ').padEnd(20, 'x'), 20, y)
  const drawn = [set(9, 'Ab'), set(21, 'Cd ef'), set(33, 'gh'), text('Ij.', 20, 45)]
  const apart = drawn.map((_, k) => [k])
  // Every line is a flow of its own here, so it is their common right edge that must join them.
  assert.doesNotMatch(groupPart(drawn, [], apart)[0]!, /\n/)
  // The dot stands left of the third line, at its height. `linesWithBullets` takes a lone shape
  // only if it is a dot in the colour of its line; neither has a colour here, so they match.
  const dot = { ...path(10, 27, 3, 3), color: undefined }
  // Although all is one flow now, exactly one break is expected, because a bullet begins a new
  // entry.
  assert.equal(groupPart([...drawn, dot])[0]!.split('\n').length, 2)
})

test('a centred line that ends with an article goes on, also with a capital', () => {
  const drawn = [
    centred('Wer nicht kommen kann, teilt dies der', 9),
    centred('Verwaltung bis Freitag mit.', 21)
  ]
  // The layout holds the two lines apart and the second begins with a capital, yet an article
  // cannot end a phrase, so a space joins them.
  assert.deepEqual(groupPart(drawn, [], [[0], [1]]), [drawn.map(one => one.text).join(' ')])
})

test('an underline belongs to its paragraph, and turned text is a block of its own', () => {
  // The keys follow this order: 0 for the underline, 1 for the turned text, 2 and 3 for the lines.
  // The underline must find its text although it is drawn first.
  const blocks = group([
    path(0, 10, 15, 0.5),
    text('up', 200, 9, { angle: 90 }),
    ...lines(0, 9, FULL, 'z')
  ])
  // The id takes the key of the first text, not of the underline, whose key comes last in `ks`.
  // The turned text follows with another prefix.
  assert.deepEqual(
    blocks.map(({ id, ks }) => [id, ks]),
    [
      ['b2', [2, 3, 0]],
      ['r1', [1]]
    ]
  )
})

test('what stands in the middle of its box is centred there', () => {
  const box = (x: number) => path(x, 80, 100, 30)
  // Blocks that are no text, such as the boxes themselves, yield an empty list and drop out, so
  // only the alignments of texts are compared.
  const aligned = (...drawn: Drawn[]) =>
    group(drawn).flatMap(({ kind, align }) => (kind === 'text' ? align : []))
  // 'aaa bbb' reaches from 132.5 to 167.5 and so shares the middle 150 with its box; 'aaa' shares
  // 350 with the other one. The plain lines are drawn last but come first in the result, as they
  // stand higher.
  const boxes = [box(100), box(300), text('aaa bbb', 132.5, 100), text('aaa', 342.5, 100)]
  assert.deepEqual(aligned(...boxes, ...lines(50, 50, 'bbb', 'ccccccc')), [0, 1, 1])
  // The cells of a column start at its left, where one of them may end as far from its right.
  const cells = [box(100), path(100, 110, 100, 30), text('a', 105, 130)]
  // The long text reaches from 105 to 195 and leaves 5 on both sides, as if centred. The 'a' in
  // the cell below also starts at 105, which shows that the column is flush left.
  assert.deepEqual(aligned(...cells, text('aaaaaa bbbbbb cccc', 105, 100)), [0, 0])
})

test('a line may stand in the middle of its column, which ragged lines hardly fill', () => {
  const left = lines(50, 50, FULL, FULL, 'aaa')
  // 'bbb' has its middle at 170, beyond the first column's rectangle, which ends at 145. The
  // middle of that rectangle, 97.5, therefore cannot be the measure.
  const drawn = [...left, ...lines(310, 50, FULL, FULL), text('bbb', 162.5, 120)]
  const columns = [[50, 310].map(x => ({ x, y: 40, w: 95, h: 100 }))]
  const objects = drawn.map((object, k) => ({ ...object, k }))
  const blocks = groupBlocks(objects, 600, 800, false, {
    parts: [],
    flows: [],
    rows: [],
    tables: [],
    columns
  })
  assert.equal(blocks.find(block => block.text === 'bbb')!.align, 1)
})

test('line by line, every line is a block', () => {
  // The last argument turns joining off: three lines give three blocks, each named after the key
  // of its text.
  assert.deepEqual(
    group(lines(0, 9, FULL, FULL, 'z'), true).map(({ id }) => id),
    ['b0', 'b1', 'b2']
  )
})

test('the words of a scan that lies askew join their own lines', () => {
  const words = Array.from({ length: 20 }, (_, i) => `w${String.fromCharCode(97 + i)}`)
  // Each word stands 0.25 higher than the one before, so the last is 4.75 above the first, nearly
  // half the line step of 12. A line has to be followed from word to word rather than by one
  // common baseline.
  const tilted = [0, 12, 24].flatMap(down =>
    words.map((word, i) => text(word, 13 * i, 60 + down - 0.25 * i))
  )
  const line = words.join(' ')
  // The lines are collected across all blocks, so this checks which words share a line and not how
  // lines are divided into blocks.
  assert.deepEqual(
    group(tilted).flatMap(({ lines }) => lines.map(one => one.text)),
    [line, line, line]
  )
})

test('words of a scan that are still part of its picture hold their line together', () => {
  // Mode 3 is invisible text. Without the middle word the gap would be 55 wide, from 35 to 90, and
  // would divide the line.
  const line = [text('The new', 0, 9), text('timetable', 40, 9, { mode: 3 }), text('starts', 90, 9)]
  const blocks = group([...line, ...lines(0, 21, FULL, 'in May.')])
  assert.deepEqual(
    blocks.map(block => block.lines.length),
    [3]
  )
  assert.equal(blocks[0]!.lines[0]!.text, 'The new starts')
  // The hidden word only bridges the gap: its key must not be among those of the block, just as
  // its letters are missing from the text.
  assert.ok(!blocks[0]!.ks.includes(1))
})

test('font names are made readable', () => {
  const names = ['ABCDEF+TimesNewRomanPSMT', 'Calibri-Bold', 'Arial,Italic', 'CMR10']
  assert.deepEqual(names.map(friendlyFont), ['Times New Roman', 'Calibri', 'Arial', 'CMR 10'])
})

test('the lines of a title page are centred, also when each stands alone', () => {
  const title = [centred('Statement', 100), centred('By', 130), centred('His Excellency', 160)]
  assert.deepEqual(
    group(title).map(({ align }) => align),
    [1, 1, 1]
  )
  // Headings of one width share their middle, too.
  for (const names of [
    ['Name', 'Street', 'Town'],
    ['Line 4', 'Line 5', 'Line 6']
  ]) {
    // Their letters leave a little white at the left.
    const form = names.map((name, i) => text(name, 50 + (i % 2), 100 + 40 * i))
    assert.deepEqual(
      group(form).map(({ align }) => align),
      [0, 0, 0]
    )
  }
})
