// Structure elements while a tree is being made (ISO 32000-1, 14.7.2).
import { dictionary, type EditedFile } from '../file/edited-file'
import { type PdfValue, Ref } from '../file/pdf-syntax'

export interface Element {
  type: string
  /** Marked content of the page by MCID, annotations by reference, and elements. */
  kids: (number | Ref | Element)[]
  /** The attributes of the owner /Table. */
  attributes?: Record<string, PdfValue>
}

export const elementOf = (type: string, ...kids: Element[]): Element => ({ type, kids })

/** Writes an element of a page with all that it holds, and notes each one's reference. */
export function writeElement(
  file: EditedFile,
  element: Element,
  parent: Ref,
  page: Ref,
  refs: Map<Element, Ref>
): Ref {
  const ref = file.add('null')
  refs.set(element, ref)
  const { type, kids, attributes } = element
  const written = kids.map((kid): PdfValue => {
    if (typeof kid === 'number') return String(kid)
    if (kid instanceof Ref) return dictionary({ Type: '/OBJR', Obj: kid, Pg: page })
    return writeElement(file, kid, ref, page, refs)
  })
  const dict = dictionary({ Type: '/StructElem', S: `/${type}`, P: parent })
  if (kids.some(kid => typeof kid === 'number' || kid instanceof Ref)) dict.set('Pg', page)
  if (attributes) dict.set('A', dictionary({ O: '/Table', ...attributes }))
  if (kids.length) dict.set('K', written.length === 1 ? written[0] : written)
  file.set(ref.num, dict)
  return ref
}
