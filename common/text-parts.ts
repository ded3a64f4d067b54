// What belongs together on a page, as the engine's `textParts` tells it.
import type { ColumnInfo } from './layout/model'
import type { Rect } from './rects'

export type Range = [start: number, end: number]

/** The ranges of its characters in the page's text (`PageText`). Each cell that stands in it has its own, with the blanks before it. */
export interface PartLine extends Rect {
  ranges: Range[]
  /** Whether a word of the line before goes on, where that is known. */
  isBroken?: boolean
}

/** Its box is that of the cell, as far as that is known, or of its lines. */
export interface TextPart extends Rect {
  /** Of a cell: its table's number on the page, and its place there. */
  cell?: { table: number; row: number; column: number }
  /** The column of running text in which it stands, where the page has several. */
  cols?: ColumnInfo
  /** From top to bottom. */
  lines: PartLine[]
}
