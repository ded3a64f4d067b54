// Which way the letters of a page stand.
import type { OpenDocument } from '../open-document'
import { withText } from './text-reading'

const INVISIBLE = 3

/** How many visible letters the displayed page has at each clockwise quarter turn, upright ones first. */
export function textTurns(doc: OpenDocument, page: number): number[] {
  const { m } = doc.engine
  return withText(doc, page, (textPage, count, { rot }) => {
    const turns = [0, 0, 0, 0]
    for (let i = 0; i < count; i++) {
      if (m.FPDFText_GetUnicode(textPage, i) <= 32) continue
      const object = m.FPDFText_GetTextObject(textPage, i)
      if (!object || m.FPDFTextObj_GetTextRenderMode(object) === INVISIBLE) continue
      const turned = Math.round(m.FPDFText_GetCharAngle(textPage, i) / (Math.PI / 2))
      turns[(turned + rot) % 4]++
    }
    return turns
  })
}
