// Whether the tags of a signed document still say what they said (ISO 32000-1, 14.7). New annotations get tags
// of their own, but a changed one has a screen reader, or whoever copies the text, get other words.
import type { EditedFile } from '../file/edited-file'
import { numberTreeEntries } from '../file/name-tree'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { ValueComparison } from './value-comparison'

/** A structure element has /S; marked content and references to annotations don't. */
const isTag = (file: EditedFile, value: PdfValue) => file.dict(value).has('S')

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
  const sameKids = (before: PdfDict, after: PdfDict) => {
    const added = [...now.items(after.get('K'))]
    for (const kid of old.items(before.get('K'))) {
      const at = added.findIndex(other => values.isSame(kid, other))
      if (at < 0) return false
      added.splice(at, 1)
    }
    return added.every(kid => isForAnnotations(now, kid, signed))
  }

  // Readers may go from a piece of content to its tag, too.
  const owners = new Map(numberTreeEntries(now, newRoot.get('ParentTree')))
  return (
    sameKids(oldRoot, newRoot) &&
    [...signed].every(num => {
      const [before, after] = [old, now].map(file => file.dict(new Ref(num)))
      return !values.changedKeys(before, after, ['K']).length && sameKids(before, after)
    }) &&
    numberTreeEntries(old, oldRoot.get('ParentTree')).every(([key, owner]) =>
      values.isSame(owner, owners.get(key))
    ) &&
    [...oldRoot.keys()].every(
      key =>
        ['K', 'ParentTree', 'ParentTreeNextKey', 'IDTree'].includes(key) ||
        values.compare(oldRoot.get(key), newRoot.get(key), true) !== 'different'
    )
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

/** Whether a new entry of /K holds no signed content, neither directly nor by a signed tag. */
function isForAnnotations(file: EditedFile, kid: PdfValue, signed: Set<number>): boolean {
  const isNew = (value: PdfValue) =>
    !(value instanceof Ref && signed.has(value.num)) &&
    (isTag(file, value) || file.resolve(file.dict(value).get('Type')) === '/OBJR')
  if (!isNew(kid)) return false
  return [kid, ...tagsBelow(file, file.dict(kid))].every(
    tag => !isTag(file, tag) || file.items(file.dict(tag).get('K')).every(isNew)
  )
}
