// An annotation's record, read from its dictionary.

import {
  CARET,
  CIRCLE,
  FILE_ATTACHMENT,
  FREE_TEXT,
  HIGHLIGHT,
  INK,
  LINE,
  LINK,
  NOTE,
  POLYGON,
  POLYLINE,
  REDACTION,
  SOUND,
  SQUARE,
  SQUIGGLY,
  STAMP,
  STRIKEOUT,
  UNDERLINE,
  WIDGET
} from '../../common/annot-subtypes'
import { hexColor } from '../colour/hex-color'
import { targetOf } from '../document/link-targets'
import { widgetField } from '../fields/widget-field'
import type { PdfEngine } from '../pdf-engine'
import type { Annot, EngineRect, FieldWidget, PageGeometry, Point } from '../types'
import { annotId } from './annot-ids'
import { COLOR, OpenAnnot } from './open-annot'
import { wordsOf } from './rich-text'
import { type Quad, rectAround } from './stored-geometry'
import {
  borderColor,
  OWN_TEXT_BOX,
  textBoxBorder,
  textBoxStyle,
  textBoxTurns
} from './text-box-style'
import { withPointsTurned } from './turned-annots'

/** For a missing /C. In capitals: choosing just that colour is a change, since it is then written. */
const YELLOW = '#FFFF00'
/**
 * Stands in for a missing /C on underlines, squiggly lines, strikeouts and ink, and on the
 * outlines of shapes.
 */
const RED = '#FF0000'
const DEFAULT_FONT_SIZE = 12
/**
 * For lines without readable end points, so that `linePoints` is there all the same, with no
 * length.
 */
const SPAN = { start: { x: 0, y: 0 }, end: { x: 0, y: 0 } }
const TYPEWRITER = 'FreeTextTypeWriter'
/** As many programs write the intent. */
const MISSPELT_TYPEWRITER = 'FreeTextTypewriter'
/** /RT: what an ordinary answer says, which is also the default. */
const REPLY = 1

export interface AnnotPlace {
  docPtr: number
  page: number
  geometry: PageGeometry
}

/** A widget needs a form-fill environment; undefined without one, and for a link that PDFium can't read. */
export function readAnnot(
  engine: PdfEngine,
  { docPtr, page, geometry }: AnnotPlace,
  ptr: number,
  form?: number
): Annot | undefined {
  const annot = new OpenAnnot(engine, geometry, ptr)
  const { type } = annot
  if (type === WIDGET && form === undefined) return undefined
  // A subtype that `READ` has no entry for still gets a record, made up of what `common` reads.
  // Widgets go their own way because they need the form handle, which the check above has made
  // sure of.
  const own = type === WIDGET ? widget(annot, form!) : (READ[type]?.(annot, docPtr) ?? {})
  if (type === LINK && !engine.m.FPDFAnnot_GetLink(ptr)) return undefined
  const modes = engine.m.EPDFAnnot_GetAvailableAppearanceModes(ptr)
  const record = { pageIndex: page, id: annotId(engine, ptr), type, ...own, ...common(annot) }
  // This has to come last: it needs the rotation and unrotated rectangle from `common` as well as
  // the points from `own`. A mode mask of 0 leaves `appearanceModes` out of the record.
  return unrotated({ ...record, ...(modes && { appearanceModes: modes }) })
}

/**
 * Optional entries are spread in only when they hold something, so a missing one leaves no key
 * behind, whereas `author`, `contents` and the dates are keys in every record, even if undefined.
 */
function common(annot: OpenAnnot) {
  const { engine, ptr, rotation, unrotatedRect } = annot
  const { m } = engine
  const subject = annot.text('Subj')
  const inReplyToId = annot.has('IRT') && answeredId(engine, ptr)
  // A missing /RT gives 0 and an ordinary answer gives 1; neither exceeds `REPLY`, so both leave
  // `replyType` out and look the same to the page.
  const replyType = annot.has('RT') ? m.EPDFAnnot_GetReplyType(ptr) : 0
  // The plain words of the rich text fill in for /Contents only when that is null or undefined. A
  // blend mode noted in `inUse` for this object number goes before the one that PDFium reports.
  return {
    rect: ICONS.has(annot.type) && annot.isBare ? iconRect(annot.rect) : annot.rect,
    author: annot.text('T'),
    contents: annot.text('Contents') ?? wordsOf(richText(annot) ?? ''),
    modified: annot.date('M'),
    created: annot.date('CreationDate'),
    flags: annot.flags,
    custom: customData(annot),
    blendMode:
      engine.inUse?.blendModes.get(m.EPDFAnnot_GetObjectNumber(ptr)) ??
      m.EPDFAnnot_GetBlendMode(ptr),
    ...(subject && { subject }),
    ...(inReplyToId && { inReplyToId }),
    ...(replyType > REPLY && { replyType }),
    ...(rotation && { rotation }),
    ...(unrotatedRect && { unrotatedRect })
  }
}

/**
 * The subtypes whose rectangle may be replaced by `iconRect`, and that only while the annotation
 * is bare.
 */
const ICONS = new Set([NOTE, FILE_ATTACHMENT, SOUND])
const ICON_SIDE = 20
const SMALLEST_ICON = 4

/** Some programs only say where an icon is, by a point or a hairline, since readers have icons of their own. */
function iconRect(rect: EngineRect): EngineRect {
  // The shorter side decides and the origin stays: 18 by 2 becomes 20 by 20, since 2 is below 4,
  // while 18 by 4 is kept as it is.
  const { width, height } = rect.size
  if (Math.min(width, height) >= SMALLEST_ICON) return rect
  return { ...rect, size: { width: ICON_SIDE, height: ICON_SIDE } }
}

function answeredId(engine: PdfEngine, ptr: number): string | undefined {
  const parent = engine.m.FPDFAnnot_GetLinkedAnnot(ptr, 'IRT')
  if (!parent) return undefined
  // The id comes from the same function as the parent's own record, so the two match even if the
  // parent has no /NM. It must be read before the handle is closed, and the handle is closed here
  // because PDFium opened it for this call.
  const id = annotId(engine, parent)
  engine.m.FPDFPage_CloseAnnot(parent)
  return id
}

/** The page's own data; undefined when it is missing or damaged. */
export function customData(annot: OpenAnnot): Record<string, unknown> | undefined {
  const json = annot.text('EPDFCustom')
  if (!json) return undefined
  try {
    return JSON.parse(json)
  } catch {
    return undefined
  }
}

/**
 * Only links use `docPtr`. What a reader returns is partial, since `common` adds the rest.
 */
type Read = (annot: OpenAnnot, docPtr: number) => Partial<Annot>

/** What each subtype says besides what all say. */
const READ: Record<number, Read> = {
  [NOTE]: annot => {
    const name = annot.engine.m.EPDFAnnot_GetName(annot.ptr)
    const [state, stateModel] = [annot.text('State'), annot.text('StateModel')]
    return { ...markColor(annot, YELLOW), state, stateModel, name, icon: name }
  },
  [LINK]: (annot, docPtr) => {
    const { m } = annot.engine
    const link = m.FPDFAnnot_GetLink(annot.ptr)
    const target = targetOf(annot.engine, docPtr, {
      action: m.FPDFLink_GetAction(link),
      dest: m.FPDFLink_GetDest(docPtr, link),
      // A function, so that the object number is looked up only if `targetOf` asks for it.
      owner: () => m.EPDFAnnot_GetObjectNumber(annot.ptr)
    })
    // By the PDF standard a link with neither entry has a border of width 1. Here it gets none:
    // `BORDERLESS` is spread after `outline` and overrides its width and style.
    const hasBorder = annot.has('BS') || annot.has('Border')
    return { target, strokeColor: annot.color(), ...outline(annot), ...(!hasBorder && BORDERLESS) }
  },
  [FREE_TEXT]: textBox,
  [LINE]: annot => {
    const { dimension } = annot
    return {
      ...shape(annot),
      linePoints: annot.line ?? SPAN,
      lineEndings: annot.endings ?? { start: 0, end: 0 },
      ...(dimension && { dimension })
    }
  },
  [SQUARE]: annot => ({ ...shape(annot), ...cloud(annot) }),
  [CIRCLE]: annot => ({ ...shape(annot), ...cloud(annot) }),
  [POLYGON]: annot => {
    // Repeated neighbours go first, then a last point that closes the ring: A, A, B, C, A becomes
    // A, B, C. The length check keeps a polygon of one point from losing it by being compared with
    // itself.
    const vertices = distinct(annot.vertices)
    if (vertices.length > 1 && isSame(vertices[0], vertices.at(-1)!)) vertices.pop()
    return { ...shape(annot), ...cloud(annot), vertices }
  },
  // Unlike a polygon, it keeps a last point that equals the first, since the segment leading back
  // there is part of the line.
  [POLYLINE]: annot => ({
    ...shape(annot),
    lineEndings: annot.endings,
    vertices: distinct(annot.vertices)
  }),
  [HIGHLIGHT]: annot => markup(annot, YELLOW),
  [UNDERLINE]: annot => markup(annot, RED),
  [SQUIGGLY]: annot => markup(annot, RED),
  [STRIKEOUT]: annot => markup(annot, RED),
  [STAMP]: annot => {
    const name = annot.engine.m.EPDFAnnot_GetName(annot.ptr)
    return { name, icon: name, opacity: annot.opacity }
  },
  [CARET]: annot => {
    const { intent, opacity, margins } = annot
    const rectangleDifferences = margins && { rectangleDifferences: margins }
    return { strokeColor: annot.color(), opacity, intent, ...rectangleDifferences }
  },
  [INK]: annot => {
    const { intent, border } = annot
    // A width of 0 counts as missing here, so ink is at least visible with a width of 1.
    const strokeWidth = border.width || 1
    return { ...(intent && { intent }), ...markColor(annot, RED), strokeWidth, inkList: annot.ink }
  },
  // No default colour is made up: without /C the record has no `color` at all, unlike those that
  // go through `markColor`.
  [FILE_ATTACHMENT]: annot => {
    const color = annot.color()
    return { opacity: annot.opacity, ...(color && { color }) }
  },
  [SOUND]: annot => ({ opacity: annot.opacity }),
  [REDACTION]: annot => {
    const { m, mem } = annot.engine
    const text = (buffer: number, size: number) =>
      m.EPDFAnnot_GetOverlayText(annot.ptr, buffer, size)
    // The fill of the marked area is the interior colour, and /C is its outline. Without a
    // readable /DA, `defaultStyle` answers undefined, and spreading that adds no font entries. An
    // empty overlay text becomes undefined.
    return {
      ...segments(annot.quads),
      color: annot.color(COLOR.INTERIOR),
      overlayColor: annot.color(COLOR.OVERLAY),
      strokeColor: annot.color(),
      opacity: annot.opacity,
      overlayText: (annot.has('OverlayText') && mem.readUtf16(text)) || undefined,
      overlayTextRepeat: m.EPDFAnnot_GetOverlayTextRepeat(annot.ptr),
      ...defaultStyle(annot),
      textAlign: m.EPDFAnnot_GetTextAlignment(annot.ptr)
    }
  }
}

const BORDERLESS = { strokeWidth: 0, strokeStyle: 0 }

const isSame = (a: Point, b: Point) => a.x === b.x && a.y === b.y

/**
 * Compares each point with the one just before it, so a path that comes back to an earlier spot
 * keeps both visits.
 */
const distinct = (points: Point[]) =>
  points.filter((point, at) => !at || !isSame(point, points[at - 1]))

/** One colour, which goes by two names in records. */
function markColor(annot: OpenAnnot, missing: string) {
  const color = annot.color() ?? missing
  return { strokeColor: color, color, opacity: annot.opacity }
}

function markup(annot: OpenAnnot, missing: string) {
  return { ...segments(annot.quads), ...markColor(annot, missing) }
}

/** An edge that is off by less is level or upright. */
const STRAIGHT = 0.5

/** Pieces of slanted lines also have their corners. */
function segments(quads: Quad[]): Partial<Annot> {
  // Takes the smaller of the edge's two extents. From (10, 100) to (60, 100.3) that is 0.3, so the
  // edge is level; from (10, 100) to (60, 110) it is 10, so it is slanted.
  const isSlanted = ([a, b]: Quad) => Math.min(Math.abs(b.x - a.x), Math.abs(b.y - a.y)) > STRAIGHT
  // /QuadPoints go across one side and then across the other in the same direction. Swapping the
  // last two makes the corners follow the outline instead of crossing it.
  const clockwise = ([a, b, c, d]: Quad) => [a, b, d, c]
  // A single slanted quad brings the corners of all, so that both arrays have the same length and
  // order.
  return {
    segmentRects: quads.map(quad => rectAround(quad)),
    ...(quads.some(isSlanted) && { segmentCorners: quads.map(clockwise) })
  }
}

function outline({ border }: OpenAnnot) {
  const { style, width, dashes } = border
  return { strokeWidth: width, strokeStyle: style, strokeDashArray: dashes }
}

function shape(annot: OpenAnnot): Partial<Annot> {
  const { type, opacity, intent } = annot
  const [strokeColor, color] = [annot.color(), annot.color(COLOR.INTERIOR)]
  // The width is taken out because it is worked out separately below; style and dashes are passed
  // on unchanged.
  const { strokeWidth, ...border } = outline(annot)
  const isClosed = [SQUARE, CIRCLE, POLYGON].includes(type)
  // Without a colour of its own, the border of a filled shape doesn't show.
  const isBorderless = isClosed && color && !strokeColor
  // What a width of 0 turns into: squares and circles may go without a border, but lines,
  // polylines and polygons get 1. A filled polygon without /C is still borderless, as that case is
  // decided first.
  const least = type === SQUARE || type === CIRCLE ? 0 : 1
  return {
    strokeColor: strokeColor ?? RED,
    color: color ?? 'transparent',
    opacity,
    ...border,
    strokeWidth: isBorderless ? 0 : strokeWidth || least,
    ...(intent && { intent })
  }
}

/**
 * An intensity of 0 is a value of its own and stays in the record; only undefined leaves it out.
 */
function cloud({ cloud: intensity, margins }: OpenAnnot): Partial<Annot> {
  return {
    ...(intensity !== undefined && { cloudyBorderIntensity: intensity }),
    ...(margins && { rectangleDifferences: margins })
  }
}

/** What /DA says; undefined without one. */
export function defaultStyle({ engine, ptr }: OpenAnnot) {
  const { m, mem } = engine
  // Five slots of four bytes: the font as an integer, the size as a float, then red, green and
  // blue. The second argument of the `mem` readers counts slots, not bytes, so `mem.u32(at, 2)`
  // reads what was written at `at + 8`.
  return mem.with(20, at => {
    if (!m.EPDFAnnot_GetDefaultAppearance(ptr, at, at + 4, at + 8, at + 12, at + 16))
      return undefined
    const fontColor = hexColor([mem.u32(at, 2), mem.u32(at, 3), mem.u32(at, 4)])
    return { fontFamily: mem.i32(at), fontSize: mem.f32(at, 1), fontColor }
  })
}

function textBox(annot: OpenAnnot): Partial<Annot> {
  const { engine, ptr, opacity, callout, endings, margins, cloud: cloudy } = annot
  const { m } = engine
  const style = defaultStyle(annot)
  const { isBare } = annot
  const pageTurns = annot.isUpright ? 0 : annot.geometry.rot
  // Left as a function because an annotation with a rotation of its own needs none of this. An
  // answer of 0 from `textBoxTurns` counts; only a missing one leads to the guess for bare text.
  const shownTurns = () =>
    textBoxTurns(m, ptr, pageTurns) ?? (isBare ? bareTurns(annot, pageTurns) : 0)
  const turns = annot.rotation ? 0 : shownTurns()
  const fill = annot.color()
  const intent = annot.intent === MISSPELT_TYPEWRITER ? TYPEWRITER : (annot.intent ?? undefined)
  const saysBorder = annot.has('BS') || annot.has('Border')
  // Where no entry mentions one, the appearance stream tells; without that, readers draw one.
  const shown = saysBorder || isBare ? null : textBoxBorder(m, ptr, annot.bounds)
  // Three cases: a border entry gives its width; a bare box without one gets the width that
  // `border` reports, unless it is a typewriter text; any other box has just what its appearance
  // stream shows, which may be nothing.
  const hasBorder = saysBorder || (isBare && intent !== TYPEWRITER)
  const width = shown?.width ?? (hasBorder ? annot.border.width : 0)
  // A callout gets at least 1, or its line would not show. For others a 0 leaves both
  // `strokeWidth` and `strokeColor` out.
  const strokeWidth = width || (intent === 'FreeTextCallout' ? 1 : 0)
  // The order matters: what `textBoxStyle` finds overrides the entries above it, and the misspelt
  // typewriter intent comes last so that its width ends up as 0 whatever was found before.
  return {
    fontFamily: style?.fontFamily ?? -1,
    fontSize: style?.fontSize ?? DEFAULT_FONT_SIZE,
    fontColor: annot.color(COLOR.TEXT) ?? style?.fontColor ?? '#000000',
    verticalAlign: m.EPDFAnnot_GetVerticalAlignment(ptr),
    color: fill,
    backgroundColor: fill,
    opacity,
    textAlign: m.EPDFAnnot_GetTextAlignment(ptr),
    defaultStyle: annot.text('DS'),
    richContent: richText(annot),
    ...(margins && { rectangleDifferences: margins }),
    ...(intent && { intent }),
    ...(cloudy !== undefined && { cloudyBorderIntensity: cloudy }),
    ...(width && annot.border.dashes && { strokeStyle: 2, strokeDashArray: annot.border.dashes }),
    ...(callout.length && { calloutLine: callout }),
    ...(endings && { lineEnding: endings.end }),
    ...(strokeWidth && {
      strokeWidth,
      strokeColor: borderColor(annot.text('DA')) ?? shown?.color ?? style?.fontColor ?? '#000000'
    }),
    ...(turns && { textTurns: turns }),
    ...textBoxStyle(m, ptr, annot.text('DA')),
    ...(annot.intent === MISSPELT_TYPEWRITER && { strokeWidth: 0 })
  }
}

/** The text of other programs runs along the page's own axes, unless they say how far it is turned. */
function bareTurns(annot: OpenAnnot, pageTurns: number): number {
  if (annot.has(OWN_TEXT_BOX)) return 0
  const quarters = Math.round(annot.number('Rotate') / 90)
  // The second remainder keeps the result from 0 to 3, as `%` can be negative: with 0 page turns
  // and a /Rotate of 90, -1 becomes 3.
  return (((pageTurns - quarters) % 4) + 4) % 4
}

function richText(annot: OpenAnnot): string | undefined {
  const { m, mem } = annot.engine
  const read = (buffer: number, size: number) => m.EPDFAnnot_GetRichContent(annot.ptr, buffer, size)
  // Asks for the entry before reading it; a missing and an empty one both give undefined, which
  // lets callers fall back with `??`.
  return (annot.has('RC') && mem.readUtf16(read)) || undefined
}

function widget(annot: OpenAnnot, form: number): Partial<FieldWidget> {
  const { engine, ptr } = annot
  const { m, mem } = engine
  const exportValue = mem.readUtf16((buffer, size) =>
    m.EPDFAnnot_GetButtonExportValue(ptr, buffer, size)
  )
  const style = defaultStyle(annot)
  // The border width counts only when an entry mentions a border; otherwise it is 0. A
  // `fontFamily` of -1 says that /DA gave no font.
  return {
    fontFamily: style?.fontFamily ?? -1,
    fontSize: style?.fontSize ?? DEFAULT_FONT_SIZE,
    fontColor: style?.fontColor ?? '#000000',
    field: widgetField(engine, form, ptr),
    ...(exportValue && { exportValue }),
    strokeWidth: annot.has('BS') || annot.has('Border') ? annot.border.width : 0,
    strokeColor: annot.widgetColor(0) ?? 'transparent',
    color: annot.widgetColor(1) ?? 'transparent'
  }
}

/** The points of an annotation with a rotation of its own, as they were before it was rotated. */
function unrotated(annot: Annot): Annot {
  const { rotation, unrotatedRect } = annot
  // Turning by the negative angle undoes the rotation. Both values are needed, so with only one of
  // them the points stay as they were read.
  return rotation && unrotatedRect ? withPointsTurned(annot, unrotatedRect, -rotation) : annot
}
