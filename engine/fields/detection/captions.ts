// The printed words that belong to a place: which they are, and where they end.
import { hasRightToLeft } from '../../../common/bidi'
import type { Phrase } from '../../../common/layout/source-types'
import { bottomOf, rightOf } from '../../../common/rects'
import { isBlankMark } from '../../layout/blank-marks'
import type { Glyph } from '../../layout/glyphs'
import { phraseOf, phrasesOf } from '../../layout/phrases'
import type { Rect } from '../../types'
import { isLevelWith } from './drawing'
import { isTelling, textOf } from './labels'
import { type Rules, SLACK } from './rules'
import type { Spot } from './spots'

export interface Caption extends Phrase {
  text: string
  /** Whether it has a word; others are numbers and single letters. */
  telling: boolean
  rtl: boolean
  /** The place that it names. */
  spot?: Spot
  /** Whether it is a part of any name. */
  isUsed?: boolean
}

/** How far text may stand from the place that it names: beside it, over it or under it. */
const BESIDE = 80
/** Answers are often lined up in a column, far from a short label; its colon tells that it is one. */
const BESIDE_WITH_COLON = 240
const OVER = 15
const UNDER = 13
/** Longer text is a sentence of its own. */
const LONGEST = 60
const MOST_LINES = 4
/** What the last word of a line is like when a phrase goes on behind it. */
const UNFINISHED =
  /[-,&/]$|^(of|the|for|and|or|your|in|with|a|an|de|du|des|la|le|les|et|ou|der|die|das|den|dem|und|oder|von|für|di|del|della|e|o|el|los|y|do|da|van|het|en|og|och)$/i
/** Narrower space, in ems, doesn't part a caption from the next. */
const TAB_GAP = 0.4
/** Wider space than between the words of a line, in ems: two spaces. Between sentences it takes three. */
const WIDE_SPACE = 0.5
const WIDE_SENTENCE_SPACE = 0.7

/** Phrases end at lines, at the sides of boxes, at marks to tick and at leaders. */
export function phrasesBetween(glyphs: Glyph[], { down }: Rules, boxes: Rect[]): Phrase[] {
  const words = glyphs.filter((_, i) => !isBlankMark(glyphs, i))
  const walls = [
    ...down.map(({ at, from, to }) => ({ x: at, y: from, w: 0, h: to - from })),
    ...boxes.flatMap(({ x, y, w, h }) => [x, x + w].map(side => ({ x: side, y, w: 0, h })))
  ]
  return partedByTabs(words).flatMap(run => phrasesOf(run, [], walls).flatMap(partsOf))
}

/**
 * Between the captions of a row there may be a tab, which can be as narrow as a space. Most programs write none:
 * they start anew behind it, while the spaces between their words are characters.
 */
function partedByTabs(glyphs: Glyph[]): Glyph[][] {
  const count = (kind: Glyph['space']) => glyphs.filter(({ space }) => space === kind).length
  const writesSpaces = count('real') > count('guessed')
  const runs: Glyph[][] = [[]]
  for (const [i, glyph] of glyphs.entries()) {
    const { space, text, x, base, look } = glyph
    const before = glyphs[i - 1]
    const isNewStart =
      writesSpaces &&
      space === 'guessed' &&
      /\p{Lu}/u.test(text) &&
      Math.abs(base - before?.base) < 1 &&
      x - rightOf(before) > TAB_GAP * look.size
    if (space === 'tab' || isNewStart) runs.push([])
    runs.at(-1)!.push(glyph)
  }
  return runs
}

/** "No   If yes, when?": behind a wide space a capital starts something else. */
function partsOf(phrase: Phrase): Phrase[] {
  const parts: Phrase['words'][] = [[]]
  for (const [i, word] of phrase.words.entries()) {
    const gap = i ? word.x - rightOf(phrase.words[i - 1]) : 0
    const isSentence = phrase.words[i - 1]?.text.endsWith('.')
    const widest = (isSentence ? WIDE_SENTENCE_SPACE : WIDE_SPACE) * phrase.size
    if (gap > widest && /^\p{Lu}/u.test(word.text)) parts.push([])
    parts.at(-1)!.push(word)
  }
  return parts.length > 1 ? parts.map(words => phraseOf(words, phrase)) : [phrase]
}

export interface Search {
  reach?: number
  /** Up to this distance, text behind a rule counts too. */
  overRules?: number
  fits?: (caption: Caption) => boolean
}

/** A page's captions, and what stands among them. */
export interface Captions {
  all: Caption[]
  rules: Rules
  spots: Spot[]
  pageWidth: number
}

export function captionsOf(phrases: Phrase[]): Caption[] {
  const turned = phrases.filter(({ angle }) => angle)
  const isSideways = 2 * turned.length > phrases.length
  return phrases.flatMap(phrase => {
    // Text up the side of a table names none of its cells.
    if (!!phrase.angle !== isSideways) return []
    const text = textOf(phrase)
    if (!/[\p{L}\p{N}]/u.test(text)) return []
    return Object.assign(phrase, { text, telling: isTelling(text), rtl: hasRightToLeft(text) })
  })
}

/** The nearest one on this side, on the same line. Text behind a rule belongs to something else. */
export function captionBeside(
  captions: Captions,
  box: Rect,
  side: 'left' | 'right',
  { reach, overRules = 0, fits }: Search = {}
): { caption: Caption; gap: number } | null {
  let best: { caption: Caption; gap: number } | null = null
  let least = Infinity
  for (const caption of captions.all) {
    const gap = side === 'left' ? box.x - rightOf(caption) : caption.x - rightOf(box)
    const farthest = reach ?? (/[:?]$/.test(caption.text) ? BESIDE_WITH_COLON : BESIDE)
    if (gap < -SLACK || gap > farthest || !isLevelWith(box, caption)) continue
    const out = Math.max(0, box.y - caption.y, bottomOf(caption) - bottomOf(box))
    if (gap + 3 * out >= least - 0.5 || (fits && !fits(caption))) continue
    least = gap + 3 * out
    best = { caption, gap }
  }
  if (!best || best.gap <= overRules) return best
  const [from, to] =
    side === 'left' ? [rightOf(best.caption), box.x] : [rightOf(box), best.caption.x]
  const middle = box.y + box.h / 2
  const isWalled = captions.rules.down.some(
    rule => rule.at > from + 1.5 && rule.at < to - 1.5 && rule.from < middle && rule.to > middle
  )
  return isWalled ? null : best
}

export function isSpotBetween(captions: Captions, box: Rect, caption: Rect): boolean {
  const [from, to] = [Math.min(rightOf(box), rightOf(caption)), Math.max(box.x, caption.x)]
  return captions.spots.some(
    ({ rect }) => rect.x >= from - 1 && rightOf(rect) <= to + 1 && isLevelWith(rect, caption)
  )
}

function isRuleBetween(captions: Captions, upper: Rect, lower: Rect, margin = 0): boolean {
  const [from, to] = [bottomOf(upper), lower.y - margin]
  const x = Math.max(upper.x, lower.x) + Math.min(upper.w, lower.w) / 2
  return captions.rules.across.some(
    rule => rule.at > from && rule.at < to && rule.from < x && rule.to > x
  )
}

/** Whether a line runs along its top, as on boxes and cells. */
export function isClosed(captions: Captions, { x, y, w }: Rect): boolean {
  const middle = x + w / 2
  return captions.rules.across.some(
    ({ at, from, to }) => Math.abs(at - y) <= SLACK && from < middle && to > middle
  )
}

export function captionsOver(
  captions: Captions,
  box: Rect,
  reach = OVER
): { caption: Caption; cost: number }[] {
  return captions.all.flatMap(caption => {
    const gap = box.y - bottomOf(caption)
    // "Your remarks:" may stand a whole line higher.
    const farthest = caption.text.endsWith(':') ? 1.5 * reach : reach
    if (gap < -SLACK || gap > farthest || isRuleBetween(captions, caption, box, SLACK)) return []
    const misfit = misfitOf(caption, box)
    const long = caption.text.length > LONGEST ? 6 : 0
    const shared = Math.min(rightOf(caption), rightOf(box)) - Math.max(caption.x, box.x)
    const isOver = misfit <= 12 || shared >= Math.min(caption.w, box.w) / 2
    return isOver ? { caption, cost: 2 + gap / 2 + misfit / 10 + long } : []
  })
}

export function captionsUnder(captions: Captions, box: Rect): { caption: Caption; cost: number }[] {
  // Under a line right across the page stands the next heading, not a caption.
  if (box.w > 0.8 * captions.pageWidth) return []
  return captions.all.flatMap(caption => {
    const gap = caption.y - bottomOf(box)
    const middle = caption.x + caption.w / 2
    const isWithin = middle > box.x && middle < rightOf(box) && caption.w <= box.w + 12
    if (gap < -SLACK || gap > UNDER || !isWithin) return []
    return { caption, cost: 2 + gap / 2 + misfitOf(caption, box) / 10 }
  })
}

/** With the lines before and behind it, where they go on. */
export function wholeCaption(captions: Captions, caption: Caption): string {
  const lines = [caption]
  const { spot } = caption
  const isBeside = !!spot && isLevelWith(spot.rect, caption)
  // Over the words beside a mark stands the question, and under those before a gap goes on what follows the gap.
  const startsHere = isBeside && spot.kind !== 'text'
  const endsHere = isBeside && !startsHere && !spot.frame && caption.x < spot.rect.x
  const end = endOfLines(captions, caption)
  const isFree = (line: Caption, isEnd: boolean) =>
    !line.spot && !lines.includes(line) && (!isEnd || isLevelWith(spot!.rect, line))
  while (lines.length < MOST_LINES) {
    const above = captions.all.find(
      line => isFree(line, startsHere) && goesOn(captions, line, lines[0], end)
    )
    const below = captions.all.find(
      line => isFree(line, endsHere) && goesOn(captions, lines.at(-1)!, line, end)
    )
    if (above) lines.unshift(above)
    if (below) lines.push(below)
    if (!above && !below) break
  }
  for (const line of lines) {
    line.spot ??= caption.spot
    line.isUsed = true
  }
  return lines.map(({ text }) => text).join(' ')
}

/**
 * How far the lines of a caption may reach: up to the place beside it, or as far as the one under it. Undefined
 * where that can't be told.
 */
function endOfLines({ pageWidth }: Captions, caption: Caption): number | undefined {
  const { spot, text, rtl } = caption
  // A question is one with all its words, and the choice behind a mark is as long as it is.
  if (text.endsWith('?') || (spot && spot.kind !== 'text')) return undefined
  if (!spot) return !/\p{Ll}/u.test(text) ? undefined : rtl ? 0 : pageWidth
  const { rect, frame = rect } = spot
  const isBeside = rtl ? caption.x > rightOf(rect) - SLACK : rightOf(caption) < rect.x + SLACK
  return isBeside === rtl ? rightOf(frame) : frame.x
}

/** Whether a line ends only because the next word had no room on it. */
function goesOn(captions: Captions, upper: Caption, lower: Caption, end?: number): boolean {
  const step = lower.base - upper.base
  if (step < 0.5 * upper.size || step > 1.4 * upper.size || /[:?.]$/.test(upper.text)) return false
  const [last, first] = [upper.words.at(-1)!, lower.words[0]]
  const isAlike =
    first.text.startsWith('(') ||
    (last.look.b === first.look.b && Math.abs(last.look.size - first.look.size) < 1)
  const isFull = upper.w + first.w >= lower.w || first.text.startsWith('(')
  const startsAnew = lower.rtl ? !/^[(\d]/.test(first.text) : /^\p{Lu}/u.test(first.text)
  const isWhole = !UNFINISHED.test(last.text) && !lower.text.endsWith('?')
  if (end !== undefined && startsAnew && isWhole) {
    const room = lower.rtl ? upper.x - end : end - rightOf(upper)
    if (room < -SLACK || room > first.w + SLACK) return false
  }
  return isAlike && isFull && misfitOf(upper, lower) < 3 && !isRuleBetween(captions, upper, lower)
}

/** How far two boxes are from lining up at the left, in the middle or at the right. */
const misfitOf = (a: Rect, b: Rect) =>
  Math.min(
    Math.abs(a.x - b.x),
    Math.abs(a.x + a.w / 2 - b.x - b.w / 2),
    Math.abs(rightOf(a) - rightOf(b))
  )
