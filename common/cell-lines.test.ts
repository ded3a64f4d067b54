/*
 * Checks that phone numbers broken over the lines of a narrow column are found by their heading. A
 * made-up page of characters, boxes and flags goes through the readings and the search for
 * personal data, and the matches are mapped back to the page's characters, where their digits are
 * counted.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { personalDataIn } from './personal-data'
import { GENERATED, HAS_BOX } from './text-flags'
import { matchedRanges, readingsOf } from './text-readings'

/** A page's text from words at these places, each letter 5 by 10 points. Words of one line follow each other. */
function pageOf(words: [text: string, x: number, y: number][]) {
  const chars: string[] = []
  const boxes: number[] = []
  for (const [text, x, y] of words) {
    for (const [i, char] of [...text].entries()) {
      chars.push(char)
      // A blank has no box but still takes its 5 points, as `i` counts it.
      boxes.push(...(char === ' ' ? [0, 0, 0, 0] : [x + 5 * i, y, 5, 10]))
    }
    chars.push('\n')
    boxes.push(0, 0, 0, 0)
  }
  // Blanks within words count as typed, line breaks as generated.
  const flags = Uint8Array.from(chars, char =>
    char.trim() ? HAS_BOX : char === ' ' ? 0 : GENERATED
  )
  return { chars, boxes: Float32Array.from(boxes), flags }
}

const COLUMNS: Record<string, string[]> = {
  'in three lines, row after row without a gap': ['0161', '496', '0774', '(01572)', '496 839'],
  'in the middle of a group': ['(0157', '2) 496', '959', '+44 20', '7946', '0392']
}

for (const [how, lines] of Object.entries(COLUMNS))
  for (const [heading, isFound] of [
    ['Phone', true],
    ['Parts', false]
  ] as const)
    test(`under "${heading}", figures broken ${how} are ${isFound ? '' : 'no '}phone numbers`, () => {
      const page = pageOf([
        ['Name', 20, 20],
        ...lines.map((_, i): [string, number, number] => [`Ada ${i}`.slice(0, 3), 20, 36 + 12 * i]),
        [heading, 100, 20],
        // As a scan's text often has them: between the other cells' lines, and from below.
        ...lines.map((text, i): [string, number, number] => [text, 100, 36 + 12 * i]).reverse()
      ])
      const readings = readingsOf(page, [], true)
      const matches = readings.map(({ text }) => personalDataIn(text, ['phone']))
      // Ranges in the page's own text, so digits can be compared whatever the readings look like.
      const found = matchedRanges(readings, matches, page.chars)
      const digits = found
        .flatMap(range => page.chars.slice(...range))
        .filter(char => /\d/.test(char))
      const all = lines.join('').replace(/\D/g, '').length
      // The first column has 22 digits, two numbers of 11. Under "Parts" it is enough that not all
      // are found.
      if (isFound) assert.equal(digits.length, all)
      else assert.notEqual(digits.length, all)
    })
