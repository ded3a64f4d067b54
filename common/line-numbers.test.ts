import assert from 'node:assert/strict'
import { test } from 'node:test'
import { personalDataIn } from './personal-data'
import { HAS_BOX, HYPHEN } from './text-flags'
import { matchedRanges, readingsOf } from './text-readings'

/** Words at their places in lines of 10 points; letters are 5 wide. */
function pageOf(lines: [x: number, word: string][][]) {
  const chars: string[] = []
  const boxes: number[] = []
  const flags: number[] = []
  for (const [row, words] of lines.entries()) {
    for (const [n, [x, word]] of words.entries()) {
      if (n) chars.push(' ')
      if (n) boxes.push(0, 0, 0, 0)
      if (n) flags.push(0)
      for (const [i, char] of [...word].entries()) {
        chars.push(char)
        boxes.push(x + 5 * i, 12 * row, 5, 10)
        flags.push(HAS_BOX)
      }
    }
    chars.push('\n')
    boxes.push(0, 0, 0, 0)
    flags.push(0)
  }
  return { chars, boxes: new Float32Array(boxes), flags: new Uint8Array(flags) }
}

const PAGES: [what: string, isRead: boolean, lines: Parameters<typeof pageOf>[0]][] = [
  [
    'in front of',
    true,
    [
      [
        [0, '9'],
        [20, 'for'],
        [38, 'Ann']
      ],
      [
        [-5, '10'],
        [20, 'Lee'],
        [38, 'and']
      ]
    ]
  ],
  [
    'behind',
    true,
    [
      [
        [20, 'for'],
        [38, 'Ann'],
        [60, '5R']
      ],
      [
        [20, 'Lee'],
        [38, 'and'],
        [60, '6R']
      ]
    ]
  ],
  [
    'amounts at the end of',
    false,
    [
      [
        [20, 'for'],
        [38, 'Ann'],
        [60, '7']
      ],
      [
        [20, 'Lee'],
        [38, 'has'],
        [60, '4']
      ]
    ]
  ],
  [
    'the ends of phone numbers at the end of',
    false,
    [
      [
        [20, 'for'],
        [38, 'Ann'],
        [60, '1153']
      ],
      [
        [20, 'Lee'],
        [38, 'has'],
        [60, '1179']
      ]
    ]
  ]
]

for (const [what, isRead, lines] of PAGES)
  test(`a name ${isRead ? 'goes on' : "doesn't go on"} past numbers ${what} its lines`, () => {
    const texts = readingsOf(pageOf(lines), []).map(({ text }) => text)
    assert.equal(
      texts.some(text => /Ann\s+Lee/.test(text)),
      isRead
    )
  })

test('a word that a hyphen breaks goes on past the number of its next line', () => {
  const page = pageOf([
    [
      [0, '9'],
      [20, 'for'],
      [38, 'Zan-']
    ],
    [
      [-5, '10'],
      [20, 'zibar'],
      [48, 'and']
    ],
    [
      [-5, '11'],
      [20, 'others']
    ]
  ])
  // The engine tells such a hyphen by a flag, and no line break follows it.
  const at = page.chars.indexOf('-')
  const without = <Item>(items: Item[]) => items.filter((_, i) => i !== at + 1)
  const boxes = new Float32Array([...page.boxes].filter((_, i) => Math.floor(i / 4) !== at + 1))
  const flags = new Uint8Array(without([...page.flags]))
  const chars = without(page.chars).with(at, ' ')
  flags[at]! |= HYPHEN
  const texts = readingsOf({ chars, boxes, flags }, []).map(({ text }) => text)
  assert.ok(texts.some(text => text.includes('Zanzibar')))
})

/** A phone number that goes on in the next line, with the number of each line in front or behind. */
const numbered = (xOf: (line: number) => [x: number, word: string]) =>
  ['call them', 'all week', 'on 0161 496', '0123 or', 'write to', 'us soon'].map((line, i) => {
    const words = line.split(' ')
    const placed = words.map((word, n): [number, string] => [
      30 + 5 * words.slice(0, n).join(' ').length + (n ? 3 : 0),
      word
    ])
    return [...placed, xOf(i)].sort(([a], [b]) => a - b)
  })

test('a hyphen at a line’s end may have a place of its own', () => {
  const page = pageOf([[[20, 'confi-']], [[20, 'dential']]])
  page.chars[5] = '\ufffe'
  page.flags[5]! |= HYPHEN
  assert.ok(readingsOf(page, []).some(({ text }) => text.includes('confidential')))
})

const NUMBERED: [what: string, lines: Parameters<typeof pageOf>[0]][] = [
  ['in front of', numbered(i => [0, `${i + 7}`])],
  ['behind', numbered(i => [90, `${i + 21}`])]
]

for (const [what, lines] of NUMBERED)
  test(`a phone number doesn't take along the numbers ${what} its lines`, () => {
    const page = pageOf(lines)
    const readings = readingsOf(page, [], true)
    const matches = readings.map(({ text }) => personalDataIn(text, ['phone']))
    const found = matchedRanges(readings, matches, page.chars)
    assert.equal(
      found.map(([start, end]) => page.chars.slice(start, end).join('').trim()).join('|'),
      '0161 496|0123'
    )
  })
