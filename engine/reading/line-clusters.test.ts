/*
 * Checks how the glyphs of a line are grouped into clusters, and how those clusters are put into
 * typing order. Two tables hold the cases, and a loop under each turns its rows into tests. The
 * rows of the first give glyphs in drawing order, with made-up places, and expect texts from left
 * to right. Those of the second start from a string as it looks on the page, which passes through
 * both functions.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { gatherClusters, inLogicalOrder, type LineGlyph } from './line-clusters'

/**
 * The pen stands at `x` unless a row says otherwise, which matters where Arabic letters overlap
 * and the pen decides their order.
 */
type Drawn = [text: string, x: number, w: number, span?: { text: string }, pen?: number]

/** Glyphs of size 10. */
const glyphs = (drawn: Drawn[]) =>
  drawn.map(([text, x, w, span, pen = x]): LineGlyph => ({ text, x, w, size: 10, span, pen }))

/**
 * Glyphs belong to one span by the identity of this object, not by equal text, so a row must
 * repeat the constant rather than a copy.
 */
const kha = { text: 'ข้' }
const kri = { text: 'कृ' }

/**
 * Rows depend on exact numbers. The shadow of a narrow "l" is 0.9 away, just under half its width
 * of 2, and merges; the two Arabic letters are 2 apart, more than a quarter of their width of 5,
 * and stay two.
 */
const LINES: [what: string, drawn: Drawn[], clusters: string[]][] = [
  [
    'a Thai tone mark that is drawn after the line stands on its letter',
    [
      ['ส', 0, 7],
      ['ิ', 7.1, 0],
      ['น', 7, 7],
      ['เ', 14, 3],
      ['้', 7.1, 0]
    ],
    ['สิ้', 'น', 'เ']
  ],
  [
    'an ActualText around two glyphs is said once, also when they are drawn apart',
    [
      ['', 0, 6, kha],
      ['า', 6, 4],
      ['้', 6.2, 0, kha]
    ],
    ['ข้', 'า']
  ],
  [
    'a vowel sign is typed behind the consonants before which it is drawn',
    [
      ['ि', 0, 3],
      ['न्', 3, 4],
      ['त', 7, 6],
      ['ं', 13.2, 0],
      ['', 14, 6, kri]
    ],
    ['न्तिं', 'कृ']
  ],
  [
    'a consonant below another is typed before the vowel sign, and no repetition of the one above',
    [
      ['ត', 0, 8],
      ['ី', 1, 6],
      ['្ត', 1, 6],
      ['ម', 8, 8]
    ],
    ['ត្តី', 'ម']
  ],
  [
    'a comma from a second font stands where it is seen',
    [
      ['a', 0, 5],
      ['b', 8, 5],
      [',', 5, 2]
    ],
    ['a', ',', 'b']
  ],
  [
    'an Arabic letter above the next one comes first',
    [
      ['ل', 5.3, 4.9, undefined, 6],
      ['م', 1.2, 7.2, undefined, 1.6],
      ['ح', 0.3, 9.3, undefined, 0.7],
      ['ك', -10.1, 11.5, undefined, -7.7]
    ],
    ['ك', 'ح', 'م', 'ل']
  ],
  [
    'an Arabic letter whose tail reaches under the next one stays before it',
    [
      ['ز', 0, 6.7],
      ['ا', 0.3, 3.1]
    ],
    ['ا', 'ز']
  ],
  [
    'letters that are printed twice to look bold are said once',
    [
      ['a', 0, 5],
      ['a', 0.3, 5],
      ['a', 5, 5]
    ],
    ['a', 'a']
  ],
  [
    'words that are printed twice are said once, with the blanks between them',
    [
      ['a', 0, 5],
      [' ', 5, 3],
      ['b', 8, 5],
      ['a', 0, 5],
      [' ', 5, 3],
      ['b', 8, 5]
    ],
    ['a', ' ', 'b']
  ],
  [
    'what is printed twice is said once, also behind a word that is printed once',
    [
      ['a', 0, 5],
      ['c', 16, 5],
      ['a', 0.3, 5],
      ['b', 8, 5],
      ['c', 16.3, 5]
    ],
    ['a', 'b', 'c']
  ],
  [
    'so are narrow letters, whose shadows are as far away',
    [
      ['l', 0, 2],
      ['l', 2, 2],
      ['l', 0.9, 2],
      ['l', 2.9, 2]
    ],
    ['l', 'l']
  ],
  [
    'Arabic letters that stand above each other are two',
    [
      ['م', 2, 5],
      ['م', 0, 5]
    ],
    ['م', 'م']
  ],
  [
    'an accent that is set before its letter is part of it',
    [
      ['´', 1, 3],
      ['e', 0.4, 4.4]
    ],
    ['é']
  ]
]

test('a mark that takes room of its own widens its letter', () => {
  // The mark starts at 8, where its letter ends, so the letter grows to 11; had it started further
  // left, the letter would have kept its 8.
  const drawn = glyphs([
    ['ত', 0, 8],
    ['ঁ', 8, 3],
    ['দ', 11, 7]
  ])
  assert.deepEqual(
    gatherClusters(drawn).map(({ text, w }) => [text, w]),
    [
      ['তঁ', 11],
      ['দ', 7]
    ]
  )
})

for (const [what, drawn, clusters] of LINES)
  test(what, () => {
    const found = gatherClusters(glyphs(drawn))
    assert.deepEqual(
      found.map(({ text }) => text),
      clusters
    )
    // Shadows and joined marks must stay in some cluster's glyphs, even where they add no text.
    assert.equal(found.flatMap(({ glyphs }) => glyphs).length, drawn.length)
  })

/**
 * The same drawing can be typed in two ways: `before`, the text of the preceding line, decides.
 */
const LOGICAL: [drawn: string, typed: string, before?: string][] = [
  ['(ג) 12-15 בא', 'אב 12-15 (ג)'],
  ['-5 בא', 'אב -5'],
  ['a (b) c', 'a (b) c'],
  // Its font says of the brackets which ones were typed.
  ['a )ב( א c', 'a א (ב) c'],
  ['א »ב« ג', 'ג «ב» א'],
  ['א «ב» ג', 'ג «ב» א'],
  ['ب 34-12', '34-12 ب'],
  ['ب 34-12', '12-34 ب', 'ا'],
  ['ب %85', '85% ب', 'ا']
]

for (const [drawn, typed, before] of LOGICAL)
  test(`"${typed}" is read from "${drawn}" on the page`, () => {
    // Each character gets a cell 5 wide, so none overlap and the clusters keep the string's order.
    const clusters = gatherClusters(glyphs(Array.from(drawn, (char, i): Drawn => [char, i * 5, 5])))
    const rtl = !typed.startsWith('a')
    const texts = inLogicalOrder(clusters, rtl, before).map(({ text }) => text)
    assert.equal(texts.join(''), typed)
  })
