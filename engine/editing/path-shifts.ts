// Paths of which a part moves down: a frame becomes higher, a rule longer. Their corners keep their shape.
import { apply, invert, type Matrix, multiply } from '../../common/matrix'
import { ContentScanner } from '../content/content-scanner'
import { decimal } from '../file/pdf-syntax'
import type { Spot } from '../polygons'
import type { PageGlyphs } from './page-glyphs'

/**
 * Rewrites a path's operators so that points below given heights move down in the frame, or gives
 * up when a slanted line or a curve would straddle a cut. Each segment takes two routes: one
 * measures it in the frame and may mark the path as bent, the other moves its points and writes
 * them back in the path's own coordinates. Both must apply the shifts in the same order, or the
 * check would judge other points than those written.
 */
export interface PathShift {
  /** Down the page. */
  by: number
  /** Only points below this height move. */
  cut?: number
}

const LEVEL = 0.01

/** The operators that paint path `k` after these shifts; undefined when that would bend it. */
export function shiftedPath(
  { stream }: PageGlyphs,
  frame: Matrix,
  k: number,
  shifts: PathShift[]
): string | undefined {
  const { at, end, op, state } = stream.content.objects[k]
  const toFrame = multiply(state.matrix, frame)
  const back = invert(toFrame)
  // A matrix that flattens the path has no finite inverse, so moved points could not be written
  // back.
  if (!back.every(Number.isFinite)) return undefined
  let isBent = false
  const shifted = ([x, y]: Spot): Spot => {
    let [across, down] = apply(toFrame, x, y)
    down = -down
    // Each shift sees where the earlier ones left the point: with cuts at 100 and 105 that move by
    // 10 and 5, 101 becomes 111, then 116. A point exactly on a cut stays.
    for (const { by, cut = Number.NEGATIVE_INFINITY } of shifts) if (down > cut) down += by
    return apply(back, across, -down)
  }
  /** Only upright lines may reach across a cut. */
  const check = (points: Spot[]) => {
    const all = points.map(([x, y]) => {
      const [across, up] = apply(toFrame, x, y)
      return { across, down: -up }
    })
    for (const { by, cut } of shifts) {
      const below = all.filter(({ down }) => cut !== undefined && down > cut)
      const isCut = below.length > 0 && below.length < all.length
      const isUpright = all.every(({ across }) => Math.abs(across - all[0].across) < LEVEL)
      // With a cut at 150 and a shift of 20, an upright side from 100 to 200 just grows to 220; a
      // slanted one would change its angle.
      if (isCut && !isUpright) isBent = true
      for (const point of cut === undefined ? all : below) point.down += by
    }
  }
  const operators: string[] = []
  const write = (points: Spot[], op: string) =>
    operators.push(`${points.flatMap(shifted).map(decimal).join(' ')} ${op}`)
  let [start, last]: Spot[] = [
    [0, 0],
    [0, 0]
  ]
  // A fill closes what is open.
  const close = () => /^s?$/i.test(op) || check([last, start])
  const scan = new ContentScanner(stream.content.text.slice(at, end))
  while (scan.next()) {
    const n = scan.numbers(scan.count)
    const spots: Spot[] = []
    for (let i = 0; i + 1 < n.length; i += 2) spots.push([n[i], n[i + 1]])
    // The subpath before must be checked while its start and last point are still known.
    if (/^(m|re)$/.test(scan.op)) close()
    if (scan.op === 're') {
      const [x, y, w, h] = n
      const corners: Spot[] = [
        [x, y],
        [x + w, y],
        [x + w, y + h],
        [x, y + h]
      ]
      // Each corner moves by itself, so the rectangle is written as lines.
      corners.forEach((corner, i) => {
        check([corner, corners[(i + 1) % 4]])
        write([corner], i ? 'l' : 'm')
      })
      operators.push('h')
      start = last = corners[0]
    } else if (scan.op === 'm') {
      write(spots, 'm')
      start = last = spots[0]
    } else if (scan.op === 'h') {
      check([last, start])
      operators.push('h')
      last = start
    } else if (/^[lcvy]$/.test(scan.op)) {
      // The operands leave out where the segment starts. Control points count too, so a cut
      // between them rejects a curve.
      check([last, ...spots])
      write(spots, scan.op)
      last = spots.at(-1)!
    }
  }
  close()
  return isBent ? undefined : `${operators.join(' ')} ${op}`
}
