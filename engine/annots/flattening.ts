// Flattening: the appearance streams of annotations and widgets become page content.

import { WIDGET } from '../../common/annot-subtypes'
import { completeAppearances } from '../fields/field-appearance'
import { withForm } from '../fields/form-session'
import { fillForm } from '../fields/open-form'
import type { EngineHost } from '../host'
import { layerError } from '../layer'
import { annotIndices, removeFromPages } from './annot-removal'
import { eachAnnot, placeOf } from './annotations'
import { paintAppearances, visibleAppearanceOf } from './appearance-painting'
import { generateAppearance } from './generated-appearance'
import { OpenAnnot } from './open-annot'

/** By page: indices in its /Annots. */
type AnnotsByPage = Map<number, number[]>

export function flattenAnnots(
  host: EngineHost,
  id: string,
  page: number,
  list: { id: string }[]
): true {
  host.page(id, page)
  const indices = annotIndices(host, id, page, list)
  if (indices.length < new Set(list.map(annot => annot.id)).size)
    throw layerError('NotFound', 'annotation not found')
  flatten(host, id, new Map([[page, indices]]))
  return true
}

/** Leaves no form; answers how many fields' places it had. */
export function flattenFields(host: EngineHost, id: string): number {
  const chosen: AnnotsByPage = new Map()
  for (const { index } of host.doc(id).pages) {
    const indices: number[] = []
    eachAnnot(host, host.docPtr(id), index, (_, subtype, at) => {
      if (subtype === WIDGET) indices.push(at)
    })
    if (indices.length) chosen.set(index, indices)
  }
  // Under NeedAppearances, what the streams show may be older than the values.
  if (chosen.size) fillForm(host, id, completeAppearances)
  flatten(host, id, chosen)
  return [...chosen.values()].flat().length
}

export function flatten(host: EngineHost, id: string, chosen: AnnotsByPage): void {
  for (const [page, indices] of chosen) generateMissing(host, id, page, new Set(indices))
  if (!chosen.size) return
  removeFromPages(host, id, chosen.keys(), (file, { index, ref, annots }) => {
    const turns = host.page(id, index).rotation
    const flattened = chosen.get(index)!.map(at => annots[at])
    const appearances = flattened.flatMap(
      annot => visibleAppearanceOf(file, file.dict(annot), turns) ?? []
    )
    paintAppearances(file, ref, appearances)
    return flattened
  })
}

/** Generates the missing appearance streams that a viewer would make up on display. */
function generateMissing(host: EngineHost, id: string, page: number, indices: Set<number>): void {
  const place = placeOf(host, id, page)
  let hasFields = false
  eachAnnot(host, place.docPtr, page, (annot, subtype, at) => {
    if (!indices.has(at)) return
    host.touch(annot)
    hasFields ||= subtype === WIDGET
    if (subtype !== WIDGET && new OpenAnnot(host, place.geometry, annot).isBare)
      generateAppearance(host, place, annot)
  })
  // PDFium generates widget appearances when a page joins the form-fill environment.
  if (hasFields) withForm(host, id, ({ onPage }) => onPage(page, () => {}))
}
