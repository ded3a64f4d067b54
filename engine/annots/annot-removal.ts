// Taking annotations and form fields off their pages, with all that belongs to them.

import { removeFields } from '../fields/field-removal'
import { editDocument } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { pageRefs } from '../file/page-tree'
import { type PdfValue, Ref } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { settled } from '../layer'
import { pageNumbers } from '../pages/page-order'
import { removeTags } from '../pages/page-tags'
import { WIDGET } from './annot-numbers'
import { eachAnnot, withAnnot } from './annotations'

type Named = { id: string }
export function removeAnnot(host: EngineHost, id: string, page: number, annot: Named): boolean {
  return removeNamed(host, id, page, [annot])
}

export function removeAnnots(host: EngineHost, id: string, page: number, list: Named[]): true {
  removeNamed(host, id, page, list)
  return true
}

/** Answers whether any of them was there. */
function removeNamed(host: EngineHost, id: string, page: number, list: Named[]): boolean {
  host.page(id, page)
  const { m, e } = host
  const places = placesOf(host, id, page, list)
  if (!places.length) return false
  let hasFields = false
  eachAnnot(host, host.docPtr(id), page, (_, subtype, place) => {
    hasFields ||= subtype === WIDGET && places.includes(place)
  })
  if (hasFields || m.FPDFCatalog_IsTagged(host.docPtr(id))) {
    takeOff(host, id, [page], (_, { annots }) => places.map(place => annots[place]))
    return true
  }
  for (const annot of list) {
    removeNote(host, id, page, annot)
    settled(e.removePageAnnotation(host.doc(id), host.page(id, page), annot))
  }
  return true
}

/** Removes the window in which other programs show what an annotation says. */
function removeNote(host: EngineHost, id: string, page: number, annot: Named): void {
  const { m } = host
  withAnnot(host, id, page, annot.id, (ptr, pagePtr) => {
    const note = m.FPDFAnnot_GetLinkedAnnot(ptr, 'Popup')
    const place = note ? m.FPDFPage_GetAnnotIndex(pagePtr, note) : -1
    m.FPDFPage_CloseAnnot(note)
    if (place >= 0) m.FPDFPage_RemoveAnnot(pagePtr, place)
  })
}

/** Where a page's list has the annotations of these names; nothing for names that it hasn't. */
export function placesOf(host: EngineHost, id: string, page: number, list: Named[]): number[] {
  const names = new Set(list.map(annot => annot.id))
  const places: number[] = []
  eachAnnot(host, host.docPtr(id), page, (annot, _, place) => {
    if (names.has(host.e.getAnnotString(annot, 'NM') ?? '')) places.push(place)
  })
  return places
}

/** Removes everything that isn't a link or a form field; answers how many. */
export function removeAllComments(host: EngineHost, id: string): number {
  return removeKinds(host, id, kind => kind !== '/Link' && kind !== '/Widget')
}

export function removeLinks(host: EngineHost, id: string): number {
  return removeKinds(host, id, kind => kind === '/Link')
}

function removeKinds(
  host: EngineHost,
  id: string,
  concerned: (kind: PdfValue | undefined) => boolean
): number {
  let count = 0
  takeOff(host, id, host.peek(id).pages.keys(), (file, { annots }) => {
    const chosen = annots.filter(annot => concerned(file.dict(annot).get('Subtype')))
    // Damaged files list some that they don't have.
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

/**
 * Removes those annotations of these pages for good that `choose` answers. In encrypted documents, `readable`
 * has what they show.
 */
export function takeOff(
  host: EngineHost,
  id: string,
  pages: Iterable<number>,
  choose: (file: EditedFile, page: AnnotatedPage, readable: () => EditedFile) => PdfValue[]
): void {
  const numbers = pageNumbers(host, id)
  const change = (file: EditedFile, readable: () => EditedFile) => {
    const refs = pageRefs(file, numbers)
    const gone = new Set<PdfValue>()
    const answered = new Set<number>()
    for (const index of pages) {
      const ref = refs[index]
      const annots = file.list(file.dict(ref).get('Annots'))
      const chosen = choose(file, { index, ref, annots }, readable)
      if (!chosen.length) continue
      const nums = new Set(chosen.map(numberOf))
      const notes = annots.filter(annot => {
        const [kind, parent] = ['Subtype', 'Parent'].map(key => file.dict(annot).get(key))
        return kind === '/Popup' && parent instanceof Ref && nums.has(parent.num)
      })
      for (const annot of [...chosen, ...notes]) gone.add(annot)
      const left = annots.filter(annot => !gone.has(annot))
      for (const annot of left) answered.add(numberOf(file.dict(annot).get('IRT')))
      file.set(ref.num, new Map(file.dict(ref)).set('Annots', left))
    }
    if (!gone.size) return
    removeTags(file, [...gone])
    removeFields(file, [...gone])
    // Something else may still refer to them, and would keep what they say in the file.
    for (const annot of gone) {
      if (!(annot instanceof Ref)) continue
      // Answers tell by its name what they answered: it may come back.
      const names = () => new Map([...file.dict(annot)].filter(([key]) => NAMES.includes(key)))
      file.set(annot.num, answered.has(annot.num) ? names() : 'null')
    }
  }
  editDocument(host, id, change, true)
}
