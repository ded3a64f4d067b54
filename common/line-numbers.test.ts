import assert from 'node:assert/strict'
import { test } from 'node:test'
import { HAS_BOX } from './text-flags'
import { readingsOf } from './text-readings'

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
