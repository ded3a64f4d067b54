// Places where an answer belongs, before they have names.
import type { Rect } from '../../types'

export interface Spot {
  kind: 'text' | 'check' | 'radio'
  rect: Rect
  /** The cell or box that it fills. */
  frame?: Rect
  /** What is printed in the same cell. */
  label?: string
  /** The number of boxes in a row of letter boxes. */
  maxLen?: number
  /** Radio buttons: the number of the group on its page. */
  group?: number
  /** A drawn line is a place only where something names it: how high an answer on it can be. */
  room?: number
  /** One of several places for a single answer, such as the parts of a date. */
  isPart?: boolean
}

export type Names = Map<Spot, string>
