// Scanned words become real text, each as a whole or not at all. What decides is the ink: a word is
// retyped if nothing else is mixed with its letters, and if each letter looks like what was read.

import { hasRightToLeft } from '../../common/bidi'
import { groupBy } from '../../common/group-by'
import { median } from '../../common/median'
import { standardFont } from '../../common/standard-fonts'
import { hexColor } from '../colour/hex-color'
import type { OcrWord, TextFonts } from '../content/content-types'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import type { Bounds } from '../polygons'
import { render } from '../reading/rendering'
import { inkBoxes } from '../text/text'
import type { PagePixels, Point } from '../types'
import { lineDirection, NOISE, pageSlope } from './baselines'
import { type Canvas, SLANT } from './letter-shapes'
import { areJoined, checkLetters } from './letters'
import { paintOut, type Repainted } from './painting-out'
import { drawWords, type TypedWord } from './typed-words'
import { type Color, inkOfWord, type WordInk } from './word-ink'

interface ScannedLine {
  /** With the confidence of the recognition, from 0 to 100. */
  words: (OcrWord & { conf: number })[]
  /** Its two ends, from left to right for someone who reads the line. */
  baseline: [Point, Point]
  /** From the descenders to the ascenders. */
  size: number
}

interface RetypedPage {
  /** For each word in turn what takes its place; null for one that stays as it is. */
  typed: (TypedWord | null)[]
  /** For each word whether a letter of it looks like another one. */
  misread: boolean[]
  pictures: Repainted[]
  /** Clockwise degrees. */
  skew: number
}

/** A word's ink and where it lies along its line, in points. */
interface Word {
  text: string
  conf: number
  /** A space unless it ends its line, for those who read the text. */
  end: '' | ' '
  ink: WordInk
  line: Line
  from: number
  to: number
  top: number
  bottom: number
  /** Above 0 for slanted letters. */
  slant: number
}

interface Line {
  /** Counter-clockwise degrees. */
  angle: number
  cos: number
  sin: number
}

const PPI = 300
const LONGEST_PX = 4000
/** The least height of ink beside a word that may belong to it, as a share of the word's: beside a figure also a point. */
const [LETTER, POINT] = [0.35, 0.06]
/** Widths in line heights: of the space between letters, and of the blur round them, in points. */
const LETTER_GAP = 0.1
const BLUR = 0.7
/** So much of something else in a word's box, or of the paper round it, is only dirt. */
const DIRT = 0.04
/** Larger words, in sizes of the page's usual text, belong to titles, logos and pictures. */
const LARGEST = 2.1
/** Sizes and colours that are so close are the same. */
const SAME_SIZE = 0.08
const SAME_COLOR = 24
/** How far letters may be stretched or squeezed, and how much of a word's place they then may miss, in ems. */
const STRETCH = 0.15
const MISFIT = 0.25
/** How far from its line's baseline a word may stand, in ems. */
const OFF_LINE = 0.12
/** Pages that are less crooked count as straight, in degrees. */
const LEVEL = 0.05

const FACES = { serif: 'Times', sans: 'Helvetica', typewriter: 'Courier' } as const
type Family = keyof typeof FACES
const FAMILIES = Object.keys(FACES) as Family[]

interface Look {
  /** The family that is most like the page's words. */
  closest: Family
  isTypewritten: boolean
  isBold: boolean
  isSlanted: boolean
}
const fontOf = (family: Family, { isBold, isSlanted }: Pick<Look, 'isBold' | 'isSlanted'>) =>
  standardFont(FACES[family], isBold, isSlanted)
const closestFont = (look: Look) => fontOf(look.isTypewritten ? 'typewriter' : look.closest, look)

/** By this share typewritten letters must cover a line better than others. */
const TYPEWRITTEN = 0.03
/** How thick strokes may be beside regular ones, and how thick bold ones are. */
const BOLD: [number, number] = [1.12, 1.22]
/** How much thicker, at most, ink makes all strokes of a page. Beyond that they are bold. */
const DARKEST = 0.45
/** In letters that are so soft, strokes look thick because they are blurred. */
const SOFT = 1
/** Letters with upright strokes, which show whether a word slants. */
const STEMS = /[bdfhijklmnprtuBDEFHIJKLMNPRTU1]/g
/** Letters with strokes that slant in upright type, too. */
const DIAGONALS = /[kvwxyzAKMNVWXYZ247/%]/g

/**
 * Leaves the document as it is. `family` is for all words but those of a typewriter; words that were
 * read with less than `leastConf` stay.
 */
export async function retype(
  doc: OpenDocument,
  page: number,
  lines: ScannedLine[],
  { family, leastConf, fonts }: { family: 'serif' | 'sans'; leastConf: number; fonts: TextFonts }
): Promise<RetypedPage> {
  const { w, h } = doc.geo(page)
  const scale = Math.min(PPI / 72, LONGEST_PX / Math.max(w, h))
  const shown = render(doc, page, { scale, forms: false })
  const slope = pageSlope(lines)
  const skew = Math.abs(slope) < LEVEL ? 0 : slope
  const found = lines.flatMap(line => measured(shown, scale, line, skew))
  const words = found.filter(word => !!word)
  const plain = words.filter(
    ({ conf, ink }) => conf >= leastConf && ink.foreign <= DIRT && ink.unevenness <= DIRT
  )
  const canvas = { w: shown.w, h: shown.h, scale }
  const looks = looksOf(doc.engine, plain, canvas, fonts)
  const set = plain.map((word, i) => ({ ...word, ...looks[i], font: closestFont(looks[i]) }))
  const readings = checkLetters(doc.engine, set, canvas, { ...fonts, embed: true })
  const isRight = (_: unknown, i: number) => readings[i] === 'right'
  const typed = fit(doc.engine, plain.filter(isRight), looks.filter(isRight), family, fonts)
  const fontNames = new Map(plain.map((word, i) => [word, set[i].font]))
  dropJoined(doc.engine, words, typed, fontNames, fonts)
  dropParts(words, typed, shown)

  const replaced = [...typed.keys()]
  const inks = replaced.map(({ ink }) => ink)
  const { pictures, places } = await paintOut(doc, page, inks, canvas)
  for (const [i, word] of replaced.entries()) {
    const [set, place] = [typed.get(word)!, places[i]]
    if (place) typed.set(word, { ...set, x: set.x + place.x, y: set.y + place.y })
    else typed.delete(word)
  }
  const misread = new Set(plain.filter((_, i) => readings[i] === 'misread'))
  return {
    typed: found.map(word => (word && typed.get(word)) ?? null),
    misread: found.map(word => !!word && misread.has(word)),
    pictures,
    skew: -skew
  }
}

function measured(
  shown: PagePixels,
  scale: number,
  { words, baseline, size }: ScannedLine,
  skew: number
): (Word | null)[] {
  const { isUpright, ...line } = lineDirection({ baseline }, skew)
  const look = {
    gap: LETTER_GAP * size * scale,
    blur: Math.ceil(BLUR * scale),
    isUpright
  }
  return words.map(({ text, conf, x, y, w, h }, i) => {
    const box = { x: x * scale, y: y * scale, w: w * scale, h: h * scale }
    const least = /\d/.test(text) ? POINT : LETTER
    const ink = inkOfWord(shown, box, { ...look, least })
    if (!ink) return null
    const [from, to, top, bottom] = edgesAlong(line, ink.letters, shown.w).map(px => px / scale)
    const slant = slantOf(ink.letters, shown.w, line)
    const end = words[i + 1] && hasSpace(text, words[i + 1].text) ? ' ' : ''
    return { text, conf, end, ink, line, slant, from, to, top, bottom }
  })
}

/** Scripts that are written without spaces, in which Tesseract finds "words" nevertheless. */
const UNSPACED = /[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{scx=Thai}]/u

/** In right-to-left text a space would come before the word, and move it. */
const hasSpace = (text: string, next: string) =>
  !hasRightToLeft(text) && !(UNSPACED.test(text.slice(-1)) && UNSPACED.test(next[0]))

/** Where these pixels begin and end along their line, and across it. */
function edgesAlong({ cos, sin }: Line, pixels: number[], width: number): number[] {
  let [from, to, top, bottom] = [1, -1, 1, -1].map(sign => sign * Number.POSITIVE_INFINITY)
  for (const pixel of pixels) {
    const [x, y] = [(pixel % width) + 0.5, Math.floor(pixel / width) + 0.5]
    const [along, across] = [x * cos - y * sin, x * sin + y * cos]
    from = Math.min(from, along)
    to = Math.max(to, along)
    top = Math.min(top, across)
    bottom = Math.max(bottom, across)
  }
  // From the middles of the pixels to their edges.
  return [from - 0.5, to + 0.5, top - 0.5, bottom + 0.5]
}

/** Where a word stands upright, the strokes of its letters pile up in few columns. */
function slantOf(pixels: number[], width: number, { cos, sin }: Line): number {
  const [upright, straightened] = [0, SLANT].map(slope => {
    const columns = new Map<number, number>()
    for (const pixel of pixels) {
      const [x, y] = [pixel % width, Math.floor(pixel / width)]
      const column = Math.round(x * cos - y * sin + slope * (x * sin + y * cos))
      columns.set(column, (columns.get(column) ?? 0) + 1)
    }
    return [...columns.values()].reduce((sum, count) => sum + count * count, 0)
  })
  return Math.log(straightened / upright)
}

/** A word in the size that makes it as high as its ink, and stretched to its width. */
function setOver(word: Word, ink: Bounds, font: string): TypedWord {
  const size = (word.bottom - word.top) / (ink.top - ink.bottom)
  const sx = (word.to - word.from) / (ink.right - ink.left) / size
  return setAt(word, ink, { font, size, sx, base: word.bottom + ink.bottom * size })
}

/** A word in the middle of its ink, on a baseline that is `base` from the page's corner. */
function setAt(
  { text, line, from, to }: Word,
  ink: Bounds,
  { font, size, sx, base }: { font: string; size: number; sx: number; base: number }
): TypedWord {
  const along = (from + to - (ink.left + ink.right) * size * sx) / 2
  const [x, y] = [along * line.cos + base * line.sin, base * line.cos - along * line.sin]
  return { text, font, size, sx, x, y, angle: line.angle, color: '#000000' }
}

/** How each word is printed. */
function looksOf(engine: PdfEngine, words: Word[], canvas: Canvas, fonts: TextFonts): Look[] {
  const letters = new Uint8Array(canvas.w * canvas.h)
  for (const { ink } of words) for (const pixel of ink.letters) letters[pixel] = 1
  const lines = Array.from(new Set(words.map(({ line }) => line)), line =>
    [...words.keys()].filter(i => words[i].line === line)
  )
  const slantAt = (i: number) => {
    const [stems, diagonals] = [STEMS, DIAGONALS].map(
      kind => words[i].text.match(kind)?.length ?? 0
    )
    return stems > 2 * diagonals ? words[i].slant : Number.NaN
  }
  const isSlanted = lines.flatMap(line => settled(line.map(slantAt), [0, 0]))
  const matches = FAMILIES.map(family => {
    const fontsOf = words.map((_, i) => fontOf(family, { isBold: false, isSlanted: isSlanted[i] }))
    const boxes = boxesOf(engine, words, fontsOf, { ...fonts, embed: true })
    const set = words.flatMap((word, i) => (boxes[i] ? setOver(word, boxes[i], fontsOf[i]) : []))
    const drawn = drawWords(engine, set, canvas, fonts).map(ink => (ink > 127 ? 1 : 0))
    return words.map(({ ink }) => matchOf(ink.letters, letters, drawn, canvas.w))
  })
  const best = words.map((_, i) =>
    matches.map(match => match[i]).reduce((a, b) => (b.share > a.share ? b : a))
  )
  // Ink spreads by the same width in all sizes.
  const spreads = best.map(({ strokes: [scanned, drawn] }) => scanned - drawn)
  const usual = median(best.map(({ strokes: [, drawn] }) => drawn)) ?? 1
  const spread = median(spreads) ?? 0
  const softness = median(words.map(({ ink }) => ink.softness)) ?? 0
  const blur = softness > SOFT || spread < DARKEST * usual ? spread : 0
  const boldnessOf = (i: number) => {
    const [scanned, drawn] = best[i].strokes
    return (scanned - blur) / drawn
  }
  const likeness = matches.map(match =>
    match.reduce((sum, { share }, i) => sum + share * words[i].text.length, 0)
  )
  const closest = FAMILIES[likeness.indexOf(Math.max(...likeness))]
  return lines.flatMap(line => {
    const isBold = settled(line.map(boldnessOf), BOLD)
    const [serif, sans, typewriter] = matches.map(match =>
      line.reduce((sum, i) => sum + match[i].share * words[i].text.length, 0)
    )
    const length = line.reduce((sum, i) => sum + words[i].text.length, 0)
    const isTypewritten = typewriter > Math.max(serif, sans) + TYPEWRITTEN * length
    return line.map((i, n) => ({
      closest,
      isTypewritten,
      isBold: isBold[n],
      isSlanted: isSlanted[i]
    }))
  })
}

/** Whether each value is high. One between the limits is like the clear ones before it, or after. */
function settled(values: number[], [low, high]: [number, number]): boolean[] {
  const clear = values.map(value => (value > high ? true : value < low ? false : undefined))
  return values.map(
    (value, i) =>
      clear.slice(0, i + 1).findLast(is => is !== undefined) ??
      clear.slice(i).find(is => is !== undefined) ??
      value > (low + high) / 2
  )
}

/** The ink of each word in its font, in ems. */
function boxesOf(engine: PdfEngine, words: Word[], names: string[], fonts: TextFonts) {
  const boxes = words.map((): Bounds | null => null)
  for (const name of new Set(names)) {
    const some = [...words.keys()].filter(i => names[i] === name)
    const texts = some.map(i => words[i].text)
    for (const [n, box] of inkBoxes(engine, texts, name, fonts).entries()) boxes[some[n]] = box
  }
  return boxes
}

/** How well a word's ink and the drawn letters cover each other, give or take a pixel. */
function matchOf(own: number[], letters: Uint8Array, drawn: Uint8Array, width: number) {
  const sides = [-1, 1, -width, width]
  const steps = [0, ...sides, -width - 1, -width + 1, width - 1, width + 1]
  const isNear = (ink: Uint8Array, at: number) => steps.some(step => ink[at + step])
  const isEdge = (ink: Uint8Array, at: number) => sides.some(step => !ink[at + step])
  const scanned = { pixels: own.length, edges: 0, common: 0 }
  let [left, right, top, bottom] = [width, 0, drawn.length / width, 0]
  for (const at of own) {
    const [x, y] = [at % width, Math.floor(at / width)]
    left = Math.min(left, x)
    right = Math.max(right, x)
    top = Math.min(top, y)
    bottom = Math.max(bottom, y)
    if (isNear(drawn, at)) scanned.common++
    if (isEdge(letters, at)) scanned.edges++
  }
  const set = { pixels: 0, edges: 0, common: 0 }
  for (let y = top; y <= bottom; y++)
    for (let at = y * width + left; at <= y * width + right; at++) {
      if (!drawn[at]) continue
      set.pixels++
      if (isNear(letters, at)) set.common++
      if (isEdge(drawn, at)) set.edges++
    }
  if (!set.pixels) return { share: 0, strokes: [1, 1] }
  return {
    share: Math.min(scanned.common / scanned.pixels, set.common / set.pixels),
    // Half the width of the strokes, in pixels.
    strokes: [scanned, set].map(({ pixels, edges }) => pixels / edges)
  }
}

/** The words as they are typed, without those that would look distorted or out of place. */
function fit(
  engine: PdfEngine,
  words: Word[],
  looks: Look[],
  family: 'serif' | 'sans',
  fonts: TextFonts
): Map<Word, TypedWord> {
  const names = looks.map(look => fontOf(look.isTypewritten ? 'typewriter' : family, look))
  const boxes = boxesOf(engine, words, names, fonts)
  const natural = words.map((word, i) => {
    const ink = boxes[i]
    return ink ? { ...setOver(word, ink, names[i]), ink } : null
  })
  const set = natural.filter(word => !!word)
  // A face that is wider than the scan's is set smaller, not squeezed.
  const narrower = new Map(
    Array.from(new Set(set.map(({ font }) => font)), font => [
      font,
      median(set.flatMap(word => (word.font === font && word.text.length > 3 ? word.sx : []))) ?? 1
    ])
  )
  const sizeOf = ({ font, size }: TypedWord) => size * narrower.get(font)!
  const usual = median(set.map(({ size }) => size)) ?? 0
  const sizes = [median(set.map(sizeOf)) ?? 0]
  const colors = [median3(words.filter((_, i) => natural[i]).map(({ ink }) => ink.color))]
  const typed = new Map<Word, TypedWord>()
  for (const line of new Set(words.map(word => word.line))) {
    const some = [...words.keys()].filter(i => words[i].line === line && natural[i])
    if (!some.length || median(some.map(i => natural[i]!.size))! > LARGEST * usual) continue
    const own = median(some.map(i => sizeOf(natural[i]!)))!
    let size = sizes.find(known => Math.abs(known - own) < SAME_SIZE * own)
    if (!size) sizes.push((size = own))
    size = Math.round(size * 10) / 10
    const widthIn = (i: number) => (natural[i]!.ink.right - natural[i]!.ink.left) * size
    const stretch = median(some.map(i => (words[i].to - words[i].from) / widthIn(i)))!
    // The whole line is in a narrow or a spaced face.
    if (Math.abs(stretch - 1) > STRETCH) continue
    const baseOf = (i: number) => words[i].bottom + natural[i]!.ink.bottom * size
    const base = median(some.map(baseOf))!
    for (const i of some) {
      const { ink, font, size: high } = natural[i]!
      const width = words[i].to - words[i].from
      const sx = Math.min(1 + STRETCH, Math.max(1 - STRETCH, width / widthIn(i)))
      const isFitting =
        Math.abs(widthIn(i) * sx - width) <= MISFIT * size &&
        Math.abs(baseOf(i) - base) <= OFF_LINE * size &&
        Math.abs(high - size) * (ink.top - ink.bottom) <= MISFIT * size
      if (!isFitting) continue
      const { color: own } = words[i].ink
      const [nearest] = colors.toSorted((a, b) => distanceOf(a, own) - distanceOf(b, own))
      const color = distanceOf(nearest, own) < SAME_COLOR ? nearest : own
      if (color === own) colors.push(own)
      const set = setAt(words[i], ink, { font, size, sx, base })
      typed.set(words[i], { ...set, text: set.text + words[i].end, color: hexColor(color) })
    }
  }
  return typed
}

const median3 = (colors: Color[]) =>
  [0, 1, 2].map(channel => median(colors.map(color => color[channel])) ?? 0) as Color
const distanceOf = (a: Color, b: Color) => Math.max(...a.map((value, i) => Math.abs(value - b[i])))

/** Leaves out the halves of what is written without a space: "148." and "27" are another figure than "148.27". */
function dropJoined(
  engine: PdfEngine,
  words: Word[],
  typed: Map<Word, TypedWord>,
  fontNames: Map<Word, string>,
  fonts: TextFonts
): void {
  const pairs = words.flatMap(word => {
    const next = nextOf(word, words)
    const known = next && [word, next].find(it => typed.has(it))
    if (!known) return []
    const gap = (next.from - word.to) / typed.get(known)!.size
    return [
      { word, next, texts: [word.text, next.text] as const, font: fontNames.get(known)!, gap }
    ]
  })
  for (const [font, some] of groupBy(pairs, ({ font }) => font))
    for (const [i, isJoined] of areJoined(engine, some, font, fonts).entries()) {
      if (!isJoined) continue
      typed.delete(some[i].word)
      typed.delete(some[i].next)
    }
}

/** The word that follows in the same row, in whatever line it was read. */
function nextOf(word: Word, words: Word[]): Word | undefined {
  const middle = (word.from + word.to) / 2
  const reach = 0.3 * (word.bottom - word.top)
  let next: Word | undefined
  for (const other of words) {
    const isBeside =
      other.from > middle &&
      Math.min(other.bottom, word.bottom) > Math.max(other.top, word.top) - reach &&
      Math.abs(other.line.angle - word.line.angle) < NOISE
    if (isBeside && !(next && next.from <= other.from)) next = other
  }
  return next
}

/**
 * Leaves out the words that are only a part of what is written there, since the rest would stay as it
 * was: with letters that nobody has read beside them, or those of a word that stays right behind.
 */
function dropParts(words: Word[], typed: Map<Word, TypedWord>, { w, h }: PagePixels): void {
  const owners = new Uint16Array(w * h)
  for (const [i, { ink }] of words.entries()) for (const pixel of ink.letters) owners[pixel] = i + 1
  const isPart = ({ ink }: Word) =>
    ink.near.some(({ pixels, isClose }) => {
      const owner = words[owners[pixels.find(pixel => owners[pixel]) ?? 0] - 1]
      return !owner || (isClose && !typed.has(owner))
    })
  for (let parts = [...typed.keys()]; parts.length; ) {
    parts = [...typed.keys()].filter(isPart)
    for (const word of parts) typed.delete(word)
  }
}
