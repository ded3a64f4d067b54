// Mending a page tree whose /Kids or /Count promise pages that the file doesn't have.
import type { FileVersion } from './file-version'
import { eachRef, type PdfDict, type PdfValue, Ref } from './pdf-syntax'
import { SavedFile, type SavedObject } from './saved-file'

/** The file with a catalog that leads to its pages, if the old one is lost; null when it has no pages. */
export function withCatalog(file: SavedFile): FileVersion | null {
  const isCatalog = (ref: PdfValue | undefined) => file.dict(file.dict(ref).get('Pages')).size > 0
  if (isCatalog(file.trailer.get('Root'))) return file.bytes
  const refs = Array.from({ length: file.size }, (_, num) => new Ref(num)).slice(1)
  const objects = refs.filter(ref => readable(file, ref))
  const catalog = objects.findLast(ref => typeOf(file, ref) === '/Catalog' && isCatalog(ref))
  if (catalog) return file.updatedWith(new Map(), new Map([['Root', catalog]]))
  const nodes = objects.filter(ref => ['/Page', '/Pages'].includes(typeOf(file, ref)))
  const listed = new Set<number>()
  for (const node of nodes)
    eachRef(file.list(file.dict(node).get('Kids')), ref => listed.add(ref.num))
  const isTop = (ref: Ref) => !listed.has(ref.num) && !file.dict(file.dict(ref).get('Parent')).size
  const tops = nodes.filter(isTop)
  if (!tops.length) return null
  const [root, tree] = [new Ref(file.size), new Ref(file.size + 1)]
  const changed = new Map<number, SavedObject>(
    tops.map(ref => [ref.num, { value: new Map(file.dict(ref)).set('Parent', tree) }])
  )
  const value: PdfDict = new Map([['Type', '/Catalog']])
  changed.set(tree.num, { value: treeNode(tops) })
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

/**
 * Whether the root of the page tree lists anything, and no more pages than the file has objects. PDFium takes
 * one that lists nothing for a page.
 */
export function hasPageTree(file: SavedFile): boolean {
  return file.whileKeeping(
    () => file.list(rootOf(file).get('Kids')).length > 0 && !promisesTooMany(file)
  )
}

/** A small file can promise a million pages by listing the same few again and again. */
export const promisesTooMany = (file: SavedFile) => countIn(file, rootOf(file)) > file.size

const rootOf = (file: SavedFile) => file.dict(file.dict(file.trailer.get('Root')).get('Pages'))

/**
 * The file plus an incremental update that lists and counts only the pages that are there. Pages whose node
 * is lost get a new one in its place.
 */
export const withoutMissingPages = (file: SavedFile): FileVersion =>
  file.whileKeeping(() => withExistingPages(file))

function withExistingPages(file: SavedFile): FileVersion {
  const changed = new Map<number, SavedObject>()
  const seen = new Set<number>()
  const isCrowded = promisesTooMany(file)
  let orphans: Ref[] | undefined
  const pages = () => {
    const refs = Array.from({ length: file.size }, (_, num) => new Ref(num)).slice(1)
    orphans ??= refs.filter(ref => readable(file, ref) && /^\/Pages?$/.test(typeOf(file, ref)))
    return orphans
  }
  const countPages = (node: PdfValue | undefined, above?: PdfValue): number => {
    if (isCrowded && node instanceof Ref && seen.has(node.num)) return 0
    let dict = file.dict(node)
    const isLost = !dict.size && node instanceof Ref && !!above
    if (isLost) {
      const kids = pages().filter(ref => isRefTo(file.dict(ref).get('Parent'), node))
      if (kids.length) dict = treeNode(kids).set('Parent', above)
    }
    if (isCrowded && node instanceof Ref && !dict.has('Kids')) seen.add(node.num)
    // As for PDFium, whatever else a damaged page calls itself.
    if (!dict.has('Kids')) return dict.size && dict.get('Type') !== '/Pages' ? 1 : 0
    if (!(node instanceof Ref) || seen.has(node.num)) return 0
    seen.add(node.num)
    const listed = file.list(dict.get('Kids'))
    const counts = listed.map(kid => countPages(kid, node))
    const kids = listed.filter((_, i) => counts[i] > 0)
    const count = counts.reduce((sum, pages) => sum + pages, 0)
    if (isLost || kids.length < listed.length || count !== countIn(file, dict))
      changed.set(node.num, { value: new Map(dict).set('Kids', kids).set('Count', String(count)) })
    return count
  }
  const catalog = file.dict(file.trailer.get('Root'))
  const root = catalog.get('Pages')
  if (root instanceof Ref && typeOf(file, root) === '/Page') {
    const tree = new Ref(file.size)
    changed.set(root.num, { value: new Map(file.dict(root)).set('Parent', tree) })
    changed.set(tree.num, { value: treeNode([root]) })
    const { num } = file.trailer.get('Root') as Ref
    changed.set(num, { value: new Map(catalog).set('Pages', tree) })
  } else if (
    root instanceof Ref &&
    (!file.list(rootOf(file).get('Kids')).length || !countPages(root))
  ) {
    // Nothing tells which ones were deleted.
    const all = pages().filter(ref => typeOf(file, ref) === '/Page')
    for (const ref of all)
      changed.set(ref.num, { value: new Map(file.dict(ref)).set('Parent', root) })
    changed.set(root.num, { value: treeNode(all) })
  }
  return file.updatedWith(changed)
}

const typeOf = (file: SavedFile, ref: PdfValue) => String(file.dict(ref).get('Type'))
const countIn = (file: SavedFile, node: PdfDict) => Number(file.resolve(node.get('Count')))
const isRefTo = (value: PdfValue | undefined, { num }: Ref) =>
  value instanceof Ref && value.num === num

function treeNode(kids: Ref[]): PdfDict {
  const node: PdfDict = new Map([['Type', '/Pages']])
  return node.set('Kids', kids).set('Count', String(kids.length))
}
