// A text box's font, size and colour, which it must keep when it is edited and so drawn again.

import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import { IDENTITY, type Matrix, multiply } from '../../common/matrix'
import type { Annot } from '../types'

const [TEXT_OBJECT, FORM_OBJECT] = [1, 5]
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
  return withFirstText(m, annot, (text, [, , c, d], ptr) => {
    const hasSize = m.FPDFTextObj_GetFontSize(text, ptr)
    const fontSize = hasSize ? pdfium.HEAPF32[ptr >> 2] * Math.hypot(c, d) : 0
    const hasColor = m.FPDFPageObj_GetFillColor(text, ptr, ptr + 4, ptr + 8, ptr + 12)
    if (!hasColor || !(fontSize >= 1)) return null
    const rgb = [0, 4, 8].map(at => pdfium.HEAPU8[ptr + at].toString(16).padStart(2, '0'))
    const length = m.FPDFFont_GetBaseFontName(m.FPDFTextObj_GetFont(text), ptr, SCRATCH_BYTES)
    return {
      fontFamily: standardFont(length && length <= SCRATCH_BYTES ? pdfium.UTF8ToString(ptr) : ''),
      fontSize: Number(fontSize.toFixed(2)),
      fontColor: `#${rgb.join('')}`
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
  const quarters = withFirstText(m, annot, (_, matrix, ptr) => {
    const own = m.EPDFAnnot_GetAPMatrix(annot, 0, ptr) ? floatsAt(m, ptr) : IDENTITY
    const [a, b] = multiply(matrix, own)
    return Math.round(Math.atan2(b, a) / (Math.PI / 2))
  })
  return quarters === null ? null : (pageTurns - quarters + 8) % 4
}

const floatsAt = ({ pdfium }: WrappedPdfiumModule, ptr: number) =>
  [...pdfium.HEAPF32.subarray(ptr >> 2, (ptr >> 2) + 6)] as Matrix

/** `use` gets the first text object of the appearance stream, its matrix there, and scratch memory. */
function withFirstText<T>(
  m: WrappedPdfiumModule,
  annot: number,
  use: (text: number, matrix: Matrix, ptr: number) => T | null
): T | null {
  const { malloc, free } = m.pdfium.wasmExports
  const ptr = malloc(SCRATCH_BYTES)
  const find = (objects: number[], outer: Matrix, depth: number): T | null => {
    for (const object of objects) {
      const type = m.FPDFPageObj_GetType(object)
      if (!m.FPDFPageObj_GetMatrix(object, ptr)) continue
      const matrix = multiply(floatsAt(m, ptr), outer)
      if (type === TEXT_OBJECT) return use(object, matrix, ptr)
      if (type !== FORM_OBJECT || depth === DEEPEST) continue
      const length = m.FPDFFormObj_CountObjects(object)
      const inner = Array.from({ length }, (_, at) => m.FPDFFormObj_GetObject(object, at))
      const found = find(inner, matrix, depth + 1)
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
