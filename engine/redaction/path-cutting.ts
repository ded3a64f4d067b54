// Cutting convex areas out of drawn paths, so that nothing is left of the lines that lay in them.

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

/** The spots after its beginning: one for a straight line, three for a curve. */
type Piece = Spot[]

export interface Line {
  from: Spot
  pieces: Piece[]
  /** Whether it is drawn back to where it began. */
  closed: boolean
  /** How much of the whole line came before it, which tells where its dashes begin. */
  before?: number
}

/** How often a curve is halved to find where it enters an area. */
const HALVINGS = 10

/** Boxes that are so much thinner than an area are lines. */
const THIN = 0.25
/** A box isn't touched by an area that reaches into it with no more than this part of its side. */
const GRAZED = 0.005

interface Cut {
  from: Spot
  piece: Piece
  inside: boolean
}

/** The outlines of filled areas without what lies in these areas; the same list when nothing does. */
export function cutOutlines(lines: Line[], areas: Polygon[]): Line[] {
  return cutAll(lines, areas, cutOutline)
}

/** Drawn lines without what lies in these areas; the same list when nothing does. */
export function cutStrokes(lines: Line[], areas: Polygon[], dashed = false): Line[] {
  return cutAll(lines, areas, (line, area) => cutStroke(line, area, dashed))
}

function cutAll(
  lines: Line[],
  areas: Polygon[],
  cut: (line: Line, area: Polygon) => Line | Line[]
): Line[] {
  const rest = areas.reduce((left, area) => left.flatMap(line => cut(line, area)), lines)
  return rest.length === lines.length && rest.every((line, i) => line === lines[i]) ? lines : rest
}

/**
 * What is left of the outline of a filled area. Where it went through the area it now follows the edge,
 * so that everything outside stays filled as it was. The same outline when it doesn't touch the area.
 */
function cutOutline(line: Line, area: Polygon): Line[] {
  const cuts = cutLine({ ...line, closed: true }, area)
  if (!cuts) return [line]
  const boxes = cutBox(line, area)
  if (boxes) return boxes
  const runs = runsOutside(cuts)
  const pieces = runs.flatMap((run, i) => {
    const next = runs[(i + 1) % runs.length]
    return [
      ...run.map(({ piece }) => piece),
      ...alongEdge(area, endOf(run), next[0].from).map((spot): Piece => [spot])
    ]
  })
  return runs.length ? [{ from: runs[0][0].from, pieces, closed: true }] : []
}

/**
 * What is left of a box that an area goes right across, as boxes. Thin boxes are drawn as lines, which must
 * stay as strong as they were: they are cut through or left alone. Null for all other shapes.
 */
function cutBox(line: Line, area: Polygon): Line[] | null {
  const inner = sidesOf([line.from, ...line.pieces.flat()])
  const outer = sidesOf(area)
  if (!inner || !outer) return null
  const across = coverage(inner.bottom, inner.top, outer.bottom, outer.top)
  const along = coverage(inner.left, inner.right, outer.left, outer.right)
  if (!across || !along) return [line]
  const rest: Bounds[] = []
  if (across === 1) rest.push({ ...inner, right: outer.left }, { ...inner, left: outer.right })
  else if (along === 1) rest.push({ ...inner, top: outer.bottom }, { ...inner, bottom: outer.top })
  else {
    // Without its corners, the area hides nothing but the middle of a straight side.
    const hidesCorner = rectangle(inner).some(corner => isInside(area, corner))
    return hidesCorner ? null : [line]
  }
  return rest
    .filter(({ left, bottom, right, top }) => left < right && bottom < top)
    .map(({ left, bottom, right, top }) => {
      const pushed = ([x, y]: Spot): Spot => [
        Math.min(Math.max(x, left), right),
        Math.min(Math.max(y, bottom), top)
      ]
      return {
        ...line,
        from: pushed(line.from),
        pieces: line.pieces.map(piece => piece.map(pushed))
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

/** Whether this is a single upright box, which tells nothing as long as it isn't drawn. */
export function isBox(lines: Line[]): boolean {
  return lines.length === 1 && !!sidesOf([lines[0].from, ...lines[0].pieces.flat()])
}

/** The sides of an upright box; null when the spots aren't its corners. */
function sidesOf(spots: Spot[]): Bounds | null {
  const corners = spots.length === 5 && `${spots[0]}` === `${spots[4]}` ? spots.slice(0, 4) : spots
  const isBox =
    corners.length === 4 &&
    corners.every(([x, y], i) => {
      const [nextX, nextY] = corners[(i + 1) % 4]
      return i % 2 === Number(corners[0][0] === corners[1][0]) ? y === nextY : x === nextX
    })
  return isBox ? boundsOf(corners) : null
}

/** What is left of a drawn line. The same line when it doesn't touch the area. */
function cutStroke(line: Line, area: Polygon, dashed: boolean): Line[] {
  const cuts = cutLine(line, area)
  if (!cuts) return [line]
  // Where a line comes back to its beginning, it goes on; dashes begin anew.
  return runsOutside(cuts, line.closed && !dashed).map(run => ({
    from: run[0].from,
    pieces: run.map(({ piece }) => piece),
    closed: false,
    before: (line.before ?? 0) + lengthOf(cuts.slice(0, cuts.indexOf(run[0])))
  }))
}

/** About how long these pieces are; curves are taken as the lines between their spots. */
function lengthOf(cuts: Cut[]): number {
  return cuts.reduce((sum, { from, piece }) => {
    const spots = [from, ...piece]
    return spots.reduce((length, [x, y], i) => {
      const [nextX, nextY] = spots[i + 1] ?? [x, y]
      return length + Math.hypot(nextX - x, nextY - y)
    }, sum)
  }, 0)
}

const endOf = (run: Cut[]): Spot => run[run.length - 1].piece.at(-1)!

/** The line in pieces that are each inside or outside of the area; null when all of it is outside. */
function cutLine({ from, pieces, closed }: Line, area: Polygon): Cut[] | null {
  const spots = [from, ...pieces.flat()]
  if (!meet(grown(boundsOf(spots)), boundsOf(area))) return null
  const last = spots[spots.length - 1]
  const isOpen = last[0] !== from[0] || last[1] !== from[1]
  const all = closed && isOpen ? [...pieces, [from]] : pieces
  const cuts: Cut[] = []
  let start = from
  for (const piece of all) {
    if (piece.length === 1) cutStraight(start, piece[0], area, cuts)
    else cutCurve(start, piece, area, HALVINGS, cuts)
    start = piece[piece.length - 1]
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
    cuts.push({ from, piece: [to], inside: false })
    return
  }
  const [a, b] = [between(from, to, enters), between(from, to, leaves)]
  if (enters > 0) cuts.push({ from, piece: [a], inside: false })
  cuts.push({ from: a, piece: [b], inside: true })
  if (leaves < 1) cuts.push({ from: b, piece: [to], inside: false })
}

function cutCurve(from: Spot, piece: Piece, area: Polygon, halvings: number, cuts: Cut[]): void {
  const spots = [from, ...piece]
  const isOutside = area.some((a, i) =>
    spots.every(spot => leftOf(a, area[(i + 1) % area.length], spot) <= 0)
  )
  if (isOutside || !halvings || spots.every(spot => isInside(area, spot))) {
    const inside = !isOutside && isInside(area, middleOf(spots))
    cuts.push({ from, piece, inside })
    return
  }
  const [a, b, c, d] = spots
  const [ab, bc, cd] = [between(a, b, 0.5), between(b, c, 0.5), between(c, d, 0.5)]
  const [abc, bcd] = [between(ab, bc, 0.5), between(bc, cd, 0.5)]
  const middle = between(abc, bcd, 0.5)
  cutCurve(a, [ab, abc, middle], area, halvings - 1, cuts)
  cutCurve(middle, [bcd, cd, d], area, halvings - 1, cuts)
}

function middleOf([a, b, c, d]: Spot[]): Spot {
  return [(a[0] + 3 * (b[0] + c[0]) + d[0]) / 8, (a[1] + 3 * (b[1] + c[1]) + d[1]) / 8]
}

/** The pieces outside, joined where they follow each other; round the beginning, too, if it is closed. */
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

/** The way from one spot on the edge of an area to another, the shorter way round. */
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
  const length = (spots: Spot[]) =>
    [from, ...spots].reduce((sum, [x, y], i) => {
      const next = spots[i] ?? to
      return sum + Math.hypot(next[0] - x, next[1] - y)
    }, 0)
  return [...(length(forwards) < length(backwards) ? forwards : backwards), to]
}

/** The edge on which a spot lies: the number of its first corner. */
function edgeAt(area: Polygon, spot: Spot): number {
  const distances = area.map((a, i) => {
    const b = area[(i + 1) % area.length]
    return Math.abs(leftOf(a, b, spot)) / Math.hypot(b[0] - a[0], b[1] - a[1])
  })
  return distances.indexOf(Math.min(...distances))
}

/** The lines that these operations draw, and the operations among them that draw nothing. */
export function readLines(content: string): { lines: Line[]; others: string } {
  const lines: Line[] = []
  const others: string[] = []
  const scan = new ContentScanner(content)
  const add = (...piece: Piece) => {
    let line = lines.at(-1)
    // After closing a line, the next one begins where that one did.
    if (line?.closed) lines.push((line = { from: line.from, pieces: [], closed: false }))
    line?.pieces.push(piece)
  }
  while (scan.next()) {
    const [a, b, c, d, e, f] = scan.numbers(6)
    const line = lines.at(-1)
    if (scan.op === 'm') lines.push({ from: [e, f], pieces: [], closed: false })
    else if (scan.op === 'l') add([e, f])
    else if (scan.op === 'c') add([a, b], [c, d], [e, f])
    else if (scan.op === 'v')
      add(line?.pieces.at(-1)?.at(-1) ?? line?.from ?? [c, d], [c, d], [e, f])
    else if (scan.op === 'y') add([c, d], [e, f], [e, f])
    else if (scan.op === 'h' && line) line.closed = true
    else if (scan.op === 're') lines.push(box(c, d, e, f))
    else if (!/^W\*?$/.test(scan.op)) others.push(content.slice(scan.start, scan.end))
  }
  return { lines, others: others.join('\n') }
}

function box(x: number, y: number, w: number, h: number): Line {
  return { from: [x, y], pieces: [[[x + w, y]], [[x + w, y + h]], [[x, y + h]]], closed: true }
}

/** The path as page content. */
export function writeLines(lines: Line[]): string {
  const spot = ([x, y]: Spot) => `${decimal(x)} ${decimal(y)}`
  return lines
    .map(({ from, pieces, closed }) =>
      [
        `${spot(from)} m`,
        ...pieces.map(piece => `${piece.map(spot).join(' ')} ${piece.length > 1 ? 'c' : 'l'}`),
        ...(closed ? ['h'] : [])
      ].join('\n')
    )
    .join('\n')
}
