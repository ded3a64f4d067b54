// Mending a page tree whose /Kids or /Count promise pages that the file doesn't have.
import type { FileVersion } from './file-version'
import { type PdfDict, type PdfValue, Ref } from './pdf-syntax'
import { SavedFile, type SavedObject } from './saved-file'

/** The file with a catalog that leads to its pages, if the old one is lost; null when it has no pages. */
export function withCatalog(file: SavedFile): FileVersion | null {
  const typeOf = (value: PdfValue | undefined) => file.dict(value).get('Type')
  const isCatalog = (ref: PdfValue | undefined) => file.dict(file.dict(ref).get('Pages')).size > 0
  if (isCatalog(file.trailer.get('Root'))) return file.bytes
  const refs = Array.from({ length: file.size }, (_, num) => new Ref(num)).slice(1)
  const objects = refs.filter(ref => readable(file, ref))
  const catalog = objects.findLast(ref => typeOf(ref) === '/Catalog' && isCatalog(ref))
  if (catalog) return file.updatedWith(new Map(), new Map([['Root', catalog]]))
  const tops = objects.filter(ref => {
    const isNode = ['/Page', '/Pages'].includes(String(typeOf(ref)))
    return isNode && !file.dict(file.dict(ref).get('Parent')).size
  })
  if (!tops.length) return null
  const [root, tree] = [new Ref(file.size), new Ref(file.size + 1)]
  const changed = new Map<number, SavedObject>(
    tops.map(ref => [ref.num, { value: new Map(file.dict(ref)).set('Parent', tree) }])
  )
  const node: PdfDict = new Map([['Type', '/Pages']])
  const value: PdfDict = new Map([['Type', '/Catalog']])
  changed.set(tree.num, { value: node.set('Kids', tops).set('Count', String(tops.length)) })
  changed.set(root.num, { value: value.set('Pages', tree) })
  return withoutMissingPages(
    new SavedFile(file.updatedWith(changed, new Map([['Root', root]])), file.password)
  )
}

function readable(file: SavedFile, { num }: Ref): boolean {
  try {
    return file.object(num) !== null
  } catch {
    return false
  }
}

/** The file plus an incremental update that lists and counts only the pages that are there. */
export function withoutMissingPages(file: SavedFile): FileVersion {
  const changed = new Map<number, SavedObject>()
  const seen = new Set<number>()
  const countPages = (node: PdfValue | undefined): number => {
    const dict = file.dict(node)
    // As for PDFium, whatever else a damaged page calls itself.
    if (!dict.has('Kids')) return dict.size && dict.get('Type') !== '/Pages' ? 1 : 0
    if (!(node instanceof Ref) || seen.has(node.num)) return 0
    seen.add(node.num)
    const listed = file.list(dict.get('Kids'))
    const counts = listed.map(countPages)
    const kids = listed.filter((_, i) => counts[i] > 0)
    const count = counts.reduce((sum, pages) => sum + pages, 0)
    if (kids.length < listed.length || count !== Number(file.resolve(dict.get('Count'))))
      changed.set(node.num, { value: new Map(dict).set('Kids', kids).set('Count', String(count)) })
    return count
  }
  countPages(file.dict(file.trailer.get('Root')).get('Pages'))
  return file.updatedWith(changed)
}
