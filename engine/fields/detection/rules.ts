// The horizontal and vertical lines of a page, and the cells that they close.
import { overlaps } from '../../../common/rects'
import type { Rect } from '../../types'
import type { Drawing } from './drawing'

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

export function ruleLines({ shapes, w, h }: Drawing): Rules {
  const [across, down]: Rule[][] = [[], []]
  const rule = (at: number, a: number, b: number) => {
    return { at, from: Math.min(a, b), to: Math.max(a, b) }
  }
  for (const { box, stroked, segments } of shapes) {
    const isBackground = !stroked && box.w > 0.8 * w && box.h > 0.5 * h
    for (const [a, b] of isBackground ? [] : segments) {
      const [dx, dy] = [Math.abs(a.x - b.x), Math.abs(a.y - b.y)]
      if (dy < 0.8 && dx >= 3) across.push(rule((a.y + b.y) / 2, a.x, b.x))
      else if (dx < 0.8 && dy >= 3) down.push(rule((a.x + b.x) / 2, a.y, b.y))
    }
  }
  return { across: mergeRules(across), down: mergeRules(down) }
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

/** The cells of tables, and boxes with round corners. */
export function cellsOf({ shapes, w }: Drawing, rules: Rules): Rect[] {
  const cells = tableCells(rules)
  for (const { box, curves, segments } of shapes) {
    // Letters that are drawn as outlines have curves and straight parts too, but not in a box's measure.
    const isBox =
      curves >= 1 &&
      curves <= 8 &&
      segments.length >= 2 &&
      segments.every(([a, b]) => Math.min(Math.abs(a.x - b.x), Math.abs(a.y - b.y)) < 0.8) &&
      segments.length <= 5
    const fits = box.h >= 6 && box.h <= HIGHEST_CELL && box.w >= 6 && box.w <= 0.95 * w
    if (isBox && fits && !cells.some(cell => overlaps(cell, box))) cells.push(box)
    if (cells.length > MOST_CELLS) return []
  }
  return cells
}
