// Changing how comments look, and how the tools will make the next ones.
import * as Subtype from '../../../common/annot-subtypes'
import type { Annot } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { isLocked } from '../../viewer/tools/comment-picking'
import { borderStyle, HELVETICA, type Look, props, TOOL_DEFAULTS } from '../records'
import { selectedComments } from './format-title'
import { fittedToText, widensWithText } from './text-box-layout'

const { BORDER, ENDING, FREE_TEXT, LINE } = Subtype

/** The first tool of each subtype gives its look to comments without a telling intent. */
export const TOOL_SUBTYPE: Record<string, number> = {
  highlight: Subtype.HIGHLIGHT,
  underline: Subtype.UNDERLINE,
  strikeout: Subtype.STRIKEOUT,
  squiggly: Subtype.SQUIGGLY,
  note: Subtype.NOTE,
  textbox: FREE_TEXT,
  typewriter: FREE_TEXT,
  callout: FREE_TEXT,
  pencil: Subtype.INK,
  highlighter: Subtype.INK,
  rect: Subtype.SQUARE,
  ellipse: Subtype.CIRCLE,
  cloud: Subtype.SQUARE,
  line: LINE,
  arrow: LINE,
  polygon: Subtype.POLYGON,
  polyline: Subtype.POLYLINE,
  distance: LINE,
  perimeter: Subtype.POLYLINE,
  area: Subtype.POLYGON,
  caret: Subtype.CARET,
  attach: Subtype.FILE_ATTACHMENT,
  redact: Subtype.REDACTION
}

const INTENT_TOOL: Record<string, string> = {
  FreeTextTypeWriter: 'typewriter',
  FreeTextCallout: 'callout',
  InkHighlight: 'highlighter',
  LineArrow: 'arrow',
  LineDimension: 'distance',
  PolyLineDimension: 'perimeter',
  PolygonDimension: 'area'
}

/** The tool that makes comments like this one. */
export function toolOf({ type, intent = '' }: Annot): string | undefined {
  const tools = Object.keys(TOOL_SUBTYPE).filter(tool => TOOL_SUBTYPE[tool] === type)
  return tools.find(tool => tool === INTENT_TOOL[intent]) ?? tools[0]
}

/** A change of look. `stroke` also stands for the colour of comments that have only one. */
export type Format = Omit<Look, 'color' | 'icon'>
export type FormatKey = keyof Format

const ONE_COLOR: FormatKey[] = ['stroke', 'opacity']
const OPEN: FormatKey[] = [...ONE_COLOR, 'width']
const CLOSED: FormatKey[] = [...OPEN, 'fill', 'style']

const SUBTYPE_KEYS: Record<number, FormatKey[]> = {
  ...Object.fromEntries([...Subtype.TEXT_MARKUP].map(subtype => [subtype, ONE_COLOR])),
  [Subtype.NOTE]: ONE_COLOR,
  [Subtype.CARET]: ONE_COLOR,
  [Subtype.FILE_ATTACHMENT]: ONE_COLOR,
  [FREE_TEXT]: [...OPEN, 'fill', 'font', 'fontSize', 'fontColor', 'align'],
  [LINE]: [...OPEN, 'startArrow', 'endArrow'],
  [Subtype.SQUARE]: CLOSED,
  [Subtype.CIRCLE]: CLOSED,
  [Subtype.POLYGON]: CLOSED,
  [Subtype.POLYLINE]: OPEN,
  [Subtype.INK]: OPEN,
  [Subtype.STAMP]: ['opacity'],
  [Subtype.SOUND]: ['opacity'],
  [Subtype.REDACTION]: ['fill']
}

/** What these tools always make the same way. */
const FIXED_KEYS: Record<string, FormatKey[]> = {
  typewriter: ['stroke', 'fill', 'width'],
  note: ['opacity'],
  caret: ['opacity'],
  attach: ['opacity'],
  cloud: ['style']
}

/** What can be changed in the look of a kind of comment. */
export function formatKeys(subtype: number): FormatKey[] {
  return SUBTYPE_KEYS[subtype] ?? []
}

export function toolFormatKeys(tool: string): FormatKey[] {
  return formatKeys(TOOL_SUBTYPE[tool]!).filter(key => !FIXED_KEYS[tool]?.includes(key))
}

export const hasOneColor = (subtype: number): boolean => SUBTYPE_KEYS[subtype] === ONE_COLOR

const visible = (color?: string) => (color && color !== 'transparent' ? color : null)

export function formatOf(annot: Annot): Required<Format> {
  const { type, color, strokeColor, backgroundColor, overlayColor, lineEndings } = annot
  const { fontFamily = HELVETICA } = annot
  const border = annot.strokeWidth ? (strokeColor ?? annot.fontColor) : undefined
  const fill = { [FREE_TEXT]: backgroundColor ?? color, [Subtype.REDACTION]: overlayColor }
  return {
    stroke: visible(type === FREE_TEXT ? border : (strokeColor ?? color)),
    fill: visible(type in fill ? fill[type as keyof typeof fill] : color),
    width: annot.strokeWidth ?? (type === FREE_TEXT ? 0 : 1),
    opacity: annot.opacity ?? 1,
    style: annot.cloudyBorderIntensity ? BORDER.CLOUDY : annot.strokeStyle || BORDER.SOLID,
    fontSize: annot.fontSize || 12,
    fontColor: annot.fontColor ?? '#000000',
    // -1: the file's font can't be read, and the box is drawn in Helvetica.
    font: fontFamily < 0 ? HELVETICA : fontFamily,
    align: annot.textAlign ?? 0,
    startArrow: lineEndings?.start ?? ENDING.NONE,
    endArrow: lineEndings?.end ?? ENDING.NONE
  }
}

export function toolFormat(tool: string): Format {
  const { color, ...look } = props(tool)
  return color ? { ...look, stroke: color } : look
}

/** The comment in the changed look; keys that mean nothing for its kind are passed over. */
function formatted(annot: Annot, format: Format): Annot {
  const { type } = annot
  const given = formatKeys(type).filter(key => format[key] !== undefined)
  const has = (key: FormatKey) => given.includes(key)
  const look = { ...formatOf(annot), ...Object.fromEntries(given.map(key => [key, format[key]])) }
  const next: Annot = { ...annot, modified: new Date() }
  if (has('width')) next.strokeWidth = look.width
  if (has('stroke') && look.stroke) next.strokeColor = look.stroke
  if (has('stroke') && hasOneColor(type)) next.color = next.strokeColor
  // A text box has a border when that has a width.
  if (has('stroke') && type === FREE_TEXT) next.strokeWidth = look.stroke ? look.width || 1 : 0
  if (has('fill')) {
    if (type === FREE_TEXT) next.color = next.backgroundColor = look.fill ?? undefined
    else if (type === Subtype.REDACTION) next.overlayColor = look.fill ?? 'transparent'
    else next.color = look.fill ?? 'transparent'
  }
  if (has('opacity')) next.opacity = look.opacity
  if (has('style')) Object.assign(next, borderStyle(look.style, look.width))
  if (has('fontSize')) next.fontSize = look.fontSize
  if (has('fontColor')) next.fontColor = look.fontColor
  if (has('font')) next.fontFamily = look.font
  if (has('align')) next.textAlign = look.align
  if (has('startArrow') || has('endArrow'))
    next.lineEndings = { start: look.startArrow, end: look.endArrow }
  // A cloud lies further inside its rectangle than a plain border; the engine works out how far.
  if ((has('style') || has('width')) && type !== FREE_TEXT) next.rectangleDifferences = undefined
  return next
}

/** What the lines of a text box depend on. */
const LINE_BREAKING = ['fontFamily', 'fontSize', 'strokeWidth'] as const

/** The same, and a text box grows until its text fits in the new look. */
export async function restyled(doc: Doc, annot: Annot, format: Format): Promise<Annot> {
  const next = formatted(annot, format)
  const setsText = next.type === FREE_TEXT && LINE_BREAKING.some(key => next[key] !== annot[key])
  return setsText ? fittedToText(doc, annot.pageIndex, next, widensWithText(annot)) : next
}

/** Makes these the choices of a tool's next comments. */
function rememberFormat(tool: string, { stroke, ...look }: Format): Promise<void> {
  const key = TOOL_DEFAULTS[tool]?.color ? 'color' : 'stroke'
  return app.setToolProps(tool, stroke === undefined ? look : { ...look, [key]: stroke })
}

/** New comments of this one's kind will look like it. False when no tool makes its kind. */
export async function rememberLook(annot: Annot): Promise<boolean> {
  const tool = toolOf(annot)
  if (!tool) return false
  const format = formatOf(annot)
  await rememberFormat(
    tool,
    Object.fromEntries(toolFormatKeys(tool).map(key => [key, format[key]]))
  )
  return true
}

/** Changes the selected comments and their tool; with none selected, the current tool. */
export async function formatComments(format: Format): Promise<void> {
  const selected = selectedComments()
  if (!selected) return rememberFormat(app.ui.tool, format)
  const { doc, page, list } = selected
  if (list.some(isLocked)) return app.toast('That comment is locked.')
  for (const { id } of list) {
    // The tab may still show the comment as it was before the last change.
    const annot = (await doc.inTurn(() => doc.annots(page))).find(annot => annot.id === id)
    if (annot)
      await doc.updateAnnot(page, annot, await restyled(doc, annot, format), 'Format comment')
  }
  const tool = toolOf(list[0]!)
  if (tool) await rememberFormat(tool, format)
}
