// Some producers give all pages, forms and patterns one resource dictionary. When pages part ways, each
// must not keep the others' images and forms: they would bloat the file, and could be read from it.
import { usedNames } from '../../content/resource-names'
import { changeCatalog } from '../../file/document-edit'
import { decodeName, type EditedFile } from '../../file/edited-file'
import { inheritance } from '../../file/page-tree'
import { type PdfDict, type PdfValue, Ref } from '../../file/pdf-syntax'

/** The kinds of resources that are content themselves. */
const PAINTED = ['XObject', 'Pattern', 'Shading']

const keyOf = (kind: string, name: string) => `${kind}/${decodeName(name)}`

/** Each XObject, pattern and shading that a page or stream lists, by its key in `usedNames`. */
function listed(file: EditedFile, owner: PdfDict): [key: string, value: PdfValue][] {
  const resources = file.dict(owner.get('Resources'))
  return PAINTED.flatMap(kind =>
    Array.from(file.dict(resources.get(kind)), ([name, value]): [string, PdfValue] => [
      keyOf(kind, name),
      value
    ])
  )
}

/** By file and object number: the names that a pruned stream uses but doesn't list itself. */
const pruned = new WeakMap<EditedFile, Map<number, string[]>>()

/**
 * The page, given with its inherited entries, without the resources that it never paints. Its forms,
 * patterns and appearance streams are pruned likewise, as changes to `file`.
 */
export function withUsedResources(file: EditedFile, page: PdfDict): PdfDict {
  for (const annot of file.list(page.get('Annots')))
    for (const appearance of file.dict(file.dict(annot).get('AP')).values())
      for (const form of file.stream(appearance) ? [appearance] : file.dict(appearance).values())
        if (listed(file, file.dict(form)).length) pruneStream(file, form)
  return listed(file, page).length ? prune(file, page, page.get('Contents')).dict : page
}

function pruneStream(file: EditedFile, value: PdfValue): string[] {
  const dict = file.dict(value)
  if (!(value instanceof Ref) || !dict.has('Resources') || !file.stream(value)) return []
  const known = pruned.get(file) ?? new Map<number, string[]>()
  pruned.set(file, known)
  if (!known.has(value.num)) {
    // A form may paint itself.
    known.set(value.num, [])
    const own = prune(file, dict, value)
    known.set(value.num, own.borrowed)
    if (own.dict !== dict) file.set(value.num, own.dict, file.stream(value)!.data)
  }
  return known.get(value.num)!
}

function prune(file: EditedFile, owner: PdfDict, contents: PdfValue | undefined) {
  const resources = file.dict(owner.get('Resources'))
  const entries = new Map(listed(file, owner))
  const used = usedNames(file, file.joined(contents), resources)
  // Readers look for what a form doesn't list in its page's resources. The loop reaches those too.
  for (const key of used)
    if (entries.has(key)) for (const name of pruneStream(file, entries.get(key)!)) used.add(name)
  const borrowed = [...used].filter(key => !entries.has(key))
  if (isLent(file, resources) || [...entries.keys()].every(key => used.has(key)))
    return { dict: owner, borrowed }
  const own = new Map(resources)
  for (const kind of PAINTED.filter(kind => own.has(kind))) {
    const left = [...file.dict(own.get(kind))].filter(([name]) => used.has(keyOf(kind, name)))
    own.set(kind, new Map(left))
  }
  return { dict: new Map(owner).set('Resources', own), borrowed }
}

/** Whether a Type 3 font, tiling pattern or soft mask has no resources, and so uses these (ISO 32000-1, 7.8.3). */
function isLent(file: EditedFile, resources: PdfDict): boolean {
  const all = (kind: string) =>
    Array.from(file.dict(resources.get(kind)).values(), one => file.dict(one))
  return [
    ...all('Font').filter(font => font.get('Subtype') === '/Type3'),
    ...all('Pattern').filter(pattern => pattern.has('BBox')),
    ...all('ExtGState').map(state => file.dict(file.dict(state.get('SMask')).get('G')))
  ].some(user => user.size > 0 && !user.has('Resources'))
}

/** Takes what only the pages that go have painted out of the resources of those that stay. */
export function releaseResources(file: EditedFile, gone: Ref[], kept: Ref[]): void {
  const inherited = inheritance(file)
  const whole = (page: Ref) => new Map([...inherited(file.dict(page)), ...file.dict(page)])
  const numbersIn = (owner: PdfDict) =>
    listed(file, owner).flatMap(([, value]) => (value instanceof Ref ? value.num : []))
  const unclaimed = new Set<number>()
  for (const page of gone.map(whole))
    for (const num of numbersIn(withUsedResources(file, page))) unclaimed.add(num)
  const listsUnclaimed = (owner: PdfDict) => numbersIn(owner).some(num => unclaimed.has(num))
  // The first page that paints a logo claims it, so the content of the others needn't be read.
  for (const page of kept) {
    if (!unclaimed.size) return
    if (!listsUnclaimed(whole(page))) continue
    const own = withUsedResources(file, whole(page))
    file.set(page.num, own)
    for (const num of numbersIn(own)) unclaimed.delete(num)
  }
  if (listsUnclaimed(file.dict(file.catalog.get('Pages'))))
    changeCatalog(file, ['Pages'], root => root.delete('Resources'))
}
