// The letters of a text in the order in which they stand on the page, from left to right. PDFs keep text in
// this order, and readers turn the parts that are read from the right around again.

const RIGHT =
  /[\p{Script=Hebrew}\p{Script=Arabic}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}]/u
const LEFT = /[\p{L}\p{N}]/u
const BRACKETS = '()[]{}<>«»‹›'

export function inDisplayOrder(text: string): string {
  if (!RIGHT.test(text)) return text
  const letters = Array.from(text)
  const directions = letters.map(letter =>
    RIGHT.test(letter) ? 'r' : LEFT.test(letter) ? 'l' : ''
  )
  const base = directions.find(direction => direction)
  // What lies between two parts of one direction belongs to them, all else to the line.
  const parts: { direction?: string; letters: string[] }[] = []
  letters.forEach((letter, i) => {
    const after = directions.slice(i).find(direction => direction)
    const before = parts[parts.length - 1]
    const direction = directions[i] || (before?.direction === after ? after : base)
    if (before?.direction === direction) before?.letters.push(letter)
    else parts.push({ direction, letters: [letter] })
  })
  if (base === 'r') parts.reverse()
  return parts
    .flatMap(({ direction, letters }) =>
      direction === 'r' ? letters.toReversed().map(mirrored) : letters
    )
    .join('')
}

/** A bracket that opens to the other side. */
function mirrored(letter: string): string {
  const place = BRACKETS.indexOf(letter)
  return place < 0 ? letter : BRACKETS[place ^ 1]
}
