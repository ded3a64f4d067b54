// An annotation's id is its /NM. One without a name of its own gets an id that is made up from its
// object number and never written, so that reading annotations doesn't change the document.
import type { PdfEngine } from '../pdf-engine'
import { annotText, setAnnotText } from './open-annot'

/** Ids travel to other documents with copied and exported comments, and must not clash there. */
let prefix = crypto.randomUUID().slice(0, 18)

/** An engine in the place of one that has stopped gets that one's, by which the page knows the annotations. */
export function setIdPrefix(chosen: string): void {
  prefix = chosen
}

export function annotId(engine: PdfEngine, annot: number): string {
  const name = annotText(engine, annot, 'NM')
  return !name || isNamesake(engine, annot) ? madeUpId(engine, annot) : name
}

/** Whether an earlier annotation of the page has its name too. */
function isNamesake({ m, inUse }: PdfEngine, annot: number): boolean {
  return !!inUse?.namesakes.size && inUse.namesakes.has(m.EPDFAnnot_GetObjectNumber(annot))
}

const isStored = ({ m, inUse }: PdfEngine, annot: number) =>
  inUse?.isStored(m.EPDFAnnot_GetObjectNumber(annot))

function madeUpId(engine: PdfEngine, annot: number): string {
  const { m, mem } = engine
  if (isStored(engine, annot)) return `${prefix}-${m.EPDFAnnot_GetObjectNumber(annot)}`
  // A direct object has no number that lasts; its subtype and rectangle do until it is changed.
  const sides = mem.with(16, ptr => {
    m.FPDFAnnot_GetRect(annot, ptr)
    return [0, 1, 2, 3].map(side => mem.f32(ptr, side).toFixed(2))
  })
  return [prefix, m.FPDFAnnot_GetSubtype(annot), ...sides].join('-')
}

export const missingAnnot = () => new Error('That comment or field is no longer in the document.')

/** Opens the annotation that has this id, for a change; 0 for none. */
export function openAnnot(engine: PdfEngine, pagePtr: number, id: string): number {
  const { m, mem } = engine
  const annot =
    mem.withUtf16(id, name => m.EPDFPage_GetAnnotByName(pagePtr, name)) ||
    openNameless(engine, pagePtr, id)
  if (annot) engine.touch(annot)
  return annot
}

function openNameless(engine: PdfEngine, pagePtr: number, id: string): number {
  if (!id.startsWith(prefix)) return 0
  const { m } = engine
  for (let i = 0, count = m.FPDFPage_GetAnnotCount(pagePtr); i < count; i++) {
    const annot = m.FPDFPage_GetAnnot(pagePtr, i)
    if (annot && madeUpId(engine, annot) === id) {
      if (!isStored(engine, annot)) setAnnotText(engine, annot, 'NM', id)
      return annot
    }
    m.FPDFPage_CloseAnnot(annot)
  }
  return 0
}
