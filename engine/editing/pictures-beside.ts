// The pictures round which the lines of a paragraph flow.
import { apply, type Matrix } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { objectBounds } from '../content/objects/object-reading'
import { boundsOf, rectangle } from '../polygons'
import type { OldLine } from './old-text'
import type { PageGlyphs } from './page-glyphs'
import { ASCENT, DESCENT } from './page-things'

export interface PictureBeside {
  top: number
  bottom: number
  /** Where the lines beside it end, at most. */
  end: number
}

/** In ems: ragged lines may end so near to a picture. */
const GAP = 1

const isBeside = (
  { top, bottom }: { top: number; bottom: number },
  baseline: number,
  size: number
) => baseline + ASCENT * size > bottom && baseline - DESCENT * size < top

/** Those at the right of some lines, while others reach below or above them. */
export function picturesBeside(
  { engine, handles, stream }: PageGlyphs,
  frame: Matrix,
  lines: OldLine[]
): PictureBeside[] {
  if (!lines.some(line => line.wraps)) return []
  const right = Math.max(...lines.map(line => line.right))
  return stream.content.objects.flatMap(({ type }, k): PictureBeside[] => {
    if (type !== OBJECT.image) return []
    const corners = rectangle(objectBounds(engine, handles[k]!))
    const box = boundsOf(corners.map(([x, y]) => apply(frame, x, y)))
    const level = lines.filter(({ baseline, size }) => isBeside(box, baseline, size))
    const ends = level.map(line => line.right)
    if (!level.length || box.left > right || ends.some(end => end > box.left)) return []
    return [{ ...box, end: Math.max(...ends, box.left - GAP * lines[0]!.size) }]
  })
}

/** Where a line ends that has its baseline here, at most. */
export const endBeside = (pictures: PictureBeside[], baseline: number, size: number): number =>
  Math.min(...pictures.filter(one => isBeside(one, baseline, size)).map(({ end }) => end))
