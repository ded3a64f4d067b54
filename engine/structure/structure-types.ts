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

/** One structure element of a tagged document. */
export interface StructItem {
  /** "12 0 R" for an element that is an object of its own, else its parent's ref, "/" and its place in it. */
  ref: string
  /** The standard structure type, such as "H1". */
  s: string
  /** Where it begins; -1 when it belongs to no page. */
  page: number
  /** Its own marked content, which may go on over several pages. */
  contents: { mcid: number; page: number }[]
  alt: string
  /** The parent's ref, or "root". */
  parent: string
  /** Its place among the parent's kids, of which content items count too, and how many those are. */
  index: number
  siblings: number
}

export interface StructMove {
  ref: string
  /** How many places later among its parent's kids; below 0 for earlier. */
  by: number
}

export interface StructChange {
  ref: string
  s?: string
  /** Blank takes the description away. */
  alt?: string
}

/** An element that has something on a page, in the order in which the page is read. */
export interface PagePart extends Pick<StructItem, 'ref' | 's' | 'alt'> {
  /** Missing when nothing of it can be found on the page. */
  box?: Rect
  text: string
  /** The moves that have it read before the part before it, or after the next; null at either end. */
  earlier: StructMove | null
  later: StructMove | null
}

export interface TaggedFigure extends Pick<StructItem, 'ref' | 'page' | 'alt'> {
  /** Its marked content on that page. */
  mcids: number[]
}
