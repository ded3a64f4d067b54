// The outline items of copied pages, and writing them as an outline (ISO 32000-1, 12.3.3).
import { changeCatalog } from '../../file/document-edit'
import { dictionary, type EditedFile } from '../../file/edited-file'
import { type PdfDict, type PdfValue, Ref } from '../../file/pdf-syntax'
import type { ObjectCopier } from './object-copier'

export interface OutlineItem {
  /** Its title, style and target; none of the entries that link it into the tree. */
  entries: PdfDict
  kids: OutlineItem[]
  closed: boolean
}

/** The source's outline without the items whose pages weren't copied, unless a kid of theirs stays. */
export function copyOutline(copier: ObjectCopier): OutlineItem[] {
  const { from } = copier
  const seen = new Set<number>()
  const kidsOf = (parent: PdfDict): OutlineItem[] => {
    const items: OutlineItem[] = []
    for (let ref = parent.get('First'); ref instanceof Ref && !seen.has(ref.num); ) {
      seen.add(ref.num)
      const dict = from.dict(ref)
      const item = copyItem(copier, dict, kidsOf(dict))
      if (item) items.push(item)
      ref = dict.get('Next')
    }
    return items
  }
  return kidsOf(from.dict(from.catalog.get('Outlines')))
}

function copyItem(copier: ObjectCopier, dict: PdfDict, kids: OutlineItem[]): OutlineItem | null {
  const { from } = copier
  if (!dict.has('Title')) return null
  const entries: PdfDict = new Map()
  for (const key of ['Title', 'C', 'F'])
    if (dict.has(key)) entries.set(key, copier.copy(from.resolve(dict.get(key)) ?? 'null'))
  const action = from.dict(dict.get('A'))
  const goTo = action.get('S') === '/GoTo' ? action.get('D') : dict.get('Dest')
  const destination = goTo && copier.destinations.destination(goTo, copier)
  if (destination) entries.set('Dest', destination)
  else if (goTo && !kids.length) return null
  else if (!goTo && action.size) entries.set('A', copier.copy(action))
  return { entries, kids, closed: Number(from.resolve(dict.get('Count'))) < 0 }
}

/** Makes these the file's whole outline. */
export function writeOutline(file: EditedFile, items: OutlineItem[]): void {
  /** Links the items to their parent; answers how many of them show while it is open. */
  const link = (kids: OutlineItem[], parent: Ref, parentDict: PdfDict): number => {
    const refs = kids.map(() => file.add('null'))
    let shown = kids.length
    kids.forEach((item, i) => {
      const dict = new Map(item.entries).set('Parent', parent)
      if (i) dict.set('Prev', refs[i - 1])
      if (refs[i + 1]) dict.set('Next', refs[i + 1])
      const below = link(item.kids, refs[i], dict)
      if (below) dict.set('Count', String(item.closed ? -below : below))
      if (!item.closed) shown += below
      file.set(refs[i].num, dict)
    })
    if (refs.length) parentDict.set('First', refs[0]).set('Last', refs.at(-1) as PdfValue)
    return shown
  }
  if (!items.length) {
    changeCatalog(file, [], catalog => catalog.delete('Outlines'))
    return
  }
  const outline = dictionary({ Type: '/Outlines' })
  const root = file.add(outline)
  outline.set('Count', String(link(items, root, outline)))
  changeCatalog(file, [], catalog => catalog.set('Outlines', root))
}
