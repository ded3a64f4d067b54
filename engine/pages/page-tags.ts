// Removes the structure elements of deleted pages and annotations (ISO 32000-1, 14.7).
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { StructureTree } from '../file/structure-tree'

/** Call it before the pages or annotations themselves are deleted. */
export function removeTags(file: EditedFile, owners: PdfValue[]): void {
  const tree = new StructureTree(file)
  if (!tree.root.size) return
  const gone = new Set<number>()
  let concerned = new Map<number, Ref>()
  const note = (element: PdfValue | undefined) => {
    if (element instanceof Ref) concerned.set(element.num, element)
  }
  /** Elements that the parent tree will still refer to. */
  const named = new Set<number>()
  for (const owner of owners) {
    if (owner instanceof Ref) gone.add(owner.num)
    const elements = tree.elementsOf(file.dict(owner))
    elements.forEach(note)
    const list = tree.entryOf(file.dict(owner))
    if (list instanceof Ref && list !== elements[0]) file.set(list.num, 'null')
    else for (const element of elements) if (element instanceof Ref) named.add(element.num)
  }
  const isContentLeft = (kid: PdfValue, element: PdfDict) => {
    const { page, annot } = tree.contentOf(kid, element) ?? {}
    return ![page, annot].some(ref => ref && gone.has(ref.num))
  }
  // First the elements with content on these pages, then the ancestors that this leaves empty.
  for (let isFirst = true; concerned.size; isFirst = false) {
    const elements = [...concerned.values()]
    concerned = new Map()
    for (const element of elements) {
      const dict = file.dict(element)
      const kids = tree
        .kidsOf(dict)
        .filter(kid => !(kid instanceof Ref && gone.has(kid.num)))
        .filter(kid => !isFirst || isContentLeft(kid, dict))
      const isRoot = !dict.has('P')
      if (isRoot || !kids.every(kid => tree.isEmpty(kid)))
        file.set(element.num, new Map(dict).set('K', kids))
      else if (!gone.has(element.num)) {
        gone.add(element.num)
        note(dict.get('P'))
        if (named.has(element.num) || tree.root.has('IDTree')) file.set(element.num, 'null')
      }
    }
  }
}
