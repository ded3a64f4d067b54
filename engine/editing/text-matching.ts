// Compares a block's new text with its old one, word by word: which characters stay, and whose look the
// others take.
import { diff, editOf } from '../../common/diff'
import { needsShaping } from '../../common/scripts'

interface CharMatch {
  /** The offset of the same character in the old text; -1 for a new one. */
  from: number[]
  /** The offset of the old character whose font and place in the content stream it takes. */
  owner: number[]
}

/** Beyond this many differences the text counts as replaced as a whole. */
const MAX_STEPS = 6000

let segmenter: Intl.Segmenter | undefined

/** Words, spaces and punctuation; also in scripts that are written without spaces. */
export function tokensOf(text: string): { text: string; at: number }[] {
  segmenter ??= new Intl.Segmenter('en', { granularity: 'word' })
  return Array.from(segmenter.segment(text), ({ segment, index }) => ({ text: segment, at: index }))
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
  let equalFrom = 0
  for (const [, a0, a1, b0, b1] of [
    ...edits,
    editOf(old.length, old.length, now.length, now.length)
  ]) {
    for (let b = equalFrom; b < b0; b++) keep(old[a0 - b0 + b].at, now[b].at, now[b].text.length)
    equalFrom = b1
    for (let n = 0; n < b1 - b0 && a1 > a0; n++) {
      const was = old[Math.min(a0 + n, a1 - 1)]
      const { text, at } = now[b0 + n]
      if (!was.text.trim() || !text.trim()) continue
      // Further words come behind all of the last one, whose end may be in the next line's object: other
      // programs read the text in the order in which it is painted.
      const isFurther = a0 + n >= a1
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
  return { from, owner }
}

/** How many characters two words share at their starts, and then at their ends. */
function commonEnds(a: string, b: string): [head: number, tail: number] {
  const most = Math.min(a.length, b.length)
  let [head, tail] = [0, 0]
  while (head < most && a[head] === b[head]) head++
  while (head + tail < most && a.at(-1 - tail) === b.at(-1 - tail)) tail++
  return [head, tail]
}
