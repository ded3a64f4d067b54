// The marks by which a list's items, clauses and the entries of a table of contents are known.
import { BULLETS, COUNTERS } from '../../../common/list-markers'
import { rightOf } from '../../../common/rects'
import type { TextLine } from './model'

const BULLET_START = new RegExp(`^(${BULLETS})\\s+`)
const NUMBER_START = new RegExp(`^(${COUNTERS})\\s+`)
/** The dots that lead to a page number in a table of contents or an index. */
export const LEADER = /\s*(?:\. ?){5,}\s*(?=[\dixv][\divxlc, –-]*$)/
/** In ems: a number alone is no further from the text that it counts. */
const NUMBER_GAP = 1.6

export const markerOf = (text: string): RegExpExecArray | null =>
  BULLET_START.exec(text) ?? NUMBER_START.exec(text)

/** Alone at the start of a line: a bullet, or the number or letter of a clause, such as "2.1", "(iv)" or "b)". */
export const isMarker = (text: string) =>
  /^([^\p{L}\d]|\d{1,3}(\.\d{1,2})+\.?|\(?(\d{1,3}|\p{L}|[ivxlc]{1,5})[.)])$/u.test(text)

/** Whether a line is one text that hangs on its marker, or on a number close before it. */
export function hasMarker({ cells, size }: TextLine): boolean {
  if (cells.length !== 2 || !/\p{L}{2}/u.test(cells[1].text)) return false
  const [{ text }, next] = cells
  return isMarker(text) || (isNumber(text) && next.x - rightOf(cells[0]) < NUMBER_GAP * size)
}

export const isNumber = (text: string) => /^\d{1,3}$/.test(text)
