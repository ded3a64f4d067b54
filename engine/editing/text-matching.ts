// Compares a block's new text with its old one, word by word: which characters stay, and whose look the
// others take.
import { diff, editOf } from '../../common/diff'
import { needsShaping } from '../../common/scripts'
import { TAB } from './old-text'

interface CharMatch {
  /** The offset of the same character in the old text; -1 for a new one. */
  from: number[]
  /** The offset of the old character whose font and place in the content stream it takes. */
  owner: number[]
  /** The words of the new text, with the spaces and punctuation between them. */
  words: Token[]
}

interface Token {
  text: string
  at: number
}

/** Beyond this many differences the text counts as replaced as a whole. */
const MAX_STEPS = 6000

let segmenter: Intl.Segmenter | undefined

/** Words, spaces and punctuation; also in scripts that are written without spaces. */
function tokensOf(text: string): Token[] {
  segmenter ??= new Intl.Segmenter('en', { granularity: 'word' })
  // Each step of a segmenter takes as long as its text, so it gets a line at a time.
  return Array.from(text.matchAll(/[^\n]+|\n/g)).flatMap(({ 0: line, index: start }) =>
    Array.from(segmenter!.segment(line)).flatMap(({ segment, index }) =>
      // A gap between columns stays one, also beside a space.
      /^\s{2,}$/.test(segment)
        ? Array.from(segment, (space, i) => ({ text: space, at: start + index + i }))
        : { text: segment, at: start + index }
    )
  )
}

export function matchText(before: string, after: string): CharMatch {
  const [old, now] = [tokensOf(before), tokensOf(after)]
  const from = new Array<number>(after.length).fill(-1)
  const owner = [...from]
  const keep = (oldAt: number, newAt: number, length: number) => {
    for (let i = 0; i < length; i++) from[newAt + i] = owner[newAt + i] = oldAt + i
  }
  const [oldTexts, newTexts] = [old, now].map(tokens => tokens.map(({ text }) => text))
  const edits = diff(oldTexts, newTexts, MAX_STEPS) ?? [editOf(0, old.length, 0, now.length)]
  const words: Token[] = []
  let equalFrom = 0
  for (const [, a0, a1, b0, b1] of [
    ...edits,
    editOf(old.length, old.length, now.length, now.length)
  ]) {
    for (let b = equalFrom; b < b0; b++) keep(old[a0 - b0 + b].at, now[b].at, now[b].text.length)
    words.push(...now.slice(equalFrom, b0))
    equalFrom = b1
    const replaced = { was: old.slice(a0, a1), now: now.slice(b0, b1) }
    const { head, tail } = sharedWords(replaced.was, replaced.now)
    keep(startOf(replaced.was), startOf(replaced.now), head)
    keep(endOf(replaced.was) - tail, endOf(replaced.now) - tail, tail)
    const [first, made, last] = cut(replaced.now, head, tail)
    words.push(...first, ...made, ...last)
    const [, gone] = cut(replaced.was, head, tail)
    for (let n = 0; n < made.length && gone.length; n++) {
      const was = gone[Math.min(n, gone.length - 1)]
      const { text, at } = made[n]
      // Whoever types over two cells of a table types a space between them.
      if (was.text === TAB && text === ' ' && n < gone.length) keep(was.at, at, 1)
      if (!was.text.trim() || !text.trim()) continue
      // Further words come behind all of the last one, whose end may be in the next line's object: other
      // programs read the text in the order in which it is painted.
      const isFurther = n >= gone.length
      owner.fill(isFurther ? was.at + was.text.length - 1 : was.at, at, at + text.length)
      // Joining letters change their shapes with their neighbours, so such a word is set anew.
      if (isFurther || needsShaping(was.text + text)) continue
      const [head, tail] = commonEnds(was.text, text)
      if (head) owner.fill(was.at + head - 1, at, at + text.length)
      keep(was.at, at, head)
      keep(was.at + was.text.length - tail, at + text.length - tail, tail)
    }
  }
  let nearest = owner.find(offset => offset >= 0) ?? 0
  owner.forEach((offset, i) => {
    if (offset >= 0) nearest = offset
    owner[i] = nearest
  })
  return { from, owner, words }
}

const startOf = (tokens: Token[]) => tokens[0]?.at ?? 0
const endOf = (tokens: Token[]) => {
  const last = tokens.at(-1)
  return last ? last.at + last.text.length : 0
}

/**
 * In scripts without spaces, what stands beside a word has a say in where others end. How many characters of such
 * a stretch are whole words that nobody has touched, at its start and at its end.
 */
function sharedWords(was: Token[], now: Token[]): { head: number; tail: number } {
  const [a, b] = [was, now].map(tokens => tokens.map(({ text }) => text).join(''))
  if (!a || !b || !SPACELESS.test(a + b)) return { head: 0, tail: 0 }
  let [head, tail] = commonEnds(a, b)
  const breaks = (tokens: Token[], offset: (at: number) => number) =>
    tokens.flatMap(({ at, text }) => [offset(at), offset(at + text.length)])
  const fromStart = [was, now].flatMap(tokens => breaks(tokens, at => at - startOf(tokens)))
  const fromEnd = [was, now].flatMap(tokens => breaks(tokens, at => endOf(tokens) - at))
  const isWhole = (at: number, text: string) => !/^\p{M}/u.test(text.slice(at))
  while (head && !(fromStart.includes(head) && isWhole(head, a) && isWhole(head, b))) head--
  while (tail && !(fromEnd.includes(tail) && isWhole(a.length - tail, a))) tail--
  return { head, tail }
}

/** Thai, Lao, Burmese and Khmer. */
const SPACELESS = /[\u0e00-\u0eff\u1000-\u109f\u1780-\u17ff]/

/** The tokens in three parts, of which the first and the last have so many characters. */
function cut(tokens: Token[], head: number, tail: number): [Token[], Token[], Token[]] {
  const edges = [startOf(tokens), startOf(tokens) + head, endOf(tokens) - tail, endOf(tokens)]
  const within = (from: number, to: number) =>
    tokens.flatMap(({ text, at }) => {
      const part = text.slice(Math.max(0, from - at), Math.max(0, to - at))
      return part ? { text: part, at: Math.max(at, from) } : []
    })
  return [within(edges[0], edges[1]), within(edges[1], edges[2]), within(edges[2], edges[3])]
}

/** How many characters two words share at their starts, and then at their ends. */
function commonEnds(a: string, b: string): [head: number, tail: number] {
  const most = Math.min(a.length, b.length)
  let [head, tail] = [0, 0]
  while (head < most && a[head] === b[head]) head++
  while (head + tail < most && a.at(-1 - tail) === b.at(-1 - tail)) tail++
  return [head, tail]
}
