// The letters of a small picture: its connected components of ink, told from rules, edges of bands and
// whatever else is no letter.
import type { PagePixels, Rect } from '../types'

export interface Letter {
  label: number
  left: number
  top: number
  /** One beyond the last column and row. */
  right: number
  bottom: number
  /** How many pixels it has, and how many of them lie in the area. */
  ink: number
  inside: number
  /** For a dot, an accent or a comma: the letter that it stands with. */
  host?: Letter
  /** It is too large for a letter: a drawing, or letters that run into those of other lines. */
  isVast: boolean
  /** It is a part of a rule, or may be its ragged edge. */
  isEdge: boolean
}

export interface LetterMap {
  w: number
  h: number
  /** For each pixel the label of its letter, 0 for paper, or RULE. */
  labels: Int32Array
  letters: Letter[]
  /** The height of a capital or digit in the area. */
  size: number
}

/** The label of lines and of everything else that runs farther than a letter can. */
export const RULE = -1

/** The share of the area's pixels that are surely ink, if there are words in it. */
const INK_SHARE = 0.004
/** The least difference between ink and paper. */
const LEAST_CONTRAST = 36
/** How far from the paper's tone ink is, as a share of its greatest difference, and at most. */
const INK_FROM = 0.38
const SURELY_INK = 70
/** A straight line of ink that is longer than so many letters are high is a rule. */
const RULE_LENGTH = 2.6
const RULE_THICKNESS = 0.2
const TALLEST = 2.4
/** How far into an area a stroke that goes on beyond it is only grazed, in the same measure. */
const DEEP = 0.5
/** The size of the largest dot or accent, as a share of a capital's height. */
const SMALL = 0.42

/** Null where there is nothing but paper. */
export function lettersIn(picture: PagePixels, area: Rect, lineHeight: number): LetterMap | null {
  const { w, h } = picture
  const inner = {
    left: Math.max(0, Math.round(area.x)),
    top: Math.max(0, Math.round(area.y)),
    right: Math.min(w, Math.round(area.x + area.w)),
    bottom: Math.min(h, Math.round(area.y + area.h))
  }
  const [width, height] = [inner.right - inner.left, inner.bottom - inner.top]
  if (width <= 0 || height <= 0) return null
  // Bold letters may fill most of an area that fits them closely.
  const around = {
    left: Math.max(0, inner.left - Math.round(lineHeight)),
    top: Math.max(0, inner.top - Math.round(lineHeight / 4)),
    right: Math.min(w, inner.right + Math.round(lineHeight)),
    bottom: Math.min(h, inner.bottom + Math.round(lineHeight / 4))
  }
  const paper = prevailingColor(picture, around)
  const map = lettersOn(picture, paper, inner, lineHeight)
  // Round a small dark cell, the paper outside it prevails.
  const inCell = prevailingColor(picture, { ...around, left: inner.left, right: inner.right })
  if (inCell.every((value, i) => Math.abs(value - paper[i]) < LEAST_CONTRAST)) return map
  const other = lettersOn(picture, inCell, inner, lineHeight)
  return markedLetters(other) > markedLetters(map) ? other : map
}

/** The share of an area with words that has the paper's even tone, at least, and how even that is. A photo has none. */
const EVEN_PART = 0.4
const EVEN = 18

export function isOnPaper(picture: PagePixels, { x, y, w, h }: Rect): boolean {
  const [left, top] = [Math.max(0, Math.round(x)), Math.max(0, Math.round(y))]
  const right = Math.min(picture.w, Math.round(x + w))
  const bottom = Math.min(picture.h, Math.round(y + h))
  const depths = depthsOf(picture, prevailingColor(picture, { left, top, right, bottom }))
  let paper = 0
  for (let row = top; row < bottom; row++)
    for (let column = left; column < right; column++)
      if (depths[row * picture.w + column] < EVEN) paper++
  return paper >= EVEN_PART * (right - left) * (bottom - top)
}

const markedLetters = (map: LetterMap | null) =>
  map?.letters.filter(
    ({ ink, inside, isVast, isEdge, host }) => 2 * inside >= ink && !isVast && !isEdge && !host
  ).length ?? 0

function lettersOn(
  picture: PagePixels,
  paper: number[],
  inner: Sides,
  lineHeight: number
): LetterMap | null {
  const { w, h } = picture
  const depths = depthsOf(picture, paper)
  const depth = inkDepth(depths, w, inner)
  if (depth < LEAST_CONTRAST) return null
  const from = Math.min(SURELY_INK, INK_FROM * depth)
  const labels = new Int32Array(w * h)
  for (let i = 0; i < labels.length; i++) if (depths[i] > from) labels[i] = INK
  limitToPaper(labels, w, h, inner, THICK * lineHeight)
  takeRules(labels, w, h, lineHeight)
  takeSolids(labels, w, h, Math.max(4, SOLID * lineHeight))
  let letters = takeLetters(labels, w, h, inner)
  const longest = LONGEST_STEM * tallestIn(letters, lineHeight)
  // The sides of small cells are longer than any letter beside them.
  if (letters.some(({ top, bottom }) => bottom - top > longest)) {
    for (let i = 0; i < labels.length; i++) if (labels[i] > 0) labels[i] = INK
    takeRuns(
      labels,
      [
        [
          { count: h, step: w },
          { count: w, step: 1 }
        ]
      ],
      (a, b) => b - a > longest
    )
    letters = takeLetters(labels, w, h, inner)
  }
  const size = sizeOf(letters, lineHeight)
  for (const letter of letters) letter.isVast ||= reachesThrough(letter, inner, size)
  for (const letter of letters) letter.isEdge ||= isStroke(letter, size)
  findHosts(letters, { w, h }, size)
  return { w, h, labels, letters, size }
}

/** Whether it is larger than a letter, and goes on far inside and far outside the area. */
function reachesThrough(letter: Letter, inner: Sides, size: number): boolean {
  const { left, top, right, bottom, ink, inside } = letter
  if (!inside || 2 * inside >= ink) return bottom - top > TALLEST * size && inside < ink
  const isLarge = Math.max(right - left, bottom - top) > TALLEST * size
  const deep = Math.min(
    Math.min(right, inner.right) - Math.max(left, inner.left),
    Math.min(bottom, inner.bottom) - Math.max(top, inner.top)
  )
  return isLarge && deep > DEEP * size
}

/** Whether it is a straight line that is too long for a letter: the side of a cell. */
function isStroke({ left, top, right, bottom, ink }: Letter, size: number): boolean {
  const [w, h] = [right - left, bottom - top]
  return Math.max(w, h) > 1.5 * size && Math.min(w, h) < 0.3 * size && ink > 0.7 * w * h
}

/** Ink that belongs to no letter yet. */
const INK = -2

function prevailingColor({ w, data }: PagePixels, { left, top, right, bottom }: Sides): number[] {
  return [0, 1, 2].map(channel => {
    const histogram = new Uint32Array(256)
    for (let y = top; y < bottom; y++)
      for (let at = 4 * (y * w + left) + channel, end = at + 4 * (right - left); at < end; at += 4)
        histogram[data[at]]++
    let value = 0
    for (let rest = ((right - left) * (bottom - top)) / 2 - histogram[0]; rest > 0; )
      rest -= histogram[++value]
    return value
  })
}

/** How far each pixel is from the paper's colour. */
function depthsOf({ w, h, data }: PagePixels, paper: number[]): Uint8Array {
  const depths = new Uint8Array(w * h)
  for (let i = 0, at = 0; i < depths.length; i++, at += 4)
    depths[i] = Math.max(
      Math.abs(data[at] - paper[0]),
      Math.abs(data[at + 1] - paper[1]),
      Math.abs(data[at + 2] - paper[2])
    )
  return depths
}

interface Sides {
  left: number
  top: number
  right: number
  bottom: number
}

function inkDepth(depths: Uint8Array, w: number, { left, top, right, bottom }: Sides): number {
  const histogram = new Uint32Array(256)
  for (let y = top; y < bottom; y++)
    for (let x = left; x < right; x++) histogram[depths[y * w + x]]++
  let depth = 255
  for (let rest = INK_SHARE * (right - left) * (bottom - top) - histogram[255]; rest > 0; )
    rest -= histogram[--depth]
  return depth
}

/** How thick something without paper is, as a share of a line's height, beside the paper of the words. */
const THICK = 0.15
/** The share of a row that is paper even in bold words. */
const LEAST_PAPER = 0.12

/**
 * Words on a dark band have another paper than those beside it, whose letters and paper change places:
 * what lies beyond the band's edges is no ink.
 */
function limitToPaper(labels: Int32Array, w: number, h: number, inner: Sides, thick: number): void {
  const { left, top, right, bottom } = inner
  const isPaper = (first: number, step: number, count: number) => {
    let paper = 0
    for (let i = 0, at = first; i < count; i++, at += step) if (!labels[at]) paper++
    return paper > LEAST_PAPER * count
  }
  /** The first line from the area's middle on that begins a thick row of lines without paper. */
  const end = (from: number, to: number, most: number, isPaperAt: (line: number) => boolean) => {
    const step = Math.sign(to - from)
    let bare = 0
    for (let line = from; line !== to; line += step) {
      bare = isPaperAt(line) ? 0 : bare + 1
      if (bare > most) return line - step * (bare - 1)
    }
    return to
  }
  const [row, column] = [(top + bottom) >> 1, (left + right) >> 1]
  // A stem fills the whole height of its columns.
  const isRow = (y: number) => isPaper(y * w + left, 1, right - left)
  const isColumn = (x: number) => isPaper(top * w + x, w, bottom - top)
  const sides = {
    top: end(row, -1, thick, isRow) + 1,
    bottom: end(row, h, thick, isRow),
    left: end(column, -1, 3 * thick, isColumn) + 1,
    right: end(column, w, 3 * thick, isColumn)
  }
  for (let y = 0, at = 0; y < h; y++)
    for (let x = 0; x < w; x++, at++)
      if (y < sides.top || y >= sides.bottom || x < sides.left || x >= sides.right)
        labels[at] = RULE
}

/** Marks the lines, level and upright, that are too long for a letter. They may slant a little. */
function takeRules(labels: Int32Array, w: number, h: number, lineHeight: number): void {
  const length = Math.max(12, RULE_LENGTH * lineHeight)
  const thickness = Math.max(3, RULE_THICKNESS * lineHeight)
  // The picture's edge cuts some off.
  const isLong: IsLong = (from, to, count) =>
    to - from >= (from > 0 && to < count ? length : length / 2)
  const [row, column] = [
    { count: w, step: 1 },
    { count: h, step: w }
  ]
  const both: [Axis, Axis][] = [
    [row, column],
    [column, row]
  ]
  takeRuns(labels, both, isLong)
  const found = both.flatMap(([along, across]) => thinParts(labels, thickness, along, across))
  for (const { pixels, from, to, count } of found)
    if (isLong(from, to, count)) for (const at of pixels) labels[at] = RULE
}

/** Whether something that begins and ends there, on a side of so many pixels, is too long for a letter. */
type IsLong = (from: number, to: number, count: number) => boolean

/** Straight lines along these axes, which other lines and letters may cross. */
function takeRuns(labels: Int32Array, axes: [along: Axis, across: Axis][], isLong: IsLong): void {
  const runs: [from: number, step: number, count: number][] = []
  const scan = (first: number, step: number, count: number) => {
    let run = 0
    for (let i = 0, at = first; i <= count; i++, at += step) {
      if (i < count && labels[at] === INK) run++
      else {
        if (isLong(i - run, i, count)) runs.push([at - run * step, step, run])
        run = 0
      }
    }
  }
  for (const [along, across] of axes)
    for (let i = 0; i < across.count; i++) scan(i * across.step, along.step, along.count)
  for (const [from, step, count] of runs)
    for (let i = 0, at = from; i < count; i++, at += step) labels[at] = RULE
}

interface Axis {
  count: number
  /** From one pixel to the next. */
  step: number
}

/** The connected parts of the ink that is this thin across, and where they begin and end along. */
function thinParts(labels: Int32Array, thickness: number, along: Axis, across: Axis) {
  const thin = new Uint8Array(labels.length)
  for (let i = 0; i < along.count; i++) {
    let run = 0
    for (let k = 0, at = i * along.step; k <= across.count; k++, at += across.step) {
      if (k < across.count && labels[at] === INK) run++
      else {
        if (run && run <= thickness)
          for (let back = 1; back <= run; back++) thin[at - back * across.step] = 1
        run = 0
      }
    }
  }
  const parts: { pixels: number[]; from: number; to: number; count: number }[] = []
  for (let seed = 0; seed < thin.length; seed++) {
    if (!thin[seed]) continue
    const pixels = [seed]
    let [from, to] = [along.count, 0]
    thin[seed] = 0
    for (const at of pixels) {
      const place = Math.floor(at / along.step) % along.count
      const side = Math.floor(at / across.step) % across.count
      from = Math.min(from, place)
      to = Math.max(to, place + 1)
      for (const a of [-1, 0, 1])
        for (const b of [-1, 0, 1]) {
          if (place + a < 0 || place + a >= along.count || side + b < 0 || side + b >= across.count)
            continue
          const next = at + a * along.step + b * across.step
          if (!thin[next]) continue
          thin[next] = 0
          pixels.push(next)
        }
    }
    parts.push({ pixels, from, to, count: along.count })
  }
  return parts
}

/** Marks what is thicker than the strokes of letters: photographs, and paper beside a dark band. */
function takeSolids(labels: Int32Array, w: number, h: number, radius: number): void {
  const depths = distances(labels, w, h, label => label !== 0)
  const isCore = (at: number) => depths[at] > radius
  if (!depths.some(depth => depth > radius)) return
  const toCore = distances(labels, w, h, (_, at) => !isCore(at))
  for (let at = 0; at < labels.length; at++)
    if (labels[at] && toCore[at] <= radius + 1) labels[at] = RULE
}

/** For each pixel, how many steps it is away from the nearest one that isn't `within`. */
function distances(
  labels: Int32Array,
  w: number,
  h: number,
  within: (label: number, at: number) => boolean
): Uint16Array {
  const steps = new Uint16Array(w * h)
  const nearest = (at: number, x: number, y: number, step: 1 | -1) => {
    const other = (isThere: boolean, to: number) => (isThere ? steps[to] : FAR)
    const row = step * w
    const [hasRow, hasColumn] = [step > 0 ? y > 0 : y < h - 1, step > 0 ? x > 0 : x < w - 1]
    return 1 + Math.min(other(hasRow, at - row), other(hasColumn, at - step))
  }
  for (let at = 0, y = 0; y < h; y++)
    for (let x = 0; x < w; x++, at++)
      steps[at] = within(labels[at], at) ? Math.min(FAR, nearest(at, x, y, 1)) : 0
  for (let at = w * h - 1, y = h - 1; y >= 0; y--)
    for (let x = w - 1; x >= 0; x--, at--) steps[at] = Math.min(steps[at], nearest(at, x, y, -1))
  return steps
}

/** More steps than any picture has pixels along a side. */
const FAR = 60_000
/** The thickness of the boldest strokes, as a share of a line's height, halved. */
const SOLID = 0.22

/** Labels the 8-connected components of what is left. */
function takeLetters(labels: Int32Array, w: number, h: number, inner: Sides): Letter[] {
  const letters: Letter[] = []
  const waiting: number[] = []
  for (let seed = 0; seed < labels.length; seed++) {
    if (labels[seed] !== INK) continue
    const label = letters.length + 1
    const letter: Letter = {
      label,
      left: w,
      top: h,
      right: 0,
      bottom: 0,
      ink: 0,
      inside: 0,
      isVast: false,
      isEdge: false
    }
    let besideRule = 0
    labels[seed] = label
    waiting.push(seed)
    while (waiting.length) {
      const at = waiting.pop()!
      const x = at % w
      const y = (at - x) / w
      letter.ink++
      if (x >= inner.left && x < inner.right && y >= inner.top && y < inner.bottom) letter.inside++
      if (x < letter.left) letter.left = x
      if (x >= letter.right) letter.right = x + 1
      if (y < letter.top) letter.top = y
      if (y >= letter.bottom) letter.bottom = y + 1
      for (let row = y ? -1 : 0; row <= (y < h - 1 ? 1 : 0); row++)
        for (let column = x ? -1 : 0; column <= (x < w - 1 ? 1 : 0); column++) {
          const to = at + row * w + column
          if (labels[to] === RULE) besideRule++
          if (labels[to] !== INK) continue
          labels[to] = label
          waiting.push(to)
        }
    }
    letters.push(letter)
    // The ragged edge of a rule, or the end of a letter that crosses it.
    const thickness = Math.min(letter.right - letter.left, letter.bottom - letter.top)
    letter.isEdge = thickness <= 2 && besideRule >= letter.ink
  }
  return letters
}

/** How far a letter is divided from where it was asked for, and what a part is at least, in heights of a capital. */
const AWAY = 0.3
const LEAST_PART = 0.25

/**
 * Divides a component in which letters touch, near this column, where it has the least ink. Answers what
 * lies behind, or null where there is too little on one side.
 */
export function divide(map: LetterMap, letter: Letter, near: number, inner: Rect): Letter | null {
  const { w, labels, letters, size } = map
  const { label, left, top, right, bottom } = letter
  const inkAt = (x: number) => {
    let ink = 0
    for (let y = top; y < bottom; y++) if (labels[y * w + x] === label) ink++
    return ink
  }
  const least = Math.max(1, Math.round(LEAST_PART * size))
  let [column, fewest] = [0, Number.POSITIVE_INFINITY]
  const end = Math.min(right - least, near + AWAY * size)
  for (let x = Math.ceil(Math.max(left + least, near - AWAY * size)); x <= end; x++) {
    const ink = inkAt(x) + Math.abs(x - near) / 2
    if (ink < fewest) [column, fewest] = [x, ink]
  }
  if (!column) return null
  const behind: Letter = { ...letter, label: letters.length + 1, isVast: false }
  for (const [part, from, to] of [
    [letter, left, column],
    [behind, column, right]
  ] as const) {
    Object.assign(part, { left: to, top: bottom, right: from, bottom: top, ink: 0, inside: 0 })
    for (let y = top; y < bottom; y++)
      for (let x = from; x < to; x++) {
        if (labels[y * w + x] !== label) continue
        labels[y * w + x] = part.label
        part.ink++
        if (x >= inner.x && x < inner.x + inner.w && y >= inner.y && y < inner.y + inner.h)
          part.inside++
        part.left = Math.min(part.left, x)
        part.right = Math.max(part.right, x + 1)
        part.top = Math.min(part.top, y)
        part.bottom = Math.max(part.bottom, y + 1)
      }
  }
  letter.isVast = false
  letters.push(behind)
  return behind
}

/** A straight upright line that is so many times as high as the tallest letter belongs to none. */
const LONGEST_STEM = 1.5

/** The heights of the marked letters. Of a strip through their middle, those are all that it crosses. */
function heightsIn(letters: Letter[]): number[] {
  const marked = letters.filter(({ ink, inside }) => 2 * inside >= ink)
  const crossed = marked.length ? marked : letters.filter(({ ink, inside }) => 4 * inside >= ink)
  return crossed.map(({ top, bottom }) => bottom - top)
}

const tallestIn = (letters: Letter[], lineHeight: number) =>
  Math.max(0.75 * lineHeight, ...heightsIn(letters))

/** The height of capitals: few letters reach higher, and many end below. */
function sizeOf(letters: Letter[], lineHeight: number): number {
  const heights = heightsIn(letters)
    .filter(height => height > 0.25 * lineHeight || lineHeight > 60)
    .sort((a, b) => a - b)
  return heights[Math.floor(0.75 * heights.length)] ?? 0.75 * lineHeight
}

/** How far the end of a letter may lie behind a rule that crosses it. */
const CROSSING = 0.2
/** How far a dot, an accent or a comma stands from its letter. */
const BESIDE = 0.5

/** Finds the nearest letter of every dot, accent and comma. */
function findHosts(letters: Letter[], { w, h }: Pick<PagePixels, 'w' | 'h'>, size: number): void {
  // At the picture's edge it may be the end of a letter.
  const isSmall = ({ left, top, right, bottom }: Letter) =>
    Math.max(right - left, bottom - top) <= SMALL * size &&
    Math.min(left, top, w - right, h - bottom) > 0
  const hosts = letters.filter(letter => !isSmall(letter) && !letter.isVast && !letter.isEdge)
  const ofSmallWords = smallType(letters.filter(isSmall), size)
  for (const letter of letters) {
    // A longer edge is a piece of a rule.
    const isEnd = letter.isEdge && letter.right - letter.left < size
    if (letter.isVast || ofSmallWords.has(letter) || !(isSmall(letter) || isEnd)) continue
    let nearest = (letter.isEdge ? CROSSING : BESIDE) * size
    for (const host of hosts) {
      const dx = Math.max(0, letter.left - host.right, host.left - letter.right)
      const dy = Math.max(0, letter.top - host.bottom, host.top - letter.bottom)
      // In close lines a dot may be as near to the letter above it as to its own.
      const distance = Math.hypot(dx, dy) * (host.bottom <= letter.top && !letter.isEdge ? 2 : 1)
      if (distance >= nearest) continue
      nearest = distance
      letter.host = host
    }
  }
}

/** The height from which something small may be a letter of smaller type, and how far apart these stand. */
const SMALL_TYPE = 0.18
const SMALL_GAP = 0.6

/** Those that stand close together in a row of three or more: smaller words beside the marked ones. */
function smallType(letters: Letter[], size: number): Set<Letter> {
  const follows = (letter: Letter, last: Letter) =>
    letter.left - last.right < SMALL_GAP * (last.bottom - last.top) &&
    Math.min(letter.bottom, last.bottom) - Math.max(letter.top, last.top) >
      0.5 * Math.max(letter.bottom - letter.top, last.bottom - last.top)
  const rows: Letter[][] = []
  for (const letter of letters.toSorted((a, b) => a.left - b.left)) {
    if (letter.bottom - letter.top < SMALL_TYPE * size) continue
    const row = rows.find(others => follows(letter, others.at(-1)!))
    if (row) row.push(letter)
    else rows.push([letter])
  }
  return new Set(rows.filter(({ length }) => length > 2).flat())
}
