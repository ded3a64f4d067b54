// Distributes the annotations of a split page among its parts.
import type { EditedFile } from '../file/edited-file'
import { type PdfValue, Ref } from '../file/pdf-syntax'
import { ObjectCopier } from './copying/object-copier'
import type { PagePart } from './transformed-destinations'

/** The annotations of each part. A widget goes to one part; others are copied to all they overlap. */
export function splitAnnots(file: EditedFile, annots: PdfValue[], parts: PagePart[]): PdfValue[][] {
  const lists = parts.map((): PdfValue[] => [])
  const copier = new ObjectCopier(file, file, true)
  const partsOf = (annot: PdfValue): number[] => {
    const dict = file.dict(annot)
    const owner = dict.get('Subtype') === '/Popup' && dict.get('Parent')
    if (owner) return partsOf(owner).slice(0, 1)
    const rect = file.box(dict.get('Rect'))
    const shares = parts.map(({ box }) => {
      const w = Math.min(box.right, rect.right) - Math.max(box.left, rect.left)
      const h = Math.min(box.top, rect.top) - Math.max(box.bottom, rect.bottom)
      return w > 0 && h > 0 ? w * h : 0
    })
    const most = shares.indexOf(Math.max(...shares))
    const others = shares.flatMap((share, i) => (share && i !== most ? [i] : []))
    return dict.get('Subtype') === '/Widget' ? [most] : [most, ...others]
  }
  for (const annot of annots) {
    const [own, ...others] = partsOf(annot)
    const moved = new Map(file.dict(annot)).set('P', parts[own].page)
    if (annot instanceof Ref) file.set(annot.num, moved)
    lists[own].push(annot instanceof Ref ? annot : moved)
    for (const part of others) {
      copier.startRun()
      const copy = new Map(file.dict(annot))
      for (const key of ['P', 'Popup']) copy.delete(key)
      lists[part].push(file.add(copier.copy(copy)))
      copier.finishRun()
    }
  }
  return lists
}
