// The records of tagging and of the structure tree. Boxes are in page space.
import type { Rect } from '../types'

export interface TagCell extends Rect {
  heading: boolean
  colSpan: number
  rowSpan: number
}

/** What the layout analysis says of a part of a page that becomes a structure element. */
export interface TagBlock extends Rect {
  tag: 'H1' | 'H2' | 'H3' | 'P' | 'LBody' | 'Table' | 'Figure'
  /** A header or footer that repeats from page to page, which nobody wants to hear each time. */
  furniture?: boolean
  /** The page's text runs over this picture. */
  behind?: boolean
  /** Of a table. */
  rows?: TagCell[][]
}

/** How many structure elements were made for parts of the pages, and how many of them are pictures. */
export interface TagCounts {
  parts: number
  figures: number
}
