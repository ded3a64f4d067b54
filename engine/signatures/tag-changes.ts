// Whether the tags of a signed document still say what they said (ISO 32000-1, 14.7). New annotations get tags
// of their own, but a changed one has a screen reader, or whoever copies the text, get other words.
import type { EditedFile } from '../file/edited-file'
import { numberTreeEntries } from '../file/name-tree'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { ValueComparison } from './value-comparison'

/** A structure element has /S; marked content and references to annotations don't. */
const isTag = (file: EditedFile, value: PdfValue) => file.dict(value).has('S')

/** What follows from the tags. */
const UPKEEP = ['Type', 'K', 'ParentTree', 'ParentTreeNextKey', 'IDTree']

const rootOf = (file: EditedFile) => file.dict(file.catalog.get('StructTreeRoot'))

/** `isApart` is for the objects that are compared elsewhere, such as pages. */
export function keepsTags(
  old: EditedFile,
  now: EditedFile,
  isApart: (num: number) => boolean
): boolean {
  const [oldRoot, newRoot] = [rootOf(old), rootOf(now)]
  const signed = new Set<number>()
  for (const tag of tagsBelow(old, oldRoot)) if (tag instanceof Ref) signed.add(tag.num)
  const values = new ValueComparison(old, now, num => isApart(num) || signed.has(num))
  const isForAdditions = (tag: PdfValue) =>
    isForAnnotations(now, tag, num => signed.has(num) || isApart(num))
  /** The signed ones must stay in their order, which is that of reading. */
  const sameKids = (before: PdfDict, after: PdfDict) => {
    const kept = old.items(before.get('K'))
    let place = 0
    for (const kid of now.items(after.get('K')))
      if (place < kept.length && values.isSame(kept[place], kid)) place++
      else if (!isForAdditions(kid)) return false
    return place === kept.length
  }

  // Readers may go from a piece of content to its tag, too.
  const signedOwners = new Map(numberTreeEntries(old, oldRoot.get('ParentTree')))
  const owners = new Map(numberTreeEntries(now, newRoot.get('ParentTree')))
  return (
    sameKids(oldRoot, newRoot) &&
    [...signed].every(num => {
      const [before, after] = [old, now].map(file => file.dict(new Ref(num)))
      return !values.changedKeys(before, after, ['K']).length && sameKids(before, after)
    }) &&
    [...signedOwners].every(([key, owner]) => values.isSame(owner, owners.get(key))) &&
    [...owners].every(([key, owner]) => signedOwners.has(key) || isForAdditions(owner)) &&
    !values.changedKeys(oldRoot, newRoot, UPKEEP).length
  )
}

/** Every structure element below a node, as the reference or dictionary that names it. */
function* tagsBelow(file: EditedFile, root: PdfDict): Generator<PdfValue> {
  const met = new Set<PdfDict>([root])
  for (const node of met)
    for (const kid of file.items(node.get('K')))
      if (isTag(file, kid) && !met.has(file.dict(kid))) {
        met.add(file.dict(kid))
        yield kid
      }
}

/** Whether a new tag belongs to annotations that are new as well, and to nothing that was signed. */
function isForAnnotations(
  file: EditedFile,
  tag: PdfValue,
  wasThere: (num: number) => boolean
): boolean {
  const isNew = (value: PdfValue | undefined) => !(value instanceof Ref && wasThere(value.num))
  const isForOne = (kid: PdfValue) =>
    file.resolve(file.dict(kid).get('Type')) === '/OBJR' && isNew(file.dict(kid).get('Obj'))
  return [tag, ...tagsBelow(file, file.dict(tag))].every(one => {
    const kids = file.items(file.dict(one).get('K'))
    return (
      isTag(file, one) &&
      isNew(one) &&
      kids.length > 0 &&
      kids.every(kid => isTag(file, kid) || isForOne(kid))
    )
  })
}
