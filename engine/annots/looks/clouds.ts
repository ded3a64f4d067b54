// Cloudy borders (ISO 32000-1, 12.5.4): arcs of circles whose centres lie along the outline.

import { operands } from '../../../common/operands'
import type { EngineRect, Point } from '../../types'
import { rectAround } from '../stored-geometry'
import type { plotter } from './drawing'

/** The radius of the arcs, by intensity; a cloud reaches as far beyond its outline. */
export const curlRadius = (intensity: number) => 5 * Math.max(0.1, Math.min(intensity, 2))

/** Between the centres of two arcs, in radii. */
const SPACING = 1.35
/** How far each arc goes on into the next one, in radians. */
const CURL = 0.4
const MOST_CURLS = 4000

/** The centres along a polygon, its corners included. */
export function centresAlong(corners: Point[], radius: number): Point[] {
  const sides = corners.map((from, i) => ({ from, to: corners[(i + 1) % corners.length] }))
  const lengthOf = ({ from, to }: (typeof sides)[0]) => Math.hypot(to.x - from.x, to.y - from.y)
  const total = sides.reduce((sum, side) => sum + lengthOf(side), 0)
  const step = Math.max(SPACING * radius, total / MOST_CURLS)
  return sides.flatMap(side => {
    const { from, to } = side
    const count = Math.max(1, Math.round(lengthOf(side) / step))
    return Array.from({ length: count }, (_, i) => ({
      x: from.x + ((to.x - from.x) * i) / count,
      y: from.y + ((to.y - from.y) * i) / count
    }))
  })
}

/** Centres at equal distances around an ellipse. */
export function centresAround({ origin, size }: EngineRect, radius: number): Point[] {
  const [a, b] = [size.width / 2, size.height / 2]
  const at = (angle: number) => ({
    x: origin.x + a + a * Math.cos(angle),
    y: origin.y + b + b * Math.sin(angle)
  })
  const fine = Array.from({ length: 720 }, (_, i) => at((i * Math.PI) / 360))
  const lengths = [0]
  for (const [i, { x, y }] of fine.entries()) {
    const next = fine[(i + 1) % fine.length]
    lengths.push(lengths[i] + Math.hypot(next.x - x, next.y - y))
  }
  const total = lengths.at(-1)!
  const count = Math.max(3, Math.min(fine.length, Math.round(total / (SPACING * radius))))
  return Array.from(
    { length: count },
    (_, i) => fine[lengths.findIndex(length => length >= (total * i) / count)]
  )
}

/** The closed path of the cloud, without the operator that paints it. */
export function cloudPath(
  centres: Point[],
  radius: number,
  plot: ReturnType<typeof plotter>
): string {
  const area = centres.reduce((sum, { x, y }, i) => {
    const next = centres[(i + 1) % centres.length]
    return sum + x * next.y - next.x * y
  }, 0)
  const around = area < 0 ? centres.toReversed() : centres
  const { size } = rectAround(around)
  // What is smaller than a curl is drawn as one.
  if (around.length < 3 || Math.max(size.width, size.height) < radius)
    return arc(around[0], radius, 0, 2 * Math.PI, plot, true)
  /** Where the circles around two centres meet on the outer side. */
  const joints = around.map((from, i) => {
    const to = around[(i + 1) % around.length]
    const [dx, dy] = [to.x - from.x, to.y - from.y]
    const distance = Math.hypot(dx, dy) || 1
    const out = Math.sqrt(Math.max(0, radius ** 2 - distance ** 2 / 4)) / distance
    return { x: (from.x + to.x) / 2 + dy * out, y: (from.y + to.y) / 2 - dx * out }
  })
  const arcs = around.map((centre, i) => {
    const [from, to] = [joints.at(i - 1)!, joints[i]]
    const start = Math.atan2(from.y - centre.y, from.x - centre.x)
    const end = Math.atan2(to.y - centre.y, to.x - centre.x)
    const sweep = (end - start + 4 * Math.PI) % (2 * Math.PI)
    const [before, after] = [around.at(i - 1)!, around[(i + 1) % around.length]]
    const turn =
      (centre.x - before.x) * (after.y - centre.y) - (centre.y - before.y) * (after.x - centre.x)
    // In a corner that points inwards the neighbours meet before their circles reach this one.
    if (turn < 0 && sweep > Math.PI) return i ? `${plot(to)} l` : `${plot(to)} m`
    const curl = arc(centre, radius, start + sweep + CURL, -CURL, plot)
    return `${arc(centre, radius, start, sweep + CURL, plot, !i)}\n${curl}`
  })
  return arcs.join('\n')
}

/** Bézier curves of at most a quarter of a circle each. */
function arc(
  { x, y }: Point,
  radius: number,
  start: number,
  sweep: number,
  plot: ReturnType<typeof plotter>,
  isFirst = false
): string {
  const count = Math.max(1, Math.ceil(Math.abs(sweep) / (Math.PI / 2)))
  const step = sweep / count
  const reach = (4 / 3) * Math.tan(step / 4)
  const on = (angle: number, ahead = 0): Point => ({
    x: x + radius * (Math.cos(angle) - ahead * Math.sin(angle)),
    y: y + radius * (Math.sin(angle) + ahead * Math.cos(angle))
  })
  const curves = Array.from({ length: count }, (_, i) => {
    const [from, to] = [start + i * step, start + (i + 1) * step]
    return `${plot(on(from, reach), on(to, -reach), on(to))} c`
  })
  return [isFirst && `${plot(on(start))} m`, ...curves].filter(Boolean).join('\n')
}

export const ellipsePath = ({ origin, size }: EngineRect, plot: ReturnType<typeof plotter>) => {
  const [a, b] = [size.width / 2, size.height / 2]
  const [x, y] = [origin.x + a, origin.y + b]
  const K = 0.5523
  const at = (along: number, down: number): Point => ({ x: x + a * along, y: y + b * down })
  return [
    `${plot(at(1, 0))} m`,
    `${plot(at(1, K), at(K, 1), at(0, 1))} c`,
    `${plot(at(-K, 1), at(-1, K), at(-1, 0))} c`,
    `${plot(at(-1, -K), at(-K, -1), at(0, -1))} c`,
    `${plot(at(K, -1), at(1, -K), at(1, 0))} c`
  ].join('\n')
}

export const rectanglePath = (
  { origin, size }: EngineRect,
  plot: ReturnType<typeof plotter>
): string => {
  const corner = { x: origin.x, y: origin.y + size.height }
  return `${plot(corner)} ${operands(size.width, size.height)} re`
}
