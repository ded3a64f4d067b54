// Spreadsheets cut a long text off at the edge of its cell, by a clipping path, and the text of the next cell follows
// with hardly a gap: "ostermann-so(399) 559-5179". PDFium takes both for one word.
import { objectBounds } from '../content/objects/object-reading'
import type { PdfEngine } from '../pdf-engine'
import { type Bounds, overlap } from '../polygons'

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
