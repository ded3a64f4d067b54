// The page tree and the attributes that pages inherit from its nodes (ISO 32000-1, 7.7.3).
import type { EditedFile } from './edited-file'
import { type PdfDict, type PdfValue, Ref } from './pdf-syntax'

/** The inheritable page attributes. */
export const INHERITED = ['Resources', 'MediaBox', 'CropBox', 'Rotate']

/**
 * The document's pages, whose objects have these numbers. The tree is flattened to one node
 * on the way, so that `setPages` can put them in any order.
 */
export function pagesOf(file: EditedFile, numbers: number[]): Ref[] {
  const tree = treeOf(file)
  const root = file.dict(tree)
  const kids = file.list(root.get('Kids'))
  const isListed = (kid: PdfValue, i: number) => kid instanceof Ref && kid.num === numbers[i]
  if (kids.length === numbers.length && kids.every(isListed)) return kids as Ref[]
  const found: Ref[] = []
  const seen = new Set([tree.num])
  const visit = (node: PdfDict, above: PdfDict) => {
    for (const kid of file.list(node.get('Kids'))) {
      const dict = file.dict(kid)
      if (!dict.has('Kids')) {
        if (dict.size) found.push(moveUp(file, kid, above, tree))
      } else if (kid instanceof Ref && !seen.has(kid.num)) {
        seen.add(kid.num)
        visit(dict, new Map([...above, ...inheritable(file, dict)]))
      }
    }
  }
  visit(root, new Map())
  if (found.length === numbers.length) return found
  // PDFium has its own way through damaged trees.
  const above = inheritance(file)
  return numbers
    .map(num => new Ref(num, file.object(num)?.gen))
    .map(page => moveUp(file, page, above(file.dict(page)), tree))
}

/** The same pages, without flattening the tree. */
export function pageRefs(file: EditedFile, numbers: number[]): Ref[] {
  if (!numbers.includes(0)) return numbers.map(num => new Ref(num))
  // Pages that are direct objects (number 0) have to become indirect ones.
  const pages = pagesOf(file, numbers)
  setPages(file, pages)
  return pages
}

/** A node's inheritable attributes. Dictionaries become indirect, so that its pages still share them. */
function inheritable(file: EditedFile, node: PdfDict): PdfDict {
  const values: PdfDict = new Map()
  for (const key of INHERITED) {
    const value = node.get(key)
    if (value !== undefined) values.set(key, value instanceof Map ? file.add(value) : value)
  }
  return values
}

/** Puts a page directly below the tree's root. */
function moveUp(file: EditedFile, page: PdfValue, above: PdfDict, tree: Ref): Ref {
  const dict = file.dict(page)
  const parent = dict.get('Parent')
  const isThere = parent instanceof Ref && parent.num === tree.num
  if (page instanceof Ref && isThere && !above.size) return page
  const own = new Map([...above, ...dict]).set('Parent', tree)
  if (!(page instanceof Ref)) return file.add(own)
  file.set(page.num, own)
  return page
}

/** PDFium shows a node whose pages are lost as a page. This makes it one for every reader. */
export function mendNodes(file: EditedFile, pages: Ref[]): void {
  for (const page of pages) {
    const own = new Map(file.dict(page))
    if (!own.delete('Kids')) continue
    own.delete('Count')
    file.set(page.num, own.set('Type', '/Page'))
  }
}

function treeOf(file: EditedFile): Ref {
  const tree = file.catalog.get('Pages')
  if (tree instanceof Ref) return tree
  throw new Error('Vellumora could not find the pages of the document.')
}

export function hasPages(file: EditedFile): boolean {
  return file.list(file.dict(treeOf(file)).get('Kids')).length > 0
}

/** Makes these the document's pages, in this order. */
export function setPages(file: EditedFile, pages: Ref[]): void {
  const tree = treeOf(file)
  const root = new Map(file.dict(tree)).set('Kids', pages).set('Count', String(pages.length))
  file.set(tree.num, root)
}

/**
 * Removes the resources of nodes whose pages all have their own. Some programs list them in both places,
 * and what a page no longer paints would stay in the file.
 */
export function dropUnusedResources(file: EditedFile): void {
  const seen = new Set<PdfDict>()
  /** Whether a page below needs the resources of the nodes above it. */
  const visit = (node: PdfValue): boolean => {
    const dict = file.dict(node)
    if (!dict.has('Kids')) return !dict.has('Resources')
    if (seen.has(dict)) return true
    seen.add(dict)
    const inherits = file.list(dict.get('Kids')).map(visit).includes(true)
    if (!dict.has('Resources')) return inherits
    if (!inherits && node instanceof Ref) {
      const rest = new Map(dict)
      rest.delete('Resources')
      file.set(node.num, rest)
    }
    return false
  }
  visit(treeOf(file))
}

/** What a page without any box shows: US Letter. */
const DEFAULT_BOX = ['0', '0', '612', '792']

/** Completes new pages for `setPages`: they must not inherit attributes from the root node. */
export function pageCompleter(file: EditedFile): (page: PdfDict) => PdfDict {
  const tree = treeOf(file)
  const root = file.dict(tree)
  return page => {
    const own = new Map(page).set('Type', '/Page').set('Parent', tree)
    const MediaBox = own.get('MediaBox') ?? DEFAULT_BOX
    const none: Record<string, PdfValue> = {
      Resources: new Map(),
      MediaBox,
      CropBox: MediaBox,
      Rotate: '0'
    }
    for (const key of INHERITED) if (root.has(key) && !own.has(key)) own.set(key, none[key])
    return own
  }
}

/** Returns a cached lookup of the attributes that a page inherits. */
export function inheritance(file: EditedFile): (page: PdfDict) => PdfDict {
  const known = new Map<number, PdfDict>()
  const above = (parent: PdfValue | undefined): PdfDict => {
    if (!(parent instanceof Ref)) return new Map()
    let values = known.get(parent.num)
    if (values) return values
    // Damaged trees may go in circles.
    known.set(parent.num, new Map())
    const node = file.dict(parent)
    const own = [...node].filter(([key]) => INHERITED.includes(key))
    values = new Map([...above(node.get('Parent')), ...own])
    known.set(parent.num, values)
    return values
  }
  return page => above(page.get('Parent'))
}
