// Tables of contents and indexes: lines that name something and its pages. Many have no dots between the two, and then
// only the numbers tell, which rise from entry to entry.
import { leaderOf } from '../leaders'
import { isMarker } from '../list-markers'
import { bottomOf, rightOf } from '../rects'
import { textOfWords, wordsAcross } from './lines'
import type { TextLine } from './model'
import type { Word } from './source-types'

interface Entry {
  line: TextLine
  x: number
  page: number
  /** Where the page stands. */
  word: Word
  /** It begins with the number of a section, or has dots. */
  isMarked: boolean
}

/** So many entries with rising pages are no chance. */
const LEAST_ENTRIES = 4
/** So few of them have a page before that of the entry above, as a new part of a book may. */
const MOST_FALLS = 0.1
/** In ems: so far an entry may be indented, and so far below another it may stand. */
const [DEEPEST, FARTHEST] = [8, 6]
/** Dots lead to one page number or price, and to several figures in accounts. */
const leadsToOne = ({ text }: TextLine) =>
  /[\p{L}\d]/u.test(leaderOf(text)?.target ?? '') && !/\d {4}\S*\d$/.test(text)

/** The words right behind dots that lead to them. */
export function behindDots(line: TextLine): Word[] {
  if (!/[.·…] ?[.·…]/.test(line.text)) return []
  let dots = 0
  return wordsAcross(line).filter(({ text }) => {
    const isDots = /^[.·…]+$/.test(text)
    // Three are an ellipsis, unless a page follows them.
    const isLedTo = !isDots && (dots > 4 || (dots > 2 && /^\d/.test(text)))
    dots = isDots ? dots + text.length : 0
    return isLedTo
  })
}

/** The entries that stand beside each other on a line; none where it has anything else. */
function entriesOf(line: TextLine): Entry[] {
  const entries: Entry[] = []
  if (!/\d$/.test(line.text)) return entries
  let [text, x] = ['', 0]
  for (const phrase of line.phrases.toSorted((a, b) => a.x - b.x)) {
    const piece = textOfWords(phrase.words)
    if (!text) x = phrase.x
    text = text ? `${text} ${piece}` : piece
    // The ends of "602 111 222" and "1,213.03" are none.
    const [, page] = /(?<!\d \d{3})(?!(?<=\d)\.\d\d$)[\s.·…](\d{1,4})$/.exec(text) ?? []
    if (!page || !/\p{L}/u.test(text)) continue
    const isMarked = isMarker(text.split(' ', 1)[0]) || /^(\d|.*[.·…] ?[.·…])/.test(text)
    entries.push({ line, x, page: Number(page), word: phrase.words.at(-1)!, isMarked })
    text = ''
  }
  return text ? [] : entries
}

export type Contents = Map<TextLine, Word[]>

/** The lines that are entries of a table of contents, each with the words that are their pages. */
export function contentsAmong(lines: TextLine[]): Contents {
  const contents: Contents = new Map(lines.filter(leadsToOne).map(line => [line, behindDots(line)]))
  const runs: Entry[][] = []
  for (const entry of lines.flatMap(entriesOf)) {
    const { line, x } = entry
    const run = runs.find(entries => {
      const last = entries.at(-1)!.line
      const isBelow = line.y > last.y && line.y - bottomOf(last) < FARTHEST * line.size
      return isBelow && Math.abs(x - entries[0].x) < DEEPEST * line.size
    })
    if (run) run.push(entry)
    else runs.push([entry])
  }
  for (const run of runs) {
    const marked = run.filter(({ isMarked }) => isMarked)
    // Some rows of any table have rising figures.
    const falls = run.slice(1).filter(({ page }, i) => page < run[i].page).length
    const isRising =
      run.length >= LEAST_ENTRIES &&
      falls <= MOST_FALLS * run.length &&
      run.at(-1)!.page > run[0].page
    if (!isRising || 2 * marked.length <= run.length) continue
    for (const { line, word } of run) {
      const pages = contents.get(line) ?? []
      if (!pages.includes(word)) contents.set(line, [...pages, word])
    }
  }
  return contents
}

export type Span = [from: number, to: number]

/** Lists of entries beside each other, between these heights, and the gutters between them. */
export interface Lists {
  top: number
  bottom: number
  gutters: Span[]
}

/** So many entries end before a gutter. */
const LEAST_ENDS = 3
/** In points. */
const NARROWEST = 3
/** In ems: what goes on with a list above its first two entries that are level, or below the last ones. */
const NEAR = 1.8

/** What lies between the pages of an entry and the next one on its line. */
function gapsIn(line: TextLine, pages: Word[]): Span[] {
  const words = wordsAcross(line)
  return pages.flatMap((page): Span[] => {
    if (!/^\d/.test(page.text)) return []
    let at = words.indexOf(page)
    while (/,$/.test(words[at].text) && /^\d/.test(words[at + 1]?.text ?? '')) at++
    const next = words[at + 1]
    return next ? [[rightOf(words[at]), next.x]] : []
  })
}

const shared = (a: Span, b: Span): Span => [Math.max(a[0], b[0]), Math.min(a[1], b[1])]

/** Whether there is room for a gutter behind a number that isn't the line's own. */
const mayEndWithin = (line: TextLine) =>
  wordsAcross(line).some(
    (word, i, words) =>
      i > 1 && word.x - rightOf(words[i - 1]) > NARROWEST && /^\d/.test(words[i - 1].text)
  )

/** From top to bottom. */
export function listsAmong(lines: TextLine[]): Lists[] {
  if (lines.filter(mayEndWithin).length < LEAST_ENDS) return []
  const contents = contentsAmong(lines)
  const runs: { gutter: Span; entries: TextLine[] }[] = []
  for (const line of lines)
    for (const gap of gapsIn(line, contents.get(line) ?? behindDots(line))) {
      const run = runs.find(({ gutter, entries }) => {
        const common = shared(gutter, gap)
        const last = entries.at(-1)!
        // Text that runs across ends a list.
        const between = lines.slice(lines.indexOf(last) + 1, lines.indexOf(line))
        return (
          common[1] - common[0] > NARROWEST &&
          line.y - bottomOf(last) < 2 * FARTHEST * line.size &&
          between.every(other => isFree(other, middleOf(common)))
        )
      })
      if (run) {
        run.gutter = shared(run.gutter, gap)
        run.entries.push(line)
      } else runs.push({ gutter: gap, entries: [line] })
    }
  const lists: Lists[] = []
  for (const { gutter, entries } of runs) {
    if (entries.length < LEAST_ENDS) continue
    const [top, bottom] = [entries[0].y, bottomOf(entries.at(-1)!)]
    const last = lists.at(-1)
    if (last && top < last.bottom) {
      last.gutters.push(gutter)
      last.bottom = Math.max(last.bottom, bottom)
    } else lists.push({ top, bottom, gutters: [gutter] })
  }
  return lists.map(list => withEnds(list, lines, contents))
}

/** With the lines above and below that go on with one of the lists alone. */
function withEnds({ top, bottom, gutters }: Lists, lines: TextLine[], contents: Contents): Lists {
  const goesOn = (line: TextLine, room: number) =>
    room < (contents.has(line) ? FARTHEST : NEAR) * line.size &&
    gutters.every(gutter => isFree(line, middleOf(gutter)))
  for (const line of lines.toReversed())
    if (line.y < top && goesOn(line, top - line.y)) top = line.y
  for (const line of lines)
    if (bottomOf(line) > bottom && goesOn(line, bottomOf(line) - bottom)) bottom = bottomOf(line)
  return { top, bottom, gutters }
}

export const middleOf = ([from, to]: Span): number => (from + to) / 2

/** In ems: text that runs across has no wider gap there. */
const WIDEST_SPACE = 0.5

function isFree(line: TextLine, at: number): boolean {
  const words = wordsAcross(line)
  const next = words.findIndex(word => rightOf(word) > at)
  if (next < 0) return true
  const room = next ? words[next].x - rightOf(words[next - 1]) : Number.POSITIVE_INFINITY
  return words[next].x > at && room > WIDEST_SPACE * line.size
}
