import assert from 'node:assert/strict'
import { test } from 'node:test'
import { personalDataIn } from './personal-data'
import { GENERATED, HAS_BOX, RAISED } from './text-flags'
import type { TextPart } from './text-parts'
import { jointsFor, matchedRanges, readingsOf } from './text-readings'
import { wordsPattern } from './words-pattern'

const READ: [what: string, text: string, words: string][] = [
  ['a hyphen', 'Konstantino-\npoulos', 'Konstantinopoulos'],
  ['a blank that stood for a soft hyphen', 'Konstantino ‐\npoulos', 'Konstantinopoulos'],
  ['a hyphen of its own', 'Smith‐\nJones', 'Smith-Jones'],
  ['a domain’s first letter', 'ada@mail.e\nxample.com', 'ada@mail.example.com'],
  [
    'a point in an address',
    'To: Ada <office.\n17@mail.example>',
    'To: Ada <office.17@mail.example>'
  ],
  ['a point behind a label', 'Contact: ada.\nlee@a.example', 'Contact: ada.lee@a.example'],
  ['a point in a name', 'Ada.\nLee@a.example or Ben', 'Ada.Lee@a.example or Ben'],
  ['the signs of a quoted mail', '> of Ada\n> Lee', 'of Ada\nLee'],
  ['a plus sign', 'to ada+\nnews@a.example', 'to ada+news@a.example'],
  ['a tilde', 'https://a.example/~\nlee', 'https://a.example/~lee']
]

for (const [what, text, words] of READ)
  test(`a word goes on past ${what} at a line’s end`, () => {
    const chars = Array.from(text)
    const boxes = new Float32Array(4 * chars.length)
    const readings = readingsOf({ chars, boxes, flags: new Uint8Array(chars.length) }, [])
    assert.ok(readings.some(reading => reading.text === words))
  })

const APART = ['Acme Inc.\nsales@a.example\nTel. 12', 'See https://a.example/\nand print it']

for (const text of APART)
  test(`no address goes on in "${text}"`, () => {
    const chars = Array.from(text)
    const boxes = new Float32Array(4 * chars.length)
    const readings = readingsOf({ chars, boxes, flags: new Uint8Array(chars.length) }, [])
    assert.ok(readings.every(reading => !reading.text || reading.text === text))
  })

test('two words with a hyphen of their own go on past two line ends', () => {
  const words = 'Wolfgang Smith-Jones'
  const chars = Array.from('with Wolf-\ngang Smith-\nJones')
  const boxes = new Float32Array(4 * chars.length)
  const page = { chars, boxes, flags: new Uint8Array(chars.length) }
  const pattern = wordsPattern(words, { matchCase: false, wholeWords: true })
  const readings = readingsOf(page, [], false, jointsFor([words]))
  assert.ok(readings.some(({ text }) => pattern.test(text)))
})

test('an address that is set wide, letter by letter, is whole, also with a ligature', () => {
  const chars = Array.from('to a . l e e @ s u ff o l k . e x a m p l e')
  const boxes = chars.flatMap((_, i) => [8 * i, 0, 5, 10])
  const flags = Uint8Array.from(chars, char => (char.trim() ? HAS_BOX : GENERATED))
  const readings = readingsOf({ chars, boxes: Float32Array.from(boxes), flags }, [])
  assert.ok(readings.some(({ text }) => text.endsWith(' a.lee@suffolk.example')))
})

test('the number of a footnote behind a full stop is no part of the postcode before it', () => {
  const chars = Array.from('Springfield, IL 62704.7')
  const last = chars.length - 1
  const boxes = chars.flatMap((_, i) => (i < last ? [5 * i, 10, 5, 10] : [5 * i, 8, 3, 6]))
  const flags = new Uint8Array(chars.length).fill(HAS_BOX)
  flags[last]! |= RAISED
  const readings = readingsOf({ chars, boxes: Float32Array.from(boxes), flags }, [], true)
  const found = readings.flatMap(({ text }) =>
    personalDataIn(text, ['zip']).map(range => text.slice(...range))
  )
  assert.deepEqual(found, ['62704'])
})

test('the number of a footnote is no part of the word before it, also behind a false line break', () => {
  const chars = [...'Ada Novak', '', '', ...'1 left']
  const boxes = chars.flatMap((char, i) => (char ? [5 * i, 10, 5, 10] : [0, 0, 0, 0]))
  const flags = Uint8Array.from(chars, char => (char ? HAS_BOX : GENERATED))
  flags[chars.indexOf('1')]! |= RAISED
  const readings = readingsOf({ chars, boxes: Float32Array.from(boxes), flags }, [])
  assert.ok(readings.some(({ text }) => text === 'Ada Novak¹ left'))
})

test('a blank that nobody typed is none between the letters of a stretched word', () => {
  const chars = Array.from('to d.gr unwald')
  const boxes: number[] = []
  let x = 0
  for (const [i, char] of chars.entries()) {
    const w = char.trim() ? 5 : i < 3 ? 4 : 0.3
    boxes.push(x, 0, w, 10)
    x += w + (i > 2 && chars[i + 1] !== ' ' ? 1.5 : 0)
  }
  const flags = Uint8Array.from(chars, char => HAS_BOX | (char.trim() ? 0 : GENERATED))
  const readings = readingsOf({ chars, boxes: Float32Array.from(boxes), flags }, [])
  assert.ok(readings.some(({ text }) => text.endsWith(' d.grunwald')))
})

/** Two columns, each letter 5 by 10 points, which the file has line by line. */
test('an address does not take along the end of a sentence in the other column', () => {
  const page = { chars: [] as string[], boxes: [] as number[] }
  const columns: TextPart['lines'][] = [[], []]
  const rows = [
    ['Write to', 'at noon.'],
    ['ada@mail.example', 'Today']
  ]
  for (const [row, cells] of rows.entries())
    for (const [column, text] of cells.entries()) {
      const place = { x: 100 * column, y: 12 * row, w: 5 * text.length, h: 10 }
      const start = page.chars.length
      columns[column]!.push({ ...place, ranges: [[start, start + text.length]] })
      page.chars.push(...text, column ? '\n' : ' ')
      for (let i = 0; i <= text.length; i++) page.boxes.push(place.x + 5 * i, place.y, 5, 10)
    }
  const parts = columns.map((lines, col) => {
    const cols = { band: 0, n: 2, col, left: 100 * col, right: 100 * col + 80 }
    return { x: 100 * col, y: 0, w: 80, h: 22, cols, lines }
  })
  const flags = new Uint8Array(page.chars.length).fill(HAS_BOX)
  const text = { ...page, boxes: Float32Array.from(page.boxes), flags }
  const found = readingsOf(text, parts, true).flatMap(({ text }) =>
    personalDataIn(text, ['email']).map(range => text.slice(...range))
  )
  assert.deepEqual([...new Set(found)], ['ada@mail.example'])
})

/** A column of a table whose rows can't be told, each letter 5 by 10 points. As on some scans, its text reads from below. */
function columnOf(lines: string[]) {
  const chars = Array.from(lines.toReversed().join('\n'))
  const boxes: number[] = []
  const parts: TextPart[] = []
  let start = 0
  for (const [row, line] of [...lines.entries()].reverse()) {
    const place = { x: 0, y: 12 * row, w: 5 * line.length, h: 10 }
    for (let i = 0; i <= line.length; i++) boxes.push(5 * i, place.y, 5, 10)
    const ranges: [number, number][] = [[start, start + line.length]]
    parts.unshift({ ...place, cell: { table: 0, row, column: 1 }, lines: [{ ...place, ranges }] })
    start += line.length + 1
  }
  const flags = Uint8Array.from(chars, char => (char.trim() ? HAS_BOX : 0))
  return { page: { chars, boxes: Float32Array.from(boxes), flags }, parts }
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
      const { page, parts } = columnOf([heading, ...lines])
      const readings = readingsOf(page, parts, true)
      const matches = readings.map(({ text }) => personalDataIn(text, ['phone']))
      const found = matchedRanges(readings, matches, page.chars)
      const digits = found
        .flatMap(range => page.chars.slice(...range))
        .filter(char => /\d/.test(char))
      const all = lines.join('').replace(/\D/g, '').length
      if (isFound) assert.equal(digits.length, all)
      else assert.notEqual(digits.length, all)
    })

test('a word that is wider than its text box goes on in the next line', () => {
  const { page, parts } = columnOf(['Featherstone', 'haugh left'])
  const lines = parts.flatMap(part => part.lines)
  const texts = readingsOf(page, [{ x: 0, y: 0, w: 60, h: 22, lines }]).map(({ text }) => text)
  assert.ok(texts.some(text => text.includes('Featherstonehaugh left')))
})

test('an address goes on behind what might be its end', () => {
  for (const lines of [
    ['jonathan.peter.me', 'yer@mail.example'],
    ['ada.lee@mail.co', 'lumbia.example']
  ]) {
    const { page, parts } = columnOf(lines)
    const cell = { table: 0, row: 0, column: 0 }
    const part = { x: 0, y: 0, w: 30, h: 22, cell, lines: parts.flatMap(part => part.lines) }
    const found = readingsOf(page, [part], true).flatMap(({ text }) =>
      personalDataIn(text, ['email']).map(range => text.slice(...range))
    )
    assert.ok(found.includes(lines.join('')), found.join())
  }
})

test('no word goes on behind a whole address', () => {
  for (const address of ['ada.lee@mail.example', 'www.a.example/lee.html']) {
    const { page, parts } = columnOf([address, 'for all'])
    const lines = parts.flatMap(part => part.lines)
    const texts = readingsOf(page, [{ x: 0, y: 0, w: 100, h: 22, lines }]).map(({ text }) => text)
    assert.ok(!texts.some(text => text.includes(`${address}for`)))
  }
})

test('what is too long for its cell goes on in its next line, and no other cell does', () => {
  const { page, parts } = columnOf(['Schwarzenb', 'erger', 'Ada Lee', 'Montgomery'])
  const [first, second, ...others] = parts as [TextPart, TextPart, TextPart, TextPart]
  const cells = [{ ...first, lines: [...first.lines, ...second.lines] }, ...others]
  const texts = readingsOf(page, cells).map(({ text }) => text)
  assert.ok(texts.some(text => text.includes('Schwarzenberger')))
  assert.ok(!texts.some(text => text.includes('LeeMontgomery')))
})
