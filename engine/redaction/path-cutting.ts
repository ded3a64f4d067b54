// Subtracts convex areas from paths, so that no geometry inside them stays in the content stream.

import { ContentScanner } from '../content/content-scanner'
import { decimal } from '../file/pdf-syntax'
import {
  type Bounds,
  between,
  boundsOf,
  grown,
  isInside,
  leftOf,
  meet,
  type Polygon,
  rectangle,
  type Spot
} from '../polygons'

/** The points after the start point: one for a line, three for a cubic Bézier curve. */
type Segment = Spot[]

export interface Subpath {
  from: Spot
  segments: Segment[]
  /** Whether the subpath was closed with `h` or by the painting operator. */
  closed: boolean
  /** The length of the original subpath before this remainder, which shifts the dash phase. */
  dashOffset?: number
}

/** How often a curve is subdivided to find where it enters an area. */
const MAX_SUBDIVISIONS = 10

/** Rectangles this much thinner than an area are rules. */
const THIN = 0.25
/** A box isn't touched by an area that reaches into it with no more than this part of its side. */
const GRAZED = 0.005

interface Cut {
  from: Spot
  segment: Segment
  inside: boolean
}

/** Filled subpaths without what lies in these areas; the same array when nothing does. */
export function cutFills(subpaths: Subpath[], areas: Polygon[]): Subpath[] {
  return cutAll(subpaths, areas, cutFill)
}

/** Stroked subpaths without what lies in these areas; the same array when nothing does. */
export function cutStrokes(subpaths: Subpath[], areas: Polygon[], dashed = false): Subpath[] {
  return cutAll(subpaths, areas, (subpath, area) => cutStroke(subpath, area, dashed))
}

/** The subpaths that aren't wholly in one of the areas, with lines of this width. */
export function withoutUnseen(subpaths: Subpath[], areas: Polygon[], lineWidth: number): Subpath[] {
  return subpaths.filter(({ from, segments }) => {
    const { left, bottom, right, top } = boundsOf([from, ...segments.flat()])
    const corners = rectangle({
      left: left - lineWidth,
      bottom: bottom - lineWidth,
      right: right + lineWidth,
      top: top + lineWidth
    })
    return !areas.some(area => corners.every(corner => isInside(area, corner)))
  })
}

function cutAll(
  subpaths: Subpath[],
  areas: Polygon[],
  cut: (subpath: Subpath, area: Polygon) => Subpath | Subpath[]
): Subpath[] {
  const rest = areas.reduce((left, area) => left.flatMap(subpath => cut(subpath, area)), subpaths)
  return rest.length === subpaths.length && rest.every((subpath, i) => subpath === subpaths[i])
    ? subpaths
    : rest
}

/**
 * What is left of the outline of a filled area. Where it went through the area it now follows the edge,
 * so that everything outside stays filled as it was. The same outline when it doesn't touch the area.
 */
function cutFill(subpath: Subpath, area: Polygon): Subpath[] {
  const cuts = splitSubpath({ ...subpath, closed: true }, area)
  if (!cuts) return [subpath]
  const boxes = cutRectangle(subpath, area)
  if (boxes) return boxes
  const runs = runsOutside(cuts)
  const segments = runs.flatMap((run, i) => {
    const next = runs[(i + 1) % runs.length]
    return [
      ...run.map(({ segment }) => segment),
      ...alongEdge(area, endOf(run), next[0].from).map((point): Segment => [point])
    ]
  })
  return runs.length ? [{ from: runs[0][0].from, segments, closed: true }] : []
}

/**
 * What is left of a rectangle that an area crosses, as rectangles. Thin ones are rules, which must
 * keep their weight: they are cut through or left alone. Null for all other shapes.
 */
function cutRectangle(subpath: Subpath, area: Polygon): Subpath[] | null {
  const inner = sidesOf([subpath.from, ...subpath.segments.flat()])
  const outer = sidesOf(area)
  if (!inner || !outer) return null
  const across = coverage(inner.bottom, inner.top, outer.bottom, outer.top)
  const along = coverage(inner.left, inner.right, outer.left, outer.right)
  if (!across || !along) return [subpath]
  const rest: Bounds[] = []
  if (across === 1) rest.push({ ...inner, right: outer.left }, { ...inner, left: outer.right })
  else if (along === 1) rest.push({ ...inner, top: outer.bottom }, { ...inner, bottom: outer.top })
  else {
    // Without its corners, the area hides nothing but the middle of a straight side.
    const hidesCorner = rectangle(inner).some(corner => isInside(area, corner))
    return hidesCorner ? null : [subpath]
  }
  return rest
    .filter(({ left, bottom, right, top }) => left < right && bottom < top)
    .map(({ left, bottom, right, top }) => {
      const pushed = ([x, y]: Spot): Spot => [
        Math.min(Math.max(x, left), right),
        Math.min(Math.max(y, bottom), top)
      ]
      return {
        ...subpath,
        from: pushed(subpath.from),
        segments: subpath.segments.map(segment => segment.map(pushed))
      }
    })
}

/** The part of a side that an area covers; of a thin one, all or nothing. */
function coverage(from: number, to: number, areaFrom: number, areaTo: number): number {
  const covered = Math.min(to, areaTo) - Math.max(from, areaFrom)
  const part = covered / (to - from)
  if (part < 1 && covered < (areaTo - areaFrom) * GRAZED) return 0
  return to - from < (areaTo - areaFrom) * THIN ? Math.round(part) : part
}

/** Whether the path is one axis-aligned rectangle, which gives nothing away unless it is painted. */
export function isRectangle(subpaths: Subpath[]): boolean {
  return subpaths.length === 1 && !!sidesOf([subpaths[0].from, ...subpaths[0].segments.flat()])
}

/** The bounds of an axis-aligned rectangle; null when the points aren't its corners. */
function sidesOf(points: Spot[]): Bounds | null {
  const corners =
    points.length === 5 && `${points[0]}` === `${points[4]}` ? points.slice(0, 4) : points
  const isRectangle =
    corners.length === 4 &&
    corners.every(([x, y], i) => {
      const [nextX, nextY] = corners[(i + 1) % 4]
      return i % 2 === Number(corners[0][0] === corners[1][0]) ? y === nextY : x === nextX
    })
  return isRectangle ? boundsOf(corners) : null
}

/** What is left of a stroked subpath. The same subpath when it doesn't touch the area. */
function cutStroke(subpath: Subpath, area: Polygon, dashed: boolean): Subpath[] {
  const cuts = splitSubpath(subpath, area)
  if (!cuts) return [subpath]
  // A closed subpath continues through its start point, unless dashes restart there.
  return runsOutside(cuts, subpath.closed && !dashed).map(run => ({
    from: run[0].from,
    segments: run.map(({ segment }) => segment),
    closed: false,
    dashOffset: (subpath.dashOffset ?? 0) + lengthOf(cuts.slice(0, cuts.indexOf(run[0])))
  }))
}

/** The approximate length of these segments; curves count as their control polygon. */
function lengthOf(cuts: Cut[]): number {
  return cuts.reduce((sum, { from, segment }) => {
    const points = [from, ...segment]
    return points.reduce((length, [x, y], i) => {
      const [nextX, nextY] = points[i + 1] ?? [x, y]
      return length + Math.hypot(nextX - x, nextY - y)
    }, sum)
  }, 0)
}

const endOf = (run: Cut[]): Spot => run[run.length - 1].segment.at(-1)!

/** The subpath in segments that are each inside or outside the area; null when all are outside. */
function splitSubpath({ from, segments, closed }: Subpath, area: Polygon): Cut[] | null {
  const points = [from, ...segments.flat()]
  if (!meet(grown(boundsOf(points)), boundsOf(area))) return null
  const last = points[points.length - 1]
  const isOpen = last[0] !== from[0] || last[1] !== from[1]
  const all = closed && isOpen ? [...segments, [from]] : segments
  const cuts: Cut[] = []
  let start = from
  for (const segment of all) {
    if (segment.length === 1) cutStraight(start, segment[0], area, cuts)
    else cutCurve(start, segment, area, MAX_SUBDIVISIONS, cuts)
    start = segment[segment.length - 1]
  }
  return cuts.some(({ inside }) => inside) ? cuts : null
}

function cutStraight(from: Spot, to: Spot, area: Polygon, cuts: Cut[]): void {
  let [enters, leaves] = [0, 1]
  area.forEach((a, i) => {
    const b = area[(i + 1) % area.length]
    const [here, there] = [leftOf(a, b, from), leftOf(a, b, to)]
    if (here < 0 && there < 0) leaves = -1
    else if (here < 0) enters = Math.max(enters, here / (here - there))
    else if (there < 0) leaves = Math.min(leaves, here / (here - there))
  })
  if (enters >= leaves) {
    cuts.push({ from, segment: [to], inside: false })
    return
  }
  const [a, b] = [between(from, to, enters), between(from, to, leaves)]
  if (enters > 0) cuts.push({ from, segment: [a], inside: false })
  cuts.push({ from: a, segment: [b], inside: true })
  if (leaves < 1) cuts.push({ from: b, segment: [to], inside: false })
}

function cutCurve(from: Spot, segment: Segment, area: Polygon, depth: number, cuts: Cut[]): void {
  const points = [from, ...segment]
  const isOutside = area.some((a, i) =>
    points.every(point => leftOf(a, area[(i + 1) % area.length], point) <= 0)
  )
  if (isOutside || !depth || points.every(point => isInside(area, point))) {
    const inside = !isOutside && isInside(area, middleOf(points))
    cuts.push({ from, segment, inside })
    return
  }
  const [a, b, c, d] = points
  const [ab, bc, cd] = [between(a, b, 0.5), between(b, c, 0.5), between(c, d, 0.5)]
  const [abc, bcd] = [between(ab, bc, 0.5), between(bc, cd, 0.5)]
  const middle = between(abc, bcd, 0.5)
  cutCurve(a, [ab, abc, middle], area, depth - 1, cuts)
  cutCurve(middle, [bcd, cd, d], area, depth - 1, cuts)
}

function middleOf([a, b, c, d]: Spot[]): Spot {
  return [(a[0] + 3 * (b[0] + c[0]) + d[0]) / 8, (a[1] + 3 * (b[1] + c[1]) + d[1]) / 8]
}

/** Runs of consecutive outside segments, wrapping round the start of a closed subpath. */
function runsOutside(cuts: Cut[], closed = true): Cut[][] {
  const first = closed ? cuts.findIndex(({ inside }) => inside) : 0
  const runs: Cut[][] = []
  let run: Cut[] | null = null
  for (const cut of [...cuts.slice(first), ...cuts.slice(0, first)]) {
    if (cut.inside) run = null
    else if (run) run.push(cut)
    else runs.push((run = [cut]))
  }
  return runs
}

/** The points along an area's boundary from one point to another, the shorter way round. */
function alongEdge(area: Polygon, from: Spot, to: Spot): Spot[] {
  const [start, end] = [edgeAt(area, from), edgeAt(area, to)]
  if (start === end) return [to]
  const n = area.length
  const forwards = Array.from(
    { length: (end - start + n) % n },
    (_, i) => area[(start + 1 + i) % n]
  )
  const backwards = Array.from(
    { length: (start - end + n) % n },
    (_, i) => area[(start - i + n) % n]
  )
  const length = (points: Spot[]) =>
    [from, ...points].reduce((sum, [x, y], i) => {
      const next = points[i] ?? to
      return sum + Math.hypot(next[0] - x, next[1] - y)
    }, 0)
  return [...(length(forwards) < length(backwards) ? forwards : backwards), to]
}

/** The edge on which a point lies, as the index of its first vertex. */
function edgeAt(area: Polygon, point: Spot): number {
  const distances = area.map((a, i) => {
    const b = area[(i + 1) % area.length]
    return Math.abs(leftOf(a, b, point)) / Math.hypot(b[0] - a[0], b[1] - a[1])
  })
  return distances.indexOf(Math.min(...distances))
}

/** The subpaths that these operators construct, and any other operators found among them. */
export function readPath(content: string): { subpaths: Subpath[]; others: string } {
  const subpaths: Subpath[] = []
  const others: string[] = []
  const scan = new ContentScanner(content)
  const add = (...segment: Segment) => {
    let subpath = subpaths.at(-1)
    // After `h`, the next subpath begins at the start point of the closed one.
    if (subpath?.closed)
      subpaths.push((subpath = { from: subpath.from, segments: [], closed: false }))
    subpath?.segments.push(segment)
  }
  while (scan.next()) {
    const [a, b, c, d, e, f] = scan.numbers(6)
    const subpath = subpaths.at(-1)
    if (scan.op === 'm') subpaths.push({ from: [e, f], segments: [], closed: false })
    else if (scan.op === 'l') add([e, f])
    else if (scan.op === 'c') add([a, b], [c, d], [e, f])
    else if (scan.op === 'v')
      add(subpath?.segments.at(-1)?.at(-1) ?? subpath?.from ?? [c, d], [c, d], [e, f])
    else if (scan.op === 'y') add([c, d], [e, f], [e, f])
    else if (scan.op === 'h' && subpath) subpath.closed = true
    else if (scan.op === 're') subpaths.push(box(c, d, e, f))
    else if (!/^W\*?$/.test(scan.op)) others.push(content.slice(scan.start, scan.end))
  }
  return { subpaths, others: others.join('\n') }
}

function box(x: number, y: number, w: number, h: number): Subpath {
  return { from: [x, y], segments: [[[x + w, y]], [[x + w, y + h]], [[x, y + h]]], closed: true }
}

/** The path construction operators for these subpaths. */
export function writePath(subpaths: Subpath[]): string {
  const point = ([x, y]: Spot) => `${decimal(x)} ${decimal(y)}`
  return subpaths
    .map(({ from, segments, closed }) =>
      [
        `${point(from)} m`,
        ...segments.map(
          segment => `${segment.map(point).join(' ')} ${segment.length > 1 ? 'c' : 'l'}`
        ),
        ...(closed ? ['h'] : [])
      ].join('\n')
    )
    .join('\n')
}
