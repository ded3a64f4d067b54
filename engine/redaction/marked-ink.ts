// Which ink in a picture belongs to the words that an area was laid over. Neither a hand nor another
// program's text layer hits letters exactly, so an area grows until it holds all of them, and draws back
// where it only grazes something else.
import type { PagePixels, Rect } from '../types'
import { type Letter, type LetterMap, lettersIn, RULE } from './letter-map'

/** What is known of the area's words. */
export interface MarkedWords {
  /** Whether they surely run from left to right in the picture. */
  isLevel: boolean
  /** Whether a word goes on, unmarked, before the area and behind it. */
  goesOn: [before: boolean, behind: boolean]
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

/** Null where the area shows nothing but paper. */
export function markedInk(
  picture: PagePixels,
  area: Rect,
  { blur, deepest }: Reach,
  { isLevel, goesOn }: MarkedWords
): MarkedInk | null {
  const map = lettersIn(picture, area, isLevel)
  if (!map) return null
  const { letters, size } = map
  const whole = letters.filter(isWhole)
  const owned = new Set(
    isLevel
      ? linesUnder(whole, area).flatMap(line => wordsIn(line, letters, area, size, goesOn))
      : whole.filter(({ ink, inside }) => 2 * inside >= ink)
  )
  for (const letter of whole) if (isWellInside(letter, area, size)) owned.add(letter)
  // Dots, accents and commas go with their letters.
  for (const letter of letters) if (letter.host && owned.has(letter.host)) owned.add(letter)
  const boxes = boxesRound(map, owned, area, { blur, deepest })
  return { boxes, ...spotsOf(map, owned, boxes) }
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

/** Whether no inexact layer can have brought it into the area. */
function isWellInside(letter: Letter, { x, w }: Rect, size: number): boolean {
  const clear = 0.2 * size
  return letter.inside === letter.ink && letter.left - x > clear && x + w - letter.right > clear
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

/**
 * The letters of a line from the beginning of the area's first word to the end of its last one. A word
 * ends where the space is wide, near the area's end.
 */
function wordsIn(
  line: Letter[],
  letters: Letter[],
  area: Rect,
  size: number,
  [before, behind]: MarkedWords['goesOn']
): Letter[] {
  const inThisLine = new Set(
    letters.filter(
      letter =>
        isWhole(letter) && (line.includes(letter) || line.some(other => inLine(letter, other)))
    )
  )
  // An apostrophe or a hyphen fills the space in which it stands.
  const all = letters
    .filter(letter => inThisLine.has(letter.host ?? letter))
    .sort((a, b) => a.left - b.left)
  const spaces: { from: number; to: number }[] = []
  let right = all[0].left - WORD_GAP * size
  for (const letter of all) {
    spaces.push({ from: right, to: Math.max(right, letter.left) })
    right = Math.max(right, letter.right)
  }
  spaces.push({ from: right, to: right + WORD_GAP * size })
  /** How likely the area ends at a space. */
  const score = ({ from, to }: { from: number; to: number }, end: number, isInWord: boolean) => {
    // Next to a long space, such as that between columns, only its near end counts.
    const distance = Math.max(0, from - end, end - to) / size
    const width = isInWord ? 0 : Math.min(WORD_GAP, (to - from) / size)
    return distance > FARTHEST ? -distance : width - NEARNESS * distance
  }
  // At least one letter lies between the two spaces.
  let [first, from, to, best] = [0, 0, all.length, Number.NEGATIVE_INFINITY]
  const beginnings = spaces.map(space => score(space, area.x, before))
  for (let i = 1; i < spaces.length; i++) {
    if (beginnings[i - 1] > beginnings[first]) first = i - 1
    const sum = beginnings[first] + score(spaces[i], area.x + area.w, behind)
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
  { blur, deepest }: Reach
): Rect[] {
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
  const right = Math.min(w, Math.ceil(area.x + area.w))
  const bottom = Math.min(h, Math.ceil(area.y + area.h))
  const hull = {
    left: Math.max(0, Math.floor(area.x)),
    top: Math.max(0, Math.floor(area.y)),
    right,
    bottom
  }
  const extent = { ...hull }
  for (const letter of owned) {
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
  // What a person has marked is theirs to decide: something is spared only near the area's ends.
  const alongside = Math.round(Math.min(deepest, DEEPEST_PART * (hull.right - hull.left)))
  const across = Math.round(Math.min(deepest, DEEPEST_PART * (hull.bottom - hull.top)))
  const core = {
    left: hull.left + alongside,
    top: hull.top + across,
    right: hull.right - alongside,
    bottom: hull.bottom - across
  }
  trimAtRules(map, kinds, extent, core, blur)
  const covered = withoutForeign(map, kinds, extent)
  for (let y = core.top; y < core.bottom; y++)
    covered.fill(1, y * w + core.left, y * w + Math.max(core.left, core.right))
  return rectanglesOf(covered, w, extent)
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

/** 1 for each pixel of the extent that is covered. */
function withoutForeign({ w, labels }: LetterMap, kinds: Uint8Array, extent: Sides): Uint8Array {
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
  return covered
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
