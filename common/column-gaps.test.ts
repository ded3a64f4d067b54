/*
 * Lays out lines of unit-square characters with chosen blank widths, runs partsColumns on every
 * character and prints a bar for each blank that parts columns. A prose line beside the groups of
 * figures sets what is usual on the page.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { partsColumns } from './column-gaps'
import { HAS_BOX } from './text-flags'

/** Lines of characters that are as wide as high, with blanks of these widths in heights. */
function textOf(lines: [words: string, gaps: number[]][]) {
  const chars: string[] = []
  const boxes: number[] = []
  for (const [row, [words, gaps]] of lines.entries()) {
    let [x, blank] = [0, 0]
    for (const char of `${words}\n`) {
      // Widths start over with each line and repeat when it has more blanks than widths.
      const w = char === ' ' ? gaps[blank++ % gaps.length]! : 1
      chars.push(char)
      boxes.push(x, 3 * row, w, 1)
      x += w
    }
  }
  const flags = Uint8Array.from(chars, char => (char === '\n' ? 0 : HAS_BOX))
  return { chars, boxes: Float32Array.from(boxes), flags }
}

const columnsOf = (lines: [string, number[]][]) => {
  const text = textOf(lines)
  return text.chars.map((char, i) => (partsColumns(text, i) ? '|' : char)).join('')
}

/**
 * Its eleven blanks exceed the ten that columnGap needs before it heeds their median.
 */
const PROSE = 'We will pay it into your account and send you a letter'

test('the groups of an account number stand apart on a scan whose blanks are all wide', () => {
  // The median of the blanks under 0.9 is 0.8, so columns begin at 1.5 × 0.8 = 1.2, and even the
  // blank of 1 stays.
  const lines: [string, number[]][] = [
    [PROSE, [0.7, 0.85, 0.8]],
    ['GB29 NWBK 6016 1331 9268 19', [0.91, 1, 0.87]]
  ]
  assert.equal(columnsOf(lines), `${PROSE}\nGB29 NWBK 6016 1331 9268 19\n`)
})

test('in other texts, blanks as wide as that part columns', () => {
  // Here 1.5 × 0.3 = 0.45 is below the floor of 0.9, which 0.91 just passes.
  const lines: [string, number[]][] = [
    [PROSE, [0.3]],
    ['12 500 6000 7', [0.91, 1, 2]]
  ]
  assert.equal(columnsOf(lines), `${PROSE}\n12|500|6000|7\n`)
})
