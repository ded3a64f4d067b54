// Finds typed words in recognized text where recognition was unsure: "Rhcanbaum" stands for "Rosenbaum". Letters that
// were read for sure must be the typed ones. Of the others some may differ, and more the less sure they were.
import { withLookAlikes } from '../../../common/recognized-text'

type Range = [start: number, end: number]

/** A word of a text, with Tesseract's confidence, 0 to 100. */
export interface UnsureRange {
  range: Range
  conf: number
}

/** Shorter words look like too many others. */
const FEWEST_LETTERS = 5

/** The share of the unsure letters that may differ. */
const mostOthers = (conf: number) => (conf < 25 ? 0.4 : conf < 50 ? 0.34 : 0.26)

/** How many times as many may where a word is only possibly the typed one, which then has so many letters. */
const [POSSIBLE, FEWEST_POSSIBLE] = [1.4, 6]
/** So many sure letters tell of the typed word, whatever was read for the others. */
const TELLING = 8

interface Letters {
  /** In lower case and without accents. */
  letters: string[]
  /** Where each stands in the text. */
  places: number[]
}

const IS_LETTER = /[\p{L}\p{N}]/u

function lettersOf(text: string): Letters {
  const letters: string[] = []
  const places: number[] = []
  for (const [i, char] of [...withLookAlikes(text)].entries()) {
    const plain = char.normalize('NFD')[0]!.toLowerCase()
    if (!IS_LETTER.test(plain)) continue
    letters.push(plain)
    places.push(i)
  }
  return { letters, places }
}

/** The cheapest way to read the typed letters up to some letter of the text. */
interface Way {
  cost: number
  /** The letter with which it begins. */
  start: number
}

const NONE: Way = { cost: Number.POSITIVE_INFINITY, start: 0 }
const longer = ({ cost, start }: Way, by: number): Way => ({ cost: cost + by, start })
const better = (a: Way, b: Way) => (b.cost < a.cost ? b : a)

interface NearWord {
  range: Range
  /** Else it is only possibly one of the typed words. */
  isLikely: boolean
}

/** Where a text may have these words. */
export function nearWords(text: string, unsure: UnsureRange[], typed: string[]): NearWord[] {
  const { letters, places } = lettersOf(text)
  const confs = places.map(
    place => unsure.find(({ range: [start, end] }) => start <= place && place < end)?.conf ?? null
  )
  if (confs.every(conf => conf === null)) return []
  // A name in an address isn't looked for by itself.
  const isStart = places.map(place => !/[\p{L}\p{N}][.@_-]?$/u.test(text.slice(0, place)))
  const isEnd = places.map(place => !/^[.@_-]?[\p{L}\p{N}]/u.test(text.slice(place + 1)))
  return typed.flatMap(words => {
    const wanted = [...words].filter(char => IS_LETTER.test(char))
    const folded = lettersOf(words).letters
    if (wanted.length < FEWEST_LETTERS || folded.length !== wanted.length) return []
    // No language's data knows the letters of all others. They are read as any, or as two: "Nufiez".
    const isForeign = wanted.map(char => char > '\x7f')
    const telling = isForeign.filter(is => !is).length
    let row: Way[] = letters.map((_, k) => ({ cost: 0, start: k + 1 }))
    let before: Way = { cost: 0, start: 0 }
    for (const [i, letter] of folded.entries()) {
      const next: Way[] = []
      for (const [k, other] of letters.entries()) {
        const isUnsure = confs[k] !== null
        const diagonal = k ? row[k - 1]! : before
        const isSame = letter === other || (isForeign[i] && isUnsure)
        const begins = i || isStart[k] ? diagonal : NONE
        let way = longer(begins, isSame ? 0 : isUnsure ? 1 : Number.POSITIVE_INFINITY)
        // A letter too many, or one that recognition has lost beside an unsure one.
        if (isUnsure && k) way = better(way, longer(next[k - 1]!, isForeign[i] ? 0.5 : 1))
        if (isUnsure || confs[k + 1] != null) way = better(way, longer(row[k]!, 1))
        next.push(way)
      }
      before = i ? longer(before, 1) : { cost: 1, start: 0 }
      row = next
    }
    const found: (Way & { end: number; isLikely: boolean })[] = []
    for (const [k, way] of row.entries()) {
      if (!isEnd[k] || way.cost === Number.POSITIVE_INFINITY) continue
      const own = confs.slice(way.start, k + 1)
      const some = own.filter(conf => conf !== null)
      const sure = own.length - some.length
      const most = mostOthers(Math.min(...some)) * (telling - sure)
      const isLikely = way.cost <= most
      const isPossible =
        telling >= FEWEST_POSSIBLE && (way.cost <= POSSIBLE * most || sure >= TELLING)
      if (!some.length || !(isLikely || isPossible)) continue
      const last = found.at(-1)
      const isSame = !!last && last.end > way.start
      if (isSame && way.cost >= last.cost) continue
      if (isSame) found.pop()
      found.push({ ...way, end: k + 1, isLikely })
    }
    return found.map(({ start, end, isLikely }): NearWord => {
      return { range: [places[start]!, places[end - 1]! + 1], isLikely }
    })
  })
}
