// The records of a page's own content: its objects, their marks, and what can be added to a page.
// Points and rectangles are in page space. Angles are in degrees, counter-clockwise as displayed.
import type { Point, Rect } from '../types'

/** One marked-content mark of an object. */
export interface ObjectMark {
  name: string
  /** What kind of artifact: "Header", "Watermark", ... */
  sub?: string
  /** The program's own tag. */
  tc?: string
  /** The settings that a pagination artifact was made with. */
  spec?: string
}

/** One object of a page's content. */
export interface PageObject {
  /** Its place in the page's object list when it was listed. */
  k: number
  type: number
  box: Rect
  /** False while it is hidden for editing. */
  active: boolean
  marks?: ObjectMark[]
  // Text
  text?: string
  font?: string
  family?: string
  bold?: boolean
  italic?: boolean
  serif?: boolean
  mono?: boolean
  embedded?: boolean
  size?: number
  /** Horizontal scale. */
  sx?: number
  /** Where its baseline starts. */
  base?: [number, number]
  /** Direction of the baseline, positive clockwise as displayed. */
  angle?: number
  /** Text render mode; 3 is invisible. */
  mode?: number
  // Text and paths
  color?: string
  opacity?: number
  // Paths
  stroke?: string
  strokeW?: number
  filled?: boolean
  stroked?: boolean
  // Images
  px?: [number, number]
  filter?: string
}

/** Marks new content as a pagination artifact, by which it is found and removed again. */
export interface ArtifactMark {
  sub: string
  tag?: string
  spec?: string
}

/** Where new content goes and how it is marked. */
export interface Placement {
  mark?: ArtifactMark
  /** Under the page's content instead of over it. */
  behind?: boolean
}

/** What is missing or undefined leaves that part of the path as it is; null takes it away. */
export interface PathStyle {
  fill?: string | null
  stroke?: string | null
  width?: number
}

export interface TextLine {
  text: string
  x: number
  y: number
  font?: string
  color?: string
}

/** How text is set. The page's engine client fills these in for every request. */
export interface TextFonts {
  /** Text in the standard fonts is set in embedded faces of the same design. */
  embed?: boolean
  /** Characters keep their own glyphs and the order in which they are typed. */
  unshaped?: boolean
  /** Registered fonts for the characters that the program's own fonts lack. */
  fallbacks?: string[]
}

export interface AddTextSpec extends Placement, TextFonts {
  lines: TextLine[]
  font: string
  size: number
  color?: string
  opacity?: number
  angle?: number
  sx?: number
}

/** Which font sets a run: the page's own, a registered one, a standard one. */
export interface FontChoice {
  /** The index of a text object whose font to use. */
  likeK?: number
  face?: string
  font?: string
}

export interface TypesetRun extends FontChoice {
  text: string
  size?: number
  color?: string
  sx?: number
  tracking?: number
  rise?: number
  underline?: boolean
  strike?: boolean
}

export interface TypesetSpec extends Placement, TextFonts, FontChoice {
  /** With `likeK`: the text goes before this page object instead of after the last. */
  beforeK?: number
  x: number
  y: number
  /** Lines wrap at this width; none or 0 doesn't wrap. */
  width?: number
  size: number
  /** Line advance as a multiple of the size; 1.2 unless given. */
  lead?: number
  /** 0 left, 1 centre, 2 right, 3 justified. */
  align?: number
  color?: string
  opacity?: number
  angle?: number
  sx?: number
  wordSpace?: number
  /** Above 0 for first lines, below 0 for the lines after them. */
  indent?: number
  lists?: boolean
  paraSpace?: number
  runs?: TypesetRun[]
  text?: string
  /** Reports what setting the text would give, and adds nothing. */
  measure?: boolean
}

export interface TypesetResult {
  lines: number
  height: number
  width: number
  lineWidths: number[]
  /** Pieces of words set in the page's own font, in a registered one, in another than asked for. */
  original: number
  installed: number
  substituted: number
  /** The first eight substituted pieces. */
  words: string[]
}

interface Framed extends Placement {
  rect: Rect
  angle?: number
  opacity?: number
}

export interface AddImageSpec extends Framed {
  data: Uint8Array | ArrayBuffer
  mime: string
}

export interface AddRectSpec extends Placement {
  rect: Rect
  fill?: string
  stroke?: string
  width?: number
  opacity?: number
}

export interface AddPdfPageSpec extends Framed {
  data: Uint8Array | ArrayBuffer
  /** Which page of that PDF. */
  page: number
}

export interface OverlaySpec extends Placement {
  data: Uint8Array | ArrayBuffer
  password?: string
  /** "first", "repeat", or page by page. */
  pick?: string
  /** "stretch", "actual", or fitted in. */
  fit?: string
  opacity?: number
  /** The name of a new layer to put them on. */
  layer?: string
}

export interface ImagePixels {
  w: number
  h: number
  /** RGBA, rows from the top. */
  data: Uint8Array
  /** Whether some pixel is not fully opaque. */
  alpha: boolean
}

export interface ImageInfo {
  page: number
  k: number
  px: [number, number]
  ppi: number
  filter: string
}

/** A recognised word and its box. */
export interface OcrWord extends Rect {
  text: string
  /** Of its baseline, counter-clockwise as displayed: 0, 90, 180 or 270 degrees. */
  angle?: number
  /** How it stands in its line. Without it, the box alone says that. */
  baseline?: WordBaseline
}

/** The part of a line's baseline that a word takes, from where its first letter begins. */
export interface WordBaseline extends Point {
  /** Counter-clockwise degrees: those of the word, and how far its line slopes. */
  angle: number
  length: number
  /** Of the type: all words of a line have the same. */
  size: number
}
