// Name trees (ISO 32000-1, 7.9.6).
import { changeCatalog } from './document-edit'
import type { EditedFile } from './edited-file'
import { type PdfDict, type PdfValue, Ref, stringBytes } from './pdf-syntax'

/** The keys and values of a name tree, in order. */
export function nameTreeEntries(
  file: EditedFile,
  root: PdfValue | undefined
): [key: PdfValue, value: PdfValue][] {
  const entries: [PdfValue, PdfValue][] = []
  const seen = new Set<PdfValue>()
  const visit = (node: PdfValue | undefined) => {
    const dict = file.dict(node)
    // Damaged trees may go in circles.
    if (seen.has(dict)) return
    seen.add(dict)
    const names = file.list(dict.get('Names'))
    for (let i = 0; i + 1 < names.length; i += 2) entries.push([names[i], names[i + 1]])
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
  const entries = nameTreeEntries(file, node)
  const keys = entries.map(([name]) => keyBytes(file, name))
  if (keys.some((name, i) => i > 0 && name < keys[i - 1])) {
    // Readers that search in halves miss names of a tree that is out of order.
    const order = [...keys.keys()].sort((a, b) => (keys[a] < keys[b] ? -1 : 1))
    for (const part of ['Kids', 'Limits']) node.delete(part)
    node.set(
      'Names',
      order.flatMap(i => entries[i])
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
