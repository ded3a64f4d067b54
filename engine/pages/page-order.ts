// Which pages a document has, and in which order: deleting, moving and inserting blank ones.
import { endTotalsWithout } from '../fields/ended-totals'
import { removeFields } from '../fields/field-removal'
import { editDocument } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { pageCompleter, pagesOf, setPages } from '../file/page-tree'
import { Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { releaseResources } from './copying/used-resources'
import { moveLabelRanges } from './page-labels'
import { removeTags } from './page-tags'

/** The object numbers of the page dictionaries. */
export function pageNumbers(doc: OpenDocument): number[] {
  return doc.pages.map(({ objectNumber }) => objectNumber)
}

/** Rewrites the page tree with the list that `change` returns. */
export function editPages(
  doc: OpenDocument,
  change: (pages: Ref[], file: EditedFile) => Ref[]
): void {
  const numbers = pageNumbers(doc)
  editDocument(doc, file => {
    const before = pagesOf(file, numbers)
    const after = change(before, file)
    setPages(file, after)
    moveLabelRanges(file, before, after)
  })
}

export function deletePages(doc: OpenDocument, pages: number[]): true {
  const count = doc.pages.length
  const listed = new Set(distinct(pages, count))
  if (listed.size === count)
    throw new Error('A PDF needs at least one page, so Vellumora cannot delete every page.')
  if (!listed.size) return true
  editPages(doc, (all, file) => {
    const left = all.filter((_, page) => !listed.has(page))
    const kept = new Set(left.map(({ num }) => num))
    discardPages(
      file,
      all.filter(({ num }) => !kept.has(num)),
      left
    )
    return left
  })
  return true
}

/** Removes page objects with their fields and structure elements; the page tree is the caller's. */
export function discardPages(file: EditedFile, pages: Ref[], kept: Ref[]): void {
  const annotsOf = (page: Ref) => file.list(file.dict(page).get('Annots'))
  // Some producers put one annotation on several pages.
  const staying = new Set(kept.flatMap(annotsOf).map(annot => annot instanceof Ref && annot.num))
  const annots = pages
    .flatMap(annotsOf)
    .filter(annot => !(annot instanceof Ref && staying.has(annot.num)))
  releaseResources(file, pages, kept)
  removeTags(file, [...pages, ...annots])
  endTotalsWithout(file, annots)
  removeFields(file, annots)
  // Destinations and actions may still refer to these, which would keep their content in the file.
  for (const gone of [...pages, ...annots]) if (gone instanceof Ref) file.set(gone.num, 'null')
}

/** The list without duplicates and indices out of range. */
function distinct(pages: number[], count: number): number[] {
  return [...new Set(pages)].filter(page => Number.isInteger(page) && page >= 0 && page < count)
}

/** `order[i]` is the current index of the page that goes to index i. */
export function reorderPages(doc: OpenDocument, order: number[]): true {
  const count = doc.pages.length
  if (order.length !== count || distinct(order, count).length !== count)
    throw new Error('The new page order is not complete.')
  if (order.some((page, index) => page !== index))
    editPages(doc, pages => order.map(page => pages[page]))
  return true
}

export function insertBlank(
  doc: OpenDocument,
  at: number,
  width: number,
  height: number,
  count = 1,
  /** Points in one unit of these lengths. */
  unit = 1
): true {
  if (!(width > 0 && height > 0 && Number.isFinite(width * height)))
    throw new Error('Vellumora could not add a page.')
  editPages(doc, (pages, file) => {
    const box = ['0', '0', String(width), String(height)]
    const blank = dictionary({ MediaBox: box, Resources: new Map() })
    if (unit !== 1) blank.set('UserUnit', String(unit))
    const page = pageCompleter(file)(blank)
    const added = Array.from({ length: count }, () => file.add(page))
    return pages.toSpliced(Math.max(0, at), 0, ...added)
  })
  return true
}
