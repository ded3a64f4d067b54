// Rows of tables that the end of a page divides: a spreadsheet has each of them once, where it begins.
import { groupBy } from '../group-by'
import { bottomOf } from '../rects'
import { isBrokenIn, isDivided, textOfWords } from './lines'
import type { PageSource, Phrase, Word } from './source-types'

const tagOf = ({ words }: Phrase) => words[0]?.tag

/** The pages, of which the rest of a row stands on the one above. Only tags tell it from a row of its own. */
export function withWholeRows(sources: PageSource[]): PageSource[] {
  const pages = [...sources]
  for (let i = 1; i < pages.length; i++) {
    const [above, below] = [pages[i - 1]!, pages[i]!]
    const inTables = above.phrases.filter(phrase => tagOf(phrase)?.row !== undefined)
    if (!inTables.length) continue
    const lowest = inTables.reduce((a, b) => (bottomOf(b) > bottomOf(a) ? b : a))
    const { row, isHead } = tagOf(lowest)!
    // The columns' names stand on each page anew.
    const rest = isHead ? [] : below.phrases.filter(phrase => tagOf(phrase)?.row === row)
    if (!rest.length) continue
    const phrases = [...above.phrases]
    for (const [cell, own] of groupBy(rest, phrase => tagOf(phrase)!.cell)) {
      const at = phrases.findLastIndex(phrase => tagOf(phrase)?.cell === cell)
      if (at < 0) phrases.push(...own.map(phrase => atLevel(phrase, lowest)))
      else phrases[at] = own.reduce(joined, phrases[at]!)
    }
    pages[i - 1] = { ...above, phrases }
    pages[i] = { ...below, phrases: below.phrases.filter(phrase => !rest.includes(phrase)) }
  }
  return pages
}

/** The phrase with the words of the next one, as if the line went on. */
function joined(phrase: Phrase, next: Phrase): Phrase {
  const last = phrase.words.at(-1)!
  const [first, ...others] = next.words as [Word, ...Word[]]
  const isOneWord = isDivided(last, first)
  const end = isOneWord ? { ...last, text: last.text.slice(0, -1) } : last
  const spaced = !isOneWord && !isBrokenIn(textOfWords(phrase.words), first.text)
  return { ...phrase, words: [...phrase.words.slice(0, -1), end, { ...first, spaced }, ...others] }
}

function atLevel(phrase: Phrase, { base }: Phrase): Phrase {
  const by = base - phrase.base
  const words = phrase.words.map(word => ({ ...word, base: word.base + by }))
  return { ...phrase, y: phrase.y + by, base, words }
}
