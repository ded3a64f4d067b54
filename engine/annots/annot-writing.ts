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
import type { Annot } from '../types'
import { customData } from './annot-reading'
import type { DrawnAnnot } from './appearance'
import { cloudMargins } from './looks/shapes'
import { COLOR, type OpenAnnot } from './open-annot'
import { cornersOf } from './stored-geometry'

interface Entry {
  /** The properties that it is made of. */
  from: (keyof Annot)[]
  /** Its subtypes; all when it names none. */
  of?: number[]
  write: (open: OpenAnnot, annot: DrawnAnnot) => void
}

const SHAPES = [SQUARE, CIRCLE, POLYGON, POLYLINE, LINE]
const MARKUP = [...TEXT_MARKUP]
const HELVETICA = 4

// biome-ignore format: one entry a line
const ENTRIES: Entry[] = [
  { from: ['author'], write: (open, { author }) => open.setText('T', author) },
  { from: ['contents'], write: (open, { contents }) => open.setText('Contents', contents) },
  { from: ['subject'], write: (open, { subject }) => open.setText('Subj', subject) },
  { from: ['created'], write: (open, { created }) => created && open.setDate('CreationDate', created) },
  { from: ['modified'], write: (open, { modified }) => modified && open.setDate('M', modified) },
  { from: ['flags'], write: (open, { flags }) => { if (flags) open.flags = flags } },
  { from: ['custom'], write: writeCustom },
  { from: ['rotation'], write: (open, { rotation = 0 }) => { open.rotation = rotation } },
  { from: ['rotation', 'unrotatedRect'], write: (open, { rotation, unrotatedRect, rect }) => {
    if (unrotatedRect || rotation) open.unrotatedRect = unrotatedRect ?? rect
  } },
  { from: ['state'], write: (open, { state }) => open.setText('State', state) },
  { from: ['stateModel'], write: (open, { stateModel }) => open.setText('StateModel', stateModel) },
  { from: ['opacity'], write: (open, { opacity = 1 }) => { open.opacity = opacity } },
  { from: ['name', 'icon'], of: [NOTE, STAMP], write: writeIcon },
  { from: ['intent'], write: (open, { intent }) => intent && open.host.m.EPDFAnnot_SetIntent(open.ptr, intent) },

  { from: ['strokeColor', 'color'], of: [NOTE, INK, ...MARKUP], write: (open, { strokeColor, color }) => open.setColor(COLOR.MAIN, strokeColor ?? color) },
  { from: ['strokeColor'], of: [...SHAPES, LINK, CARET, REDACTION], write: (open, { strokeColor }) => open.setColor(COLOR.MAIN, strokeColor) },
  { from: ['color'], of: [FILE_ATTACHMENT], write: (open, { color }) => open.setColor(COLOR.MAIN, color) },
  { from: ['color'], of: [...SHAPES, REDACTION], write: (open, { color }) => open.setColor(COLOR.INTERIOR, color) },
  { from: ['color', 'backgroundColor'], of: [FREE_TEXT], write: (open, { color, backgroundColor }) => open.setColor(COLOR.MAIN, color ?? backgroundColor) },
  { from: ['overlayColor'], of: [REDACTION], write: (open, { overlayColor }) => open.setColor(COLOR.OVERLAY, overlayColor) },

  { from: ['strokeWidth', 'strokeStyle', 'strokeDashArray'], of: [...SHAPES, INK, LINK, FREE_TEXT], write: writeBorder },
  { from: ['cloudyBorderIntensity'], of: [SQUARE, CIRCLE, POLYGON, FREE_TEXT], write: (open, { cloudyBorderIntensity }) => { open.cloud = cloudyBorderIntensity } },
  { from: ['rectangleDifferences', 'cloudyBorderIntensity'], of: [SQUARE, CIRCLE, POLYGON, CARET, FREE_TEXT], write: (open, annot) => {
    open.margins = annot.rectangleDifferences ?? cloudMargins(annot)
  } },

  { from: ['linePoints'], of: [LINE], write: (open, { linePoints }) => { if (linePoints) open.line = linePoints } },
  { from: ['vertices'], of: [POLYGON, POLYLINE], write: (open, { vertices = [] }) => { open.vertices = vertices } },
  { from: ['inkList'], of: [INK], write: (open, { inkList = [] }) => { open.ink = inkList } },
  { from: ['calloutLine'], of: [FREE_TEXT], write: (open, { calloutLine = [] }) => { if (calloutLine.length > 1) open.callout = calloutLine } },
  { from: ['segmentRects'], of: [...MARKUP, REDACTION], write: (open, { quads, segmentRects = [] }) => { open.quads = quads ?? segmentRects.map(cornersOf) } },
  { from: ['lineEndings'], of: [LINE, POLYLINE], write: (open, { lineEndings }) => writeEndings(open, lineEndings?.start, lineEndings?.end) },
  { from: ['lineEnding'], of: [FREE_TEXT], write: (open, { lineEnding }) => writeEndings(open, 0, lineEnding) },

  { from: ['fontFamily', 'fontSize', 'fontColor', 'strokeColor'], of: [FREE_TEXT], write: writeTextStyle },
  { from: ['fontFamily', 'fontSize', 'fontColor'], of: [REDACTION], write: writeTextStyle },
  { from: ['textAlign'], of: [FREE_TEXT, REDACTION], write: ({ host, ptr }, { textAlign = 0 }) => host.m.EPDFAnnot_SetTextAlignment(ptr, textAlign) },
  { from: ['verticalAlign'], of: [FREE_TEXT], write: ({ host, ptr }, { verticalAlign = 0 }) => host.m.EPDFAnnot_SetVerticalAlignment(ptr, verticalAlign) },
  { from: ['overlayText'], of: [REDACTION], write: writeOverlayText },
  { from: ['overlayTextRepeat'], of: [REDACTION], write: ({ host, ptr }, { overlayTextRepeat = false }) => host.m.EPDFAnnot_SetOverlayTextRepeat(ptr, overlayTextRepeat) },
  { from: ['target'], of: [LINK], write: ({ host, ptr }, { target }) => target && host.e.applyLinkTarget(host.inUse!.docPtr, ptr, target) }
]

/** Writes the entries that any of these properties belongs to. */
export function writeEntries(open: OpenAnnot, annot: DrawnAnnot, changed: Set<keyof Annot>): void {
  for (const { from, of, write } of ENTRIES)
    if ((!of || of.includes(open.type)) && from.some(key => changed.has(key))) write(open, annot)
}

const YELLOW = '#ffff00'
const UNDERLINE_STYLE = 5

/** The record of a new annotation, with what its subtype must say. */
export function withDefaults(annot: Annot): Annot {
  const { type, strokeColor } = annot
  if (type === NOTE)
    return { name: 0, flags: ['print', 'noZoom', 'noRotate'], ...annot, strokeColor: markOf(annot) }
  if (type === INK || TEXT_MARKUP.has(type)) return { ...annot, strokeColor: markOf(annot) }
  if (type === LINK) return { strokeStyle: UNDERLINE_STYLE, strokeWidth: 2, ...annot }
  if (type === FREE_TEXT) return { verticalAlign: 0, ...annot }
  return SHAPES.includes(type) ? { ...annot, strokeColor: strokeColor ?? YELLOW } : annot
}

const markOf = ({ strokeColor, color }: Annot) => strokeColor ?? color ?? YELLOW

function writeCustom(open: OpenAnnot, { custom }: Annot): void {
  const { unrotatedRect, rotation, ...data } = { ...customData(open), ...custom }
  open.setText('EPDFCustom', Object.keys(data).length ? JSON.stringify(data) : '')
}

/** A name that isn't known (-1) stays as it is. */
function writeIcon({ host, ptr }: OpenAnnot, { name, icon }: Annot): void {
  const code = name ?? icon
  if (code !== -1) host.m.EPDFAnnot_SetName(ptr, typeof code === 'number' ? code : 0)
}

function writeBorder(open: OpenAnnot, annot: Annot): void {
  const { strokeWidth, strokeStyle: style = 1, strokeDashArray: dashes } = annot
  const width = strokeWidth ?? (open.type === FREE_TEXT ? 0 : 1)
  open.border = { style, width, dashes }
}

function writeEndings({ host, ptr }: OpenAnnot, start = 0, end = 0): void {
  host.m.EPDFAnnot_SetLineEndings(ptr, start, end)
}

function writeTextStyle(open: OpenAnnot, annot: Annot): void {
  const { fontFamily, fontSize, fontColor = '#000000', strokeColor } = annot
  if (open.type === REDACTION && fontFamily === undefined && fontSize === undefined) return
  // A text box's /DA has the colour of its border.
  const color = (open.type === FREE_TEXT && strokeColor) || fontColor
  open.setDefaultStyle(fontFamily === -1 ? HELVETICA : (fontFamily ?? HELVETICA), fontSize, color)
  if (open.type === FREE_TEXT && (color !== fontColor || open.has('TextColor')))
    open.setColor(COLOR.TEXT, fontColor)
}

function writeOverlayText({ host, ptr }: OpenAnnot, { overlayText }: Annot): void {
  const { m, mem } = host
  if (overlayText) mem.withUtf16(overlayText, text => m.EPDFAnnot_SetOverlayText(ptr, text))
  else m.EPDFAnnot_SetOverlayText(ptr, 0)
}

/** The subtypes whose opacity fades an appearance that can't be drawn anew. */
export const FADED: ReadonlySet<number> = new Set([STAMP, FILE_ATTACHMENT, SOUND])
