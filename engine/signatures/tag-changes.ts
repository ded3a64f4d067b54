// Whether the tags of a signed document still say what they said (ISO 32000-1, 14.7). Some programs give new
// comments and signature fields tags of their own, but any other has a screen reader, or whoever copies the text,
// get other words.
import type { EditedFile } from '../file/edited-file'
import { nameTreeEntries, numberTreeEntries } from '../file/name-tree'
import { type PdfDict, type PdfValue, Ref, stringBytes } from '../file/pdf-syntax'
import { ValueComparison } from './value-comparison'

/** A structure element has /S; marked content and references to annotations don't. */
const isTag = (file: EditedFile, value: PdfValue) => file.dict(value).has('S')

/** What follows from the tags. */
const UPKEEP = ['Type', 'K', 'ParentTree', 'ParentTreeNextKey', 'IDTree']

const rootOf = (file: EditedFile) => file.dict(file.catalog.get('StructTreeRoot'))

/**
 * `isApart` is for the objects that are compared elsewhere, such as pages. `newAnnots` are those that came to the
 * pages: true for what people see there.
 */
export function keepsTags(
  old: EditedFile,
  now: EditedFile,
  isApart: (num: number) => boolean,
  newAnnots: Map<number, boolean>
): boolean {
  const [oldRoot, newRoot] = [rootOf(old), rootOf(now)]
  // With the first tags, readers that went by the pages begin to go by those alone.
  if (!oldRoot.size) return !newRoot.size
  const signed = new Set<number>()
  for (const tag of tagsBelow(old, oldRoot)) if (tag instanceof Ref) signed.add(tag.num)
  const values = new ValueComparison(old, now, num => isApart(num) || signed.has(num))
  const isForAdditions = (tag: PdfValue) =>
    isForAnnotations(now, tag, num => signed.has(num) || isApart(num), newAnnots)
  /** The signed ones must stay in their order, which is that of reading. */
  const sameKids = (before: PdfDict, after: PdfDict) => {
    const kept = old.items(before.get('K'))
    let place = 0
    for (const kid of now.items(after.get('K')))
      if (place < kept.length && values.isSame(kept[place], kid)) place++
      else if (!isForAdditions(kid)) return false
    return place === kept.length
  }
  /** Readers also go from a piece of content, or from a name, to a tag. */
  const sameOwners = <Key>(before: Map<Key, PdfValue>, after: Map<Key, PdfValue>) =>
    [...before].every(([key, owner]) => values.isSame(owner, after.get(key))) &&
    [...after].every(([key, owner]) => before.has(key) || isForAdditions(owner))
  const [owners, newOwners] = [old, now].map(
    file => new Map(numberTreeEntries(file, rootOf(file).get('ParentTree')))
  )
  const [names, newNames] = [old, now].map(file => namedTags(file))

  return (
    sameKids(oldRoot, newRoot) &&
    [...signed].every(num => {
      const [before, after] = [old, now].map(file => file.dict(new Ref(num)))
      return !values.changedKeys(before, after, ['K']).length && sameKids(before, after)
    }) &&
    sameOwners(owners, newOwners) &&
    sameOwners(names, newNames) &&
    !values.changedKeys(oldRoot, newRoot, UPKEEP).length
  )
}

/** The cells of a table name their headers. */
const namedTags = (file: EditedFile): Map<string, PdfValue> =>
  new Map(
    nameTreeEntries(file, rootOf(file).get('IDTree')).map(([name, tag]) => [
      stringBytes(String(file.resolve(name))),
      tag
    ])
  )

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

/** What a tag consists of that says nothing by itself. */
const SILENT = ['Type', 'S', 'P', 'K', 'Pg', 'ID']
const REFERENCE = ['Type', 'Obj', 'Pg']

/** Whether a new tag belongs to annotations that came to the pages, and speaks only for those that show. */
function isForAnnotations(
  file: EditedFile,
  tag: PdfValue,
  wasThere: (num: number) => boolean,
  newAnnots: Map<number, boolean>
): boolean {
  const tags = [tag, ...tagsBelow(file, file.dict(tag))]
  const isSilent = tags.every(one => [...file.dict(one).keys()].every(key => SILENT.includes(key)))
  const isForOne = (kid: PdfValue) => {
    const reference = file.dict(kid)
    const annot = reference.get('Obj')
    const isSeen = annot instanceof Ref ? newAnnots.get(annot.num) : undefined
    return (
      file.resolve(reference.get('Type')) === '/OBJR' &&
      [...reference.keys()].every(key => REFERENCE.includes(key)) &&
      (isSeen || (isSeen === false && isSilent))
    )
  }
  return tags.every(one => {
    const kids = file.items(file.dict(one).get('K'))
    return (
      isTag(file, one) &&
      !(one instanceof Ref && wasThere(one.num)) &&
      kids.length > 0 &&
      kids.every(kid => isTag(file, kid) || isForOne(kid))
    )
  })
}
