// Flattening: the appearance streams of annotations and widgets become page content.

import { WIDGET } from '../../common/annot-subtypes'
import { completeAppearances } from '../fields/field-appearance'
import { withForm } from '../fields/form-session'
import { fillForm } from '../fields/open-form'
import { layerError } from '../layer'
import type { OpenDocument } from '../open-document'
import { annotIndices, removeFromPages } from './annot-removal'
import { eachAnnot, placeOf } from './annotations'
import { paintAppearances, visibleAppearanceOf } from './appearance-painting'
import { generateAppearance } from './generated-appearance'
import { OpenAnnot } from './open-annot'

/** By page: indices in its /Annots. */
type AnnotsByPage = Map<number, number[]>

export function flattenAnnots(doc: OpenDocument, page: number, list: { id: string }[]): true {
  doc.page(page)
  const indices = annotIndices(doc, page, list)
  if (indices.length < new Set(list.map(annot => annot.id)).size)
    throw layerError('NotFound', 'annotation not found')
  flatten(doc, new Map([[page, indices]]))
  return true
}

/** Leaves no form; answers how many fields' places it had. */
export function flattenFields(doc: OpenDocument): number {
  const chosen: AnnotsByPage = new Map()
  for (const { index } of doc.settle().record.pages) {
    const indices: number[] = []
    eachAnnot(doc.engine, doc.settle().docPtr, index, (_, subtype, at) => {
      if (subtype === WIDGET) indices.push(at)
    })
    if (indices.length) chosen.set(index, indices)
  }
  // Under NeedAppearances, what the streams show may be older than the values.
  if (chosen.size) fillForm(doc, completeAppearances)
  flatten(doc, chosen)
  return [...chosen.values()].flat().length
}

export function flatten(doc: OpenDocument, chosen: AnnotsByPage): void {
  for (const [page, indices] of chosen) generateMissing(doc, page, new Set(indices))
  if (!chosen.size) return
  removeFromPages(doc, chosen.keys(), (file, { index, ref, annots }) => {
    const turns = doc.page(index).rotation
    const flattened = chosen.get(index)!.map(at => annots[at])
    const appearances = flattened.flatMap(
      annot => visibleAppearanceOf(file, file.dict(annot), turns) ?? []
    )
    paintAppearances(file, ref, appearances)
    return flattened
  })
}

/** Generates the missing appearance streams that a viewer would make up on display. */
function generateMissing(doc: OpenDocument, page: number, indices: Set<number>): void {
  const { engine } = doc
  const place = placeOf(doc, page)
  let hasFields = false
  eachAnnot(engine, place.docPtr, page, (annot, subtype, at) => {
    if (!indices.has(at)) return
    engine.touch(annot)
    hasFields ||= subtype === WIDGET
    if (subtype !== WIDGET && new OpenAnnot(engine, place.geometry, annot).isBare)
      generateAppearance(engine, place, annot)
  })
  // PDFium generates widget appearances when a page joins the form-fill environment.
  if (hasFields) withForm(doc, ({ onPage }) => onPage(page, () => {}))
}
