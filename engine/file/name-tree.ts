// Name trees and number trees (ISO 32000-1, 7.9.6 and 7.9.7).
import { changeCatalog } from './document-edit'
import type { EditedFile } from './edited-file'
import { type PdfDict, type PdfValue, Ref, stringBytes } from './pdf-syntax'

type Entries = [key: PdfValue, value: PdfValue][]

/** The keys and values of a name tree, in order. */
export const nameTreeEntries = (file: EditedFile, root: PdfValue | undefined): Entries =>
  treeEntries(file, root, 'Names')

export const numberTreeEntries = (
  file: EditedFile,
  root: PdfValue | undefined
): [key: number, value: PdfValue][] =>
  treeEntries(file, root, 'Nums').map(([key, value]) => [Number(file.resolve(key)), value])

function treeEntries(
  file: EditedFile,
  root: PdfValue | undefined,
  list: 'Names' | 'Nums'
): Entries {
  const entries: [PdfValue, PdfValue][] = []
  const seen = new Set<PdfValue>()
  const visit = (node: PdfValue | undefined) => {
    const dict = file.dict(node)
    // Damaged trees may go in circles.
    if (seen.has(dict)) return
    seen.add(dict)
    const pairs = file.list(dict.get(list))
    for (let i = 0; i + 1 < pairs.length; i += 2) entries.push([pairs[i], pairs[i + 1]])
    for (const kid of file.list(dict.get('Kids'))) visit(kid)
  }
  visit(root)
  return entries
}

/** Keys are compared byte by byte, whatever text they stand for. */
const keyBytes = (file: EditedFile, key: PdfValue) => stringBytes(String(file.resolve(key)))

/**
 * Sets one entry of the name tree at this path of keys from the catalog, or removes it when there is no
 * value. Only the nodes that lead to it are written; an empty tree goes.
 */
export function setNameTreeEntry(
  file: EditedFile,
  [...path]: string[],
  key: string,
  value?: PdfValue
): void {
  const root = path.reduce<PdfValue | undefined>(
    (at, name) => file.dict(at).get(name),
    file.catalog
  )
  const node: PdfDict = new Map(file.dict(root))
  if (!isSearchable(file, node)) {
    // Of a name that is there twice, the last one counts.
    const entries = new Map(
      nameTreeEntries(file, node).map(entry => [keyBytes(file, entry[0]), entry])
    )
    const inOrder = [...entries].sort(([a], [b]) => (a < b ? -1 : 1))
    for (const part of ['Kids', 'Limits']) node.delete(part)
    node.set(
      'Names',
      inOrder.flatMap(([, entry]) => entry)
    )
  }
  const isLeft = setEntry(file, node, key, value)
  changeCatalog(file, path.slice(0, -1), parent => {
    const name = path[path.length - 1]
    if (!isLeft) parent.delete(name)
    else if (root instanceof Ref) file.set(root.num, node)
    else parent.set(name, node)
  })
}

/**
 * Whether a search that goes by the limits finds every name. Damaged trees are out of order, state wrong limits
 * or go in circles.
 */
function isSearchable(file: EditedFile, root: PdfDict): boolean {
  const seen = new Set<PdfDict>()
  const keys: string[] = []
  const visit = (dict: PdfDict): boolean => {
    if (seen.has(dict)) return false
    seen.add(dict)
    const names = file.list(dict.get('Names'))
    const kids = file.list(dict.get('Kids'))
    if (names.length && kids.length) return false
    const first = keys.length
    for (let i = 0; i + 1 < names.length; i += 2) {
      const key = keyBytes(file, names[i])
      if (keys.length && key <= keys[keys.length - 1]) return false
      keys.push(key)
    }
    if (!kids.every(kid => visit(file.dict(kid)))) return false
    if (dict === root) return true
    const [least, greatest] = file.list(dict.get('Limits')).map(key => keyBytes(file, key))
    return keys.length > first && least === keys[first] && greatest === keys[keys.length - 1]
  }
  return visit(root)
}

/** Answers whether the node still has an entry. */
function setEntry(file: EditedFile, node: PdfDict, key: string, value?: PdfValue): boolean {
  const bytes = stringBytes(key)
  const kids = [...file.list(node.get('Kids'))]
  if (kids.length) {
    const after = kids.findIndex(kid => keyBytes(file, limits(file, kid)[0]) > bytes)
    const at = after < 0 ? kids.length - 1 : Math.max(0, after - 1)
    const kid = kids[at]
    const changed: PdfDict = new Map(file.dict(kid))
    if (!setEntry(file, changed, key, value)) kids.splice(at, 1)
    else {
      changed.delete('Limits')
      changed.set('Limits', limits(file, changed))
      if (kid instanceof Ref) file.set(kid.num, changed)
      else kids[at] = changed
    }
    node.set('Kids', kids)
    return kids.length > 0
  }
  const names = [...file.list(node.get('Names'))]
  let at = 0
  while (at < names.length && keyBytes(file, names[at]) < bytes) at += 2
  const isThere = at < names.length && keyBytes(file, names[at]) === bytes
  names.splice(at, isThere ? 2 : 0, ...(value === undefined ? [] : [key, value]))
  node.set('Names', names)
  return names.length > 0
}

/** The least and the greatest key of a node. */
function limits(file: EditedFile, node: PdfValue): PdfValue[] {
  const stated = file.list(file.dict(node).get('Limits'))
  if (stated.length === 2) return stated
  const kids = file.list(file.dict(node).get('Kids'))
  if (kids.length) return [limits(file, kids[0])[0], limits(file, kids[kids.length - 1])[1]]
  const names = file.list(file.dict(node).get('Names'))
  return names.length ? [names[0], names[names.length - 2]] : ['()', '()']
}
