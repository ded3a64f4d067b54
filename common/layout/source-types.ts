// What the layout analysis is told about a page.
import type { Rect } from '../rects'
import type { PageModel } from './model'

/** How characters are set. Equal looks of a page are the same object. */
export interface Look {
  /** The font's base name. */
  font: string
  generic: 'serif' | 'sans' | 'mono'
  size: number
  b: boolean
  i: boolean
  /** Six hex digits; "" for black and near-black. */
  color: string
  /** As the words over a recognised scan are. */
  invisible?: boolean
  /** Somebody filled it in, so it stands apart from the words beside it. */
  answer?: boolean
  /** The horizontal scaling in percent, unless it is 100. */
  stretch?: number
  /** A formula in a line of text, whose words only say what is shown. */
  picture?: WordPicture
}

export interface WordPicture {
  png: Uint8Array
  w: number
  h: number
  /** How far it reaches below the baseline. */
  drop: number
}

/** The part of the document that the file itself says some text belongs to. Numbers tell elements apart. */
export interface TextTag {
  /** The paragraph, heading, cell or the like that it is a piece of, and its standard structure type. */
  block: number
  type: string
  /** The list item around it. */
  item?: number
  cell?: number
  row?: number
  table?: number
  isHead?: boolean
  colSpan?: number
  rowSpan?: number
  /** The table stands in a cell of another one. */
  isNested?: boolean
}

/** Characters of one look with no space between them. */
export interface Word {
  text: string
  x: number
  w: number
  /** The sum of its characters' own advances, to which letter spacing adds nothing. */
  advance: number
  /** The baseline's y. */
  base: number
  look: Look
  /** Its place in the page's logical order. */
  order: number
  /** Whether a space comes before it in that order. */
  spaced: boolean
  /** The file has that space: it isn't told from a gap alone. */
  typed?: boolean
  /** The file's blanks lead to it from a sign at the left edge of its cell. */
  isFilled?: boolean
  href?: string
  underlined?: boolean
  /** The space before it is as wide as its line is stretched. */
  isStretched?: boolean
  /** The line's end before it divides a figure. */
  goesOn?: boolean
  tag?: TextTag
  /** The range of its characters in the page's text; only where the engine itself looks at the layout. */
  chars?: [start: number, end: number]
  /** With a hyphen at its end: what the layout analysis knows of the document's compounds. */
  compounds?: ReadonlySet<string>
}

/** Words that follow each other closely on one baseline, with their box on the page. */
export interface Phrase extends Rect {
  /** Their places are measured along and across the baseline. */
  words: Word[]
  /** The size and the baseline of most of its characters. */
  size: number
  base: number
  /** The baseline's direction, in degrees clockwise. */
  angle: number
  /** Upright ideographs from top to bottom. */
  vertical?: boolean
}

/** A rectangle filled with a colour of six hex digits. */
export interface Fill extends Rect {
  color: string
}

export interface SourcePicture extends Rect {
  png: Uint8Array
  /** The words of a drawing, which are in the picture and not among the page's phrases. */
  labels: string
  /** The page's text runs over it. */
  behind: boolean
}

export interface PageSource {
  i: number
  w: number
  h: number
  /** Clockwise quarter turns from the page as it shows to this one, whose text is level. */
  turns?: number
  phrases: Phrase[]
  /** Horizontal and vertical lines, whose height or width is 0. */
  rules: Rect[]
  fills: Fill[]
  pictures: SourcePicture[]
  /** Instead of `pageModel`. */
  modelOf?: (source: PageSource, body: number) => PageModel
}

export interface PackedSource extends Omit<PageSource, 'phrases' | 'modelOf'> {
  /** The words' texts, one a line. */
  texts: string
  looks: Look[]
  tags: (TextTag | undefined)[]
  hrefs: (string | undefined)[]
  /** Each phrase's figures, followed by those of its words. */
  numbers: Float64Array
}

export interface SourceOptions {
  /** "places" leaves their pixels out, which take longest. */
  pictures?: boolean | 'places'
  /** With the values of fields and the text of free-text annotations. */
  answers?: boolean
  /** A page whose text lies on its side is turned for reading, unless this is set. */
  asShown?: boolean
  /** Only where the words stand: without what takes drawing, such as whether they can be seen. */
  isQuick?: boolean
}
