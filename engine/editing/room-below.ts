// Fits a block that has become longer into the free space below it, by setting its lines a little closer.
import { apply, type Matrix } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { drawModeOf, matrixOf } from '../content/objects/object-reading'
import { type Bounds, boundsOf, type Spot } from '../polygons'
import type { OldText } from './old-text'
import type { PageGlyphs } from './page-glyphs'
import type { NewLine } from './reflow'

/** How much of its leading a block can give up, and the least leading in ems. */
const CLOSEST = 0.8
const LEAST_LEAD = 1
// In ems.
const DESCENT = 0.22
/** By how much more than the leading two paragraphs must lie apart to be told from one. */
const PARAGRAPH_GAP = 0.2
const MAX_RULE = 0.3

/** What stands below a block: where its baseline is, or its upper edge when it isn't text. */
interface Obstacle {
  y: number
  isText: boolean
}

/** The lines, set closer when only that keeps them clear of the `others`, the page's objects below the block. */
export function fitAbove(
  page: PageGlyphs,
  frame: Matrix,
  others: number[],
  old: OldText,
  lines: NewLine[]
): NewLine[] {
  const [first, last] = [lines[0], lines[lines.length - 1]]
  const floor = old.lines[old.lines.length - 1].baseline
  const { size } = old.lines[0]
  if (lines.length < 2 || last.baseline > floor - 0.1 * size) return lines
  const placed = lines.flatMap(line => line.placed)
  const left = Math.min(...placed.map(({ x }) => x))
  const right = Math.max(...placed.map(({ x, w }) => x + w))
  const obstacles = obstaclesBelow(page, frame, others, { left, right, top: floor, size })
  const span = first.baseline - last.baseline
  const step = lines[lines.length - 2].baseline - last.baseline
  const partAbove = (some: Obstacle[], gap: number) =>
    Math.min(
      1,
      ...some.map(({ y, isText }) =>
        isText
          ? (first.baseline - y - gap * size) / (span + step)
          : (first.baseline - y - DESCENT * size) / span
      )
    )
  const texts = obstacles.filter(({ isText }) => isText)
  const part =
    [
      partAbove(obstacles, PARAGRAPH_GAP),
      partAbove(texts, PARAGRAPH_GAP),
      partAbove(texts, 0)
    ].find(one => one >= CLOSEST && one * step >= LEAST_LEAD * size) ?? 1
  if (part === 1) return lines
  return lines.map(line => ({
    ...line,
    baseline: first.baseline - part * (first.baseline - line.baseline)
  }))
}

function obstaclesBelow(
  { engine, handles, stream }: PageGlyphs,
  frame: Matrix,
  others: number[],
  area: { left: number; right: number; top: number; size: number }
): Obstacle[] {
  const { m, mem } = engine
  const boxOf = (handle: number): Bounds =>
    mem.with(16, ptr => {
      m.FPDFPageObj_GetBounds(handle, ptr, ptr + 4, ptr + 8, ptr + 12)
      const [left, bottom, right, top] = [0, 1, 2, 3].map(i => mem.f32(ptr, i))
      const corners: Spot[] = [
        [left, bottom],
        [right, bottom],
        [left, top],
        [right, top]
      ]
      return boundsOf(corners.map(([x, y]) => apply(frame, x, y)))
    })
  return others.flatMap((k): Obstacle[] => {
    const { type } = stream.content.objects[k]
    const { left, right, top, bottom } = boxOf(handles[k])
    if (right <= area.left || left >= area.right || bottom > area.top) return []
    if (type === OBJECT.text) {
      const [x, y] = matrixOf(engine, handles[k]).slice(4)
      const baseline = apply(frame, x, y)[1]
      const isBelow = baseline < area.top - 0.5 * area.size && right - left > 0.1
      return isBelow ? [{ y: baseline, isText: true }] : []
    }
    if (type === OBJECT.path) {
      const isRule = top - bottom < MAX_RULE * area.size
      // The lower edge of the frame around the text.
      if (!isRule && top > area.top && drawModeOf(engine, handles[k])?.stroke)
        return [{ y: bottom, isText: false }]
      return isRule ? [{ y: top, isText: false }] : []
    }
    return type === OBJECT.image && top < area.top ? [{ y: top, isText: false }] : []
  })
}
