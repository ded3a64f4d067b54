// What tells whether a file shows the pages that it is to show, as PDFium and as our own parser read it.

import { shownBox } from '../../common/page-space'
import type { PdfEngine } from '../pdf-engine'
import type { PageBox } from '../types'
import { INHERITED } from './page-tree'
import { type PdfDict, type PdfValue, Ref } from './pdf-syntax'
import type { SavedFile } from './saved-file'

/** For each page its size, how it is turned, and how many annotations it has; no size for a missing one. */
export type PageFacts = number[]

export const FACTS = 4

/** Of all pages, or of so many of the first. To parse a thousand of them takes PDFium 40 ms. */
export function pageFacts({ m, mem }: PdfEngine, docPtr: number, most = Infinity): PageFacts {
  const facts: PageFacts = []
  const count = Math.min(m.FPDF_GetPageCount(docPtr), most)
  mem.with(8, ptr => {
    for (let page = 0; page < count; page++) {
      const isThere = m.FPDF_GetPageSizeByIndexF(docPtr, page, ptr)
      const size = isThere ? [mem.f32(ptr), mem.f32(ptr, 1)] : [0, 0]
      const turns = m.EPDF_GetPageRotationByIndex(docPtr, page)
      facts.push(...size, turns, m.EPDFPage_GetAnnotCountRaw(docPtr, page))
    }
  })
  return facts
}

/** The same from our own parser, which may understand an odd page in another way than PDFium. */
export function storedPageFacts(file: SavedFile): PageFacts {
  const facts: PageFacts = []
  const nodes = new Set<number>()
  const box = (value: PdfValue | undefined): PageBox | undefined => {
    const sides = file.list(value).map(side => Math.fround(Number(file.resolve(side))))
    const [left, bottom, right, top] = sides
    return sides.length === 4 ? { left, bottom, right, top } : undefined
  }
  const visit = (place: PdfValue | undefined, inherited: PdfDict) => {
    const node = file.dict(place)
    const page = new Map(inherited)
    for (const key of INHERITED) if (node.has(key)) page.set(key, node.get(key)!)
    if (node.has('Kids')) {
      // A damaged tree may go in circles.
      if (!(place instanceof Ref) || nodes.has(place.num)) return
      nodes.add(place.num)
      for (const kid of file.list(node.get('Kids'))) visit(kid, page)
      return
    }
    const shown = shownBox(box(page.get('MediaBox')), box(page.get('CropBox')))
    const turns = (Number(file.resolve(page.get('Rotate')) ?? 0) / 90) & 3
    const size = [shown.right - shown.left, shown.top - shown.bottom].map(Math.fround)
    if (turns & 1) size.reverse()
    facts.push(...size, turns, file.list(node.get('Annots')).length)
  }
  visit(file.dict(file.trailer.get('Root')).get('Pages'), new Map())
  return facts
}
