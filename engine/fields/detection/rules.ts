// The horizontal and vertical lines of a page, and the cells that they close.
import { bottomOf, overlaps, padRect, rightOf } from '../../../common/rects'
import type { Rect } from '../../types'
import { charsInside, type Drawing, type Shape } from './drawing'

/** A horizontal rule lies at a y and runs along x; a vertical one the other way round. */
export interface Rule {
  at: number
  from: number
  to: number
}

export interface Rules {
  across: Rule[]
  down: Rule[]
}

/** Rules this close together are one. */
export const SAME_LEVEL = 1.6
/** A rule may fall short of another by this much and still meet it. */
export const SLACK = 2
const HIGHEST_CELL = 90
/** More are graph paper or a drawing. */
const MOST_CELLS = 400

/** Some word processors underline each space on its own. */
const SHORTEST_PIECE = 2

/** Filled shapes up to this thickness are lines; others are areas, whose edges divide no table. */
const THICKEST_RULE = 3.5

function isArea({ stroked, box, segments }: Shape): boolean {
  if (stroked || Math.min(box.w, box.h) <= THICKEST_RULE) return false
  const [x, y] = [box.x + box.w / 2, box.y + box.h / 2]
  const doubled = segments.reduce(
    (sum, [a, b]) => sum + (a.x - x) * (b.y - y) - (b.x - x) * (a.y - y),
    0
  )
  // The two edges of a bevelled frame are drawn as thin angles.
  return Math.abs(doubled) > (box.w * box.h) / 2
}

/** A small square is a box to tick: its sides divide nothing, however close to a table's lines. */
function isTickBox({ box, stroked, curves, segments }: Shape): boolean {
  const { w, h } = box
  const isSmall = Math.min(w, h) >= 6 && Math.max(w, h) <= 15 && Math.abs(w - h) < 3
  return stroked && !curves && isSmall && segments.length >= 4 && isUpright(segments)
}

export const ruleLines = ({ shapes }: Drawing): Rules =>
  rulesOf(shapes.filter(shape => !isArea(shape) && !isTickBox(shape)))

function rulesOf(shapes: Shape[]): Rules {
  const [across, down]: Rule[][] = [[], []]
  const rule = (at: number, a: number, b: number) => {
    return { at, from: Math.min(a, b), to: Math.max(a, b) }
  }
  for (const { segments } of shapes)
    for (const [a, b] of segments) {
      const [dx, dy] = [Math.abs(a.x - b.x), Math.abs(a.y - b.y)]
      if (dy < 0.8 && dx >= SHORTEST_PIECE) across.push(rule((a.y + b.y) / 2, a.x, b.x))
      else if (dx < 0.8 && dy >= 3) down.push(rule((a.x + b.x) / 2, a.y, b.y))
    }
  const isRule = ({ from, to }: Rule) => to - from >= 3
  return { across: mergeRules(across).filter(isRule), down: mergeRules(down) }
}

/** Joins the pieces and the two edges of each line. The result is sorted by level. */
function mergeRules(rules: Rule[]): Rule[] {
  const merged: Rule[] = []
  let nearest = 0
  for (const rule of rules.toSorted((a, b) => a.at - b.at || a.from - b.from)) {
    while (merged[nearest]?.at < rule.at - SAME_LEVEL) nearest++
    const other = merged
      .slice(nearest)
      .find(({ from, to }) => rule.from <= to + SLACK && rule.to >= from - SLACK)
    if (!other) merged.push({ ...rule })
    else [other.from, other.to] = [Math.min(other.from, rule.from), Math.max(other.to, rule.to)]
  }
  return merged.length < rules.length ? mergeRules(merged) : merged
}

interface Level {
  at: number
  rules: Rule[]
}

/** The distinct positions of sorted rules, each with the rules that lie there. */
function levelsOf(rules: Rule[]): Level[] {
  const levels: Level[] = []
  for (const rule of rules) {
    const level = levels.at(-1)
    if (level && rule.at - level.at <= SAME_LEVEL) level.rules.push(rule)
    else levels.push({ at: rule.at, rules: [rule] })
  }
  return levels
}

const covering = ({ rules }: Level, from: number, to: number) =>
  rules.find(rule => rule.from <= from + SLACK && rule.to >= to - SLACK)

function tableCells({ across, down }: Rules): Rect[] {
  const [rows, columns] = [levelsOf(across), levelsOf(down)]
  const cells: Rect[] = []
  for (const [i, row] of rows.entries()) {
    // A side that only just reaches this level belongs to a cell above.
    const sides = columns.flatMap(column => covering(column, row.at, row.at + 5) ?? [])
    const below = rows.slice(i + 1).filter(({ at }) => at - row.at <= HIGHEST_CELL)
    for (const [n, right] of sides.slice(1).entries()) {
      const left = sides[n]
      const top = right.at - left.at >= 5 && covering(row, left.at, right.at)
      const last = top && below.find(level => covering(level, left.at, right.at))
      if (!top || !last) continue
      const bottom = covering(last, left.at, right.at)!
      if (bottom.at - top.at >= 5 && Math.min(left.to, right.to) >= bottom.at - SLACK)
        cells.push({ x: left.at, y: top.at, w: right.at - left.at, h: bottom.at - top.at })
    }
    if (cells.length > MOST_CELLS) return []
  }
  return cells
}

/** A cell of a table, or a box. */
export interface Frame extends Rect {
  /** Made by its colour alone. */
  isTint?: boolean
}

export function cellsOf({ shapes, chars, w }: Drawing, rules: Rules): Frame[] {
  const cells: Frame[] = tableCells(rules)
  for (const shape of shapes) if (isTickBox(shape)) cells.push(shape.box)
  const boxes = shapes.filter(shape => isBox(shape, w))
  for (const { curves, box } of boxes)
    if (curves && !cells.some(cell => overlaps(cell, box))) cells.push(box)
  const known = new Map<Rect, boolean>()
  const isEmpty = (box: Rect) => {
    const empty = known.get(box) ?? !charsInside(chars, box).length
    known.set(box, empty)
    return empty
  }
  // A tint that fills a part of an empty cell is decoration; beside a label it marks the place.
  const isPlace = (box: Rect) => {
    const around = cells.filter(cell => overlaps(cell, padRect(box, -SLACK)))
    if (!around.length) return true
    return around.every(cell => holds(cell, box)) && isEmpty(box) && !around.some(isEmpty)
  }
  const tints = boxes.filter(shape => isArea(shape) && isPlace(shape.box))
  cells.push(...tints.map(({ box }) => ({ ...box, isTint: true })))
  return cells.length > MOST_CELLS ? [] : cells
}

const isUpright = (segments: Shape['segments']) =>
  segments.every(([a, b]) => Math.min(Math.abs(a.x - b.x), Math.abs(a.y - b.y)) < 0.8)

/** Letters that are drawn as outlines have curves and straight parts too, but fewer straight ones. */
function isBox({ box, segments }: Shape, pageWidth: number): boolean {
  const straight = segments.reduce((sum, [a, b]) => sum + Math.hypot(a.x - b.x, a.y - b.y), 0)
  const fits = box.h >= 6 && box.h <= HIGHEST_CELL && box.w >= 6 && box.w <= 0.95 * pageWidth
  return fits && isUpright(segments) && segments.length <= 5 && straight >= box.w + box.h
}

/** Whether a box lies in another that is larger. */
export function holds(outer: Rect, inner: Rect): boolean {
  const isInside =
    inner.x >= outer.x - 0.5 &&
    inner.y >= outer.y - 0.5 &&
    rightOf(inner) <= rightOf(outer) + 0.5 &&
    bottomOf(inner) <= bottomOf(outer) + 0.5
  return isInside && (inner.w < outer.w - 1 || inner.h < outer.h - 1)
}
