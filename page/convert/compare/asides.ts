// Words beside the running text: headers, footers, and small print such as notes. When pages break elsewhere,
// these stand between other words of the same text, so they are compared by themselves.
import { groupBy } from '../../../common/group-by'
import { numeralsOf } from '../layout/numerals'
import { compareWords, type DocWord, type PageWord, type WordChange } from './word-diff'

/** A header or footer has no more lines than this. */
const MOST_LINES = 3
/** Smaller than this share of the usual size is small print. */
const SMALL = 0.93

interface EdgeLine {
  words: PageWord[]
  /** Its place and its text, also with each number as one that counts the pages. */
  forms: string[]
}

/** The lines at one end of a page, from its edge inwards. */
type Edge = EdgeLine[]

export function compareVersions(older: PageWord[], newer: PageWord[]): WordChange[] {
  const together = compareWords(older, newer)
  if (!hasMoves(together)) return together
  const asides = asidesOf(older, newer)
  const [body, beside] = [false, true].map(isAside => {
    const isOne = (word: PageWord) => asides.has(word) === isAside
    return compareWords(older.filter(isOne), newer.filter(isOne))
  })
  const places = new Map(
    [older, newer].flatMap(words => words.map((word, i) => [word, i] as const))
  )
  const apart = merged(body!, beside!, places)
  // The two versions may disagree which words those are.
  return wordCount(apart) <= wordCount(together) ? apart : together
}

/** Whether words went that came again elsewhere. */
function hasMoves(changes: WordChange[]): boolean {
  const gone = new Set(changes.flatMap(({ oldWords }) => oldWords.map(({ w }) => w)))
  return changes.some(({ newWords }) => newWords.some(({ w }) => gone.has(w)))
}

const wordCount = (changes: WordChange[]) =>
  changes.reduce((sum, { oldWords, newWords }) => sum + oldWords.length + newWords.length, 0)

/** In the order of the text; `places` has that of all words. */
function merged(
  some: WordChange[],
  others: WordChange[],
  places: Map<DocWord, number>
): WordChange[] {
  const comesFirst = (a: WordChange, b: WordChange) => {
    for (const side of ['newWords', 'oldWords'] as const) {
      const [one, other] = [a[side][0], b[side][0]]
      if (one && other) return places.get(one)! < places.get(other)!
    }
    return (a.newPage - b.newPage || a.newPlace.y - b.newPlace.y) < 0
  }
  const left = [...others]
  const all = some.flatMap(change => {
    const next = left.findIndex(other => !comesFirst(other, change))
    return [...left.splice(0, next < 0 ? left.length : next), change]
  })
  return [...all, ...left]
}

function asidesOf(older: PageWord[], newer: PageWord[]): Set<PageWord> {
  const asides = new Set<PageWord>()
  const edges = [older, newer].map(edgesOf)
  const shared = new Set(edges.flatMap(formsOnPages))
  for (const edge of edges.flat())
    for (const { words, forms } of edge) {
      if (!forms.some(form => shared.has(form))) break
      for (const word of words) asides.add(word)
    }
  for (const words of [older, newer]) {
    const sizes = Float32Array.from(words, ({ size }) => size).sort()
    const least = SMALL * (sizes[sizes.length >> 1] ?? 0)
    for (const word of words) if (word.size < least) asides.add(word)
  }
  return asides
}

function edgesOf(words: PageWord[]): Edge[] {
  return [...groupBy(words, ({ page }) => page).values()].flatMap(own => [
    edgeOf(own, 'top'),
    edgeOf(own.toReversed(), 'bottom')
  ])
}

function edgeOf(words: PageWord[], side: string): Edge {
  const lines: PageWord[][] = []
  for (const word of words) {
    const line = lines.at(-1)
    if (line && Math.abs(line[0]!.middle - word.middle) < word.size / 2) line.push(word)
    else if (lines.length === MOST_LINES) break
    else lines.push([word])
  }
  return lines.map(line => ({ words: line, forms: formsOf(line, side) }))
}

function formsOf(words: PageWord[], side: string): string[] {
  const [{ page, middle }] = words as [PageWord]
  const text = words.map(({ w }) => w).join(' ')
  const counting = numeralsOf(text).map(
    ({ from, to, value }) => `${text.slice(0, from)}#${value - page}${text.slice(to)}`
  )
  return [text, ...counting].map(form => `${side} ${Math.round(middle)} ${form}`)
}

/** What more than one page has. */
function formsOnPages(edges: Edge[]): string[] {
  const counts = groupBy(
    edges.flat().flatMap(({ forms }) => forms),
    form => form
  )
  return [...counts].filter(([, { length }]) => length > 1).map(([form]) => form)
}
