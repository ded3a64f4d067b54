// Line endings (ISO 32000-1, table 176), as large as the line is wide.

import { ENDING } from '../../../common/annot-subtypes'
import type { Point } from '../../types'

/** A path in line widths: x goes on along the line beyond its end, y to its left. */
interface Ending {
  path: [x: number, y: number][]
  isClosed?: boolean
}

const CIRCLE_STEPS = 24
const circle = Array.from({ length: CIRCLE_STEPS }, (_, i): [number, number] => {
  const angle = (2 * Math.PI * i) / CIRCLE_STEPS
  return [2.5 * Math.cos(angle), 2.5 * Math.sin(angle)]
})

/** Its sides are 9 long and 30° off the line. */
const [LENGTH, HALF] = [9 * Math.cos(Math.PI / 6), 4.5]
const arrow = (way: 1 | -1): [number, number][] => [
  [-way * LENGTH, HALF],
  [0, 0],
  [-way * LENGTH, -HALF]
]

const ENDINGS: Record<number, Ending | undefined> = {
  [ENDING.SQUARE]: {
    path: [
      [-3, -3],
      [3, -3],
      [3, 3],
      [-3, 3]
    ],
    isClosed: true
  },
  [ENDING.CIRCLE]: { path: circle, isClosed: true },
  [ENDING.DIAMOND]: {
    path: [
      [0, -3],
      [3, 0],
      [0, 3],
      [-3, 0]
    ],
    isClosed: true
  },
  [ENDING.OPEN_ARROW]: { path: arrow(1) },
  [ENDING.CLOSED_ARROW]: { path: arrow(1), isClosed: true },
  [ENDING.BUTT]: {
    path: [
      [0, -3],
      [0, 3]
    ]
  },
  [ENDING.REVERSED_OPEN_ARROW]: { path: arrow(-1) },
  [ENDING.REVERSED_CLOSED_ARROW]: { path: arrow(-1), isClosed: true },
  [ENDING.SLASH]: {
    path: [
      [-HALF, -LENGTH],
      [HALF, LENGTH]
    ]
  }
}

export interface PlacedEnding {
  points: Point[]
  isClosed: boolean
}

/** The ending of a line that comes from `from` and ends at `tip`; null for none. */
export function endingAt(
  style: number | undefined,
  tip: Point,
  from: Point,
  lineWidth: number
): PlacedEnding | null {
  const ending = ENDINGS[style ?? ENDING.NONE]
  if (!ending) return null
  const size = Math.max(1, lineWidth)
  const length = Math.hypot(tip.x - from.x, tip.y - from.y) || 1
  const [alongX, alongY] = [
    (size * (tip.x - from.x)) / length || 0,
    (size * (tip.y - from.y)) / length || 0
  ]
  // Records have y downwards.
  const points = ending.path.map(([x, y]) => ({
    x: tip.x + x * alongX + y * alongY,
    y: tip.y + x * alongY - y * alongX
  }))
  return { points, isClosed: !!ending.isClosed }
}
