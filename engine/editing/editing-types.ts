// The records by which the page asks for a block of page text to be read and changed.
import type { Push } from '../../common/line-marks'
import type { TypesetSpec } from '../content/content-types'
import type { Rect } from '../types'

export interface TextLook {
  bold: boolean
  italic: boolean
  underline: boolean
  strike: boolean
  color: string
  /** Of raised and lowered text: the size of the text around it. */
  size: number
  /** 1 superscript, -1 subscript, 0 neither. */
  script: number
}

/** A stretch of text with one look. A line break is "\n". */
export interface RichRun extends TextLook {
  text: string
}

/** Stands in a block's text for a glyph whose character the PDF doesn't tell. */
export const UNKNOWN_CHAR = '\ufffd'

export const [LEFT, CENTER, RIGHT, JUSTIFY] = [0, 1, 2, 3]

/** The page objects that make up a block. */
export interface BlockSource {
  lines: {
    /** Text objects, from left to right. */
    ks: number[]
    /** Paths that underline the line or strike it out. */
    bars: number[]
    /** The objects that draw its bullet. */
    bullet?: number[]
    /** Whether it flows on from the line before. */
    soft?: boolean
    /** Whether it does so without a space. */
    joined?: boolean
    /** Whether it is the row of a table, with its cells. */
    isRow?: boolean
    /** Whether the hyphen at its end belongs to a compound, and stays when the line breaks elsewhere. */
    compound?: boolean
  }[]
  /** 0 left, 1 centred, 2 right, 3 justified. */
  align: number
  /** Whether it reads from the right, when that is known. */
  rtl?: boolean
  /** Whether its lines are entries that stand in the rows of a table, beside others. */
  inRows?: boolean
  /** Whether it is a line of its own, whatever paragraph it stands in. */
  single?: boolean
  /** What it has pushed down the page before. */
  pushed?: Push[]
  /** How wide its lines may become, as a multiple of the widest, when that is known. */
  measure?: number
}

export interface BlockSpacing {
  /** Baseline to baseline, as a multiple of the size. */
  lead?: number
  paraSpace?: number
  /** Letter spacing in points. */
  tracking?: number
  /** Above 0 for first lines, below 0 for the lines after them. */
  indent?: number
}

/** What a block is to become. Whatever is left out stays as it is. */
export interface BlockChange extends BlockSpacing {
  runs: (Partial<TextLook> & { text: string })[]
  /** All text gets another font instead of the fonts of the PDF; its spaces are so many ems wide. */
  replacesFont?: { space: number }
  align?: number
  /** A new wrap width. */
  width?: number
  /** How wide the lines of a block that has never wrapped may grow. */
  room?: number
  /** The same up to what stands beside it. A single word may be wider, rather than break. */
  roomBeside?: number
  /** Baseline to baseline in texts like it, as a multiple of the size: a single line shows none. */
  usualLead?: number
  /**
   * How much further right the first lines of texts like it begin than the others. Below 0 they hang; undefined when no
   * such text has a second line.
   */
  usualIndent?: number
  /** Baseline to baseline from the last line of a list's entry to the next entry, as a multiple of the size. */
  entryStep?: number
  /** All texts of the page, each as the objects of its lines, so that what makes way for this one stays together. */
  texts?: number[][][]
  /** Each part of the page whose text is set in columns, as their areas: what stands in others doesn't make way. */
  columns?: Rect[][]
  /** The areas of the page's tables, whose rows stay whole. */
  tables?: Rect[]
  /** How far down the page the cell reaches in which the text stands. */
  cellEnd?: number
  /** The offsets in the text at which lines start that flow on, when somebody has already seen them so. */
  breaks?: number[]
}

/** A piece of text that no font of the page can show. */
export interface MissingText {
  text: string
  /** The word that it is part of. */
  word: string
  /** The object whose font it should look like. */
  k: number
  bold: boolean
  italic: boolean
  /** How many ems the letters that this font does have advance: they tell which other one is as wide. */
  advances?: [char: string, ems: number][]
}

/**
 * Missing text is typeset on the page first, a piece on each line of this grid, in whatever font has it.
 * Rewriting the block then moves its glyphs to their places.
 */
export const SUPPLY_GRID = { x: 0, y: 0, size: 10, lead: 4, lists: false } satisfies TypesetSpec

/** A block's text, and what a browser needs to show it as the page does. */
export interface ScreenText {
  runs: RichRun[]
  /** Font programs with the glyphs that the PDF has, for each style; none when they have no outlines. */
  fonts: { bold: boolean; italic: boolean; data: Uint8Array }[]
  /** The usual gap between two letters in ems, kerning included. */
  tracking: number
  /** The offsets in the text at which lines start that flow on. */
  breaks: number[]
  /** The offset at which somebody has pointed. */
  caret?: number
  /** How it is aligned: its spaces tell more than where its lines end. */
  align: number
}

export interface SuppliedText {
  /** The index of its first page object. */
  first: number
  /** The width of each piece on the grid. */
  widths: number[]
}
