// Words beside the running text: headers, footers, and small print such as notes. When pages break elsewhere,
// these stand between other words of the same text, so they are compared by themselves.
import { groupBy } from '../../../common/group-by'
import { numeralsOf } from '../layout/numerals'
import type { PageWord } from './word-diff'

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

export function markAsides(older: PageWord[], newer: PageWord[]): void {
  const edges = [older, newer].map(edgesOf)
  const forms = new Set(edges.flatMap(formsOnPages))
  for (const edge of edges.flat())
    for (const { words, forms: own } of edge) {
      if (!own.some(form => forms.has(form))) break
      for (const word of words) word.isAside = true
    }
  for (const words of [older, newer]) {
    const sizes = Float32Array.from(words, ({ size }) => size).sort()
    const least = SMALL * (sizes[sizes.length >> 1] ?? 0)
    for (const word of words) if (word.size < least) word.isAside = true
  }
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
