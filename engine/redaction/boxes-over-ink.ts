// The boxes that cover marked letters on a picture. They begin as the marked area, grow over the letters with their
// blurred edges, and draw back from rules and from the letters beside them.
import type { Rect } from '../types'
import { type Letter, type LetterMap, RULE } from './letter-map'

/** Lengths in pixels. */
export interface Reach {
  /** How far ink runs into the paper round it. */
  blur: number
  /** How far into an area something may be spared. */
  deepest: number
}

/** What a pixel of the picture is to the area. */
const [TAKEN, KEPT, VAST] = [1, 2, 3]

/** The area and its letters with their blurred edges, without the ink beside them. */
export function boxesOver(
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
