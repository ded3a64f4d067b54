// A page as the layout analysis sees it: paragraphs, tables and pictures in reading order.

import type { Rect } from '../rects'
import type { Fill, Look, Phrase, SourcePicture, Word } from './source-types'

/** A piece of a line, set off from its neighbours by a wide gap. */
export interface TextCell {
  text: string
  x: number
  w: number
  words: Word[]
}

export interface TextLine extends Rect {
  /** The cells' texts with four spaces between them. */
  text: string
  size: number
  /** The baseline's y. */
  base: number
  /** From left to right. */
  cells: TextCell[]
  phrases: Phrase[]
  /** In a table with rules, between which of them it stands. */
  slab?: number
  /** The line as it stands, if its place is given as it would be without what stands beside it. */
  shown?: TextLine
}

/** A picture with its caption, or a title, for which the lines beside it leave room. */
export interface Inset extends Rect {
  side: 'left' | 'right'
  /** How far those lines keep from it. */
  gaps: { side: number; top: number; bottom: number }
}

/** A column of a horizontal band of the page; `col` counts in reading order. */
export interface ColumnInfo {
  band: number
  n: number
  col: number
  left: number
  right: number
}

export interface StyledRun {
  text: string
  look: Look
  href?: string
  underlined?: boolean
  script?: 'superscript' | 'subscript'
}

export type Align = 'left' | 'center' | 'right' | 'justify'

export interface TabStop {
  x: number
  align: 'left' | 'right'
  dotted?: boolean
}

interface Placed {
  page: number
  bb: Rect
  /** Only in a band of two or more columns. */
  cols?: ColumnInfo
  /** What it is a part of. It comes before the text that flows round it. */
  inset?: Inset
}

export interface TextBlock extends Placed {
  kind: 'h1' | 'h2' | 'h3' | 'p' | 'li' | 'ol'
  /** With its list marker, and with tabs between the cells of a line. */
  text: string
  /** Without the list marker. */
  runs: StyledRun[]
  /** As the page has them. */
  lines: TextLine[]
  /** A list item's bullet, or its number with the "." or ")". */
  marker?: string
  size: number
  /** Where the first line begins, and where the later ones do. */
  x: number
  left: number
  /** The first line begins further in than the others. */
  indent: boolean
  /** The first line's baseline, and the distance between baselines (0 for one line). */
  base: number
  pitch: number
  align: Align
  tabs: TabStop[]
  rtl: boolean
  /** A line of a listing in a fixed-pitch font. */
  code: boolean
  /** What is painted behind it. */
  shade?: Fill
  /** Text at an angle, which has no place among the lines and follows them. */
  aside?: boolean
}

export interface TableCell {
  text: string
  phrases: Phrase[]
  /** Its paragraphs. */
  content: StyledRun[][]
  align: Align
  /** The width of its widest word. */
  widest: number
  /** The room above each paragraph; none where the text simply sits in the middle. */
  gaps?: number[]
  /** Of each paragraph that has tabs: how far from the cell's left edge its pieces begin. */
  stops: number[][]
  column: number
  colSpan: number
  rowSpan: number
  /** It is the lower part of a cell that spans rows. */
  covered?: boolean
  shade?: string
  borders: { top: boolean; left: boolean; bottom: boolean; right: boolean }
}

export interface TableBlock extends Placed {
  kind: 'table'
  /** The edges of the columns and of the rows. */
  xs: number[]
  ys: number[]
  /** The cells of each row cover all columns. */
  rows: TableCell[][]
  /** The text flows round it. */
  isInText?: boolean
}

export interface PictureBlock extends Placed, Pick<SourcePicture, 'png' | 'labels'> {
  kind: 'img'
  /** Text runs over it, or something stands beside it. */
  float?: 'behind' | 'beside'
}

export type PageBlock = TextBlock | TableBlock | PictureBlock

export interface PageModel {
  i: number
  w: number
  h: number
  blocks: PageBlock[]
}

/** A page's number as it shows. */
export interface PageNumber {
  style: 'decimal' | 'lowerRoman' | 'upperRoman'
  value: number
}

/** A line of a running header or footer. */
export interface RunningLine {
  block: TextBlock
  /** Where its runs' text has the page's number. */
  number?: { from: number; to: number }
}

/** A page apart from its running lines, from top to bottom. */
export interface RichPage extends PageModel {
  header: RunningLine[]
  footer: RunningLine[]
  number?: PageNumber
}

export interface RichModel {
  /** The size of the usual text. */
  body: number
  pages: RichPage[]
}

export const isText = (block: PageBlock): block is TextBlock => 'runs' in block
