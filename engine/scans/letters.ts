// Whether scanned words say what was read: each letter must look like the others of its kind on the page,
// or like a typeface's, and clearly more so than like any other character.
import { groupBy } from '../../common/group-by'
import { median } from '../../common/median'
import type { TextFonts } from '../content/content-types'
import type { PdfEngine } from '../pdf-engine'
import { type ClusterInk, clusterInks } from '../text/text'
import {
  type Canvas,
  type Direction,
  type Placement,
  type Shape,
  shapesOf,
  wholeShape
} from './letter-shapes'
import { drawWords } from './typed-words'
import type { WordInk } from './word-ink'

interface ReadWord {
  text: string
  ink: WordInk
  line: Direction
  /** Where its ink lies along its line and across it, in points. */
  from: number
  to: number
  top: number
  bottom: number
  isBold: boolean
  isSlanted: boolean
  /** The common typeface that is most like it. */
  font: string
}

/** "misread" is a word in which a letter looks like another one, "unclear" one whose letters can't be told. */
type Reading = 'right' | 'misread' | 'unclear'

/** Lines whose sizes differ less are of one size. */
const SAME_SIZE = 0.06
/** The words that tell where a word's baseline is. */
const NEAREST = 5
/** So often a letter must be on the page to show what its kind looks like, and to do so beyond doubt. */
const [OFTEN, SURELY] = [4, 10]
/** Two kinds that differ so much less on the page than in print are one, misread. */
const ALIKE = 0.3
/** How far a letter may be on the way from its own kind to another, and how far from its kind at all. */
const LIMITS = { page: { towards: 0.4, away: 0.25 }, typeface: { towards: 0.5, away: 0.75 } }
/** On clean pages letters of a kind differ little: one that is so many times as far away has more ink. */
const [SPREAD, LEAST_AWAY] = [10, 0.12]
/** Not letters, but what is left of a table's rules. */
const RULE = /[|¦_]/
/** In a word of digits a zero is no "o", however much it looks like one. */
const NEVER_IN_FIGURES = /^[a-km-z]$/
const ASCII = Array.from({ length: 94 }, (_, i) => String.fromCharCode(33 + i))

interface Letter {
  word: number
  text: string
  shape: Shape
}

/** What a character looks like, and whether that was seen on the page. */
interface Kind {
  text: string
  shape: Shape
  source: keyof typeof LIMITS
  /** How far from it a letter of this kind may be. */
  away: number
}

export function checkLetters(
  engine: PdfEngine,
  words: ReadWord[],
  canvas: Canvas,
  fonts: TextFonts
): Reading[] {
  const inks = words.map(({ text, font }) => clusterInks(engine, [text], font, fonts)[0])
  const places = placesOf(words, inks)
  const readings = words.map(({ text }): Reading => (RULE.test(text) ? 'unclear' : 'right'))
  const letters: Letter[] = []
  const tones = new Uint8Array(canvas.w * canvas.h)
  for (const [i, { ink }] of words.entries()) {
    for (const [n, at] of ink.stain.entries()) tones[at] = ink.tones[n]
    const shapes = shapesOf(tones, canvas, places[i], inks[i])
    for (const at of ink.stain) tones[at] = 0
    if (!shapes) readings[i] = 'unclear'
    else letters.push(...shapes.map((shape, n) => ({ word: i, text: inks[i][n].text, shape })))
  }
  for (const font of new Set(words.map(({ font }) => font))) {
    const own = letters.filter(({ word }) => words[word].font === font)
    if (!own.length) continue
    const { isSlanted } = words[own[0].word]
    const size = median(own.map(({ word }) => places[word].size))!
    const chars = [...new Set([...ASCII, ...own.map(({ text }) => text)])]
    const printed = printedShapes(engine, chars, { font, size, isSlanted }, canvas, fonts)
    const kinds = kindsOf(own, printed)
    const compare = comparer(kinds)
    for (const letter of own) {
      const isFigure = /^[^\p{L}]*$/u.test(words[letter.word].text)
      const reading = compare(letter, isFigure)
      if (reading === 'misread' || readings[letter.word] === 'right')
        readings[letter.word] = reading
    }
  }
  return readings
}

/** All words of a line have its size, and the baseline of those beside them. */
function placesOf(words: ReadWord[], inks: ClusterInk[][]): Placement[] {
  const bottoms = inks.map(ink => Math.min(...ink.map(({ bottom }) => bottom)))
  const tops = inks.map(ink => Math.max(...ink.map(({ top }) => top)))
  const lines = groupBy(words.keys(), i => words[i].line)
  const sizes = new Map<Direction, number>()
  for (const [line, all] of lines) {
    // Dashes and points have no height to measure.
    const firm = all.filter(i => /[\p{L}\p{N}]/u.test(words[i].text))
    const own = (firm.length ? firm : all).map(
      i => (words[i].bottom - words[i].top) / (tops[i] - bottoms[i])
    )
    sizes.set(line, median(own)!)
    lines.set(line, firm)
  }
  const all = words.map(({ line }) => sizes.get(line)!)
  return words.map((word, i) => {
    const size = median(all.filter(other => Math.abs(other - all[i]) < SAME_SIZE * all[i]))!
    const baseOf = (n: number) => words[n].bottom + bottoms[n] * size
    const gapTo = (n: number) => Math.abs(words[n].from + words[n].to - word.from - word.to)
    const near = lines.get(word.line)!.toSorted((a, b) => gapTo(a) - gapTo(b))
    const base = median(near.slice(0, NEAREST).map(baseOf)) ?? baseOf(i)
    const { line, from, to, isSlanted } = word
    return { line, from, to, base, size, isSlanted }
  })
}

function printedShapes(
  engine: PdfEngine,
  chars: string[],
  { font, size, isSlanted }: { font: string; size: number; isSlanted: boolean },
  canvas: Canvas,
  fonts: TextFonts
): Map<string, Shape> {
  const step = 2 * size
  const columns = Math.max(1, Math.floor(canvas.w / canvas.scale / step) - 1)
  const words = chars.map((text, i) => ({
    x: step * ((i % columns) + 0.5),
    y: step * (Math.floor(i / columns) + 1),
    ...{ text, font, size, sx: 1, angle: 0, color: '#000000' }
  }))
  const tones = drawWords(engine, words, canvas, fonts)
  const shapes = new Map<string, Shape>()
  for (const [i, [ink, ...more]] of clusterInks(engine, chars, font, fonts).entries()) {
    if (!ink || more.length) continue
    const { x, y: base } = words[i]
    const [from, to] = [x + ink.left * size, x + ink.right * size]
    const place = { line: { cos: 1, sin: 0 }, from, to, base, size, isSlanted }
    const shape = wholeShape(tones, canvas, place)
    if (shape) shapes.set(chars[i], shape)
  }
  return shapes
}

function kindsOf(letters: Letter[], printed: Map<string, Shape>): Kind[] {
  const seen = Array.from(
    groupBy(letters, ({ text }) => text),
    ([text, own]) => ({ text, count: own.length, shapes: own.map(({ shape }) => shape) })
  )
    .filter(({ count }) => count >= OFTEN)
    .map(kind => ({ ...kind, shape: usualOf(kind.shapes) }))
  // What is misread as the same character again and again shows another one's look.
  const isOther = ({ text, count, shape }: (typeof seen)[number]) =>
    seen.some(other => {
      const [own, its] = [printed.get(text), printed.get(other.text)]
      if (other.text === text || other.count < count || !own || !its) return false
      const isSame = distance(shape, other.shape) < ALIKE * distance(own, its)
      return (isSame || count < SURELY) && towards(shape, own, its) > 0.5
    })
  const kinds = new Map<string, Kind>()
  for (const [text, shape] of printed)
    kinds.set(text, { text, shape, source: 'typeface', away: LIMITS.typeface.away })
  for (const kind of seen) {
    if (isOther(kind)) continue
    const { text, shape, shapes } = kind
    const usual = median(shapes.map(it => distance(it, shape)))!
    const away = Math.min(LIMITS.page.away, Math.max(LEAST_AWAY, SPREAD * usual))
    kinds.set(text, { text, shape, source: 'page', away })
  }
  return [...kinds.values()]
}

/** The mean without the shapes that are far from it. */
function usualOf(shapes: Shape[]): Shape {
  let mean = meanOf(shapes)
  for (let round = 0; round < 2; round++) {
    const away = shapes.map(shape => distance(shape, mean))
    const limit = 2 * median(away)!
    mean = meanOf(shapes.filter((_, i) => away[i] <= limit))
  }
  return mean
}

function meanOf(shapes: Shape[]): Shape {
  const mean = new Float32Array(shapes[0].length)
  for (const shape of shapes) for (let i = 0; i < mean.length; i++) mean[i] += shape[i]
  return mean.map(sum => sum / shapes.length)
}

function distance(a: Shape, b: Shape): number {
  let sum = 0
  for (let i = 0; i < a.length; i++) sum += (a[i] - b[i]) ** 2
  return sum
}

/** How far a shape is on the way from one to another. What else is odd about it doesn't count. */
function towards(shape: Shape, from: Shape, to: Shape): number {
  let [sum, all] = [0, 0]
  for (let i = 0; i < shape.length; i++) {
    const step = to[i] - from[i]
    sum += (shape[i] - from[i]) * step
    all += step * step
  }
  return sum / all
}

function comparer(kinds: Kind[]): (letter: Letter, isFigure: boolean) => Reading {
  const byText = new Map(kinds.map(kind => [kind.text, kind]))
  const distances = new Map<Kind, number[]>()
  return ({ text, shape }, isFigure) => {
    const own = byText.get(text)
    if (!own) return 'unclear'
    if (!distances.has(own))
      distances.set(
        own,
        kinds.map(kind => distance(own.shape, kind.shape))
      )
    const limits = LIMITS[own.source]
    const away = distance(shape, own.shape)
    let isRight = away <= own.away
    for (const [i, kind] of kinds.entries()) {
      // Too far away to be reached.
      if (kind === own || away <= limits.towards ** 2 * distances.get(own)![i]) continue
      if (isFigure && NEVER_IN_FIGURES.test(kind.text)) continue
      const share = towards(shape, own.shape, kind.shape)
      if (share <= limits.towards) continue
      isRight = false
      const isAnother = share > 0.5 && distance(shape, kind.shape) <= kind.away
      if (isAnother && kind.source === 'page') return 'misread'
    }
    return isRight ? 'right' : 'unclear'
  }
}

/** A real space is at least so wide, as a share of the typeface's. */
const LEAST_SPACE = 0.6

/** Whether a word goes on where another ends, without a space. `gap` is in ems. */
export function areJoined(
  engine: PdfEngine,
  pairs: { texts: readonly [string, string]; gap: number }[],
  font: string,
  fonts: TextFonts
): boolean[] {
  const gapsOf = (between: string) =>
    clusterInks(
      engine,
      pairs.map(({ texts: [a, b] }) => `${a.at(-1)}${between}${b[0]}`),
      font,
      fonts
    ).map(ink => (ink.length === 2 ? ink[1].left - ink[0].right : 0))
  const [tight, spaced] = [gapsOf(''), gapsOf(' ')]
  return pairs.map(({ gap }, i) => gap < tight[i] + LEAST_SPACE * (spaced[i] - tight[i]))
}
