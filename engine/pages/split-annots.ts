// Distributes the annotations of a split page among its parts.
import type { EditedFile } from '../file/edited-file'
import { type PdfValue, Ref } from '../file/pdf-syntax'
import { ObjectCopier } from './copying/object-copier'
import type { PagePart } from './transformed-destinations'

/** In points: what reaches less far into a part shows nothing of a field there but its border. */
const FIELD_EDGE = 2

/**
 * The annotations of each part. They are copied to all parts that they overlap; a widget only where `twinOf` gives its
 * field one more.
 */
export function splitAnnots(
  file: EditedFile,
  annots: PdfValue[],
  parts: PagePart[],
  twinOf: (widget: Ref) => Ref | undefined
): PdfValue[][] {
  const lists = parts.map((): PdfValue[] => [])
  const copier = new ObjectCopier(file, file, true)
  const partsOf = (annot: PdfValue): number[] => {
    const dict = file.dict(annot)
    const owner = dict.get('Subtype') === '/Popup' && dict.get('Parent')
    if (owner) return partsOf(owner).slice(0, 1)
    const rect = file.box(dict.get('Rect'))
    const least = dict.get('Subtype') === '/Widget' ? FIELD_EDGE : 0
    const shares = parts.map(({ box }) => {
      const w = Math.min(box.right, rect.right) - Math.max(box.left, rect.left)
      const h = Math.min(box.top, rect.top) - Math.max(box.bottom, rect.bottom)
      return w > least && h > least ? w * h : 0
    })
    const most = shares.indexOf(Math.max(...shares))
    const others = shares.flatMap((share, i) => (share && i !== most ? [i] : []))
    return [most, ...others]
  }
  for (const annot of annots) {
    const [own, ...others] = partsOf(annot)
    const moved = new Map(file.dict(annot)).set('P', parts[own].page)
    if (annot instanceof Ref) file.set(annot.num, moved)
    lists[own].push(annot instanceof Ref ? annot : moved)
    if (moved.get('Subtype') === '/Widget') {
      for (const part of others) {
        const twin = annot instanceof Ref && twinOf(annot)
        if (!twin) continue
        file.set(twin.num, new Map(file.dict(twin)).set('P', parts[part].page))
        lists[part].push(twin)
      }
      continue
    }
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
