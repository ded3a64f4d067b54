// A text box's font, size and colour, which it must keep when it is edited and so drawn again.

import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import { IDENTITY, type Matrix, multiply } from '../../common/matrix'
import { hexColor } from '../colour/hex-color'
import type { Bounds } from '../polygons'
import type { Annot } from '../types'

const [TEXT_OBJECT, PATH_OBJECT, FORM_OBJECT] = [1, 2, 5]
const DEEPEST = 4
const SCRATCH_BYTES = 128

type TextStyle = Pick<Annot, 'fontFamily' | 'fontSize' | 'fontColor'>

/** The number of the most similar standard font: four styles each of Courier, Helvetica and Times. */
function standardFont(name: string): number {
  const family = /cour|mono/i.test(name) ? 0 : /times|(?<!sans.?)serif/i.test(name) ? 8 : 4
  const [bold, italic] = [/bold/i.test(name), /italic|oblique/i.test(name)]
  return family + (bold ? (italic ? 2 : 1) : italic ? 3 : 0)
}

/** An entry that every text box drawn by the engine has. */
export const OWN_TEXT_BOX = 'EPDF:VerticalAlignment'

/** What is to be put right in the style that PDFium reads from the default appearance string. */
export function textBoxStyle(m: WrappedPdfiumModule, annot: number, da = ''): TextStyle | null {
  // The /DA of other programs often names another style than their appearance stream shows.
  const shown = !m.FPDFAnnot_HasKey(annot, OWN_TEXT_BOX) && shownTextStyle(m, annot)
  // PDFium doesn't know the resource names again that it gives to the standard fonts.
  const font = /\/FXF_(\S+)/.exec(da)?.[1]
  return shown || (font ? { fontFamily: standardFont(font) } : null)
}

/** That of the first text in the appearance stream; null when it has none. */
function shownTextStyle(m: WrappedPdfiumModule, annot: number): TextStyle | null {
  const { pdfium } = m
  return findObject(m, annot, TEXT_OBJECT, (text, [, , c, d], ptr) => {
    const hasSize = m.FPDFTextObj_GetFontSize(text, ptr)
    const fontSize = hasSize ? pdfium.HEAPF32[ptr >> 2] * Math.hypot(c, d) : 0
    const hasColor = m.FPDFPageObj_GetFillColor(text, ptr, ptr + 4, ptr + 8, ptr + 12)
    if (!hasColor || !(fontSize >= 1)) return null
    const fontColor = colorAt(m, ptr)
    const length = m.FPDFFont_GetBaseFontName(m.FPDFTextObj_GetFont(text), ptr, SCRATCH_BYTES)
    return {
      fontFamily: standardFont(length && length <= SCRATCH_BYTES ? pdfium.UTF8ToString(ptr) : ''),
      fontSize: Number(fontSize.toFixed(2)),
      fontColor
    }
  })
}

/**
 * By how many clockwise quarters a text box's text is turned on a page that has `pageTurns` itself: a page
 * may be turned after somebody has written on it. Null when the appearance stream shows no text.
 */
export function textBoxTurns(
  m: WrappedPdfiumModule,
  annot: number,
  pageTurns: number
): number | null {
  const quarters = findObject(m, annot, TEXT_OBJECT, (_, matrix, ptr) => {
    const own = m.EPDFAnnot_GetAPMatrix(annot, 0, ptr) ? floatsAt(m, ptr) : IDENTITY
    const [a, b] = multiply(matrix, own)
    return Math.round(Math.atan2(b, a) / (Math.PI / 2))
  })
  return quarters === null ? null : (pageTurns - quarters + 8) % 4
}

/** Of the box, a border has at least this part of the width and of the height. */
const MOST = 0.5

interface ShownBorder {
  width: number
  color: string
}

/** The border that the appearance stream shows, if any. */
export function textBoxBorder(
  m: WrappedPdfiumModule,
  annot: number,
  { left, bottom, right, top }: Bounds
): ShownBorder | null {
  const { pdfium } = m
  return findObject(m, annot, PATH_OBJECT, (path, _, ptr) => {
    m.FPDFPath_GetDrawMode(path, ptr, ptr + 4)
    if (!pdfium.HEAP32[(ptr + 4) >> 2]) return null
    m.FPDFPageObj_GetBounds(path, ptr, ptr + 4, ptr + 8, ptr + 12)
    const [x1, y1, x2, y2] = floatsAt(m, ptr)
    const isAround = x2 - x1 > MOST * (right - left) && y2 - y1 > MOST * (top - bottom)
    const hasWidth = isAround && m.FPDFPageObj_GetStrokeWidth(path, ptr)
    const width = hasWidth ? pdfium.HEAPF32[ptr >> 2] : 0
    if (!width || !m.FPDFPageObj_GetStrokeColor(path, ptr, ptr + 4, ptr + 8, ptr + 12)) return null
    return { width, color: colorAt(m, ptr) }
  })
}

/** The colour that a default appearance string sets for strokes. */
export function borderColor(da = ''): string | undefined {
  const parts = /([\d.]+)\s+([\d.]+)\s+([\d.]+)\s+RG\b/.exec(da)?.slice(1)
  return parts && hexColor(parts.map(part => Math.round(255 * Number(part))))
}

const colorAt = ({ pdfium }: WrappedPdfiumModule, ptr: number) =>
  hexColor([0, 4, 8].map(at => pdfium.HEAPU8[ptr + at]))

const floatsAt = ({ pdfium }: WrappedPdfiumModule, ptr: number) =>
  [...pdfium.HEAPF32.subarray(ptr >> 2, (ptr >> 2) + 6)] as Matrix

/**
 * What `use` makes of the first object of this type in the appearance stream for which that isn't null. It
 * gets the object, its matrix there, and scratch memory.
 */
function findObject<T>(
  m: WrappedPdfiumModule,
  annot: number,
  wanted: number,
  use: (object: number, matrix: Matrix, ptr: number) => T | null
): T | null {
  const { malloc, free } = m.pdfium.wasmExports
  const ptr = malloc(SCRATCH_BYTES)
  const find = (objects: number[], outer: Matrix, depth: number): T | null => {
    for (const object of objects) {
      const type = m.FPDFPageObj_GetType(object)
      if (!m.FPDFPageObj_GetMatrix(object, ptr)) continue
      const matrix = multiply(floatsAt(m, ptr), outer)
      const isForm = type === FORM_OBJECT && depth < DEEPEST
      const length = isForm ? m.FPDFFormObj_CountObjects(object) : 0
      const inner = Array.from({ length }, (_, at) => m.FPDFFormObj_GetObject(object, at))
      const found = type === wanted ? use(object, matrix, ptr) : find(inner, matrix, depth + 1)
      if (found !== null) return found
    }
    return null
  }
  try {
    const length = m.FPDFAnnot_GetObjectCount(annot)
    const objects = Array.from({ length }, (_, at) => m.FPDFAnnot_GetObject(annot, at))
    return find(objects, IDENTITY, 0)
  } finally {
    free(ptr)
  }
}
