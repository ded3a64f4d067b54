// What all comments share: how a new one's record starts, the look of each tool, the names of the kinds.
import * as Subtype from '../../common/annot-subtypes'
import type { Annot, Rect } from '../../engine/types'
import { app } from '../core/app'
import type { IconName } from '../core/controls/icons'
import type { Doc } from '../core/document/doc'
import type { TextPiece } from '../core/document/text-geometry'
import { fromE, toE, uid } from '../core/util'

/** A comment that is not on a page yet. */
export type NewComment = Omit<Annot, 'pageIndex'>

export function author(): string {
  return app.settings.author || 'Author'
}

export function annotBase(type: number, rect: Rect, extra: Partial<Annot> = {}): NewComment {
  const now = new Date()
  return {
    id: uid(),
    type,
    rect: toE(rect),
    author: author(),
    created: now,
    modified: now,
    flags: ['print'],
    ...extra
  }
}

/** The segments of markup over pieces of lines. */
export function segmentsOf(pieces: TextPiece[]): Partial<Annot> {
  const segmentRects = pieces.map(toE)
  if (!pieces.some(({ corners }) => corners)) return { segmentRects }
  const cornersOf = ({ x, y, w, h, corners }: TextPiece) =>
    corners ?? [
      { x, y },
      { x: x + w, y },
      { x: x + w, y: y + h },
      { x, y: y + h }
    ]
  return { segmentRects, segmentCorners: pieces.map(cornersOf) }
}

/** The pieces of lines that a markup or a redaction mark covers. */
export const piecesOf = ({ segmentRects, segmentCorners, rect }: Annot): TextPiece[] =>
  segmentRects?.length
    ? segmentRects.map((segment, i) => ({ ...fromE(segment), corners: segmentCorners?.[i] }))
    : [fromE(rect)]

/** How a tool's comments look. Each tool reads the keys that make sense for it. */
export interface Look {
  /** Of text markup, notes, carets and paperclips. */
  color?: string
  opacity?: number
  icon?: string
  fontColor?: string
  fontSize?: number
  /** One of the standard fonts 0 to 11: Courier, Helvetica and Times, four styles each. */
  font?: number
  /** 0 left, 1 centre, 2 right. */
  align?: number
  /** Line or border colour; null for a text box without a border. */
  stroke?: string | null
  width?: number
  fill?: string | null
  /** One of `BORDER`. */
  style?: number
  /** Each one of `ENDING`. */
  startArrow?: number
  endArrow?: number
}

const { SOLID, DASHED, CLOUDY } = Subtype.BORDER
/** The blend mode that lets the page show through. */
export const MULTIPLY = 1
export const RED = '#d32f2f'
export const HELVETICA = 4
const TEXT = { fontColor: '#1f1f1f', fontSize: 12, font: HELVETICA }
const OUTLINE = { stroke: RED, width: 2, opacity: 1, style: SOLID }
const DIMENSION = { stroke: RED, width: 1.5, opacity: 1 }

export const TOOL_DEFAULTS: Record<string, Look> = {
  highlight: { color: '#ffeb3b', opacity: 1 },
  underline: { color: '#1e7d32', opacity: 1 },
  strikeout: { color: RED, opacity: 1 },
  squiggly: { color: '#7b1fa2', opacity: 1 },
  note: { color: '#ffd400', icon: 'Comment' },
  textbox: { ...TEXT, stroke: RED, width: 1, fill: null, opacity: 1 },
  typewriter: TEXT,
  callout: { ...TEXT, stroke: RED, width: 1, fill: '#ffffff', opacity: 1 },
  pencil: { stroke: '#1e4fd8', width: 2, opacity: 1 },
  highlighter: { stroke: '#ffeb3b', width: 14, opacity: 0.45 },
  rect: { ...OUTLINE, fill: null },
  ellipse: { ...OUTLINE, fill: null },
  cloud: { ...OUTLINE, fill: null, style: CLOUDY },
  line: OUTLINE,
  arrow: { ...OUTLINE, endArrow: Subtype.ENDING.OPEN_ARROW },
  polygon: { ...OUTLINE, fill: null },
  polyline: OUTLINE,
  distance: { ...DIMENSION, startArrow: Subtype.ENDING.BUTT, endArrow: Subtype.ENDING.BUTT },
  perimeter: DIMENSION,
  area: { ...DIMENSION, fill: null },
  caret: { color: '#1e4fd8' },
  attach: { color: '#2f6fb3' },
  redact: { fill: '#000000' }
}

/** A tool's present look: its default under what the user chose. */
export function props(tool: string): Look {
  return app.toolProps(tool, TOOL_DEFAULTS[tool] ?? {})
}

/** A shape's fields for a look. */
export function outlineLook(look: Look): Partial<Annot> {
  const { stroke, width = 2, fill, opacity = 1, style = SOLID } = look
  return {
    color: fill ?? 'transparent',
    strokeColor: stroke ?? RED,
    strokeWidth: width,
    opacity,
    ...borderStyle(style, width)
  }
}

export function borderStyle(style: number, width: number): Partial<Annot> {
  const dash = width || 1
  return {
    strokeStyle: style,
    cloudyBorderIntensity: style === CLOUDY ? 1 : undefined,
    strokeDashArray: style === DASHED ? [3 * dash, 2 * dash] : undefined
  }
}

interface CommentKind {
  name: string
  icon: IconName
}

export const COMMENT_KINDS: Record<number, CommentKind> = {
  [Subtype.NOTE]: { name: 'Note', icon: 'sticky-note' },
  [Subtype.FREE_TEXT]: { name: 'Text box', icon: 'type' },
  [Subtype.LINE]: { name: 'Line', icon: 'minus' },
  [Subtype.SQUARE]: { name: 'Rectangle', icon: 'square' },
  [Subtype.CIRCLE]: { name: 'Oval', icon: 'circle' },
  [Subtype.POLYGON]: { name: 'Polygon', icon: 'pentagon' },
  [Subtype.POLYLINE]: { name: 'Lines', icon: 'spline' },
  [Subtype.HIGHLIGHT]: { name: 'Highlight', icon: 'highlighter' },
  [Subtype.UNDERLINE]: { name: 'Underline', icon: 'underline' },
  [Subtype.SQUIGGLY]: { name: 'Squiggly', icon: 'spline' },
  [Subtype.STRIKEOUT]: { name: 'Strikethrough', icon: 'strikethrough' },
  [Subtype.STAMP]: { name: 'Stamp', icon: 'stamp' },
  [Subtype.CARET]: { name: 'Insert text', icon: 'chevron-up' },
  [Subtype.INK]: { name: 'Drawing', icon: 'pencil' },
  [Subtype.FILE_ATTACHMENT]: { name: 'Attachment', icon: 'paperclip' },
  [Subtype.REDACTION]: { name: 'Redaction mark', icon: 'ban' }
}

export function kindOf(subtype: number): CommentKind {
  return COMMENT_KINDS[subtype] ?? { name: 'Comment', icon: 'message-square' }
}

export function selectComment(doc: Doc, page: number, id: string): void {
  doc.sel = { kind: 'annots', page, ids: [id] }
  doc.touch()
}

/**
 * With `toPage` on, the pens, shapes and polygons draw into the page's content instead of adding
 * comments; with `lock` as well, a shape tool stays chosen after each shape.
 */
export const drawState = { toPage: false, lock: false }

/** What a pen draws while no drawing tool is chosen is always a comment. */
export function drawsIntoPage(): boolean {
  return drawState.toPage && app.ui.tool !== 'select' && app.ui.tool !== 'hand'
}

/** Puts a drawing on the page. False when it became page content, so there is no comment to select. */
export async function addDrawing(
  doc: Doc,
  page: number,
  drawing: NewComment,
  label: string
): Promise<boolean> {
  if (!drawsIntoPage()) {
    await doc.addAnnot(page, drawing, null, label)
    return true
  }
  const draw = async () => {
    const id = await doc.engine.call('createAnnot', doc.id, page, drawing)
    await doc.engine.call('flattenAnnots', doc.id, page, [{ id }])
  }
  await doc.change(`${label} on the page`, draw, [page], 'modify')
  return false
}
