// The pictures and boxes round which the lines of a paragraph flow.
import { apply, type Matrix } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { objectBounds } from '../content/objects/object-reading'
import { boundsOf, rectangle } from '../polygons'
import type { OldLine } from './old-text'
import type { PageGlyphs } from './page-glyphs'
import { ASCENT } from './page-things'

export interface PictureBeside {
  top: number
  bottom: number
  /** Where the lines beside it end, at most. */
  end: number
  /** How much further in they begin than others. */
  inset: number
}

/** In ems: ragged lines may end so near to a picture, and how exactly justified ones share their end. */
const [GAP, FLUSH] = [1, 0.1]

/** In ems: what is lower or narrower is a rule or a sign, and no box. */
const LEAST_BOX = 2
const STROKE = 0.2
/** A page with more paths is a drawing. */
const MOST_PATHS = 1000

/** In ems: a picture right below a line reaches up to its descenders. */
const BELOW = 0.05

const isBeside = (
  { top, bottom }: { top: number; bottom: number },
  baseline: number,
  size: number
) => baseline + ASCENT * size > bottom && baseline - BELOW * size < top

/** Those at the side of some lines, while others reach below or above them. */
export function picturesBeside(
  { engine, handles, stream }: PageGlyphs,
  frame: Matrix,
  lines: OldLine[]
): PictureBeside[] {
  if (!lines.some(line => line.wraps)) return []
  const left = Math.min(...lines.map(line => line.left))
  const right = Math.max(...lines.map(line => line.right))
  const { objects } = stream.content
  const hasBoxes = objects.filter(({ type }) => type === OBJECT.path).length < MOST_PATHS
  return objects.flatMap(({ type }, k): PictureBeside[] => {
    const isPath = hasBoxes && type === OBJECT.path
    if (type !== OBJECT.image && !isPath) return []
    const corners = rectangle(objectBounds(engine, handles[k]!))
    const box = boundsOf(corners.map(([x, y]) => apply(frame, x, y)))
    if (isPath) {
      const { size } = lines[0]!
      if (Math.min(box.right - box.left, box.top - box.bottom) < LEAST_BOX * size) return []
      // PDFium's bounds of a stroked path reach a line width too far.
      box.top -= STROKE * size
      box.bottom += STROKE * size
    }
    const level = lines.filter(({ baseline, size }) => isBeside(box, baseline, size))
    if (!level.length || box.left > right || box.right < left) return []
    if (level.every(line => line.right <= box.left)) {
      const beside = withNarrow(lines, level, box.left)
      const ends = beside.flatMap(line => (line.wraps ? line.right : []))
      const [end = 0, next = 0] = ends.sort((a, b) => b - a)
      const { size } = lines[0]!
      return [
        {
          top: Math.max(box.top, beside[0]!.baseline),
          bottom: Math.min(box.bottom, beside.at(-1)!.baseline),
          end: end - next < FLUSH * size && next ? end : Math.max(end, box.left - GAP * size),
          inset: 0
        }
      ]
    }
    const start = Math.min(...level.map(line => line.left))
    if (start < box.right) return []
    // The room around the picture may reach beyond it.
    const further = lines.filter(line => line.left > start - GAP * line.size)
    const top = Math.max(box.top, further[0]!.baseline)
    const bottom = Math.min(box.bottom, further.at(-1)!.baseline)
    return [{ top, bottom, end: Number.POSITIVE_INFINITY, inset: start - left }]
  })
}

/** With the lines above and below them that end before the picture as well: the room around it reaches beyond it. */
function withNarrow(lines: OldLine[], level: OldLine[], end: number): OldLine[] {
  let from = lines.indexOf(level[0]!)
  let to = lines.indexOf(level.at(-1)!)
  const isNarrow = (line?: OldLine) => !!line?.wraps && line.right <= end
  while (isNarrow(lines[from - 1])) from--
  while (isNarrow(lines[to + 1])) to++
  return lines.slice(from, to + 1)
}

/** Where a line ends that has its baseline here, at most, and how much further in it begins than others. */
export function roomAt(
  pictures: PictureBeside[],
  baseline: number,
  size: number
): { end: number; inset: number } {
  const beside = pictures.filter(one => isBeside(one, baseline, size))
  return {
    end: Math.min(...beside.map(({ end }) => end)),
    inset: Math.max(0, ...beside.map(({ inset }) => inset))
  }
}
