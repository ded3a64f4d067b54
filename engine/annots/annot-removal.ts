// Removing annotations and widgets, together with their pop-ups, fields and structure elements.

import { WIDGET } from '../../common/annot-subtypes'
import { removeFields } from '../fields/field-removal'
import { editDocument } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { pageRefs } from '../file/page-tree'
import { type PdfValue, Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pageNumbers } from '../pages/page-order'
import { removeTags } from '../pages/page-tags'
import { annotId } from './annot-ids'
import { changeAnnot, eachAnnot } from './annotations'

type Named = { id: string }
export function removeAnnot(doc: OpenDocument, page: number, annot: Named): boolean {
  return removeNamed(doc, page, [annot])
}

export function removeAnnots(doc: OpenDocument, page: number, list: Named[]): true {
  removeNamed(doc, page, list)
  return true
}

/** Answers whether any of them was there. */
function removeNamed(doc: OpenDocument, page: number, list: Named[]): boolean {
  doc.page(page)
  const { m } = doc.engine
  const { docPtr } = doc.forChange()
  const indices = annotIndices(doc, page, list)
  if (!indices.length) return false
  let hasFields = false
  eachAnnot(doc.engine, docPtr, page, (_, subtype, index) => {
    hasFields ||= subtype === WIDGET && indices.includes(index)
  })
  if (hasFields || m.FPDFCatalog_IsTagged(docPtr)) {
    removeFromPages(doc, [page], (_, { annots }) => indices.map(index => annots[index]))
    return true
  }
  for (const annot of list) {
    removePopup(doc, page, annot)
    changeAnnot(doc, page, annot.id, ({ ptr }, pagePtr) =>
      m.FPDFPage_RemoveAnnot(pagePtr, m.FPDFPage_GetAnnotIndex(pagePtr, ptr))
    )
  }
  return true
}

/** Removes the Popup annotation in which other viewers show this one's text. */
function removePopup(doc: OpenDocument, page: number, annot: Named): void {
  const { m } = doc.engine
  changeAnnot(doc, page, annot.id, ({ ptr }, pagePtr) => {
    const popup = m.FPDFAnnot_GetLinkedAnnot(ptr, 'Popup')
    const index = popup ? m.FPDFPage_GetAnnotIndex(pagePtr, popup) : -1
    m.FPDFPage_CloseAnnot(popup)
    if (index >= 0) m.FPDFPage_RemoveAnnot(pagePtr, index)
  })
}

/** The indices in a page's /Annots of the annotations with these names; unknown names are skipped. */
export function annotIndices(doc: OpenDocument, page: number, list: Named[]): number[] {
  const names = new Set(list.map(annot => annot.id))
  const indices: number[] = []
  eachAnnot(doc.engine, doc.forReading().docPtr, page, (annot, _, index) => {
    if (names.has(annotId(doc.engine, annot))) indices.push(index)
  })
  return indices
}

/** Removes everything that isn't a link or a form field; answers how many. */
export function removeAllComments(doc: OpenDocument): number {
  return removeSubtypes(doc, subtype => subtype !== '/Link' && subtype !== '/Widget')
}

export function removeLinks(doc: OpenDocument): number {
  return removeSubtypes(doc, subtype => subtype === '/Link')
}

function removeSubtypes(
  doc: OpenDocument,
  concerned: (subtype: PdfValue | undefined) => boolean
): number {
  let count = 0
  removeFromPages(doc, doc.pages.keys(), (file, { annots }) => {
    const chosen = annots.filter(annot => concerned(file.dict(annot).get('Subtype')))
    // The /Annots of damaged files refer to missing objects.
    count += chosen.filter(annot => file.dict(annot).size).length
    return chosen
  })
  return count
}

const NAMES = ['Type', 'Subtype', 'NM']

const numberOf = (value: PdfValue | undefined) => (value instanceof Ref ? value.num : -1)

/** A page whose annotations are being removed, while all are still there. */
interface AnnotatedPage {
  index: number
  ref: Ref
  annots: PdfValue[]
}

/** In the indirect object that holds them, if there is one. */
function setAnnots(file: EditedFile, page: Ref, annots: PdfValue[]): void {
  const dict = new Map(file.dict(page))
  const place = dict.get('Annots')
  if (place instanceof Ref) file.set(place.num, annots)
  else if (annots.length) file.set(page.num, dict.set('Annots', annots))
  else if (dict.delete('Annots')) file.set(page.num, dict)
}

/** Removes for good the annotations that `choose` returns for each of these pages. */
export function removeFromPages(
  doc: OpenDocument,
  pages: Iterable<number>,
  choose: (file: EditedFile, page: AnnotatedPage) => PdfValue[]
): void {
  const numbers = pageNumbers(doc)
  const change = (file: EditedFile) => {
    const refs = pageRefs(file, numbers)
    const gone = new Set<PdfValue>()
    const repliedTo = new Set<number>()
    for (const index of pages) {
      const ref = refs[index]
      const annots = file.list(file.dict(ref).get('Annots'))
      const chosen = choose(file, { index, ref, annots })
      if (!chosen.length) continue
      const nums = new Set(chosen.map(numberOf))
      const popups = annots.filter(annot => {
        const [subtype, parent] = ['Subtype', 'Parent'].map(key => file.dict(annot).get(key))
        return subtype === '/Popup' && parent instanceof Ref && nums.has(parent.num)
      })
      for (const annot of [...chosen, ...popups]) gone.add(annot)
      const left = annots.filter(annot => !gone.has(annot))
      for (const annot of left) repliedTo.add(numberOf(file.dict(annot).get('IRT')))
      setAnnots(file, ref, left)
    }
    if (!gone.size) return
    removeTags(file, [...gone])
    removeFields(file, [...gone])
    // Something else may still refer to them, and would keep their text in the file.
    for (const annot of gone) {
      if (!(annot instanceof Ref)) continue
      // Replies find their /IRT annotation by its name, and it may come back, so the name stays.
      const names = () => new Map([...file.dict(annot)].filter(([key]) => NAMES.includes(key)))
      file.set(annot.num, repliedTo.has(annot.num) ? names() : 'null')
    }
  }
  editDocument(doc, change, true)
}
