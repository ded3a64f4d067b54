// The frame and handles of a selected comment, and what dragging them makes of it.
import {
  CIRCLE,
  FILE_ATTACHMENT,
  FREE_TEXT,
  INK,
  LINE,
  NOTE,
  POLYGON,
  POLYLINE,
  REDACTION,
  STAMP,
  TEXT_MARKUP
} from '../../../common/annot-subtypes'
import type { Annot, Point, Rect } from '../../../engine/types'
import type { TextPiece } from '../../core/document/text-geometry'
import { fromE, toE } from '../../core/util'
import { isHollow } from './comment-picking'
import { mapAnnot } from './map-annot'

const HANDLE_TOLERANCE_PX = 6
/** A box is never dragged smaller than this. */
const SMALLEST = 4

/** A box handle by its number, or an end or corner of a line by its index. */
export interface Handle {
  kind: 'box' | 'pt'
  k: number
}

/** The pointer's shape over each box handle. */
export const HANDLE_CURSORS = [
  'nwse-resize',
  'ns-resize',
  'nesw-resize',
  'ew-resize',
  'nwse-resize',
  'ns-resize',
  'nesw-resize',
  'ew-resize'
]

/** Comments whose size follows from their text or icon. */
function noBoxHandles({ type, segmentRects }: Annot): boolean {
  return (
    type === NOTE ||
    type === FILE_ATTACHMENT ||
    TEXT_MARKUP.has(type) ||
    (type === REDACTION && (segmentRects?.length ?? 0) > 1)
  )
}

/** The eight handles of a rectangle, clockwise from the top-left corner. */
function handlePoints({ x, y, w, h }: Rect): Point[] {
  const [cx, cy, right, bottom] = [x + w / 2, y + h / 2, x + w, y + h]
  return [
    { x, y },
    { x: cx, y },
    { x: right, y },
    { x: right, y: cy },
    { x: right, y: bottom },
    { x: cx, y: bottom },
    { x, y: bottom },
    { x, y: cy }
  ]
}

/** The points of a line or shape that can be moved one by one. */
function freePoints({ type, linePoints, vertices }: Annot): Point[] {
  if (type === LINE) return linePoints ? [linePoints.start, linePoints.end] : []
  return vertices ?? []
}

export function handleAt(annot: Annot, x: number, y: number, ppp: number): Handle | null {
  const tolerance = HANDLE_TOLERANCE_PX / ppp
  const point = freePoints(annot).findIndex(p => Math.hypot(p.x - x, p.y - y) <= tolerance)
  if (point >= 0) return { kind: 'pt', k: point }
  if (annot.type === LINE || noBoxHandles(annot)) return null
  const box = handlePoints(fromE(annot.rect)).findIndex(
    p => Math.abs(p.x - x) < tolerance && Math.abs(p.y - y) < tolerance
  )
  return box >= 0 ? { kind: 'box', k: box } : null
}

/** The comment with one of its box handles dragged to a point. */
export function resizeAnnot(annot: Annot, k: number, { x, y }: Point, keepShape: boolean): Annot {
  const old = fromE(annot.rect)
  let [left, top, right, bottom] = [old.x, old.y, old.x + old.w, old.y + old.h]
  if (k === 0 || k === 6 || k === 7) left = Math.min(x, right - SMALLEST)
  if (k === 2 || k === 3 || k === 4) right = Math.max(x, left + SMALLEST)
  if (k === 0 || k === 1 || k === 2) top = Math.min(y, bottom - SMALLEST)
  if (k === 4 || k === 5 || k === 6) bottom = Math.max(y, top + SMALLEST)
  if (keepShape && k % 2 === 0 && old.w > 0 && old.h > 0) {
    const factor = Math.max((right - left) / old.w, (bottom - top) / old.h)
    // The corner opposite the handle stays where it is.
    if (k === 0 || k === 6) left = right - old.w * factor
    else right = left + old.w * factor
    if (k === 0 || k === 2) top = bottom - old.h * factor
    else bottom = top + old.h * factor
  }
  const scaleX = old.w ? (right - left) / old.w : 1
  const scaleY = old.h ? (bottom - top) / old.h : 1
  const resized = mapAnnot(annot, p => ({
    x: left + (p.x - old.x) * scaleX,
    y: top + (p.y - old.y) * scaleY
  }))
  if (annot.calloutLine && annot.rectangleDifferences) {
    // The text area stretches with the leader, or the two would part.
    const inset = annot.rectangleDifferences
    resized.rectangleDifferences = {
      left: inset.left * scaleX,
      top: inset.top * scaleY,
      right: inset.right * scaleX,
      bottom: inset.bottom * scaleY
    }
  }
  if (annot.type === FREE_TEXT && annot.fontSize && keepShape) {
    const size = Math.round(annot.fontSize * Math.min(scaleX, scaleY) * 10) / 10
    resized.fontSize = Math.max(SMALLEST, size)
  }
  return resized
}

export function keepsShape(annot: Annot, shift: boolean): boolean {
  return shift || annot.type === STAMP
}

/** The comment with one end or corner moved to a point. */
export function movePoint(annot: Annot, k: number, to: Point): Annot {
  const moved: Annot = { ...annot, modified: new Date() }
  if (annot.type === LINE && annot.linePoints) {
    moved.linePoints = { ...annot.linePoints, [k === 0 ? 'start' : 'end']: to }
  } else moved.vertices = annot.vertices?.map((vertex, i) => (i === k ? to : vertex))
  moved.rect = toE(pointsRect(freePoints(moved), annot.strokeWidth ?? 1))
  return moved
}

function pointsRect(points: Point[], strokeWidth: number): Rect {
  const margin = strokeWidth + 2
  const xs = points.map(({ x }) => x)
  const ys = points.map(({ y }) => y)
  const x = Math.min(...xs) - margin
  const y = Math.min(...ys) - margin
  return { x, y, w: Math.max(...xs) + margin - x, h: Math.max(...ys) + margin - y }
}

/** Marks are drawn larger where fingers press them. */
const markSize = () => ('touch' in document.documentElement.dataset ? 1.6 : 1)

export function handlesFor(annot: Annot, ppp: number) {
  const rect = fromE(annot.rect)
  const size = markSize()
  const square = ({ x, y }: Point, side: number, key: string) => (
    <rect
      key={key}
      class="comment-handle"
      x={x * ppp - (side * size) / 2}
      y={y * ppp - (side * size) / 2}
      width={side * size}
      height={side * size}
    />
  )
  return (
    <g key={annot.id}>
      <rect
        class="comment-frame"
        x={rect.x * ppp - 2}
        y={rect.y * ppp - 2}
        width={rect.w * ppp + 4}
        height={rect.h * ppp + 4}
      />
      {annot.type === LINE
        ? freePoints(annot).map((p, k) => (
            <circle
              key={k === 0 ? 'start' : 'end'}
              class="comment-handle"
              cx={p.x * ppp}
              cy={p.y * ppp}
              r={4 * size}
            />
          ))
        : [
            ...freePoints(annot).map((p, k) => square(p, 5, `corner ${k}`)),
            ...(noBoxHandles(annot) ? [] : handlePoints(rect).map((p, k) => square(p, 7, `${k}`)))
          ]}
    </g>
  )
}

/** Catches the presses that are meant for a comment, where a form field or a link lies under it. */
export function shieldOf(annot: Annot, ppp: number, isSelected: boolean) {
  return (
    <g key={annot.id} data-hollow={isHollow(annot) || undefined}>
      {ghost(annot, ppp)}
      {isSelected && handlesFor(annot, ppp)}
    </g>
  )
}

/** The outline of a comment that is being dragged. */
export function ghost(annot: Annot, ppp: number) {
  const { type, linePoints, vertices, inkList, segmentRects, id } = annot
  const path = (points: Point[]) => points.map(({ x, y }) => `${x * ppp},${y * ppp}`).join(' ')
  const { x, y, w, h } = fromE(annot.rect)
  if (type === LINE && linePoints)
    return (
      <polyline
        key={id}
        class="comment-ghost open"
        points={path([linePoints.start, linePoints.end])}
      />
    )
  if (type === POLYGON && vertices)
    return <polygon key={id} class="comment-ghost" points={path(vertices)} />
  if (type === POLYLINE && vertices)
    return <polyline key={id} class="comment-ghost open" points={path(vertices)} />
  if (type === INK && inkList) {
    const strokes = inkList.map(({ points }) => `M${path(points)}`).join(' ')
    return <path key={id} class="comment-ghost open" d={strokes} />
  }
  if (type === CIRCLE)
    return (
      <ellipse
        key={id}
        class="comment-ghost"
        cx={(x + w / 2) * ppp}
        cy={(y + h / 2) * ppp}
        rx={(w / 2) * ppp}
        ry={(h / 2) * ppp}
      />
    )
  const areas = segmentRects?.length ? segmentRects.map(fromE) : [{ x, y, w, h }]
  return <path key={id} class="comment-ghost" d={rectsPath(areas, ppp)} />
}

/** Rectangles as one path: a page can have thousands. */
export function rectsPath(rects: TextPiece[], ppp: number): string {
  const outline = ({ x, y, w, h, corners }: TextPiece) =>
    corners
      ? `M${corners.map(corner => `${corner.x * ppp} ${corner.y * ppp}`).join('L')}z`
      : `M${x * ppp} ${y * ppp}h${w * ppp}v${h * ppp}h${-w * ppp}z`
  return rects.map(outline).join('')
}
