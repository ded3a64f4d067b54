// Writes what a record says into the dictionary of an annotation that is open in PDFium. Only the entries
// whose properties changed are written: everything else stays as its program left it.

import {
  CARET,
  CIRCLE,
  FILE_ATTACHMENT,
  FREE_TEXT,
  INK,
  LINE,
  LINK,
  NOTE,
  POLYGON,
  POLYLINE,
  REDACTION,
  SOUND,
  SQUARE,
  STAMP,
  TEXT_MARKUP
} from '../../common/annot-subtypes'
import { setTarget } from '../document/link-targets'
import type { Annot } from '../types'
import { customData, defaultStyle } from './annot-reading'
import type { DrawnAnnot } from './appearance'
import { isVisible, setColor } from './looks/drawing'
import { cloudMargins } from './looks/shapes'
import { COLOR, type OpenAnnot } from './open-annot'
import { cornersOf } from './stored-geometry'
import { TEXT_LOG, textDates, textLog } from './text-log'

/**
 * Subtypes with an outline that encloses an area; of the shapes, these are the ones for which
 * clouds and margins are written.
 */
const CLOSED = [SQUARE, CIRCLE, POLYGON]
const SHAPES = [...CLOSED, POLYLINE, LINE]
const MARKUP = [...TEXT_MARKUP]
const HELVETICA = 4

/** Answers whether any of these properties has changed. */
type Changed = (...properties: (keyof Annot)[]) => boolean

/** Writes the entries that the changed properties belong to. */
export function writeEntries(open: OpenAnnot, annot: DrawnAnnot, keys: Set<keyof Annot>): void {
  // A property counts as changed when its name is in `keys`, even if its value is now undefined.
  // That is how an entry can be reset to a default or emptied.
  const changed: Changed = (...properties) => properties.some(property => keys.has(property))
  writeDetails(open, annot, changed)
  writeColors(open, annot, changed)
  writeOutline(open, annot, changed)
  writePoints(open, annot, changed)
  writeText(open, annot, changed)
}

/** What all subtypes may say, and what notes, stamps and links say. */
function writeDetails(open: OpenAnnot, annot: Annot, changed: Changed): void {
  const { engine, ptr, type } = open
  const { created, modified, flags, intent, target, rotation = 0, unrotatedRect } = annot
  // Has to come before the lines that write /Contents and /M, because it reads the old text and
  // the old date from them.
  if (changed('contents', 'modified') && modified && open.has('M')) keepTextDates(open, annot)
  if (changed('author')) open.setText('T', annot.author)
  if (changed('contents')) open.setText('Contents', annot.contents)
  if (changed('subject')) open.setText('Subj', annot.subject)
  if (changed('created') && created) open.setDate('CreationDate', created)
  if (changed('modified') && modified) open.setDate('M', modified)
  // Flags, dates, intent and target are written only when the record has a value; a missing one
  // leaves the entry as it is. The text entries above are passed on even when undefined.
  if (changed('flags') && flags) open.flags = flags
  if (changed('custom')) writeCustom(open, annot)
  if (changed('state')) open.setText('State', annot.state)
  if (changed('stateModel')) open.setText('StateModel', annot.stateModel)
  if (changed('intent') && intent) engine.m.EPDFAnnot_SetIntent(ptr, intent)
  if (changed('rotation')) open.rotation = rotation
  if (changed('rotation', 'unrotatedRect') && (rotation || unrotatedRect))
    open.unrotatedRect = unrotatedRect ?? annot.rect
  if (changed('name', 'icon') && (type === NOTE || type === STAMP)) writeIcon(open, annot)
  if (changed('target') && target) setTarget(engine, engine.inUse!.docPtr, ptr, target)
}

/**
 * Brings the log of the text's dates up to date before the text or its date is overwritten. The
 * caller has checked that `modified` is there.
 */
function keepTextDates(open: OpenAnnot, { contents = '', modified }: Annot): void {
  const text = open.text('Contents')
  const dates = textDates({ text, modified: open.date('M'), log: open.text(TEXT_LOG) })
  // A missing /Contents counts as empty text, so giving an empty comment to such an annotation is
  // no new text.
  const isNew = contents !== (text ?? '')
  // The log counts in whole seconds: a date of 1100000000000 milliseconds is stored as 1100000000.
  if (isNew) dates.push(Math.floor(modified!.getTime() / 1000))
  if (dates.length) open.setText(TEXT_LOG, textLog(contents, dates))
}

/**
 * Merges the new data over the stored data, so keys that the record doesn't name survive: a stored
 * `stamp` stays when `measure` is added. The rotation and the unrotated rectangle are taken out,
 * as `writeDetails` writes those through their own setters. With no keys left, an empty text is
 * written.
 */
function writeCustom(open: OpenAnnot, { custom }: Annot): void {
  const { unrotatedRect, rotation, ...data } = { ...customData(open), ...custom }
  open.setText('EPDFCustom', Object.keys(data).length ? JSON.stringify(data) : '')
}

/** A name that isn't known (-1) stays as it is. */
function writeIcon({ engine, ptr }: OpenAnnot, { name, icon }: Annot): void {
  // `name` wins over `icon`. When neither is a number, code 0 is written.
  const code = name ?? icon
  if (code !== -1) engine.m.EPDFAnnot_SetName(ptr, typeof code === 'number' ? code : 0)
}

function writeColors(open: OpenAnnot, annot: Annot, changed: Changed): void {
  const { strokeColor, color, backgroundColor } = annot
  const is = (...types: number[]) => types.includes(open.type)
  // A changed opacity without a value means fully opaque.
  if (changed('opacity')) open.opacity = annot.opacity ?? 1
  // Notes, ink and text markup have one colour, which goes by two names.
  if (changed('strokeColor', 'color') && is(NOTE, INK, ...MARKUP))
    open.setColor(COLOR.MAIN, strokeColor ?? color)
  if (changed('strokeColor') && is(...SHAPES, LINK, CARET, REDACTION))
    open.setColor(COLOR.MAIN, strokeColor)
  // `color` fills shapes and redactions, whereas for attached files and text boxes it is the main
  // colour. The subtype therefore decides which entry it goes to.
  if (changed('color') && is(...SHAPES, REDACTION)) open.setColor(COLOR.INTERIOR, color)
  if (changed('color') && is(FILE_ATTACHMENT)) open.setColor(COLOR.MAIN, color)
  // The border colour of a text box isn't written here; `writeTextStyle` puts it into /DA.
  if (changed('color', 'backgroundColor') && is(FREE_TEXT))
    open.setColor(COLOR.MAIN, color ?? backgroundColor)
  if (changed('overlayColor') && is(REDACTION)) open.setColor(COLOR.OVERLAY, annot.overlayColor)
}

/** Borders, line endings and clouds. */
function writeOutline(open: OpenAnnot, annot: Annot, changed: Changed): void {
  const { engine, ptr } = open
  const { strokeStyle: style = 1, strokeDashArray: dashes, lineEndings, lineEnding = 0 } = annot
  const is = (...types: number[]) => types.includes(open.type)
  // Style, width and dashes are set together, so a change to one rewrites all three from the
  // record. A missing width becomes 0 for a text box and 1 for the others.
  if (
    changed('strokeWidth', 'strokeStyle', 'strokeDashArray') &&
    is(...SHAPES, INK, LINK, FREE_TEXT)
  )
    open.border = { style, width: annot.strokeWidth ?? (is(FREE_TEXT) ? 0 : 1), dashes }
  if (changed('cloudyBorderIntensity') && is(...CLOSED, FREE_TEXT))
    open.cloud = annot.cloudyBorderIntensity
  // Margins depend on the cloud too: when the intensity changes and the record gives no margins,
  // they are worked out from the cloud.
  if (changed('rectangleDifferences', 'cloudyBorderIntensity') && is(...CLOSED, CARET, FREE_TEXT))
    open.margins = annot.rectangleDifferences ?? cloudMargins(annot)
  if (changed('lineEndings') && is(LINE, POLYLINE))
    engine.m.EPDFAnnot_SetLineEndings(ptr, lineEndings?.start ?? 0, lineEndings?.end ?? 0)
  // A text box has a single line ending, which goes in as the second of the pair; the first is set
  // to 0.
  if (changed('lineEnding') && is(FREE_TEXT)) engine.m.EPDFAnnot_SetLineEndings(ptr, 0, lineEnding)
}

function writePoints(open: OpenAnnot, annot: DrawnAnnot, changed: Changed): void {
  const { linePoints, vertices, inkList, calloutLine = [], segmentRects } = annot
  if (changed('linePoints') && linePoints) open.line = linePoints
  if (changed('vertices') && vertices) open.vertices = vertices
  if (changed('inkList') && inkList) open.ink = inkList
  // A callout needs two points at least; with fewer, the stored line stays.
  if (changed('calloutLine') && calloutLine.length > 1) open.callout = calloutLine
  // Exact corners, when the record has them, win over those derived from the upright rectangles.
  if (changed('segmentRects') && segmentRects)
    open.quads = annot.quads ?? segmentRects.map(cornersOf)
}

/** The text that text boxes show, and redaction marks once they are applied. */
function writeText(open: OpenAnnot, annot: Annot, changed: Changed): void {
  const { engine, ptr, type } = open
  const { m, mem } = engine
  const { fontFamily, fontSize, overlayText } = annot
  if (type !== FREE_TEXT && type !== REDACTION) return
  // A text box gets a style in any case, a redaction only when its record names a font or a size.
  const hasFont = type === FREE_TEXT || fontFamily !== undefined || fontSize !== undefined
  // The stroke colour is among these because it is part of a text box's /DA. When only the text
  // changes, the style is rewritten just where `hasStyle` finds that it differs from the record.
  if (changed('fontFamily', 'fontSize', 'fontColor', 'strokeColor') && hasFont)
    writeTextStyle(open, annot)
  else if (changed('contents') && type === FREE_TEXT && !hasStyle(open, annot))
    writeTextStyle(open, annot)
  if (changed('textAlign')) m.EPDFAnnot_SetTextAlignment(ptr, annot.textAlign ?? 0)
  if (changed('verticalAlign')) m.EPDFAnnot_SetVerticalAlignment(ptr, annot.verticalAlign ?? 0)
  // An empty or missing overlay text is passed on as a null pointer instead of a string.
  if (changed('overlayText') && overlayText)
    mem.withUtf16(overlayText, text => m.EPDFAnnot_SetOverlayText(ptr, text))
  else if (changed('overlayText')) m.EPDFAnnot_SetOverlayText(ptr, 0)
  if (changed('overlayTextRepeat'))
    m.EPDFAnnot_SetOverlayTextRepeat(ptr, annot.overlayTextRepeat ?? false)
}

/** Rich text, which goes when the text changes, may have looked otherwise than /DA says. */
function hasStyle(open: OpenAnnot, { fontSize, fontColor }: Annot): boolean {
  // True means that the stored size and colour agree with the record and no /TextColor overrides
  // them, so new text needs no new style.
  const style = defaultStyle(open)
  return style?.fontSize === fontSize && style?.fontColor === fontColor && !open.has('TextColor')
}

function writeTextStyle(open: OpenAnnot, annot: Annot): void {
  const { fontFamily = HELVETICA, fontSize, fontColor = '#000000', strokeColor } = annot
  // Comes before the stroke colour is added, since that step reads /DA back and appends to it.
  open.setDefaultStyle(fontFamily === -1 ? HELVETICA : fontFamily, fontSize, fontColor)
  if (open.type !== FREE_TEXT) return
  // Other readers take the text's colour from /DA when they draw the box anew, so that has to come first.
  if (isVisible(strokeColor))
    open.setText('DA', `${open.text('DA')} ${setColor(strokeColor, 'RG')}`)
  // The colour is left out on purpose: the text's colour has just gone into /DA, and `hasStyle`
  // takes a remaining /TextColor as a differing look.
  if (open.has('TextColor')) open.setColor(COLOR.TEXT)
}

const YELLOW = '#ffff00'
const UNDERLINE_STYLE = 5

/** The record of a new annotation, with what its subtype must say. */
export function withDefaults(annot: Annot): Annot {
  // Defaults that stand before `...annot` give way to the record, while a `strokeColor` after it
  // replaces the record's. That one is computed from the record first, so a given colour still
  // wins.
  const { type, strokeColor } = annot
  if (type === NOTE)
    return { name: 0, flags: ['print', 'noZoom', 'noRotate'], ...annot, strokeColor: markOf(annot) }
  if (type === INK || TEXT_MARKUP.has(type)) return { ...annot, strokeColor: markOf(annot) }
  if (type === LINK) return { strokeStyle: UNDERLINE_STYLE, strokeWidth: 2, ...annot }
  if (type === FREE_TEXT) return { verticalAlign: 0, ...annot }
  // Shapes don't fall back on `color` as notes and ink do, because theirs is the fill. A shape
  // with only a green fill gets a yellow outline.
  return SHAPES.includes(type) ? { ...annot, strokeColor: strokeColor ?? YELLOW } : annot
}

/**
 * Prefers the two names in the same order as `writeColors`, so the completed record and the
 * written entry agree.
 */
const markOf = ({ strokeColor, color }: Annot) => strokeColor ?? color ?? YELLOW

/** The subtypes whose opacity fades an appearance that can't be drawn anew. */
export const FADED: ReadonlySet<number> = new Set([STAMP, FILE_ATTACHMENT, SOUND])
