// Words as text objects that stand where a scan had them.
import type { TextFonts } from '../content/content-types'
import { placeText, turn } from '../content/placing'
import type { PdfEngine } from '../pdf-engine'
import { withFonts } from '../text/text'
import type { PageGeometry, Point } from '../types'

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
