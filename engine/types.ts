// The records that cross the boundary between a page and its engine workers.
// Page space: points, origin at the top-left corner of the page as displayed, y downwards.
import type { ACTION } from '../common/actions'
import type { Rect } from '../common/rects'

export type { Rect }

export interface Point {
  x: number
  y: number
}

/** A rectangle as annotation records carry it. */
export interface EngineRect {
  origin: Point
  size: { width: number; height: number }
}

/** A page box in PDF user space (y upwards), as the file states it. */
export interface PageBox {
  left: number
  top: number
  right: number
  bottom: number
}

/** Points from the edges of a page as displayed. */
export interface Margins {
  l: number
  t: number
  r: number
  b: number
}

/** What pages are compared by. */
export interface PageStats {
  /** The share of dark pixels in the inner part of the page. */
  ink: number
  /** Mean greys of 24 by 32 cells, row by row. */
  tones: number[]
  chars: number
  textHash: number
  w: number
  h: number
}

export interface PageInfo {
  /** Displayed size in points, rotation applied. */
  w: number
  h: number
  /** Clockwise quarter turns, 0 to 3. */
  rot: number
  label: string
  /** Of the page's dictionary: the page keeps it wherever it moves. 0 for one that is no object yet. */
  objectNumber: number
  /** Points in one unit of its lengths, when that isn't 1 (/UserUnit). Known once `userUnits` was asked. */
  unit?: number
  mediaBox?: PageBox
  cropBox?: PageBox
}

/** What converts between page space and PDF user space; ox and oy are the crop box's corner. */
export interface PageGeometry {
  w: number
  h: number
  rot: number
  ox: number
  oy: number
}

export interface DocMetadata {
  title: string | null
  author: string | null
  subject: string | null
  keywords: string | null
  producer: string | null
  creator: string | null
  creationDate: Date | null
  modificationDate: Date | null
}

export interface DocInfo {
  id: string
  pageCount: number
  /** All pages, unless `open` was asked for the first ones. */
  pages: PageInfo[]
  encrypted: boolean
  ownerUnlocked: boolean
  permissions: number
  securityRevision: number
  /** PDF version times ten; 0 when it can't be told. */
  version: number
  /** 0 none, 1 ordinary, 2 XFA that builds its own pages, 3 ordinary that also carries XFA. */
  formType: number
  signatureCount: number
  signatureFields: number
  jsCount: number
  attachmentCount: number
  tagged: boolean
  lang: string | null
  /** -1 not readable, 0 none, 1 bookmarks, 2 thumbnails, 3 full screen, 4 layers, 5 attachments. */
  pageMode: number
  metadata: DocMetadata
  fileSize: number
}

export interface Destination {
  pageIndex: number
  zoom: { mode: number; params?: { x: number; y: number; zoom: number } }
  view: number[]
}

type Actions = typeof ACTION

/** 0 stands for whatever isn't handled. The name of an attached file may not be known. */
type LinkAction =
  | { type: 0 }
  | { type: Actions['otherFile' | 'attachedFile']; path: string }
  | { type: Actions['web']; uri: string }
  | { type: Actions['launch']; path: string }

/** Where a link, bookmark or named destination leads. */
export type LinkTarget =
  { type: 'destination'; destination: Destination } | { type: 'action'; action: LinkAction }

export interface BookmarkNode {
  title: string
  target?: LinkTarget
  children?: BookmarkNode[]
}

/** A file embedded in the document as a whole. */
export interface AttachmentInfo {
  /** Its index in the /EmbeddedFiles name tree, by which it is addressed. */
  index: number
  name: string
  description: string
  mimeType: string
  size: number
  creationDate?: Date
  checksum: string
}

/** One digital signature that has been given. */
export interface SignatureInfo {
  /** The signature itself, a CMS structure. */
  contents: Uint8Array
  byteRange: number[]
  subFilter: string
  reason?: string
  /** As the file states it: "D:2024...". */
  time?: string
  /** What a certifying signature allows; 0 for others. */
  docMDP: number
}

/** A named destination. */
export interface NamedDest {
  name: string
  page: number
  /** Its left edge and its top in PDF space, where it gives them. */
  x: number | null
  y: number | null
}

/** One annotation. Which of the optional fields it has depends on `type`, its subtype number. */
export interface Annot {
  id: string
  type: number
  pageIndex: number
  rect: EngineRect
  author?: string
  contents?: string
  subject?: string
  created?: Date
  modified?: Date
  flags?: string[]
  /** A layer keeps it off the screen. Only said of a page's annotations; never written. */
  isOnHiddenLayer?: boolean
  custom?: Record<string, unknown>
  inReplyToId?: string
  replyType?: number
  blendMode?: number
  rotation?: number
  unrotatedRect?: EngineRect
  /** Bits: 1 normal, 2 rollover, 4 down. */
  appearanceModes?: number
  color?: string
  strokeColor?: string
  backgroundColor?: string
  opacity?: number
  strokeWidth?: number
  strokeStyle?: number
  strokeDashArray?: number[]
  cloudyBorderIntensity?: number
  rectangleDifferences?: PageBox
  intent?: string
  name?: number
  icon?: number
  state?: string
  stateModel?: string
  target?: LinkTarget
  fontFamily?: number
  fontSize?: number
  fontColor?: string
  textAlign?: number
  verticalAlign?: number
  defaultStyle?: string
  richContent?: string
  calloutLine?: Point[]
  /** Clockwise quarters by which a text box's text is turned on the page as it shows. */
  textTurns?: number
  lineEnding?: number
  linePoints?: { start: Point; end: Point }
  lineEndings?: { start: number; end: number }
  /** What a line shows besides itself. Never written. */
  dimension?: Dimension
  vertices?: Point[]
  segmentRects?: EngineRect[]
  /**
   * Where lines slant, and for new markup on any text that doesn't run level to the right: each segment's
   * upper left corner, as the line reads, and the others clockwise.
   */
  segmentCorners?: Point[][]
  inkList?: { points: Point[] }[]
  overlayColor?: string
  overlayText?: string
  overlayTextRepeat?: boolean
}

export interface Dimension {
  /** How far the line is drawn beside its points; below 0 on the right of its way. */
  leader: number
  /** How far the leader lines go on beyond it. */
  extension: number
  /** Between the points and the leader lines. */
  gap: number
  /** Where its contents stand as a caption. */
  caption?: 'inline' | 'top'
}

/** The form field that a widget shows. */
export interface FormField {
  flag: number
  name: string
  alternateName?: string
  value: string
  /** 0 not readable, 1 push button, 2 check box, 3 radio, 4 combo, 5 list, 6 text, 7 signature. */
  type: number
  maxLen?: number
  options?: { label: string; isSelected: boolean }[]
}

export interface FieldWidget extends Annot {
  field: FormField
  exportValue?: string
}

/** The picture of a stamp: PNG, JPEG or PDF bytes, raw pixels, or a PDF whose page is taken as is. */
export interface StampSource {
  data?: ArrayBuffer | Uint8Array
  imageData?: { data: Uint8ClampedArray | Uint8Array; width: number; height: number }
  appearance?: ArrayBuffer | Uint8Array
}

export interface RenderOptions {
  /** Pixels per point. */
  scale: number
  /** Draws only this part of the page. */
  rect?: Rect
  annots?: boolean
  /** On unless false. */
  forms?: boolean
  transparent?: boolean
  hideText?: boolean
  /** `encodePage` only. */
  gray?: boolean
  /** However long that takes. Otherwise a page with very much on it fails with the code "heavy". */
  inPlace?: boolean
}

export interface PagePixels {
  w: number
  h: number
  /** RGBA, rows from the top. */
  data: Uint8Array
}

export interface PageBitmap {
  w: number
  h: number
  bmp: ImageBitmap
}

export interface EncodedPage {
  w: number
  h: number
  data: Uint8Array
}

export interface PageText {
  n: number
  chars: string[]
  /** n times x, y, w, h. */
  boxes: Float32Array
  sizes: Float32Array
  /** Bits of `common/text-flags.ts`. */
  flags: Uint8Array
  /**
   * Where not all text runs level to the right: the direction of each character's line, clockwise in
   * radians, and how far its cell reaches across that line.
   */
  angles?: Float32Array
  heights?: Float32Array
  /** 1 for each character that a layer hides, where there are any. */
  hidden?: Uint8Array
  /** How many of its characters stand in words and can't be told: neither a search nor a redaction finds them. */
  unreadable: number
}

/** With NUL between its characters: one string passes between threads much faster than thousands. */
export type PackedPageText = Omit<PageText, 'chars'> & { chars: string }

export interface SearchHit {
  start: number
  count: number
  rects: Rect[]
  context: string
}

export interface WebLink {
  url: string
  rects: Rect[]
}

export interface EngineRequest {
  id: number
  op: string
  args?: unknown[]
  /** The same for arrays that have come before the request. */
  isInParts?: true
}

export type EngineReply =
  | {
      id: number
      ok: true
      r: unknown
      /** In the answer, an `ArrayInParts` stands for each array that the page has to take part by part. */
      isInParts?: true
    }
  | { id: number; ok: false; error: string; code?: string }

export interface EngineProgress {
  progress: number
  done: number
  total: number
}

/** One element of a page's structure tree, as tagged documents have it. */
export interface StructNode {
  /** Such as "P" or "H1". */
  type: string
  alt: string
  title: string
  lang: string
  /** -1 for an element without marked content. */
  mcid: number
  children: StructNode[]
}

/** What is told of a PDF that pages or content are taken from. */
export type SourceInfo = Pick<
  DocInfo,
  'pageCount' | 'encrypted' | 'ownerUnlocked' | 'permissions' | 'securityRevision' | 'formType'
>

export interface FlattenedComments {
  count: number
  /** How many are of a kind that can't be drawn. They stay comments. */
  kept: number
}
