// Getters for one PDFium page object: its matrix, bounds, colours, text and image data.

import { IDENTITY, type Matrix } from '../../../common/matrix'
import { pdfRectToPage } from '../../geometry'
import type { CachedPage } from '../../pages/page-cache'
import type { PdfEngine } from '../../pdf-engine'
import type { Bounds } from '../../polygons'
import type { PageGeometry, Rect } from '../../types'

/** Red, green, blue and alpha, 0 to 255. */
export type Rgba = [number, number, number, number]

// A drawing may have hundreds of thousands of objects. So these read the answers from the heap's scratch
// room, which takes a tenth of the time of an allocation for each.

export function matrixOf({ m, mem }: PdfEngine, object: number): Matrix {
  const ptr = mem.scratch
  if (!m.FPDFPageObj_GetMatrix(object, ptr)) return IDENTITY
  const at = (index: number) => mem.f32(ptr, index)
  return [at(0), at(1), at(2), at(3), at(4), at(5)]
}

/** Whether a page object is shown; true when PDFium can't tell. */
export function isActive({ m, mem }: PdfEngine, object: number): boolean {
  return !m.FPDFPageObj_GetIsActive(object, mem.scratch) || mem.i32(mem.scratch) !== 0
}

/** The object's bounds in the user space of its page or form. */
export function objectBounds({ m, mem }: PdfEngine, object: number): Bounds {
  const ptr = mem.scratch
  m.FPDFPageObj_GetBounds(object, ptr, ptr + 4, ptr + 8, ptr + 12)
  return {
    left: mem.f32(ptr),
    bottom: mem.f32(ptr, 1),
    right: mem.f32(ptr, 2),
    top: mem.f32(ptr, 3)
  }
}

/** The object's box in page space, or null when PDFium can't tell. */
export function boxOf(engine: PdfEngine, geo: PageGeometry, object: number): Rect | null {
  if (!object) return null
  const { left, bottom, right, top } = objectBounds(engine, object)
  return pdfRectToPage(geo, left, bottom, right, top)
}

type ColorCall = (object: number, r: number, g: number, b: number, a: number) => boolean

function readColor({ mem }: PdfEngine, call: ColorCall, object: number): Rgba | null {
  const ptr = mem.scratch
  return call(object, ptr, ptr + 4, ptr + 8, ptr + 12)
    ? [mem.u32(ptr), mem.u32(ptr, 1), mem.u32(ptr, 2), mem.u32(ptr, 3)]
    : null
}

export function fillOf(engine: PdfEngine, object: number): Rgba | null {
  return readColor(engine, engine.m.FPDFPageObj_GetFillColor, object)
}

export function strokeOf(engine: PdfEngine, object: number): Rgba | null {
  return readColor(engine, engine.m.FPDFPageObj_GetStrokeColor, object)
}

/** 0 when it can't be read. */
export function strokeWidthOf({ m, mem }: PdfEngine, object: number): number {
  return m.FPDFPageObj_GetStrokeWidth(object, mem.scratch) ? mem.f32(mem.scratch) : 0
}

export interface DrawMode {
  /** 0 none, 1 even-odd, 2 non-zero winding. */
  fill: number
  stroke: boolean
}

export function drawModeOf({ m, mem }: PdfEngine, path: number): DrawMode | null {
  const ptr = mem.scratch
  return m.FPDFPath_GetDrawMode(path, ptr, ptr + 4)
    ? { fill: mem.i32(ptr), stroke: mem.i32(ptr, 1) !== 0 }
    : null
}

const utf16 = new TextDecoder('utf-16le')

/** Most texts fit in here, which saves asking for the length first. */
const TEXT_BYTES = 2048

/** A text object's text in Unicode, without the NUL characters at its end. */
export function textOf(
  { m, mem }: PdfEngine,
  page: Pick<CachedPage, 'getTextPage'>,
  object: number
): string {
  const textPage = page.getTextPage()
  const read = (room: number): string | number =>
    mem.with(room, ptr => {
      const size = m.FPDFTextObj_GetText(object, textPage, ptr, room)
      if (size > room) return size
      return utf16.decode(mem.read(ptr, size)).replace(/\0+$/, '')
    })
  const text = read(TEXT_BYTES)
  return typeof text === 'string' ? text : (read(text) as string)
}

/** The nominal font size, or `fallback` when it can't be read. */
export function fontSizeOf({ m, mem }: PdfEngine, text: number, fallback: number): number {
  return mem.with(4, ptr => (m.FPDFTextObj_GetFontSize(text, ptr) ? mem.f32(ptr) : fallback))
}

/**
 * The direction in which a text object reads, whose matrix on the page is given. A mirrored letter, as the second one
 * of XeTeX's logo, runs backwards, but stands upright.
 */
export function readingDirection(
  engine: PdfEngine,
  text: number,
  [a, b, c, d]: Matrix
): [number, number] {
  const isMirrored = a * d < b * c && !hasBitmapFont(engine, text)
  return isMirrored ? [d, -c] : [a, b]
}

/**
 * Whether a text object has a Type 3 font, which alone has no name. The bitmap letters of LaTeX files are often upside
 * down in it, and only the text's matrix puts them upright.
 */
const hasBitmapFont = ({ m }: PdfEngine, text: number) =>
  m.FPDFFont_GetBaseFontName(m.FPDFTextObj_GetFont(text), 0, 0) < 2

/** The last filter of an image's stream, such as "DCTDecode"; "" when it has none. */
export function lastFilterOf({ m, mem }: PdfEngine, image: number): string {
  const count = m.FPDFImageObj_GetImageFilterCount(image)
  if (count < 1) return ''
  return mem.readUtf8((ptr, size) => m.FPDFImageObj_GetImageFilter(image, count - 1, ptr, size))
}

/** Width and height in pixels. */
export function pixelSizeOf({ m, mem }: PdfEngine, image: number): [number, number] | null {
  return mem.with(8, ptr =>
    m.FPDFImageObj_GetImagePixelSize(image, ptr, ptr + 4) ? [mem.u32(ptr), mem.u32(ptr, 1)] : null
  )
}
