// Spreadsheets cut a long text off at the edge of its cell, by a clipping path, and the text of the next cell follows
// with hardly a gap: "ostermann-so(399) 559-5179". PDFium takes both for one word.
import { objectBounds } from '../content/objects/object-reading'
import type { PdfEngine } from '../pdf-engine'
import { type Bounds, overlap } from '../polygons'
import type { DrawnLine } from './drawn-lines'

/** In parts of a text's height: an italic letter leans so far over the edge of its cell. */
const LEAN = 0.1
/** In the same measure: the letters of one word are closer. */
const LEAST_GAP = 0.05
const SPACE = 32

/** In the same measure: some programs clip each line to its own ink, and rounding takes less of that. */
const LEAST_CUT = 0.05

/** Where a clipping path cuts text off, and from where to where it does so across the line. */
interface Cut {
  at: number
  low: number
  high: number
}

/** Where two text objects follow each other in a line. */
interface Joint {
  /** The character behind it. */
  index: number
  objects: [before: number, after: number]
  /** PDFium sees no blank there. */
  isClose: boolean
}

/** Left, bottom, right and top: level text runs along the first of two, and other text along the second. */
type Sides = [number, number, number, number]

/**
 * The indices of the characters that begin another cell of their line, as far as clipping paths tell. `clips` has those
 * of the text objects that they cut off.
 */
export function cellEdges(
  engine: PdfEngine,
  textPage: number,
  count: number,
  clips: Map<number, Bounds>
): Set<number> {
  const edges = new Set<number>()
  if (!clips.size) return edges
  const { m } = engine
  const cuts = [0, 1].map(axis =>
    Array.from(clips, ([object, clip]) =>
      cutsOf(sidesOf(objectBounds(engine, object)), sidesOf(clip), axis)
    ).flat()
  )
  const seenSides = (object: number) => {
    const clip = clips.get(object)
    const bounds = objectBounds(engine, object)
    return sidesOf(clip ? overlap(bounds, clip) : bounds)
  }
  for (const { index, objects, isClose } of jointsIn(m, textPage, count)) {
    // What one path hides lies together at its edge.
    if (isSame(clips.get(objects[0]), clips.get(objects[1]))) continue
    const axis = Math.abs(Math.sin(m.FPDFText_GetCharAngle(textPage, index))) > 0.7 ? 1 : 0
    if (!cuts[axis].length) continue
    const [a, b] = objects.map(seenSides).sort((a, b) => a[axis] - b[axis])
    const [low, high] = [Math.max(a[1 - axis], b[1 - axis]), Math.min(a[3 - axis], b[3 - axis])]
    const [from, to] = [a[axis + 2], b[axis]]
    const lean = LEAN * (high - low)
    // Elsewhere in its column a longer text may be cut off.
    const isApart = isClose && to - from > LEAST_GAP * (high - low)
    const isHere = (cut: Cut) => cut.low < (low + high) / 2 && cut.high > (low + high) / 2
    const isBetween = ({ at }: Cut) => at > from - lean && at < to + lean
    if (cuts[axis].some(cut => isBetween(cut) && (isApart || isHere(cut)))) edges.add(index)
  }
  return edges
}

const isSame = (a?: Bounds, b?: Bounds) =>
  a && b && sidesOf(a).every((side, i) => side === sidesOf(b)[i])

const sidesOf = ({ left, bottom, right, top }: Bounds): Sides => [left, bottom, right, top]

function cutsOf(box: Sides, clip: Sides, axis: number): Cut[] {
  const [low, high] = [clip[1 - axis], clip[3 - axis]]
  const least = LEAST_CUT * (box[3 - axis] - box[1 - axis])
  const ends = [
    { at: clip[axis], isCut: box[axis] < clip[axis] - least },
    { at: clip[axis + 2], isCut: box[axis + 2] > clip[axis + 2] + least }
  ]
  return ends.flatMap(({ at, isCut }) => (isCut ? [{ at, low, high }] : []))
}

function jointsIn(m: PdfEngine['m'], textPage: number, count: number): Joint[] {
  const joints: Joint[] = []
  let [last, end] = [0, 0]
  for (let index = 0; index < count; index++) {
    const code = m.FPDFText_GetUnicode(textPage, index)
    if (code === SPACE) continue
    const object = code > SPACE ? m.FPDFText_GetTextObject(textPage, index) : 0
    if (last && object && object !== last)
      joints.push({ index, objects: [last, object], isClose: end === index - 1 })
    last = object
    end = index
  }
  return joints
}

/** What may end a cell before the next one begins. The letters of other scripts may stand apart within a word. */
const CELL_END =
  /[a-z](?=[A-Z\u00c0-\u024f\d(+$€£])|\d(?=[A-Za-z\u00c0-\u024f(+$€£])|[A-Z\u00c0-\u024f)%](?=[A-Za-z\u00c0-\u024f\d(+$€£])/g
/** In heights of a character: letters of one word are closer, even where many text objects draw it. */
const APART = 0.05
const CLOSE = 0.03
const SAME_LINE = 0.1

/**
 * The indices of the characters before which PDFium misses a blank: two texts nearly touch, as in a table without any
 * padding. Letters that are set apart have such gaps everywhere. `all` is the page's text.
 */
export function missingBlanks(
  { m, mem }: PdfEngine,
  textPage: number,
  all: string,
  lines: DrawnLine[]
): number[] {
  const found: number[] = []
  // A text object is never more than one cell.
  if (lines.every(({ object }) => object)) return found
  mem.with(32, ptr => {
    /** In heights, between two level characters that stand on one line; null for others. */
    const gapBefore = (index: number): number | null => {
      if (index < 1 || !isInk(all, index - 1) || !isInk(all, index)) return null
      m.FPDFText_GetLooseCharBox(textPage, index - 1, ptr)
      m.FPDFText_GetLooseCharBox(textPage, index, ptr + 16)
      const [top, bottom] = [mem.f32(ptr, 1), mem.f32(ptr, 3)]
      const height = top - bottom
      const isOnLine =
        Math.abs(mem.f32(ptr, 5) - top) < SAME_LINE * height &&
        Math.abs(mem.f32(ptr, 7) - bottom) < SAME_LINE * height
      return isOnLine ? (mem.f32(ptr, 4) - mem.f32(ptr, 2)) / height : null
    }
    for (const { index } of all.matchAll(CELL_END)) {
      const i = index + 1
      const last = m.FPDFText_GetTextObject(textPage, index)
      const object = m.FPDFText_GetTextObject(textPage, i)
      // An italic word is farther from the upright one behind it.
      const mayEnd =
        last &&
        object &&
        object !== last &&
        // Justified lines draw words and figures in pieces, which rounding sets apart.
        !/\p{Ll}\p{Ll}/u.test(all.slice(index, i + 1)) &&
        m.FPDFTextObj_GetFont(last) === m.FPDFTextObj_GetFont(object)
      const gap = mayEnd ? gapBefore(i) : null
      const usual = gap !== null && gap > APART ? (gapBefore(i - 1) ?? gapBefore(i + 1)) : null
      if (usual !== null && usual < CLOSE && m.FPDFText_GetCharAngle(textPage, i) === 0)
        found.push(i)
    }
  })
  return found
}

/** U+FFFE is a hyphen, behind which the text goes on in the next line. */
const isInk = (all: string, i: number) => all.charCodeAt(i) > SPACE && all[i] !== '\ufffe'
