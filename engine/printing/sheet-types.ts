// A printer's sheet and the pages on it. Lengths on the sheet are in inches, from its top left corner.
import type { Rect } from '../types'

/** The box that a page fills. */
export interface PrintPlace extends Rect {
  page: number
  /** 90: the page is turned a quarter clockwise. */
  rot: 0 | 90
  /** The part of the page that is printed, in page points; all of it unless given. */
  clip?: Rect
  frame?: boolean
}

/** What is drawn around a sheet's first place. */
interface SheetMarks {
  /** Crop marks, which on a poster's tile show where to cut. */
  crop: boolean
  /** Registration targets. */
  reg: boolean
  /** A line of text; "" for none. */
  info: string
}

export interface Sheet {
  w: number
  h: number
  places: PrintPlace[]
  marks?: SheetMarks
}

/** Pages with their comments, without them, with stamps only, or nothing but the form fields. */
export type PrintContent = 'all' | 'doc' | 'stamps' | 'forms'

export interface SheetLook {
  dpi: number
  what: PrintContent
  color: boolean
}
