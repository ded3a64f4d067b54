// What the tools show over a page while a comment is being drawn.
import type { Point } from '../../../../engine/types'
import { type Look, RED } from '../../records'
import './sketch.css'

export function svgPoints(points: Point[], ppp: number): string {
  return points.map(({ x, y }) => `${x * ppp},${y * ppp}`).join(' ')
}

/** The SVG attributes of an outline in a tool's look. */
export function svgLook({ stroke, width = 2, fill, opacity }: Look, ppp: number) {
  return {
    stroke: stroke ?? RED,
    'stroke-width': Math.max(1, width * ppp),
    fill: fill ?? 'none',
    opacity
  }
}

/** The points that were placed so far. */
export function SketchDots({ points, ppp }: { points: Point[]; ppp: number }) {
  return (
    <>
      {points.map(({ x, y }, i) => (
        <circle key={i} class="sketch-dot" cx={x * ppp} cy={y * ppp} r={3} />
      ))}
    </>
  )
}

/** A running measurement beside a point. */
export function SketchLabel({ at, ppp, text }: { at: Point; ppp: number; text: string }) {
  return (
    <text class="sketch-label" x={at.x * ppp + 10} y={at.y * ppp - 8}>
      {text}
    </text>
  )
}
