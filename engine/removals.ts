// Removing all annotations of a kind from the whole document, without reading its pages' content.
import type { EngineHost } from './host'

const LINK = 2
const WIDGET = 20

/** Removes everything that isn't a link or a form field; answers how many. */
export function removeAllComments(host: EngineHost, id: string): number {
  return removeWhere(host, id, subtype => subtype !== LINK && subtype !== WIDGET)
}

export function removeLinks(host: EngineHost, id: string): number {
  return removeWhere(host, id, subtype => subtype === LINK)
}

function removeWhere(
  host: EngineHost,
  id: string,
  concerned: (subtype: number) => boolean
): number {
  const { m } = host
  const { docPtr, pageCache } = host.ctx(id)
  pageCache.forceReleaseAll()
  let removed = 0
  host.st(id).pages.forEach((_, page) => {
    // From the end: removing one shifts every index after it.
    for (let index = m.EPDFPage_GetAnnotCountRaw(docPtr, page) - 1; index >= 0; index--) {
      const annot = m.EPDFPage_GetAnnotRaw(docPtr, page, index)
      const subtype = m.FPDFAnnot_GetSubtype(annot)
      m.FPDFPage_CloseAnnot(annot)
      if (concerned(subtype) && m.EPDFPage_RemoveAnnotRaw(docPtr, page, index)) removed++
    }
  })
  return removed
}
