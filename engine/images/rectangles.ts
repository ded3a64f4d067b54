// Filled and outlined rectangles: whiteout boxes and colour backgrounds.
import { parseHexColor } from '../colour/hex-color'
import type { AddRectSpec } from '../content/content-types'
import { addToPage } from '../content/page-edit'
import { alphaOf } from '../content/placing'
import { pageToPdf } from '../geometry'
import type { OpenDocument } from '../open-document'

const EVEN_ODD = 1

export function addRect(doc: OpenDocument, page: number, spec: AddRectSpec): true {
  const { m } = doc.engine
  const { rect, fill, stroke, width, opacity } = spec
  const geo = doc.geo(page)
  const [ax, ay] = pageToPdf(geo, rect.x, rect.y)
  const [bx, by] = pageToPdf(geo, rect.x + rect.w, rect.y + rect.h)
  const alpha = alphaOf(opacity)
  addToPage(doc, page, spec, inserter => {
    const path = m.FPDFPageObj_CreateNewRect(
      Math.min(ax, bx),
      Math.min(ay, by),
      Math.abs(bx - ax),
      Math.abs(by - ay)
    )
    if (fill) m.FPDFPageObj_SetFillColor(path, ...parseHexColor(fill), alpha)
    if (stroke) {
      m.FPDFPageObj_SetStrokeColor(path, ...parseHexColor(stroke), alpha)
      m.FPDFPageObj_SetStrokeWidth(path, width || 1)
    }
    m.FPDFPath_SetDrawMode(path, fill ? EVEN_ODD : 0, !!stroke)
    inserter.add(path)
  })
  return true
}
