// Number trees that lead in circles (ISO 32000-1, 7.9.7): PDFium follows them until its stack is full.
import { type PdfValue, Ref } from './pdf-syntax'
import type { SavedFile, SavedObject } from './saved-file'

/** The nodes of this tree to put in the place of those that lead back; none for a sound tree. */
export function nodesWithoutCircles(
  file: Pick<SavedFile, 'dict' | 'list'>,
  tree: PdfValue | undefined
): Map<number, SavedObject> {
  const changed = new Map<number, SavedObject>()
  const seen = new Set<number>()
  const mended = (node: PdfValue): PdfValue[] => {
    if (node instanceof Ref) {
      if (seen.has(node.num)) return []
      seen.add(node.num)
    }
    const dict = file.dict(node)
    const kids = file.list(dict.get('Kids'))
    const left = kids.flatMap(mended)
    if (left.length === kids.length && left.every((kid, i) => kid === kids[i])) return [node]
    const value = new Map(dict).set('Kids', left)
    if (!(node instanceof Ref)) return [value]
    changed.set(node.num, { value })
    return [node]
  }
  if (tree) mended(tree)
  return changed
}
