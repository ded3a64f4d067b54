// Characters to words, and words to phrases.

import { hasRightToLeft } from '../../common/bidi'
import type { Phrase, Word } from '../../common/layout/source-types'
import { RAISED } from '../../common/raised-digits'
import { inRect, rightOf, unionRects } from '../../common/rects'
import { barOf } from '../../common/text-lines'
import type { Rect, WebLink } from '../types'
import { type Glyph, turned } from './glyphs'

/** In ems. Gutters between columns are hardly narrower, word spaces seldom wider. */
const PHRASE_GAP = 0.9
const LEAST_SPACE = 0.08
/** No index has so much room before it, and lies so much lower. */
const APART = 0.3
/** An index that stands below an exponent begins no further back. */
const SCRIPTS = 3
const ASCENT = 0.8

export function phrasesOf(glyphs: Glyph[], links: WebLink[], rules: Rect[]): Phrase[] {
  const phrases: Phrase[] = []
  let words: Word[] = []
  let [left, right, order] = [0, 0, 0]
  let last: Glyph | undefined
  let wasLeader = false
  const finish = () => {
    if (last)
      phrases.push(...divided(fromTheLeft(words), rules, last).map(part => phraseOf(part, last!)))
    words = []
  }
  for (let i = 0; i < glyphs.length; i++) {
    const glyph = glyphs[i]
    const { text, x, w, base, look, tag, at } = glyph
    // Right-to-left text grows at the left end, where a number in it begins with its far side.
    const end = x + w < left ? endOfRun(glyphs, i) : x + w
    if (!last || beginsPhrase(glyph, last, Math.max(x - right, left - end))) {
      finish()
      left = right = x
    }
    const size = Math.max(look.size, last?.look.size ?? 0)
    const gap = last ? Math.max(x - rightOf(last), last.x - end) : 0
    // Some writers put a space under a ligature, where it takes no room.
    const isAfterLigature = !!last && (last.text.length > 1 || last.x === glyphs[i - 2]?.x)
    const isSure = glyph.space === 'real' && !isAfterLigature
    const spaced = !words.length || isSure || (!!glyph.space && gap > LEAST_SPACE * size)
    const href = glyph.angle ? undefined : linkAt(links, x + w / 2, base - 0.3 * look.size)
    const word = words.at(-1)
    const isLeader = isLeaderDot(glyphs, i)
    if (
      word &&
      !spaced &&
      isLeader === wasLeader &&
      word.look === look &&
      word.tag === tag &&
      word.href === href &&
      Math.abs(base - last!.base) < 0.15 * size
    ) {
      word.text += text
      word.chars![1] = at + 1
      word.advance += w
      word.w = Math.max(rightOf(word), x + w) - Math.min(word.x, x)
      word.x = Math.min(word.x, x)
    } else {
      // Recognition puts a space between any two words of a line.
      const typed = spaced && glyph.typed && !look.invisible
      const chars: Word['chars'] = [at, at + 1]
      // Spelt out, as below.
      words.push({
        text,
        x,
        w,
        advance: w,
        base,
        look,
        order: order++,
        spaced,
        typed,
        isFilled: glyph.isFilled,
        href,
        tag,
        chars,
        underlined: false,
        isStretched: false
      })
    }
    left = Math.min(left, x)
    right = Math.max(right, x + w)
    last = glyph
    wasLeader = isLeader
  }
  finish()
  return phrases
}

/** `reach`: how far the glyph is from the phrase that ends with `last`. */
function beginsPhrase(glyph: Glyph, last: Glyph, reach: number): boolean {
  if (last.angle !== glyph.angle || glyph.space === 'cell' || last.tag?.cell !== glyph.tag?.cell)
    return true
  const small = Math.min(glyph.look.size, last.look.size)
  const large = Math.max(glyph.look.size, last.look.size)
  const step = Math.abs(glyph.base - last.base)
  // A subtitle begins below its title, whose size may be larger than the distance between them.
  const isBelow = step > 0.4 * small && rightOf(last) - glyph.x > SCRIPTS * small
  // A cell of a table may stand close beside another one's first line.
  const isApart = !glyph.typed && !!glyph.space && step > APART * small && reach > APART * large
  return isBelow || isApart || step >= 0.6 * large || reach > PHRASE_GAP * large
}

/** So many dots and more lead from a text to what stands behind them. Fewer are an ellipsis. */
const LEAST_DOTS = 5

/** In ems: the dots of a leader are as far apart as each other, and a full stop before them isn't. */
const EVEN = 0.03

/** Whether a glyph is one of the dots of a leader, which is no part of the words beside it. */
function isLeaderDot(glyphs: Glyph[], at: number): boolean {
  const { text, x, look } = glyphs[at]
  if (text !== '.' && text !== '·') return false
  const isDot = (i: number) => glyphs[i]?.text === text
  if (!isDot(at - 1) && !isDot(at + 1)) return false
  const step = isDot(at + 1) ? glyphs[at + 1].x - x : x - glyphs[at - 1].x
  const isNext = (i: number) =>
    isDot(i - 1) && isDot(i) && Math.abs(glyphs[i].x - glyphs[i - 1].x - step) < EVEN * look.size
  let [from, to] = [at, at + 1]
  while (at - from < LEAST_DOTS && isNext(from)) from--
  while (to - at < LEAST_DOTS && isNext(to)) to++
  return to - from >= LEAST_DOTS
}

/**
 * Beside right-to-left text, the groups of a number such as "125 007" come from the right. On a scan, so does the first
 * word of a line if it was read last.
 */
const fromTheLeft = (words: Word[]): Word[] =>
  words.some((word, i) => i && word.x < words[i - 1].x) &&
  words.every(({ text, spaced }) => spaced && !hasRightToLeft(text))
    ? words.sort((a, b) => a.x - b.x)
    : words

/** The right end of the glyphs that follow each other to the right, up to the next column. */
function endOfRun(glyphs: Glyph[], from: number): number {
  let i = from
  const isNext = ({ x, base, look }: Glyph) =>
    x > glyphs[i].x && base === glyphs[from].base && x - rightOf(glyphs[i]) < PHRASE_GAP * look.size
  while (glyphs[i + 1] && isNext(glyphs[i + 1])) i++
  return rightOf(glyphs[i])
}

function linkAt(links: WebLink[], x: number, y: number): string | undefined {
  for (const { url, rects } of links) if (rects.some(rect => inRect(rect, x, y))) return url
}

/** Without those that are drawn again at the same place, of which only the last can be seen. */
export function withoutRepeats(phrases: Phrase[]): Phrase[] {
  const places = new Map<string, Phrase[]>()
  const isRepeated = (phrase: Phrase) => {
    const key = phrase.words.map(({ text }) => text).join(' ')
    const same = places.get(key)
    if (!same) places.set(key, [phrase])
    const reach = 0.1 * phrase.size
    const isHere = (other: Phrase) =>
      Math.abs(other.x - phrase.x) < reach && Math.abs(other.y - phrase.y) < reach
    return !!same && (same.some(isHere) || !same.push(phrase))
  }
  return phrases
    .toReversed()
    .filter(phrase => !isRepeated(phrase))
    .reverse()
}

/** In a tight table only a rule tells where a cell ends. */
function divided(words: Word[], rules: Rect[], { angle }: Glyph): Word[][] {
  const y = words[0].base - 0.3 * words[0].look.size
  const crossing = angle ? [] : rules.filter(rule => rule.y < y && rule.y + rule.h > y)
  if (!crossing.length) return [words]
  const parts: Word[][] = []
  let side = -1
  for (const word of words) {
    const passed = crossing.filter(({ x }) => x < word.x + word.w / 2).length
    if (passed !== side) parts.push([])
    parts.at(-1)!.push(word)
    side = passed
  }
  return parts
}

/** Whether a word is the cents of a price, or the number of a note at a figure, which may have fewer digits: "2⁴⁹". */
const isRaised = (word: Word, last?: Word) =>
  !!last &&
  !word.spaced &&
  /\d\p{Sc}?$/u.test(last.text) &&
  /^\d+$/.test(word.text) &&
  word.look.size < last.look.size &&
  last.base - word.base > RAISED * last.look.size

/** The size and the baseline of most characters. */
function settingOf(words: Word[]): { size: number; base: number } {
  const [{ look: usual, base: level }] = words
  // Nearly all phrases have one of each.
  if (words.every(({ look, base }) => look.size === usual.size && base === level))
    return { size: usual.size, base: level }
  const onLine = words.filter((word, i) => !isRaised(word, words[i - 1]))
  const bySize = onLine.toSorted((a, b) => a.look.size - b.look.size)
  let rest = onLine.reduce((sum, { text }) => sum + text.length, 0) / 2
  const middle = bySize.find(({ text }) => (rest -= text.length) < 0)!
  const { base } = middle
  // Small capitals are a smaller size of the capitals around them.
  const isSmallCaps = /^\P{Ll}*\p{Lu}\P{Ll}*$/u.test(middle.text)
  const isCapital = (word: Word) =>
    Math.abs(word.base - base) < 0.1 && word.look.size < 1.5 * middle.look.size
  const { look } = isSmallCaps ? bySize.findLast(isCapital)! : middle
  return { size: look.size, base }
}

export function phraseOf(
  words: Word[],
  { angle, vertical }: Pick<Glyph, 'angle' | 'vertical'>
): Phrase {
  const { size, base } = settingOf(words)
  const x = words.reduce((least, word) => Math.min(least, word.x), words[0].x)
  const w = words.reduce((most, word) => Math.max(most, rightOf(word)), x) - x
  const level = { x, y: base - ASCENT * size, w, h: size }
  const box = angle ? turnedBox(level, angle) : level
  // Spelt out: objects that are made by spreading are several times slower to read.
  return { x: box.x, y: box.y, w: box.w, h: box.h, words, size, base, angle, vertical }
}

export function turnedBox({ x, y, w, h }: Rect, angle: number): Rect {
  const corners = [x, x + w].flatMap(along =>
    [y, y + h].map(across => turned(along, across, angle))
  )
  return unionRects(corners.map(([x, y]) => ({ x, y, w: 0, h: 0 })))
}

/** Marks the words that have a rule close below them which is no longer than their phrase. */
export function markUnderlines(phrases: Phrase[], rules: Rect[]): void {
  for (const phrase of phrases)
    for (const rule of rules) {
      if (phrase.angle || barOf(phrase, rule) !== 'underline') continue
      for (const word of phrase.words) {
        const covered = Math.min(rightOf(word), rightOf(rule)) - Math.max(word.x, rule.x)
        if (covered > 0.7 * word.w) word.underlined = true
      }
    }
}
