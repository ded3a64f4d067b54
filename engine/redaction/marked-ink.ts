// What is to be covered of a picture, so that the words under a mark are gone and those beside them stay whole. Neither
// a hand nor another program's text layer hits letters exactly, so a mark's own rectangle won't do. The steps are:
//
// 1. The picture's letters are found (letter-map.ts), and divided where some that touch lie across the mark's end.
// 2. The lines that the mark is about are told from those that it only grazes.
// 3. In each of them, the words between the mark's ends are chosen (words-under-mark.ts).
// 4. So is every other letter that lies mostly under the mark, whatever it belongs to.
// 5. Boxes are laid over the mark and the chosen letters, without the ink beside them (boxes-over-ink.ts).
// 6. The chosen ink is noted, so that whoever took it away can look whether it is gone (picture-areas.ts).
import type { PagePixels, Rect } from '../types'
import { boxesOver, type Reach } from './boxes-over-ink'
import { divide, type Letter, type LetterMap, lettersIn } from './letter-map'
import { inLine, isCut, isWhole, lettersOfWords, type MarkedWords } from './words-under-mark'

interface MarkedInk {
  /** What is to be covered, as rectangles in pixels that don't overlap. */
  boxes: Rect[]
  /** For each letter that is to go, some of its pixels. */
  within: number[][]
  /** Pixels beside the boxes where that ink goes on. */
  beyond: number[]
}

/** The part of a letter's ink from which it lies under a mark, and isn't merely grazed. */
const MOSTLY = 0.75
/** The same where nothing tells which lines the mark is about. */
const HALF = 0.5

/** Null where the area shows nothing but paper. */
export function markedInk(
  picture: PagePixels,
  area: Rect,
  reach: Reach,
  marked: MarkedWords
): MarkedInk | null {
  const { isLevel, cut } = marked
  const map = lettersIn(picture, area, lineHeightIn(picture, area, isLevel, !cut))
  if (!map) return null
  if (isLevel) divideAtEnds(map, area, cut)
  const whole = map.letters.filter(isWhole)
  const { lines, others } = isLevel ? linesUnder(whole, area) : { lines: [], others: [] }
  const words = lines.map(line => lettersOfWords(line, map, area, marked, lines.length > 1))
  if (cut) for (const line of others) words.push(lettersOfWords(line, map, area, marked, true))
  const chosen = new Set(words.flatMap(({ letters }) => letters))
  const least = isLevel ? MOSTLY : HALF
  for (const letter of whole) if (letter.inside >= least * letter.ink) chosen.add(letter)
  // Dots, accents and commas go with their letters.
  for (const letter of map.letters) if (letter.host && chosen.has(letter.host)) chosen.add(letter)
  const { from, to } = words.length === 1 ? words[0] : { from: area.x, to: area.x + area.w }
  const inked = { ...area, x: from, w: to - from }
  const boxes = boxesOver(map, chosen, inked, rowsOf(lines, inked), reach)
  return { boxes, ...inkOf(map, chosen, boxes) }
}

/** An area that is higher than so many capitals may hold more than one line, whose height is this. */
const MANY_LINES = 2.2
const LINE_HEIGHT = 1.4

function lineHeightIn(picture: PagePixels, area: Rect, isLevel: boolean, isDrawn: boolean): number {
  const least = Math.round(Math.min(area.w, area.h))
  if (!isLevel) return least
  const size = isDrawn ? lettersIn(picture, area, least)?.size : 0
  return size && area.h > MANY_LINES * size ? LINE_HEIGHT * size : Math.round(area.h)
}

/** Of letters that stand on end, none is so many times as long as it is high. */
const TOUCHING = 2.2

/** Whether the letters in an area stand in level lines: their neighbours beside them are nearer than those below. */
export function hasLines(picture: PagePixels, area: Rect): boolean {
  const map = lettersIn(picture, area, Math.round(Math.min(area.w, area.h)))
  const letters = map?.letters.filter(({ host, isEdge }) => !host && !isEdge) ?? []
  const gap = (a: Letter, b: Letter, from: 'left' | 'top', to: 'right' | 'bottom') =>
    Math.max(a[from] - b[to], b[from] - a[to])
  const isInLine = (letter: Letter) => {
    // Letters that touch do so within their line. Nothing else is as long, but for strokes.
    const [width, height] = [letter.right - letter.left, letter.bottom - letter.top]
    if (width > TOUCHING * height && height > map!.size / 2) return true
    let [beside, below] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY]
    for (const other of letters) {
      if (other === letter) continue
      const [x, y] = [gap(letter, other, 'left', 'right'), gap(letter, other, 'top', 'bottom')]
      if (y < 0) beside = Math.min(beside, x)
      else if (x < 0) below = Math.min(below, y)
    }
    return beside < below
  }
  const marked = letters.filter(({ inside }) => inside)
  return 2 * marked.filter(isInLine).length > marked.length
}

/** Ink of one line that is wider than so many capitals are high is more than one letter. */
const TOGETHER = 1.25
const ONE_LINE = 1.7

/**
 * Where letters touch, the ends of what a hand has drawn are the border. So are those of whole words of a text
 * layer, if these run into what is beside them.
 */
function divideAtEnds(map: LetterMap, area: Rect, cut: MarkedWords['cut']): void {
  const runsOn = map.letters.filter(
    ({ top, bottom, host, isEdge }) => !host && !isEdge && bottom - top <= ONE_LINE * map.size
  )
  const ends = [area.x, area.x + area.w].filter((_, i) => !cut || !isCut(cut[i]!))
  for (const x of ends)
    for (const letter of runsOn) {
      const { left, right, isVast, inside } = letter
      const isLong = cut ? isVast : inside && right - left > TOGETHER * map.size
      if (isLong && left < x && right > x) {
        const behind = divide(map, letter, x, area)
        if (behind) runsOn.push(behind)
      }
    }
  for (const letter of runsOn) letter.isVast = false
}

/** The share of a line's height from which an area is about that line. */
const MEANT = 0.5
/** The same for an area that holds no line better. */
const LEAST_MEANT = 0.25
/**
 * The share of a line that an area may be about, too, if it lies over a text layer: some layers are half a line off.
 * Those that lie right reach less far into the next line.
 */
const MAY_BE_MEANT = 0.2

/** The lines that the area is about, each as its letters above or below which the area lies, and those that it may be. */
function linesUnder(letters: Letter[], { x, w }: Rect): Record<'lines' | 'others', Letter[][]> {
  const lines: Letter[][] = []
  for (const letter of letters) {
    const common = Math.min(letter.right, x + w) - Math.max(letter.left, x)
    // A text layer may have a lone letter narrower than it is.
    if (2 * common < Math.min(letter.right - letter.left, w)) continue
    const same = lines.filter(line => line.some(other => inLine(letter, other)))
    for (const line of same) lines.splice(lines.indexOf(line), 1)
    lines.push([...same.flat(), letter])
  }
  const sum = (line: Letter[], key: 'ink' | 'inside') =>
    line.reduce((total, letter) => total + letter[key], 0)
  const shares = lines.map(line => sum(line, 'inside') / sum(line, 'ink'))
  const best = Math.max(...shares)
  const least = best >= MEANT ? MEANT : Math.max(LEAST_MEANT, 0.7 * best)
  return {
    lines: lines.filter((_, i) => shares[i] >= least),
    others: lines.filter((_, i) => shares[i] >= MAY_BE_MEANT && shares[i] < least)
  }
}

/** The area's parts, one for each of its lines. */
function rowsOf(lines: Letter[][], area: Rect): Rect[] {
  const mean = (line: Letter[], side: 'top' | 'bottom') =>
    line.reduce((sum, letter) => sum + letter[side], 0) / line.length
  const sorted = lines.toSorted((a, b) => mean(a, 'top') - mean(b, 'top'))
  const borders = sorted
    .slice(1)
    .map((line, i) => Math.round((mean(sorted[i], 'bottom') + mean(line, 'top')) / 2))
  const tops = [area.y, ...borders]
  return tops.map((y, i) => ({ ...area, y, h: (borders[i] ?? area.y + area.h) - y }))
}

/** Enough to tell whether a letter's ink is still there. */
const MANY_SPOTS = 20
/** A connected drawing that is higher than so many capitals is no word. */
const DRAWING = 4

/** The ink that is to go, and where it goes on beside the boxes. */
function inkOf({ w, h, labels, letters, size }: LetterMap, chosen: Set<Letter>, boxes: Rect[]) {
  const own = new Map<number, number[]>()
  for (const letter of letters)
    if (letter.isVast || chosen.has(letter))
      if (letter.bottom - letter.top <= DRAWING * size) own.set(letter.label, [])
  const covered = new Uint8Array(w * h)
  for (const { x, y, w: width, h: height } of boxes)
    for (let row = y; row < y + height; row++) covered.fill(1, row * w + x, row * w + x + width)
  const beyond: number[] = []
  for (const [at, label] of labels.entries()) {
    const pixels = own.get(label)
    if (!pixels) continue
    if (covered[at]) pixels.push(at)
    else if ([-1, 1, -w, w].some(step => covered[at + step] && labels[at + step] === label))
      beyond.push(at)
  }
  const within = Array.from(own.values(), pixels => {
    const every = Math.ceil(pixels.length / MANY_SPOTS)
    return pixels.filter((_, i) => i % every === 0)
  })
  return { within: within.filter(({ length }) => length), beyond }
}
