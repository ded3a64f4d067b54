// Flattening: the appearance streams of annotations and widgets become page content.

import { WIDGET } from '../../common/annot-subtypes'
import { textAt } from '../comment-exchange/comment-entries'
import { fillForm } from '../fields/open-form'
import { drawMissing } from '../fields/undrawn-fields'
import type { EditedFile } from '../file/edited-file'
import type { PdfDict } from '../file/pdf-syntax'

import type { OpenDocument } from '../open-document'
import { missingAnnot } from './annot-ids'
import { annotIndices, removeFromPages } from './annot-removal'
import { eachAnnot, placeOf } from './annotations'
import {
  isUnseen,
  type PlacedAppearance,
  paintAppearances,
  visibleAppearanceOf
} from './appearance-painting'
import { generateAppearance } from './generated-appearance'
import { OpenAnnot } from './open-annot'

/** By page: indices in its /Annots. */
type AnnotsByPage = Map<number, number[]>

export function flattenAnnots(doc: OpenDocument, page: number, list: { id: string }[]): true {
  doc.page(page)
  doc.forChange()
  const indices = annotIndices(doc, page, list)
  if (indices.length < new Set(list.map(annot => annot.id)).size) throw missingAnnot()
  flatten(doc, new Map([[page, indices]]))
  return true
}

/** Leaves no form; answers how many fields' places it had. */
export function flattenFields(doc: OpenDocument): number {
  return flattenAll(doc, doc.pages.keys(), subtype => subtype === WIDGET)
}

/** The same for everything of these subtypes on some pages. */
export function flattenAll(
  doc: OpenDocument,
  pages: Iterable<number>,
  isWanted: (subtype: number) => boolean
): number {
  const chosen: AnnotsByPage = new Map()
  const { docPtr } = doc.forChange()
  let hasFields = false
  for (const index of pages) {
    const indices: number[] = []
    eachAnnot(doc.engine, docPtr, index, (_, subtype, at) => {
      if (!isWanted(subtype)) return
      indices.push(at)
      hasFields ||= subtype === WIDGET
    })
    if (indices.length) chosen.set(index, indices)
  }
  if (hasFields) fillForm(doc, form => drawMissing(form))
  flatten(doc, chosen)
  return [...chosen.values()].flat().length
}

/** Paints them into their pages. Comments that show nothing there stay; the answer is their number. */
export function flatten(doc: OpenDocument, chosen: AnnotsByPage): number {
  if (!chosen.size) return 0
  for (const [page, indices] of chosen) generateMissing(doc, page, new Set(indices))
  let kept = 0
  removeFromPages(doc, chosen.keys(), (file, { index, ref, annots }) => {
    const turns = doc.page(index).rot
    const all = chosen.get(index)!.map(at => annots[at])
    const appearances: PlacedAppearance[] = []
    const flattened = all.filter(comment => {
      const annot = file.dict(comment)
      const appearance = visibleAppearanceOf(file, annot, turns)
      if (appearance) appearances.push(appearance)
      // Fields without an appearance by now show nothing, and neither does what is hidden.
      if (appearance || annot.get('Subtype') === '/Widget' || isUnseen(file, annot)) return true
      return isEmpty(file, annot)
    })
    kept += all.length - flattened.length
    paintAppearances(file, ref, appearances)
    return flattened
  })
  return kept
}

/** Some programs leave comments without a size and without a word, such as drawings with no strokes. */
function isEmpty(file: EditedFile, annot: PdfDict): boolean {
  const { left, bottom, right, top } = file.box(annot.get('Rect'))
  const hasWords = ['Contents', 'RC'].some(key => textAt(file, annot, key))
  return left === right && bottom === top && !hasWords
}

/** Generates the missing appearance streams of comments. */
function generateMissing(doc: OpenDocument, page: number, indices: Set<number>): void {
  const { engine } = doc
  const place = placeOf(doc.forChange(), page)
  eachAnnot(engine, place.docPtr, page, (annot, subtype, at) => {
    if (subtype === WIDGET || !indices.has(at)) return
    engine.touch(annot)
    if (new OpenAnnot(engine, place.geometry, annot).isBare)
      generateAppearance(engine, place, annot)
  })
}
