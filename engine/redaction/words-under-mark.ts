// Which letters of a line on a picture belong to the words under a mark. A mark by hand ends somewhere near a word's end;
// one that was laid over a text layer tells which of the word's characters it has, and these are counted in the ink.
import type { Rect } from '../types'
import { type CutWord, cutsOf, type Span } from './letter-count'
import { divide, type Letter, type LetterMap } from './letter-map'

/** What is known of the area's words. */
export interface MarkedWords {
  /** Whether they surely run from left to right in the picture. */
  isLevel: boolean
  /** Whether a word goes on, unmarked, before the area and behind it. */
  goesOn: [before: boolean, behind: boolean]
  /** The words at the area's ends, as a text layer has them; null for an area that was drawn by hand. */
  cut: [beginning: CutWord, end: CutWord] | null
}

/** In heights of a capital: the space from which two words are surely apart. */
const WORD_GAP = 0.55
/** In the same measure, how far from the area's end a word may end. */
const FARTHEST = 1.3
/** How much of a letter is about half of it, and how far letters of one word are apart. */
const HALF = 0.4
const LETTER_GAP = 0.2
/** How much wider a space must be than another that is one height nearer to the area's end. */
const NEARNESS = 0.35

export const isWhole = ({ host, isVast, isEdge }: Letter) => !host && !isVast && !isEdge

/** Whether they overlap by a good part of the lower one's height. */
export function inLine(
  a: Pick<Letter, 'top' | 'bottom'>,
  b: Pick<Letter, 'top' | 'bottom'>
): boolean {
  const common = Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top)
  return common > 0.4 * Math.min(a.bottom - a.top, b.bottom - b.top)
}

/** In a drawn area of many lines, a word ends only this near to the area's end. */
const NEAR = 0.5

interface MarkedPart {
  letters: Letter[]
  from: number
  to: number
}

/** The marked letters of a line, and where the area begins and ends there. */
export function lettersOfWords(
  line: Letter[],
  map: LetterMap,
  area: Rect,
  { goesOn, cut }: MarkedWords,
  isOneOfMany: boolean
): MarkedPart {
  const { size } = map
  const [first, last] = (!isOneOfMany && cut) || []
  const all = lettersOfLine(line, map.letters)
  const ends = { from: area.x, to: area.x + area.w }
  const [left, right] = [ends.from, ends.to].map((x): Span => ({ left: x, right: x }))
  const farthest = isOneOfMany ? NEAR : FARTHEST
  const isInWord: MarkedWords['goesOn'] = first ? [false, false] : goesOn
  const words = wordsBetween(all, first?.from ?? left, last?.to ?? right, size, isInWord, farthest)
  const cutsIn = (word: CutWord) =>
    cutsOf(spansOf(wordsBetween(all, word.from, word.to, size), size), word)
  let [from, to] = [Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY]
  // Rather a letter too much than one too little, and rather a comma than a letter.
  if (first && isCut(first)) {
    const cuts = cutsIn(first)
    if (cuts.length === 1 || hasLetters(first.chars.slice(0, first.at))) from = ends.from = cuts[0]
  }
  if (last && isCut(last)) {
    const cuts = cutsIn(last)
    if (cuts.length === 1 || hasLetters(last.chars.slice(last.at))) to = ends.to = cuts.at(-1)!
  }
  for (const x of [from, to]) {
    const across = words.find(({ left, right }) => left < x && right > x)
    const behind = across && divide(map, across, x, area)
    if (behind) words.push(behind)
  }
  const isMarked = ({ left, right }: Letter) => left + right > 2 * from && left + right < 2 * to
  return { letters: words.filter(isMarked), ...ends }
}

const hasLetters = (chars: string[]) => /[\p{L}\p{N}]/u.test(chars.join(''))

export const isCut = ({ chars, at }: CutWord) => at > 0 && at < chars.length

/** All letters of a line, also those beside the area, from left to right. */
function lettersOfLine(line: Letter[], letters: Letter[]): Letter[] {
  const inThisLine = new Set(
    letters.filter(
      letter =>
        isWhole(letter) && (line.includes(letter) || line.some(other => inLine(letter, other)))
    )
  )
  // An apostrophe or a hyphen fills the space in which it stands.
  return letters
    .filter(letter => inThisLine.has(letter.host ?? letter))
    .sort((a, b) => a.left - b.left)
}

/** Smaller than any dot, as a share of a capital's height. */
const SPECK = 0.08

/** The letters with their dots and accents. */
function spansOf(letters: Letter[], size: number): Span[] {
  const spans: Span[] = []
  for (const { left, top, right, bottom } of letters) {
    if (Math.max(right - left, bottom - top) < SPECK * size) continue
    const last = spans.at(-1)
    const common = last ? Math.min(last.right, right) - left : 0
    if (last && 2 * common >= Math.min(right - left, last.right - last.left))
      last.right = Math.max(last.right, right)
    else spans.push({ left, right })
  }
  return spans
}

/**
 * The letters from the beginning of a first word to the end of a last one, which are about here. A word ends where
 * the space is wide, and near.
 */
function wordsBetween(
  all: Letter[],
  beginning: Span,
  end: Span,
  size: number,
  [before, behind]: MarkedWords['goesOn'] = [false, false],
  farthest = FARTHEST
): Letter[] {
  const spaces: { from: number; to: number }[] = []
  let right = all[0].left - WORD_GAP * size
  for (const letter of all) {
    spaces.push({ from: right, to: Math.max(right, letter.left) })
    right = Math.max(right, letter.right)
  }
  spaces.push({ from: right, to: right + WORD_GAP * size })
  /** How likely the area ends at a space. */
  const score = ({ from, to }: { from: number; to: number }, at: Span, isInWord: boolean) => {
    // Next to a long space, such as that between columns, only its near end counts.
    const distance = Math.max(0, from - at.right, at.left - to) / size
    const width = isInWord ? 0 : Math.min(WORD_GAP, (to - from) / size)
    return distance > farthest ? -distance : width - NEARNESS * distance
  }
  // At least one letter lies between the two spaces.
  let [first, from, to, best] = [0, 0, all.length, Number.NEGATIVE_INFINITY]
  const beginnings = spaces.map(space => score(space, beginning, before))
  for (let i = 1; i < spaces.length; i++) {
    if (beginnings[i - 1] > beginnings[first]) first = i - 1
    const sum = beginnings[first] + score(spaces[i], end, behind)
    if (sum > best) [from, to, best] = [first, i, sum]
  }
  // What is half marked and close by would stay readable.
  const belongs = (letter: Letter | undefined, gap: number) =>
    !!letter && letter.inside > HALF * letter.ink && gap < LETTER_GAP * size
  while (belongs(all[from - 1], all[from]?.left - all[from - 1]?.right)) from--
  while (belongs(all[to], all[to]?.left - all[to - 1]?.right)) to++
  return all.slice(from, to)
}
