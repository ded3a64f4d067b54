// The directions in which the lines of a scan run, as a recogniser reports them: counter-clockwise degrees.
import { median } from '../../common/median'
import type { Point } from '../types'

interface ReadLine {
  /** Its two ends, from left to right for someone who reads the line. */
  baseline: [Point, Point]
  /** From the descenders to the ascenders. */
  size: number
}

/** Degrees by which a baseline that is as crooked as its page may seem to differ. */
export const NOISE = 3
/** So much counts a line at most, in ems. */
const LONGEST = 200

export const quarterOf = (angle: number): number => 90 * Math.round(angle / 90)

const degreesOf = ([from, to]: [Point, Point]) =>
  (Math.atan2(from.y - to.y, to.x - from.x) * 180) / Math.PI

/** How far the page's baselines are turned from the nearest quarter turn. */
export function pageSlope(lines: ReadLine[]): number {
  const slopes = lines.flatMap(({ baseline, size }) => {
    const [from, to] = baseline
    const angle = degreesOf(baseline)
    // A long line says more, and more exactly.
    const weight = Math.ceil(Math.hypot(from.x - to.x, from.y - to.y) / Math.max(1, size))
    return Array(Math.min(weight, LONGEST)).fill(angle - quarterOf(angle)) as number[]
  })
  return median(slopes) ?? 0
}

/** A line is as crooked as its page, unless it clearly runs another way. */
export function lineDirection({ baseline }: Pick<ReadLine, 'baseline'>, slope: number) {
  const own = degreesOf(baseline)
  const quarter = quarterOf(own)
  const angle = Math.abs(own - quarter - slope) < NOISE ? quarter + slope : own
  const radians = (angle * Math.PI) / 180
  return { angle, cos: Math.cos(radians), sin: Math.sin(radians), isUpright: quarter % 180 !== 0 }
}
