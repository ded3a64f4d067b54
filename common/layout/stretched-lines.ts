// The lines of justified text, whose spaces may be as wide as those between the cells of a table.
import { cached } from '../cached'
import { isMarker } from '../list-markers'
import { rightOf } from '../rects'
import { endsSentence, hasSentence } from '../text-lines'
import { phrasesByLine, textOfWords, wordsAcross } from './lines'
import type { Phrase, Word } from './source-types'

/** In points: the lines of a column begin and end together. */
const SAME_PLACE = 1.5
/** In ems: no cell ends at a narrower space, and no first line is indented so far. */
const [LEAST_STRETCH, MOST_INDENT] = [0.4, 3]
/** In ems: by how much the spaces of a line differ, and by how much two that a program made alike. */
const [EVEN, SAME] = [0.06, 0.005]

/**
 * Notes which spaces stretch a line, also within the column of a table. They are all alike, and the text above or below
 * shows where the line begins.
 */
export function noteStretched(phrases: Phrase[]): void {
  const rows = phrasesByLine(phrases.filter(({ angle }) => !angle))
  const lines = rows.map(row => wordsAcross({ phrases: row }))
  const isWide = ({ x, look }: Word, i: number, words: Word[]) =>
    i > 0 && x - rightOf(words[i - 1]) > LEAST_STRETCH * look.size
  const wide = [...rows.keys()].filter(i => lines[i].some(isWide))
  const texts = phrases.filter(({ words }) => words.length > 2)
  const endsNear = cached((place: number) =>
    texts.filter(text => text.words.some(({ x }) => Math.abs(x - place) < SAME_PLACE)).map(rightOf)
  )
  const evenFrom = cached((words: Word[]) =>
    cached((from: number) => evenWords(words.slice(from), true))
  )
  // A line shows where the next one begins, whichever of them does first. What stands beside a text may prove to be its own.
  const open = new Set(wide)
  for (const i of [...wide, ...wide.toReversed()]) {
    if (!open.delete(i)) continue
    const words = lines[i]
    const { size, base } = rows[i][0]
    for (const step of [-1, 1])
      for (let k = i + step; rows[k] && Math.abs(rows[k][0].base - base) < 2 * size; k += step)
        for (const text of rows[k]) {
          if (words.slice(1).every(({ isStretched }) => isStretched)) break
          const stretched = stretchedLike(words, text, step > 0, endsNear, evenFrom(words))
          const isBeside = (phrase: Phrase) =>
            phrase !== text &&
            !phrase.words[0].isStretched &&
            rightOf(phrase) > stretched[0].x &&
            phrase.x < rightOf(stretched.at(-1)!)
          const isShared = stretched.length > 1 && rows[k].some(isBeside)
          if (isShared) open.add(i)
          if (isShared || stretched.length < 2) continue
          // What stands behind a marker begins there. "H." is an initial.
          const [{ text: first }] = stretched
          const start = isMarker(first) && !/^\p{Lu}\.$/u.test(first) ? 2 : 1
          for (const word of stretched.slice(start)) word.isStretched = true
        }
  }
}

/** Those of a line's words that are a stretched text, which goes on with this one, or ends where others below each other do. */
function stretchedLike(
  words: Word[],
  text: Phrase,
  isBelow: boolean,
  endsNear: (place: number) => number[],
  evenFrom: (from: number) => Word[]
): Word[] {
  const isLevel = ({ x }: Word) => Math.abs(x - text.x) < SAME_PLACE
  const isIndented = ({ x }: Word, i: number) =>
    Math.abs(x - text.x) < MOST_INDENT * text.size &&
    (!i || x - rightOf(words[i - 1]) > MOST_INDENT * text.size)
  const level = words.findIndex(isLevel)
  const from = level < 0 ? words.findIndex(isIndented) : level
  if (from < 0) return []
  const even = evenFrom(from)
  if (even.length < 2) return []
  // A broken word ends its line.
  const broken = even.findIndex(({ text }) => /\p{L}-$/u.test(text))
  if (isBelow && broken > 0 && /^\p{Ll}/u.test(text.words[0].text)) return even.slice(0, broken + 1)
  const ends = endsNear(Math.round(text.x))
  const isAtEnd = (word: Word) => (end: number) => Math.abs(end - rightOf(word)) < SAME_PLACE
  const isEnd = (word: Word) => isAtEnd(word)(rightOf(text)) || ends.some(isAtEnd(word))
  const last = even.findLastIndex(isEnd)
  // Two words show no even spaces, so that several lines must end there.
  if (last === 1 && [rightOf(text), ...ends].filter(isAtEnd(even[1])).length < 2) return []
  const whole = even.slice(0, last + 1)
  const [line, other] = [even, text.words].map(textOfWords)
  const isInText = isBelow ? isOpen(line, other) : isOpen(other, line)
  const stretched = last > 0 || !isInText ? whole : evenWords(even)
  return (isInText && stretched.length > 3) || isProse(stretched) ? stretched : []
}

/** Whether the punctuation between two lines shows one text, as no cells have it. */
const isOpen = (text: string, next: string) =>
  /[,;]$/.test(text) || (/^[(\p{Ll}]/u.test(next) && !endsSentence(text))

/** The words whose spaces are as wide as the first one, if there are more. The one behind a marker may be any. */
function evenWords(words: Word[], isLoose = false): Word[] {
  let [first, count, end] = [0, 0, 0]
  for (const [i, { x, spaced, look }] of words.entries()) {
    const last = words[i - 1]
    const gap = last && spaced ? x - rightOf(last) : 0
    // Some programs stretch the space behind a comma or a sentence more.
    const isFree = !gap || (i === 1 && isMarker(last.text)) || /[^.][.,;:!?]$/.test(last.text)
    if (!isFree) first ||= gap
    const off = isFree ? 0 : Math.abs(gap - first) / look.size
    const isScan = look.invisible === true
    if (off > (isScan ? first / look.size / 2 : EVEN) || (first && gap > 3 * first)) break
    if (isLoose || isScan || off < SAME) end = i + 1
    if (!isFree) count++
  }
  const isWide = !first || first > LEAST_STRETCH * words[0].look.size
  return isWide && (isLoose || count > 1) ? words.slice(0, end) : []
}

/** A table's rows have figures, and so has a sentence with an account number. */
const isProse = (words: Word[]) =>
  words.filter(({ text }) => /\p{L}/u.test(text)).length > 0.8 * words.length ||
  hasSentence(textOfWords(words))
