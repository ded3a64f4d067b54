// An annotation's id is its /NM. One without a name of its own gets an id that is made up from its
// object number and never written, so that reading annotations doesn't change the document.
import type { EngineHost } from '../host'

/** Makes the layer, which knows annotations only by /NM, see the made-up ids as names. */
export function nameAnnotations(host: EngineHost): void {
  const { m, mem, e } = host
  const { getAnnotString, getAnnotationByName, removeAnnotationByName } = e
  // Ids travel to other documents with copied and exported comments, and must not clash there.
  const prefix = crypto.randomUUID().slice(0, 18)
  const isStored = (annot: number) => host.inUse?.isStored(m.EPDFAnnot_GetObjectNumber(annot))
  const isNamesake = (annot: number) =>
    !!host.inUse?.namesakes.size && host.inUse.namesakes.has(m.EPDFAnnot_GetObjectNumber(annot))

  const madeUpId = (annot: number): string => {
    if (isStored(annot)) return `${prefix}-${m.EPDFAnnot_GetObjectNumber(annot)}`
    // A direct object has no number that lasts; its subtype and rectangle do until it is changed.
    const sides = mem.with(16, ptr => {
      m.FPDFAnnot_GetRect(annot, ptr)
      return [0, 1, 2, 3].map(side => mem.f32(ptr, side).toFixed(2))
    })
    return [prefix, m.FPDFAnnot_GetSubtype(annot), ...sides].join('-')
  }

  const findNameless = (pagePtr: number, id: string): number | undefined => {
    if (!id.startsWith(prefix)) return undefined
    for (let i = 0, count = m.FPDFPage_GetAnnotCount(pagePtr); i < count; i++) {
      const annot = m.FPDFPage_GetAnnot(pagePtr, i)
      if (annot && madeUpId(annot) === id) {
        if (!host.isReading && !isStored(annot)) e.setAnnotString(annot, 'NM', id)
        return annot
      }
      m.FPDFPage_CloseAnnot(annot)
    }
    return undefined
  }

  e.getAnnotString = (annot, key) => {
    const text = getAnnotString.call(e, annot, key)
    return key === 'NM' && (!text || isNamesake(annot)) ? madeUpId(annot) : text
  }

  e.getAnnotationByName = (pagePtr, id) => {
    const annot = getAnnotationByName.call(e, pagePtr, id) || findNameless(pagePtr, id)
    if (annot) host.touch(annot)
    return annot
  }

  e.removeAnnotationByName = (pagePtr, id) => {
    const nameless = findNameless(pagePtr, id)
    if (nameless) {
      e.setAnnotString(nameless, 'NM', id)
      m.FPDFPage_CloseAnnot(nameless)
    }
    return removeAnnotationByName.call(e, pagePtr, id)
  }
}
