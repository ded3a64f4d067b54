// Tells quickly whether a page may have a typed word in parts: a line of a narrow table cell that is full goes on in
// the next one, a paragraph begins with a large letter, or a heading is set wide, letter by letter.

import { withLookAlikes } from '../../common/recognized-text'
import { withoutLookAlikes } from '../../common/words-pattern'

/** Shorter words fit into every cell. */
const SHORTEST_IN_CELL = 6
/** Shorter ones aren't told from single letters. */
const SHORTEST_SET_APART = 4
const FEWEST_LETTERS = 2
/** Of a word in three lines: its letters, and those of its first and last part. */
const [SHORTEST_IN_THREE, LEAST_OF_THREE] = [16, 5]

/** Tells whether a text may have them so. */
export function partedWords(typed: string): (text: string) => boolean {
  const words = withoutLookAlikes(typed).trim().toLowerCase().split(/\s+/)
  // At a line's end, a hyphen may read as a blank.
  const letters = [...words.join('')].map(letter =>
    letter === '-' ? '[-\\s]' : letter.replace(/[\\^$.*+?()[\]{}|]/, '\\$&')
  )
  if (letters.length < FEWEST_LETTERS) return () => false
  const [first, ...others] = letters
  const isLong = letters.length >= SHORTEST_SET_APART
  const way = isLong ? letters.join('\\s*') : `${first}\\s*[\\r\\n]\\s*${others.join('')}`
  const pattern = new RegExp(way, 'giu')
  const whole = words.join(' ')
  const isParted = (found: string) => found.toLowerCase().replace(/\s+/g, ' ') !== whole
  /** Where other columns or notes stand between them: the beginnings of long words, each with its end. */
  const halves = words
    .filter(word => word.length >= SHORTEST_IN_CELL)
    .flatMap(word =>
      Array.from({ length: word.length - 3 }, (_, i) => {
        const start = word.slice(0, i + 2)
        return { starts: [`${start} `, `${start}- `], end: ` ${word.slice(i + 2)}` }
      })
    )
  /** Longer ones may take three lines. */
  const longest = words.filter(word => word.length >= SHORTEST_IN_THREE)
  const isInThree = (plain: string) =>
    longest.some(word => {
      const sizes = Array.from(
        { length: word.length - 2 * LEAST_OF_THREE },
        (_, i) => i + LEAST_OF_THREE
      )
      return (
        sizes.some(size => plain.includes(`${word.slice(0, size)} `)) &&
        sizes.some(size => plain.includes(` ${word.slice(-size)}`))
      )
    })
  /** Between the words of a phrase may stand a line's number, or another column. */
  const isSpread = (plain: string) => {
    const count = (part: string) => plain.split(part).length
    return words.length > 1 && count(whole) < Math.min(...words.map(count))
  }
  return read => {
    // U+FFFE stands for a hyphen that the engine has found at a line's end.
    const text = withoutLookAlikes(read.replaceAll('\ufffe', '- '))
    if (Array.from(text.matchAll(pattern)).some(([found]) => isParted(found))) return true
    if (!halves.length && words.length < 2) return false
    const plain = ` ${text.toLowerCase().replace(/\s+/g, ' ')} `
    if (isSpread(plain)) return true
    return (
      halves.some(
        ({ starts, end }) => plain.includes(end) && starts.some(start => plain.includes(start))
      ) || isInThree(plain)
    )
  }
}

/** The same for several lines of words. Of a recognized text, some letters may be misread. */
export function partedLines(lines: string[]): (text: string, isRecognized: boolean) => boolean {
  const parted = lines.map(partedWords)
  const misread = lines.map(line => partedWords(withLookAlikes(line)))
  return (text, isRecognized) =>
    parted.some(isParted => isParted(text)) ||
    (isRecognized && misread.some(isParted => isParted(withLookAlikes(text))))
}
