// Which way the letters of a page stand.
import { isCjk } from '../../common/scripts'
import type { OpenDocument } from '../open-document'
import { withText } from './text-reading'

const INVISIBLE = 3
/** Fewer may be a stamp on a scan. */
const ENOUGH_LETTERS = 100

/**
 * How many visible letters the displayed page has at each clockwise quarter turn, upright ones first; null when too
 * few tell. Those of vertical writing always do: text recognition takes its lines for level ones that lie on their side.
 */
export function textTurns(doc: OpenDocument, page: number): number[] | null {
  const { m, mem } = doc.engine
  return withText(doc, page, (textPage, count, { rot }) => {
    const turns = [0, 0, 0, 0]
    let letters = 0
    let isVertical = false
    let last = { isIdeograph: false, x: 0, y: 0 }
    for (let i = 0; i < count; i++) {
      const code = m.FPDFText_GetUnicode(textPage, i)
      if (code <= 32) continue
      const object = m.FPDFText_GetTextObject(textPage, i)
      if (!object || m.FPDFTextObj_GetTextRenderMode(object) === INVISIBLE) continue
      const turned = Math.round(m.FPDFText_GetCharAngle(textPage, i) / (Math.PI / 2))
      turns[(turned + rot) % 4]++
      letters++
      const [x, y] = mem.with(16, ptr => {
        m.FPDFText_GetCharOrigin(textPage, i, ptr, ptr + 8)
        return [mem.f64(ptr), mem.f64(ptr, 1)]
      })
      const isIdeograph = turned === 0 && isCjk(String.fromCodePoint(code))
      isVertical ||= isIdeograph && last.isIdeograph && Math.abs(x - last.x) < (last.y - y) / 4
      last = { isIdeograph, x, y }
    }
    return isVertical || letters >= ENOUGH_LETTERS ? turns : null
  })
}
