// Which ink in a picture belongs to the words that an area was laid over. Neither a hand nor another
// program's text layer hits letters exactly, so an area grows until it holds all of them, and draws back
// where it only grazes something else.
import type { PagePixels, Rect } from '../types'
import { type CutWord, cutsOf, type Span } from './letter-count'
import { divide, type Letter, type LetterMap, lettersIn, RULE } from './letter-map'

/** What is known of the area's words. */
export interface MarkedWords {
  /** Whether they surely run from left to right in the picture. */
  isLevel: boolean
  /** Whether a word goes on, unmarked, before the area and behind it. */
  goesOn: [before: boolean, behind: boolean]
  /** The words at the area's ends, as a text layer has them; null for an area that was drawn by hand. */
  cut: [beginning: CutWord, end: CutWord] | null
}

/** Lengths in pixels. */
interface Reach {
  /** How far ink runs into the paper round it. */
  blur: number
  /** How far into an area something may be spared. */
  deepest: number
}

interface MarkedInk {
  /** What is to be covered, as rectangles in pixels that don't overlap. */
  boxes: Rect[]
  /** Pixels of the words' ink: some that are covered, and those with which it goes on beside the boxes. */
  within: number[]
  beyond: number[]
}

/** The share of a line's height from which an area is about that line. */
const MEANT = 0.5
/** The same for an area that holds no line better. */
const LEAST_MEANT = 0.25

/** In heights of a capital: the space from which two words are surely apart. */
const WORD_GAP = 0.55
/** In the same measure, how far from the area's end a word may end. */
const FARTHEST = 1.3
/** How much of a letter is about half of it, and how far letters of one word are apart. */
const HALF = 0.4
const LETTER_GAP = 0.2
/** How much wider a space must be than another that is one height nearer to the area's end. */
const NEARNESS = 0.35

/** The part of a letter's ink from which it lies under a mark, and isn't merely grazed. */
const MOSTLY = 0.75

/** Null where the area shows nothing but paper. */
export function markedInk(
  picture: PagePixels,
  area: Rect,
  reach: Reach,
  { isLevel, goesOn, cut }: MarkedWords
): MarkedInk | null {
  const map = lettersIn(picture, area, lineHeightIn(picture, area, isLevel, !cut))
  if (!map) return null
  const { letters } = map
  if (isLevel) divideAtEnds(map, area, cut)
  const lines = isLevel ? linesUnder(letters.filter(isWhole), area) : []
  const words = lines.map(line => wordsIn(line, map, area, goesOn, lines.length > 1, cut))
  const ends = lines.length === 1 ? words[0] : { from: area.x, to: area.x + area.w }
  const inked = { ...area, x: ends.from, w: ends.to - ends.from }
  const whole = letters.filter(isWhole)
  const owned = new Set(
    isLevel ? words.flatMap(it => it.letters) : whole.filter(it => 2 * it.inside >= it.ink)
  )
  // Whatever the mark may be about: nobody expects to read what lies under it.
  for (const letter of whole) if (letter.inside >= MOSTLY * letter.ink) owned.add(letter)
  // Dots, accents and commas go with their letters.
  for (const letter of letters) if (letter.host && owned.has(letter.host)) owned.add(letter)
  const boxes = boxesRound(map, owned, inked, rowsOf(lines, inked), reach)
  return { boxes, ...spotsOf(map, owned, boxes) }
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

const isWhole = ({ host, isVast, isEdge }: Letter) => !host && !isVast && !isEdge

/** Enough to tell whether the ink is still there. */
const MANY_SPOTS = 200
/** A connected drawing that is higher than so many capitals is no word. */
const DRAWING = 4

function spotsOf(map: LetterMap, owned: Set<Letter>, boxes: Rect[]) {
  const { w, h, labels, letters, size } = map
  const isWord = new Uint8Array(letters.length + 1)
  for (const letter of letters)
    if (owned.has(letter) || letter.isVast)
      isWord[letter.label] = letter.bottom - letter.top <= DRAWING * size ? 1 : 0
  const isInk = (at: number) => labels[at] > 0 && isWord[labels[at]] > 0
  const covered = new Uint8Array(w * h)
  for (const { x, y, w: width, h: height } of boxes)
    for (let row = y; row < y + height; row++) covered.fill(1, row * w + x, row * w + x + width)
  const within: number[] = []
  const beyond: number[] = []
  for (let at = 0; at < labels.length; at++) {
    if (!isInk(at)) continue
    if (covered[at]) within.push(at)
    else if ([-1, 1, -w, w].some(step => covered[at + step] && labels[at + step] === labels[at]))
      beyond.push(at)
  }
  const every = Math.ceil(within.length / MANY_SPOTS)
  return { within: within.filter((_, i) => i % every === 0), beyond }
}

/** The lines that the area is about, each as its letters above or below which the area lies. */
function linesUnder(letters: Letter[], { x, w }: Rect): Letter[][] {
  const lines: Letter[][] = []
  for (const letter of letters) {
    const common = Math.min(letter.right, x + w) - Math.max(letter.left, x)
    if (2 * common < letter.right - letter.left) continue
    const same = lines.filter(line => line.some(other => inLine(letter, other)))
    for (const line of same) lines.splice(lines.indexOf(line), 1)
    lines.push([...same.flat(), letter])
  }
  const sum = (line: Letter[], key: 'ink' | 'inside') =>
    line.reduce((total, letter) => total + letter[key], 0)
  const shares = lines.map(line => sum(line, 'inside') / sum(line, 'ink'))
  const best = Math.max(...shares)
  const least = best >= MEANT ? MEANT : Math.max(LEAST_MEANT, 0.7 * best)
  return lines.filter((_, i) => shares[i] >= least)
}

/** Whether they overlap by a good part of the lower one's height. */
function inLine(a: Pick<Letter, 'top' | 'bottom'>, b: Pick<Letter, 'top' | 'bottom'>): boolean {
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
function wordsIn(
  line: Letter[],
  map: LetterMap,
  area: Rect,
  goesOn: MarkedWords['goesOn'],
  isOneOfMany: boolean,
  cut: MarkedWords['cut']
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

const isCut = ({ chars, at }: CutWord) => at > 0 && at < chars.length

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

/** What a pixel of the picture is to the area. */
const [TAKEN, KEPT, VAST] = [1, 2, 3]

/** The area and its letters with their blurred edges, without the ink beside them. */
function boxesRound(
  map: LetterMap,
  owned: Set<Letter>,
  area: Rect,
  rows: Rect[],
  { blur, deepest }: Reach
): Rect[] {
  const { w, h } = map
  // What a person has marked is theirs to decide: something is spared only near the area's ends.
  const hull = sidesOf(map, area)
  const alongside = Math.round(Math.min(deepest, DEEPEST_PART * (hull.right - hull.left)))
  const across = Math.round(Math.min(deepest, DEEPEST_PART * (hull.bottom - hull.top)))
  const core = {
    left: hull.left + alongside,
    top: hull.top + across,
    right: hull.right - alongside,
    bottom: hull.bottom - across
  }
  const covered = new Uint8Array(w * h)
  // What one line needs widens no other.
  for (const [i, row] of rows.entries()) {
    const isHere = (letter: Letter) => {
      const { top, bottom } = letter.host ?? letter
      const middle = (top + bottom) / 2
      return (!i || middle >= row.y) && (i === rows.length - 1 || middle < row.y + row.h)
    }
    coverRow(map, owned, sidesOf(map, row), [...owned].filter(isHere), core, blur, covered)
  }
  for (let y = core.top; y < core.bottom; y++)
    covered.fill(1, y * w + core.left, y * w + Math.max(core.left, core.right))
  return rectanglesOf(covered, w, { left: 0, top: 0, right: w, bottom: h })
}

const sidesOf = ({ w, h }: LetterMap, area: Rect): Sides => ({
  left: Math.max(0, Math.floor(area.x)),
  top: Math.max(0, Math.floor(area.y)),
  right: Math.min(w, Math.ceil(area.x + area.w)),
  bottom: Math.min(h, Math.ceil(area.y + area.h))
})

/** Notes what of one line is covered. */
function coverRow(
  map: LetterMap,
  owned: Set<Letter>,
  hull: Sides,
  letters: Letter[],
  core: Sides,
  blur: number,
  covered: Uint8Array
): void {
  const { w, h, labels } = map
  const kindOf = new Uint8Array(map.letters.length + 1)
  for (const letter of map.letters)
    kindOf[letter.label] = letter.isVast
      ? VAST
      : owned.has(letter)
        ? TAKEN
        : letter.isEdge
          ? 0
          : KEPT
  const kinds = new Uint8Array(w * h)
  const extent = { ...hull }
  for (const letter of letters) {
    if (letter.isVast) continue
    extent.left = Math.min(extent.left, letter.left - blur)
    extent.top = Math.min(extent.top, letter.top - blur)
    extent.right = Math.max(extent.right, letter.right + blur)
    extent.bottom = Math.max(extent.bottom, letter.bottom + blur)
  }
  for (const side of ['left', 'top'] as const) extent[side] = Math.max(0, extent[side])
  extent.right = Math.min(w, extent.right)
  extent.bottom = Math.min(h, extent.bottom)

  const isInArea = (x: number, y: number) =>
    x >= hull.left && x < hull.right && y >= hull.top && y < hull.bottom
  for (let y = extent.top; y < extent.bottom; y++)
    for (let x = extent.left; x < extent.right; x++) {
      const label = labels[y * w + x]
      const kind = label > 0 ? kindOf[label] : 0
      // Letters that run into other lines go as far as the area does.
      kinds[y * w + x] = kind === VAST ? (isInArea(x, y) ? TAKEN : 0) : kind
    }
  trimAtRules(map, kinds, extent, core, blur)
  addWithoutForeign(map, kinds, extent, covered)
}

interface Sides {
  left: number
  top: number
  right: number
  bottom: number
}

/** The share of a side along which a rule must run to be a line of a table. */
const ALONG = 0.6

/** The part of an area's side up to which something may be spared. */
const DEEPEST_PART = 0.3

/** Draws the sides back to the rules that have none of the marked ink behind them, but no farther than this. */
function trimAtRules(
  { w, labels }: LetterMap,
  kinds: Uint8Array,
  extent: Sides,
  farthest: Sides,
  blur: number
): void {
  const { left, top, right, bottom } = extent
  const rows = Array.from({ length: bottom - top }, (_, i) => ({
    first: (top + i) * w + left,
    step: 1
  }))
  const columns = Array.from({ length: right - left }, (_, i) => ({
    first: top * w + left + i,
    step: w
  }))
  /** How many of these lines lie before the ink, up to the last rule among them. */
  const beyond = (lines: { first: number; step: number }[], length: number) => {
    let trimmed = 0
    for (const [i, { first, step }] of lines.entries()) {
      let ruled = 0
      for (let k = 0, at = first; k < length; k++, at += step) {
        // The ends of letters run into a rule that they touch.
        if (kinds[at] === TAKEN) return trimmed === i ? Math.max(0, trimmed - blur - 1) : trimmed
        if (labels[at] === RULE) ruled++
      }
      if (ruled > ALONG * length) trimmed = i + 1
    }
    return 0
  }
  extent.top = Math.min(top + beyond(rows, right - left), Math.max(top, farthest.top))
  extent.bottom = Math.max(
    bottom - beyond(rows.toReversed(), right - left),
    Math.min(bottom, farthest.bottom)
  )
  extent.left = Math.min(left + beyond(columns, bottom - top), Math.max(left, farthest.left))
  extent.right = Math.max(
    right - beyond(columns.toReversed(), bottom - top),
    Math.min(right, farthest.right)
  )
}

/** Notes 1 for each pixel of the extent that is covered. */
function addWithoutForeign(
  { w, labels }: LetterMap,
  kinds: Uint8Array,
  extent: Sides,
  all: Uint8Array
): void {
  const covered = new Uint8Array(kinds.length)
  for (let y = extent.top; y < extent.bottom; y++)
    covered.fill(1, y * w + extent.left, y * w + extent.right)
  // Where each foreign letter reaches into the extent.
  const foreign = new Map<number, Sides>()
  for (let y = extent.top; y < extent.bottom; y++)
    for (let x = extent.left; x < extent.right; x++) {
      const label = labels[y * w + x]
      if (kinds[y * w + x] !== KEPT) continue
      const box = foreign.get(label)
      if (!box) foreign.set(label, { left: x, top: y, right: x + 1, bottom: y + 1 })
      else {
        box.left = Math.min(box.left, x)
        box.right = Math.max(box.right, x + 1)
        box.bottom = y + 1
      }
    }
  const isFree = ({ left, top, right, bottom }: Sides) => {
    for (let y = top; y < bottom; y++)
      for (let x = left; x < right; x++) if (kinds[y * w + x] === TAKEN) return false
    return true
  }
  for (const box of foreign.values()) {
    const near = {
      left: Math.max(extent.left, box.left - 1),
      top: Math.max(extent.top, box.top - 1),
      right: Math.min(extent.right, box.right + 1),
      bottom: Math.min(extent.bottom, box.bottom + 1)
    }
    const ways: Sides[] = [
      { ...near, top: extent.top },
      { ...near, bottom: extent.bottom },
      { ...near, left: extent.left },
      { ...near, right: extent.right }
    ]
    const sizeOf = ({ left, top, right, bottom }: Sides) => (right - left) * (bottom - top)
    const [way] = ways.filter(isFree).sort((a, b) => sizeOf(a) - sizeOf(b))
    if (way)
      for (let y = way.top; y < way.bottom; y++)
        covered.fill(0, y * w + way.left, y * w + way.right)
  }
  for (let y = extent.top; y < extent.bottom; y++)
    for (let at = y * w + extent.left, end = y * w + extent.right; at < end; at++)
      all[at] |= covered[at]
}

/** The covered pixels as rectangles: one for all rows below each other that are covered alike. */
function rectanglesOf(covered: Uint8Array, w: number, { left, top, right, bottom }: Sides): Rect[] {
  const boxes: Rect[] = []
  let open: Rect[] = []
  for (let y = top; y < bottom; y++) {
    const runs: [number, number][] = []
    for (let x = left; x < right; x++) {
      if (!covered[y * w + x]) continue
      const from = x
      while (x < right && covered[y * w + x]) x++
      runs.push([from, x - from])
    }
    const goesOn =
      runs.length === open.length &&
      runs.every(([x, width], i) => open[i].x === x && open[i].w === width)
    if (goesOn) for (const box of open) box.h++
    else {
      open = runs.map(([x, width]) => ({ x, y, w: width, h: 1 }))
      boxes.push(...open)
    }
  }
  return boxes
}
