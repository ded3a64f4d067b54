// An annotation that is open in PDFium: its entries, in the units of records.

import { BORDER, LINK, NO_ROTATE } from '../../common/annot-subtypes'
import { hexColor, parseHexColor } from '../colour/hex-color'
import { parsePdfDate } from '../file/pdf-dates'
import { type PdfDict, Ref } from '../file/pdf-syntax'
import type { SavedFile } from '../file/saved-file'
import type { PdfEngine } from '../pdf-engine'
import type { Bounds } from '../polygons'
import type { Annot, Dimension, EngineRect, PageBox, PageGeometry, Point } from '../types'
import {
  type Quad,
  quadsAlongText,
  shownBounds,
  shownPoint,
  shownRect,
  storedBounds,
  storedPoint,
  storedRect
} from './stored-geometry'

/** The colours of an annotation: /C, /IC, a redaction's /OC and a text box's /TextColor. */
export const COLOR = { MAIN: 0, INTERIOR: 1, OVERLAY: 2, TEXT: 3 }

/** The annotation flags from the lowest bit (ISO 32000-1, table 165). */
const FLAGS = [
  ...['invisible', 'hidden', 'print', 'noZoom', 'noRotate', 'noView', 'readOnly', 'locked'],
  ...['toggleNoView', 'lockedContents']
]

interface Border {
  style: number
  width: number
  dashes?: number[]
}

/** ISO 32000-1, table 166: of a dashed border that doesn't say. */
const USUAL_DASHES = [3]

/** PDFium takes no border style "cloudy": a cloud is a border effect. */
const LAST_STYLE = 5

/** The normal appearance. */
export const NORMAL = 0

/** What is added to an annotation whose appearance stream was made up to display it. */
export const MADE_UP = 'PDFIUM_HasGeneratedAP'

export class OpenAnnot {
  readonly type: number

  constructor(
    readonly engine: PdfEngine,
    readonly geometry: PageGeometry,
    readonly ptr: number
  ) {
    this.type = engine.m.FPDFAnnot_GetSubtype(ptr)
  }

  has(key: string): boolean {
    return this.engine.m.FPDFAnnot_HasKey(this.ptr, key)
  }

  text(key: string): string | undefined {
    return annotText(this.engine, this.ptr, key)
  }

  /** An entry that isn't there stays away when there is nothing to say. */
  setText(key: string, text = ''): void {
    if (text || this.has(key)) setAnnotText(this.engine, this.ptr, key, text)
  }

  /** 0 for an entry that isn't there. */
  number(key: string): number {
    const { m, mem } = this.engine
    return m.FPDFAnnot_GetNumberValue(this.ptr, key, mem.scratch) ? mem.f32(mem.scratch) : 0
  }

  date(key: string): Date | undefined {
    return parsePdfDate(this.text(key))
  }

  setDate(key: string, date: Date): void {
    this.setText(key, `D:${date.toISOString().replace(/\D/g, '').slice(0, 14)}Z`)
  }

  get flags(): string[] {
    const flags = this.engine.m.FPDFAnnot_GetFlags(this.ptr)
    return FLAGS.filter((_, bit) => flags & (1 << bit))
  }

  set flags(names: string[]) {
    const bits = names.map(name => FLAGS.indexOf(name)).filter(bit => bit >= 0)
    this.engine.m.FPDFAnnot_SetFlags(
      this.ptr,
      bits.reduce((flags, bit) => flags | (1 << bit), 0)
    )
  }

  /** Whether its program left the drawing to the readers. */
  get isBare(): boolean {
    return !this.engine.m.EPDFAnnot_HasAppearanceStream(this.ptr, NORMAL) || this.has(MADE_UP)
  }

  /** Whether it stays upright when the page is turned. */
  get isUpright(): boolean {
    return !!(this.engine.m.FPDFAnnot_GetFlags(this.ptr) & NO_ROTATE)
  }

  color(kind = COLOR.MAIN): string | undefined {
    return this.readColor(this.engine.m.EPDFAnnot_GetColor, kind)
  }

  /** Of a widget's /MK: 0 border, 1 background. */
  widgetColor(kind: number): string | undefined {
    return this.readColor(this.engine.m.EPDFAnnot_GetMKColor, kind)
  }

  private readColor(
    read: (annot: number, kind: number, r: number, g: number, b: number) => boolean,
    kind: number
  ): string | undefined {
    const { mem } = this.engine
    const ptr = mem.scratch
    if (!read(this.ptr, kind, ptr, ptr + 4, ptr + 8)) return undefined
    return hexColor([mem.u32(ptr), mem.u32(ptr, 1), mem.u32(ptr, 2)])
  }

  setColor(kind: number, color?: string): void {
    const { m } = this.engine
    if (!color || color === 'transparent') m.EPDFAnnot_ClearColor(this.ptr, kind)
    else m.EPDFAnnot_SetColor(this.ptr, kind, ...parseHexColor(color))
  }

  /** Of its text: /DA. */
  setDefaultStyle(font: number, size = 12, color = '#000000'): void {
    this.engine.m.EPDFAnnot_SetDefaultAppearance(this.ptr, font, size, ...parseHexColor(color))
  }

  get opacity(): number {
    const { m, mem } = this.engine
    return m.EPDFAnnot_GetOpacity(this.ptr, mem.scratch) ? mem.u32(mem.scratch) / 255 : 1
  }

  set opacity(opacity: number) {
    const alpha = Math.max(0, Math.min(255, Math.round(opacity * 255)))
    this.engine.m.EPDFAnnot_SetOpacity(this.ptr, alpha)
  }

  /** ISO 32000-1, 12.5.2 and 12.5.4: with neither /BS nor /Border it is solid and 1 point wide. */
  get border(): Border {
    const { m, mem } = this.engine
    return mem.with(12, ptr => {
      if (!this.has('BS')) {
        const isGiven = m.FPDFAnnot_GetBorder(this.ptr, ptr, ptr + 4, ptr + 8)
        const width = isGiven ? mem.f32(ptr, 2) : 1
        const dashes = isGiven && width && this.type !== LINK ? this.borderDashes : []
        return dashes.length ? { style: BORDER.DASHED, width, dashes } : { style: 1, width }
      }
      const style = m.EPDFAnnot_GetBorderStyle(this.ptr, ptr) || 1
      const width = mem.f32(ptr)
      const count = m.EPDFAnnot_GetBorderDashPatternCount(this.ptr)
      const dashes = this.floats(count, at => m.EPDFAnnot_GetBorderDashPattern(this.ptr, at, count))
      if (style === BORDER.DASHED && !dashes.length) dashes.push(...USUAL_DASHES)
      return { style, width, ...(dashes.length && { dashes }) }
    })
  }

  /** Those in /Border, which PDFium doesn't tell. */
  private get borderDashes(): number[] {
    const dashes = this.stored((file, annot) => {
      const [, , , lengths] = file.list(annot.get('Border'))
      return file.list(lengths).map(length => Number(file.resolve(length)) || 0)
    })
    return dashes ?? []
  }

  /** Of a line. */
  get dimension(): Dimension | undefined {
    if (!['LL', 'Cap'].some(key => this.has(key))) return undefined
    const caption = this.stored((file, annot) => {
      if (file.resolve(annot.get('Cap')) !== 'true') return undefined
      return file.resolve(annot.get('CP')) === '/Top' ? 'top' : 'inline'
    })
    const [leader, extension, gap] = ['LL', 'LLE', 'LLO'].map(key => this.number(key))
    return { leader, extension, gap, ...(caption && { caption }) }
  }

  /** What PDFium doesn't tell of its entries; undefined while it isn't in the file. */
  private stored<T>(read: (file: SavedFile, annot: PdfDict) => T): T | undefined {
    const { m, inUse } = this.engine
    const num = m.EPDFAnnot_GetObjectNumber(this.ptr)
    return inUse?.isStored(num)
      ? inUse.read(file => read(file, file.dict(new Ref(num))))
      : undefined
  }

  set border({ style, width, dashes = [] }: Border) {
    const { m, mem } = this.engine
    m.EPDFAnnot_SetBorderStyle(this.ptr, style > LAST_STYLE ? 1 : style, width)
    const lengths = dashes.filter(length => length > 0 && Number.isFinite(length))
    if (!lengths.length) m.EPDFAnnot_SetBorderDashPattern(this.ptr, 0, 0)
    else mem.withF32(lengths, at => m.EPDFAnnot_SetBorderDashPattern(this.ptr, at, lengths.length))
  }

  /** The intensity of a cloudy border; undefined for an ordinary one. */
  get cloud(): number | undefined {
    const { m, mem } = this.engine
    return mem.with(4, ptr =>
      m.EPDFAnnot_GetBorderEffect(this.ptr, ptr) ? mem.f32(ptr) : undefined
    )
  }

  set cloud(intensity: number | undefined) {
    const { m } = this.engine
    if (intensity && intensity > 0) m.EPDFAnnot_SetBorderEffect(this.ptr, intensity)
    else m.EPDFAnnot_ClearBorderEffect(this.ptr)
  }

  /** How far the drawing lies within the rectangle on each side: /RD. */
  get margins(): PageBox | undefined {
    const { m, mem } = this.engine
    const { rot } = this.geometry
    return mem.with(16, ptr => {
      const isGiven = m.EPDFAnnot_GetRectangleDifferences(this.ptr, ptr, ptr + 4, ptr + 8, ptr + 12)
      if (!isGiven) return undefined
      const [left, bottom, right, top] = [0, 1, 2, 3].map(side => mem.f32(ptr, (side + rot) % 4))
      return { left, top, right, bottom }
    })
  }

  set margins(margins: PageBox | undefined) {
    const { m } = this.engine
    if (!margins) {
      m.EPDFAnnot_ClearRectangleDifferences(this.ptr)
      return
    }
    const { left, bottom, right, top } = margins
    const shown = [left, bottom, right, top]
    const [a, b, c, d] = [0, 1, 2, 3].map(side => shown[(side + 4 - this.geometry.rot) % 4])
    m.EPDFAnnot_SetRectangleDifferences(this.ptr, a, b, c, d)
  }

  get intent(): string | undefined {
    const { m, mem } = this.engine
    const read = (buffer: number, size: number) => m.EPDFAnnot_GetIntent(this.ptr, buffer, size)
    const intent = this.has('IT') ? mem.readUtf16(read) : ''
    return intent && intent !== 'undefined' ? intent : undefined
  }

  get endings(): { start: number; end: number } | undefined {
    const { m, mem } = this.engine
    return mem.with(8, ptr =>
      m.EPDFAnnot_GetLineEndings(this.ptr, ptr, ptr + 4)
        ? { start: mem.i32(ptr), end: mem.i32(ptr, 1) }
        : undefined
    )
  }

  /** Where it shows. */
  get rect(): EngineRect {
    const rect = shownBounds(this.geometry, this.bounds)
    return this.isUpright ? shownRect(rect, this.geometry.rot) : rect
  }

  /** PDFium also widens the /BBox of an appearance stream that the new rectangle would hold. */
  set rect(rect: EngineRect) {
    const { m, mem } = this.engine
    const { left, top, right, bottom } = this.boundsFor(rect)
    mem.withF32([left, top, right, bottom], ptr => m.FPDFAnnot_SetRect(this.ptr, ptr))
  }

  /** The /Rect for it to show there. */
  boundsFor(rect: EngineRect): Bounds {
    const stored = this.isUpright ? storedRect(rect, this.geometry.rot) : rect
    return storedBounds(this.geometry, stored)
  }

  /** The /Rect as it is stored. */
  get bounds(): Bounds {
    const { m } = this.engine
    const [left = 0, top = 0, right = 0, bottom = 0] = this.floats(4, ptr =>
      m.EPDFAnnot_GetRect(this.ptr, ptr)
    )
    return { left, top, right, bottom }
  }

  get quads(): Quad[] {
    const { m } = this.engine
    const count = m.FPDFAnnot_CountAttachmentPoints(this.ptr)
    const all = Array.from({ length: count }, (_, at) =>
      this.points(4, ptr => m.FPDFAnnot_GetAttachmentPoints(this.ptr, at, ptr))
    )
    return quadsAlongText(all.filter((points): points is Quad => points.length === 4))
  }

  /** PDFium can't remove any, so there must not be fewer than before. */
  set quads(quads: Quad[]) {
    const { m } = this.engine
    const count = m.FPDFAnnot_CountAttachmentPoints(this.ptr)
    quads.forEach((quad, at) => {
      this.withPoints(quad, ptr =>
        at < count
          ? m.FPDFAnnot_SetAttachmentPoints(this.ptr, at, ptr)
          : m.FPDFAnnot_AppendAttachmentPoints(this.ptr, ptr)
      )
    })
  }

  get ink(): { points: Point[] }[] {
    const { m } = this.engine
    return Array.from({ length: m.FPDFAnnot_GetInkListCount(this.ptr) }, (_, at) => {
      const count = m.FPDFAnnot_GetInkListPath(this.ptr, at, 0, 0)
      return {
        points: this.points(count, ptr => m.FPDFAnnot_GetInkListPath(this.ptr, at, ptr, count))
      }
    })
  }

  set ink(strokes: { points: Point[] }[]) {
    const { m } = this.engine
    m.FPDFAnnot_RemoveInkList(this.ptr)
    for (const { points } of strokes)
      if (points.length)
        this.withPoints(points, ptr => m.FPDFAnnot_AddInkStroke(this.ptr, ptr, points.length))
  }

  get line(): Annot['linePoints'] {
    const { m } = this.engine
    const [start, end] = this.points(2, ptr => m.FPDFAnnot_GetLine(this.ptr, ptr, ptr + 8))
    return end && { start, end }
  }

  set line(line: NonNullable<Annot['linePoints']>) {
    const { m } = this.engine
    this.withPoints([line.start, line.end], ptr => m.EPDFAnnot_SetLine(this.ptr, ptr, ptr + 8))
  }

  get vertices(): Point[] {
    const { m } = this.engine
    const count = m.FPDFAnnot_GetVertices(this.ptr, 0, 0)
    return this.points(count, ptr => m.FPDFAnnot_GetVertices(this.ptr, ptr, count))
  }

  set vertices(points: Point[]) {
    const { m } = this.engine
    this.withPoints(points, ptr => m.EPDFAnnot_SetVertices(this.ptr, ptr, points.length))
  }

  get callout(): Point[] {
    const { m } = this.engine
    const count = m.EPDFAnnot_GetCalloutLineCount(this.ptr)
    return this.points(count, ptr => m.EPDFAnnot_GetCalloutLine(this.ptr, ptr, count))
  }

  set callout(points: Point[]) {
    const { m } = this.engine
    this.withPoints(points, ptr => m.EPDFAnnot_SetCalloutLine(this.ptr, ptr, points.length))
  }

  /** The box that an annotation with a rotation of its own had before it was rotated. */
  get unrotatedRect(): EngineRect | undefined {
    const { m } = this.engine
    if (!this.has('EPDFUnrotatedRect')) return undefined
    const sides = this.floats(4, ptr => m.EPDFAnnot_GetUnrotatedRect(this.ptr, ptr))
    const [left, top, right, bottom] = sides
    return sides.some(Boolean)
      ? shownBounds(this.geometry, { left, top, right, bottom })
      : undefined
  }

  set unrotatedRect(rect: EngineRect) {
    const { m, mem } = this.engine
    const { left, top, right, bottom } = storedBounds(this.geometry, rect)
    mem.withF32([left, top, right, bottom], ptr => m.EPDFAnnot_SetUnrotatedRect(this.ptr, ptr))
  }

  /** Clockwise degrees. */
  get rotation(): number {
    const { m } = this.engine
    if (!this.has('EPDFRotate')) return 0
    const [angle = 0] = this.floats(1, ptr => m.EPDFAnnot_GetExtendedRotation(this.ptr, ptr))
    return (360 - angle) % 360
  }

  set rotation(rotation: number) {
    this.engine.m.EPDFAnnot_SetExtendedRotation(this.ptr, (360 - rotation) % 360)
  }

  /** The floats that `read` writes; none when it fails. */
  private floats(count: number, read: (ptr: number) => unknown): number[] {
    const { mem } = this.engine
    if (4 * count > mem.scratchSize) return mem.with(4 * count, ptr => this.read(count, ptr, read))
    return count ? this.read(count, mem.scratch, read) : []
  }

  private read(count: number, ptr: number, read: (ptr: number) => unknown): number[] {
    const numbers: number[] = []
    if (read(ptr)) for (let at = 0; at < count; at++) numbers.push(this.engine.mem.f32(ptr, at))
    return numbers
  }

  private points(count: number, read: (ptr: number) => unknown): Point[] {
    const numbers = this.floats(2 * count, read)
    return Array.from({ length: numbers.length / 2 }, (_, at) =>
      shownPoint(this.geometry, [numbers[2 * at], numbers[2 * at + 1]])
    )
  }

  private withPoints(points: Point[], use: (ptr: number) => unknown): void {
    const numbers = points.flatMap(point => storedPoint(this.geometry, point))
    this.engine.mem.withF32(numbers, use)
  }
}

/** A text string entry; undefined when it is missing or empty. */
export function annotText({ m, mem }: PdfEngine, annot: number, key: string): string | undefined {
  const read = (ptr: number, size: number) => m.FPDFAnnot_GetStringValue(annot, key, ptr, size)
  return mem.readUtf16(read) || undefined
}

export function setAnnotText(
  { m, mem }: PdfEngine,
  annot: number,
  key: string,
  text: string
): boolean {
  return mem.withUtf16(text, ptr => m.FPDFAnnot_SetStringValue(annot, key, ptr))
}
