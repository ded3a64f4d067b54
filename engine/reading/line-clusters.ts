// Which glyphs of a line belong together, what they say, and in which order that is typed. Letters and their
// marks may be drawn in any order and by several text objects, and some only say what they mean in an
// ActualText (ISO 32000-1, 14.9.4).
import { hasRightToLeft, logicalOrder } from '../../common/bidi'
import { STROKE } from './glyph-names'
import { accentOf, withStroke } from './restored-letters'

export interface LineGlyph {
  text: string
  /** Its extent along the baseline, of any unit. Marks may have no width, and stand where the pen was. */
  x: number
  w: number
  /** Where the pen stood, along the baseline. */
  pen?: number
  /** The font size, in the same unit. */
  size: number
  /** The ActualText that it stands in. Glyphs of one span share this object. */
  span?: { text: string }
}

/** What is typed, selected and moved as one: a letter with its marks, a ligature, an ActualText. */
export interface GlyphCluster<G extends LineGlyph = LineGlyph> {
  text: string
  glyphs: G[]
  x: number
  w: number
}

/** Vowel signs that are drawn to the left of the consonants that they are typed behind. */
const DRAWN_BEFORE =
  /^[\u093f\u09bf\u09c7\u09c8\u0a3f\u0abf\u0b47\u0bc6-\u0bc8\u0d46-\u0d48\u0dd9\u0ddb\u1031\u17c1-\u17c3]$/
/** A consonant that ends in one of these goes on in the next. */
const JOINS_NEXT = /[\u094d\u09cd\u0a4d\u0acd\u0b4d\u0bcd\u0d4d\u0dca\u1039\u17d2]$/

/** In Khmer and Burmese, the consonant behind one of these is drawn below, and typed before the vowel signs. */
export const STACKS_NEXT = /^[\u1039\u17d2]/

/** By how many sizes a mark's pen position may lie beyond the letter before it. */
const PEN_REACH = 0.1

// Most text has neither marks nor such vowels, and comparing is faster than an expression.
const isMark = (text: string) => text >= '\u0300' && text !== STROKE && /^\p{M}/u.test(text)
const isDrawnBefore = (text: string) => text >= '\u0900' && DRAWN_BEFORE.test(text)
const middle = ({ x, w }: { x: number; w: number }) => x + w / 2

/** Some fonts map a right-to-left letter with marks from left to right: the marks come first. */
const letterFirst = (text: string) =>
  text.length > 1 && /^[\p{M}\p{Cf}]+\p{L}$/u.test(text) && hasRightToLeft(text)
    ? Array.from(text).reverse().join('')
    : text

/** The clusters of one line from left to right. Its glyphs come in the order in which they are drawn. */
export function gatherClusters<G extends LineGlyph>(glyphs: G[]): GlyphCluster<G>[] {
  const clusters: GlyphCluster<G>[] = []
  const spans = new Map<object, GlyphCluster<G>>()
  /** The marks that were drawn apart from a letter, each with the cluster that was drawn before it. */
  const marks: { mark: GlyphCluster<G>; before?: GlyphCluster<G> }[] = []
  let last: GlyphCluster<G> | undefined
  /** Where the rightmost glyph ends. */
  let end = Number.NEGATIVE_INFINITY
  for (const glyph of glyphs) {
    const { x, w, span } = glyph
    const known = span && spans.get(span)
    if (known) {
      join(known, glyph)
      continue
    }
    const text = span?.text ?? letterFirst(glyph.text)
    const narrower = last ? Math.min(w, last.w) : 0
    const isBehind = !last || x > last.x + last.w - narrower / 2
    const isTwin = (other: GlyphCluster<G>) =>
      other.text === text &&
      // Arabic letters of one kind may stand above each other.
      Math.abs(other.x - x) < (isJoining(other) ? w / 4 : w / 2) &&
      !other.glyphs[0].span
    // Text that is printed twice to look bold reads once.
    const isBehindAll = x > end - w / 2
    const twin = isBehindAll || !w || span || !text ? undefined : clusters.findLast(isTwin)
    end = Math.max(end, x + w)
    const overlaps = !isBehind && narrower > 0 && x + w > last!.x + narrower / 2
    const accent = overlaps && accentOf(last!.text)
    if (twin) twin.glyphs.push(glyph)
    else if (last && accent) {
      join(last, glyph)
      last.text = withStroke(text.replace('ı', 'i') + accent).normalize('NFC')
    } else if (last && (!text || !last.text)) {
      join(last, glyph)
      last.text += text
    } else {
      const cluster = { text, glyphs: [glyph], x, w }
      if (span) spans.set(span, cluster)
      if (isMark(text)) marks.push({ mark: cluster, before: last })
      else clusters.push((last = cluster))
    }
  }
  attachMarks(clusters, marks)
  return withVowelsBehind(fromLeftToRight(clusters))
}

const isJoining = ({ text }: { text: string }) => text >= '\u0600' && /^\p{sc=Arabic}/u.test(text)

/**
 * Arabic letters may stand above each other, as in "محمد". Then the pen tells which comes first, unless a letter's tail
 * just reaches under the next one.
 */
function fromLeftToRight<G extends LineGlyph>(clusters: GlyphCluster<G>[]): GlyphCluster<G>[] {
  clusters.sort((a, b) => middle(a) - middle(b))
  const isBefore = (a: GlyphCluster<G>, b?: GlyphCluster<G>) =>
    !!b &&
    isJoining(a) &&
    isJoining(b) &&
    b.glyphs[0].pen! - a.glyphs[0].pen! > middle(a) - middle(b)
  for (const [i, cluster] of clusters.entries()) {
    let at = i
    for (; isBefore(cluster, clusters[at - 1]); at--) clusters[at] = clusters[at - 1]
    clusters[at] = cluster
  }
  return clusters
}

function join<G extends LineGlyph>(cluster: GlyphCluster<G>, ...glyphs: G[]): void {
  for (const { x, w } of glyphs) {
    if (!w) continue
    const right = Math.max(cluster.w ? cluster.x + cluster.w : x, x + w)
    cluster.x = cluster.w ? Math.min(cluster.x, x) : x
    cluster.w = right - cluster.x
  }
  cluster.glyphs.push(...glyphs)
}

function attachMarks<G extends LineGlyph>(
  clusters: GlyphCluster<G>[],
  marks: { mark: GlyphCluster<G>; before?: GlyphCluster<G> }[]
): void {
  const letters = clusters.filter(({ text }) => /[\p{L}\p{N}\u25cc]/u.test(text))
  for (const { mark, before } of marks) {
    const isBeside = !!mark.w && (!before || middle(mark) > before.x + before.w)
    const letter =
      isBeside && isDrawnBefore(mark.text) ? undefined : letterOf(mark, before, letters)
    if (!letter) {
      clusters.push(mark)
      continue
    }
    const { x, w } = letter
    join(letter, ...mark.glyphs)
    // A mark may reach beyond the letter that it stands on, and is then no part of the line's width.
    if (/^\p{Mn}+$/u.test(mark.text) && mark.x < x + w - 0.01) Object.assign(letter, { x, w })
    letter.text = STACKS_NEXT.test(mark.text)
      ? letter.text.replace(/[\u102b-\u1038\u17b6-\u17d1]*$/, signs => mark.text + signs)
      : letter.text + mark.text
  }
  for (const letter of letters)
    if (letter.text.length > 2 && !letter.glyphs[0].span) letter.text = inMarkOrder(letter.text)
}

function letterOf<G extends LineGlyph>(
  mark: GlyphCluster<G>,
  before: GlyphCluster<G> | undefined,
  letters: GlyphCluster<G>[]
): GlyphCluster<G> | undefined {
  const reach = PEN_REACH * mark.glyphs[0].size
  const at = middle(mark)
  const distance = ({ x, w }: GlyphCluster<G>) => Math.max(x - at, at - x - w)
  const nearest = () =>
    letters.length ? letters.reduce((a, b) => (distance(b) < distance(a) ? b : a)) : undefined
  if (hasRightToLeft(mark.text)) return nearest()
  // Behind its letter in the content, and above, below or to the right of it on the page.
  if (before && letters.includes(before) && distance(before) < reach + mark.w / 2) return before
  const pen = mark.w ? at : at - reach
  const left = letters.filter(({ x }) => x <= pen)
  return left.length ? left.reduce((a, b) => (b.x >= a.x ? b : a)) : nearest()
}

/** The marks of one letter may be drawn in either order. Thai vowels and tones are typed as they are numbered. */
function inMarkOrder(text: string): string {
  return text.replace(/\p{M}{2,}/gu, marks => {
    if (/^[\u0e31-\u0e4e]+$/.test(marks)) return Array.from(marks).sort().join('')
    const canonical = marks.normalize('NFD')
    return Array.from(marks)
      .sort((a, b) => canonical.indexOf(a) - canonical.indexOf(b))
      .join('')
  })
}

/** Puts the vowel signs that are drawn before their consonants behind them. */
function withVowelsBehind<G extends LineGlyph>(clusters: GlyphCluster<G>[]): GlyphCluster<G>[] {
  for (let i = clusters.length - 2; i >= 0; i--) {
    if (!isDrawnBefore(clusters[i].text)) continue
    let end = i + 1
    while (JOINS_NEXT.test(clusters[end].text) && end + 1 < clusters.length) end++
    if (!/^\p{L}/u.test(clusters[end].text)) continue
    const parts = clusters.slice(i + 1, end + 1)
    const [vowel] = clusters.splice(i, end - i)
    const whole = clusters[i]
    const glyphs = [vowel, ...parts].flatMap(part => part.glyphs)
    const right = whole.x + whole.w
    // Other signs, such as a nasal dot, are typed behind the vowel.
    const [, letters, signs] = /^(.*?)(\p{M}*)$/su.exec(parts.map(({ text }) => text).join(''))!
    Object.assign(whole, { text: letters + vowel.text + signs, glyphs, x: vowel.x })
    whole.w = right - vowel.x
  }
  return clusters
}

interface Unit<C> {
  text: string
  clusters: C[]
  /** The bracket that was typed, where the file shows that it runs from right to left. */
  typed?: string
}

/** Stands for a bracket that is known to run from right to left. */
const RIGHT_TO_LEFT_LETTER = '\u05d0'

/**
 * The clusters of a line as they are typed, from their order on the page. Brackets become those that are typed.
 * `before` is the text of the line from which it flows on.
 */
export function inLogicalOrder<C extends { text: string }>(
  visual: C[],
  rtl: boolean,
  before = ''
): C[] {
  if (!rtl && !visual.some(({ text }) => hasRightToLeft(text))) return visual
  const units = visual.map((cluster): Unit<C> => ({ text: cluster.text, clusters: [cluster] }))
  return logicalOrder(withSignsAttached(withBracketsAsDrawn(units)), rtl, before).flatMap(
    ({ text: read, clusters, typed: text = read }) =>
      clusters.length > 1 || clusters[0].text === text ? clusters : [{ ...clusters[0], text }]
  )
}

/** A sign to the left of a number is read before it, although the algorithm would put it behind. */
function withSignsAttached<C>(units: Unit<C>[]): Unit<C>[] {
  const isSign = (i: number) =>
    /^[-+\u2212]$/.test(units[i]?.text) &&
    /^\d$/.test(units[i + 1]?.text) &&
    !units[i - 1]?.text.trim()
  return units.flatMap((unit, i) => {
    if (isSign(i)) return []
    return isSign(i - 1)
      ? { ...unit, clusters: [...units[i - 1].clusters, ...unit.clusters] }
      : unit
  })
}

const BRACKETS = '()[]{}«»‹›'

/**
 * Files disagree on whether a bracket in right-to-left text maps to the character that was typed or to
 * the one that is drawn. Its neighbours tell: a bracket opens towards the word that it touches.
 * Where that doesn't decide, it closes a bracket that is open.
 */
function withBracketsAsDrawn<C>(units: Unit<C>[]): Unit<C>[] {
  const closeness = ({ text }: { text: string } = { text: ' ' }) =>
    /[\p{L}\p{N}]/u.test(text) ? 2 : text.trim() ? 1 : 0
  let open = 0
  return units.map((unit, i) => {
    const kind = unit.text.length === 1 ? BRACKETS.indexOf(unit.text) : -1
    if (kind < 0) return unit
    const towardsRight = closeness(units[i + 1]) - closeness(units[i - 1])
    const opens = towardsRight ? towardsRight > 0 : !open
    open = Math.max(0, open + (opens ? 1 : -1))
    const drawn = BRACKETS[(kind & ~1) + (opens ? 0 : 1)]
    return towardsRight && drawn !== unit.text
      ? { ...unit, text: RIGHT_TO_LEFT_LETTER, typed: unit.text }
      : { ...unit, text: drawn }
  })
}
