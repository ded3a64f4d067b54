// The letters of a text in the order in which they stand on the page, from left to right. PDFs keep text in
// this order, and readers turn the parts that are read from the right around again.

const RIGHT =
  /[\p{Script=Hebrew}\p{Script=Arabic}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}]/u
const LEFT = /\p{L}/u
const DIGIT = /\p{N}/u
/** Signs that belong to a number between two digits, and those that belong to it beside one, too. */
const IN_NUMBERS = /[.,:/+-]/
const BESIDE_NUMBERS = /[%$€£°#]/
const BRACKETS = '()[]{}<>«»‹›'

type Direction = 'left' | 'right' | 'number' | ''

export function inVisualOrder(text: string): string {
  if (!RIGHT.test(text)) return text
  const letters = Array.from(text)
  const { base, directions } = directionsOf(letters)
  // Even levels are read from the left, odd ones from the right.
  const levels = directions.map(direction =>
    direction === 'right' ? 1 : direction === 'left' && base === 'left' ? 0 : 2
  )
  const order = letters.map((_, i) => i)
  for (const level of [2, 1])
    for (let from = 0; from < order.length; from++) {
      let to = from
      while (to < order.length && levels[order[to]] >= level) to++
      order.splice(from, to - from, ...order.slice(from, to).reverse())
      from = to
    }
  return order.map(i => (levels[i] === 1 ? mirrored(letters[i]) : letters[i])).join('')
}

/** The direction of the whole text, and that of each letter. */
function directionsOf(letters: string[]): { base: Direction; directions: Direction[] } {
  let last: Direction = ''
  const directions = letters.map((letter): Direction => {
    if (DIGIT.test(letter)) return last === 'left' ? 'left' : 'number'
    const direction = RIGHT.test(letter) ? 'right' : LEFT.test(letter) ? 'left' : ''
    last = direction || last
    return direction
  })
  const base = directions.find(it => it === 'left' || it === 'right') ?? 'left'
  letters.forEach((letter, i) => {
    const digits = [i - 1, i + 1].filter(other => directions[other] === 'number').length
    if (digits && (BESIDE_NUMBERS.test(letter) || (digits === 2 && IN_NUMBERS.test(letter))))
      directions[i] = 'number'
  })
  /** How a letter counts for what has no direction of its own. */
  const side = (it: Direction) => (it === 'number' ? 'right' : it)
  const before = (i: number) => side(directions.slice(0, i).findLast(Boolean) ?? base)
  for (const [open, close] of bracketPairs(letters)) {
    const inside = directions
      .slice(open + 1, close)
      .map(side)
      .filter(Boolean)
    if (!inside.length) continue
    directions[open] = directions[close] =
      inside.includes(base) || before(open) === base ? base : inside[0]
  }
  const known = [...directions]
  known.forEach((direction, i) => {
    if (direction) return
    const after = side(known.slice(i).find(Boolean) ?? base)
    directions[i] = before(i) === after ? after : base
  })
  return { base, directions }
}

function bracketPairs(letters: string[]): [open: number, close: number][] {
  const pairs: [number, number][] = []
  const open: number[] = []
  letters.forEach((letter, i) => {
    const place = BRACKETS.indexOf(letter)
    if (place < 0) return
    if (place % 2 === 0) open.push(i)
    else if (open.length && letters[open[open.length - 1]] === BRACKETS[place - 1])
      pairs.push([open.pop()!, i])
  })
  return pairs.sort(([a], [b]) => a - b)
}

/** A bracket that opens to the other side. */
function mirrored(letter: string): string {
  const place = BRACKETS.indexOf(letter)
  return place < 0 ? letter : BRACKETS[place ^ 1]
}
