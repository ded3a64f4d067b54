// Paragraphs that the file itself names. Some programs tag each line as one, or half a page, so only those count that
// agree with what the page shows.
import { groupBy } from '../group-by'
import { endsSentence, isMidSentence } from '../text-lines'
import { withWords } from './jumps'
import { blocksOf, hasParagraphTags } from './line-flow'
import { linesOf } from './lines'
import type { TextLine } from './model'
import type { Phrase, Word } from './source-types'

export const isTagged = ({ words }: Phrase) => words.every(({ tag }) => tag)

/** The lines of each paragraph that the tags name, and the phrases that they tell nothing of. */
export function taggedParagraphs(phrases: Phrase[]): { paragraphs: TextLine[][]; rest: Phrase[] } {
  const tagged = phrases.filter(isTagged)
  const paragraphOf = paragraphsIn(tagged)
  const pieces = tagged.flatMap(phrase => byParagraph(phrase, paragraphOf))
  const named = Array.from(
    groupBy(pieces, ({ words }) => paragraphOf(words[0]!)).values(),
    linesByColumn
  )
  if (!hasParagraphTags(named.flat())) return { paragraphs: [], rest: phrases }
  return {
    paragraphs: named.flatMap(atGaps),
    rest: tagged.length < phrases.length ? phrases.filter(one => !isTagged(one)) : []
  }
}

/** A paragraph that goes on at the top of the next column has lines of both on one level. */
function linesByColumn(phrases: Phrase[]): TextLine[] {
  const columns: Phrase[][] = []
  let last: Phrase | undefined
  for (const phrase of phrases.toSorted((a, b) => a.words[0]!.order - b.words[0]!.order)) {
    const isAbove = !last || phrase.base < last.base - last.size
    if (isAbove) columns.push([phrase])
    else columns.at(-1)!.push(phrase)
    last = phrase
  }
  return columns.flatMap(linesOf)
}

/** The headings and paragraphs that one tag may hold stand further apart than lines do. */
function atGaps(lines: TextLine[]): TextLine[][] {
  const parts: TextLine[][] = []
  for (const block of blocksOf(lines)) {
    const above = parts.at(-1)
    if (above && goesOn(above.at(-1)!, block[0]!)) above.push(...block)
    else parts.push([...block])
  }
  return parts
}

/** Letters without capitals don't show where a sentence begins. */
const goesOn = ({ text }: TextLine, next: TextLine): boolean =>
  isMidSentence(text, next.text) || (/^\p{Lo}/u.test(next.text) && !endsSentence(text))

/** The cells of a table that its file doesn't name as one may stand as close as words. */
function byParagraph(phrase: Phrase, paragraphOf: (word: Word) => number): Phrase[] {
  const paragraphs = groupBy(phrase.words, paragraphOf)
  if (paragraphs.size < 2 || phrase.angle) return [phrase]
  return Array.from(paragraphs.values(), words => withWords(phrase, words))
}

/** The paragraph that a tagged word is a piece of. The label of a list item belongs to the text beside it. */
function paragraphsIn(phrases: Phrase[]): (word: Word) => number {
  const bodies = new Map<number, number>()
  for (const { tag } of phrases.flatMap(({ words }) => words))
    if (tag?.item !== undefined && tag.type !== 'Lbl' && !bodies.has(tag.item))
      bodies.set(tag.item, tag.block)
  return ({ tag }) => {
    const { type, item, block } = tag!
    return (type === 'Lbl' && item !== undefined && bodies.get(item)) || block
  }
}
