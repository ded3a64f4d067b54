// Changing the resources of many pages. Pages that shared a dictionary share its changed copy, so the
// file doesn't grow by a list of all its fonts and images for every page.
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'

/** By kind and name: the new resource, or null to take it away. */
export type ResourceChanges = Map<string, Map<string, PdfValue | null>>

/** Gives a function that answers a page's new /Resources; the old dictionaries stay as they are. */
export function resourceChanger(file: EditedFile, changes: ResourceChanges) {
  const copies = new Map<PdfDict, Ref>()
  const once = (dict: PdfDict, copy: () => PdfDict): Ref => {
    if (!copies.has(dict)) copies.set(dict, file.add(copy()))
    return copies.get(dict)!
  }
  const changedKind = (old: PdfValue | undefined, entries: Map<string, PdfValue | null>) => {
    const copy = () => {
      const dict = new Map(file.dict(old))
      for (const [name, value] of entries)
        if (value === null) dict.delete(name)
        else dict.set(name, value)
      return dict
    }
    return old instanceof Ref ? once(file.dict(old), copy) : copy()
  }
  return (page: PdfDict): PdfValue => {
    const old = file.dict(file.inherited(page, 'Resources'))
    return once(old, () => {
      const dict = new Map(old)
      for (const [kind, entries] of changes) dict.set(kind, changedKind(old.get(kind), entries))
      return dict
    })
  }
}
