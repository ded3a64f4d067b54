// Lines that run up or down the page, or upside down. A file may draw each of them in several pieces.
import { groupBy } from '../../../common/group-by'
import type { PageObject } from '../../../engine/content/content-types'
import type { ObjectParts } from '../../../engine/grouping/object-parts'
import type { Rect } from '../../../engine/types'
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

/** How places change when a page is turned until text at this angle runs from left to right. */
function levelling(angle: number) {
  const [cos, sin] = DIRECTIONS[(angle / 90 + 4) % 4]!
  const point = (x: number, y: number): [number, number] => [x * cos + y * sin, y * cos - x * sin]
  const rect = ({ x, y, w, h }: Rect): Rect => {
    const [[x1, y1], [x2, y2]] = [point(x, y), point(x + w, y + h)]
    return {
      x: Math.min(x1, x2),
      y: Math.min(y1, y2),
      w: Math.abs(x2 - x1),
      h: Math.abs(y2 - y1)
    }
  }
  return { point, rect }
}

function levelled(object: TextObject): TextObject {
  const { point, rect } = levelling(object.angle!)
  return { ...object, angle: 0, base: point(...object.base), box: rect(object.box) }
}

/** Turns a page until its text at this angle runs from left to right. */
export function levelledPage(angle: number, { w, h }: { w: number; h: number }) {
  const { point, rect } = levelling(angle)
  const page = rect({ x: 0, y: 0, w, h })
  const boxOf = (box: Rect): Rect => {
    const { x, y, w, h } = rect(box)
    return { x: x - page.x, y: y - page.y, w, h }
  }
  const objectOf = (object: PageObject): PageObject => {
    const [x, y] = point(...(object.base ?? [0, 0]))
    const base: PageObject['base'] = object.base && [x - page.x, y - page.y]
    const own = object.angle ?? 0
    return { ...object, base, box: boxOf(object.box), angle: ((own - angle + 540) % 360) - 180 }
  }
  return { page, boxOf, objectOf }
}
