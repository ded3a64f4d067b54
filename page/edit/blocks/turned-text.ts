// Lines that run up or down the page, or upside down. A file may draw each of them in several pieces.
import { groupBy } from '../../../common/group-by'
import type { ObjectParts } from '../../../engine/grouping/object-parts'
import type { TextObject } from './lines'
import { linesInParts } from './parts'

interface TurnedLine {
  text: string
  /** As they read. */
  objects: TextObject[]
}

/** Text at any other angle than these stays in its pieces. */
export function turnedLines(objects: TextObject[], parts?: ObjectParts): TurnedLine[] {
  const byKey = new Map(objects.map(one => [one.k, one]))
  return Array.from(
    groupBy(objects, ({ angle }) => angle!),
    ([angle, own]) =>
      angle % 90
        ? own.filter(({ text }) => text.trim()).map(one => ({ text: one.text, objects: [one] }))
        : linesInParts(own.map(levelled), [], new Set(), parts).map(({ text, ks }) => ({
            text,
            objects: ks.map(k => byKey.get(k)!)
          }))
  ).flat()
}

/** Where text of 0, 90, 180 and 270 degrees runs to. */
const DIRECTIONS = [
  [1, 0],
  [0, 1],
  [-1, 0],
  [0, -1]
] as const

/** Turned until it runs from left to right. */
function levelled(object: TextObject): TextObject {
  const [cos, sin] = DIRECTIONS[(object.angle! / 90 + 4) % 4]!
  const turn = (x: number, y: number): [number, number] => [x * cos + y * sin, y * cos - x * sin]
  const { x, y, w, h } = object.box
  const [[x1, y1], [x2, y2]] = [turn(x, y), turn(x + w, y + h)]
  const box = {
    x: Math.min(x1, x2),
    y: Math.min(y1, y2),
    w: Math.abs(x2 - x1),
    h: Math.abs(y2 - y1)
  }
  return { ...object, angle: 0, base: turn(...object.base), box }
}
