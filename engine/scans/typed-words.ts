// Words as text objects that stand where a scan had them.
import type { TextFonts } from '../content/content-types'
import { placeText, turn } from '../content/placing'
import type { PdfEngine } from '../pdf-engine'
import { MATRIX_BYTES, paint, RGBA } from '../reading/rendering'
import { forgetFonts } from '../text/fonts'
import { withFonts } from '../text/text'
import type { PageGeometry, Point } from '../types'
import type { Canvas } from './letter-shapes'

/** Visible text, whose baseline starts at the point. */
export interface TypedWord extends Point {
  text: string
  font: string
  size: number
  /** Horizontal scale. */
  sx: number
  /** Counter-clockwise degrees. */
  angle: number
  color: string
}

/** Makes the text objects of each word: mostly one, but some words need several fonts. */
export function typeWords(
  engine: PdfEngine,
  docPtr: number,
  geo: PageGeometry,
  words: TypedWord[],
  fonts: TextFonts,
  add: (object: number, word: TypedWord) => void
): void {
  withFonts(engine, docPtr, fonts, layOut => {
    // All before the first object is made: that embeds the font with the glyphs used so far.
    const laid = words.map(({ text, font }) => layOut(text, font))
    for (const [i, word] of words.entries())
      for (const { font, clusters, start } of laid[i]) {
        const { size, sx, angle, color } = word
        const object = font.newObject(docPtr, size, clusters)
        if (!object) continue
        const origin = turn({ x: word.x + start * size * sx, y: word.y }, word, angle)
        placeText(engine, geo, object, origin, { color, angle, sx })
        add(object, word)
      }
  })
}

/** The words as they look on an empty page: for each pixel how much ink it has, from 0 to 255. */
export function drawWords(
  engine: PdfEngine,
  words: TypedWord[],
  canvas: Canvas,
  fonts: TextFonts
): Uint8Array {
  const { m } = engine
  const { scale } = canvas
  const docPtr = m.FPDF_CreateNewDocument()
  const [w, h] = [canvas.w / scale, canvas.h / scale]
  const pagePtr = m.FPDFPage_New(docPtr, 0, w, h)
  const geo = { w, h, rot: 0, ox: 0, oy: 0 }
  try {
    typeWords(engine, docPtr, geo, words, { ...fonts, embed: true }, object =>
      m.FPDFPage_InsertObject(pagePtr, object)
    )
    return paint(
      engine,
      { area: { x: 0, y: 0, w, h }, scale },
      (bitmap, matrix) =>
        m.FPDF_RenderPageBitmapWithMatrix(bitmap, pagePtr, matrix, matrix + MATRIX_BYTES, RGBA),
      ({ w, h, data }) => {
        const ink = new Uint8Array(w * h)
        for (let i = 0; i < ink.length; i++) ink[i] = 255 - data[4 * i]
        return ink
      }
    )
  } finally {
    m.FPDF_ClosePage(pagePtr)
    forgetFonts(engine, docPtr)
    m.FPDF_CloseDocument(docPtr)
  }
}
