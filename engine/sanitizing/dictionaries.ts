// A walk over every dictionary that a document leads to, direct ones included, for entries that may
// stand almost anywhere: actions, metadata, optional content.
import { decodeName, type EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'

/** Dictionaries whose keys are names that the producer chose: a font may be called "AA". */
export const NAME_TABLES = new Set([
  ...['Font', 'XObject', 'ExtGState', 'ColorSpace', 'Pattern', 'Shading', 'Properties'],
  ...['CharProcs', 'Colorants', 'Dests', 'RoleMap', 'ClassMap', 'N']
])

/**
 * Hands `change` a copy of each dictionary, or of each that has one of these keys, and stores the copies
 * that it has changed. What a change takes out is not visited; what it puts in is.
 */
export function changeEveryDict(
  file: EditedFile,
  change: (dict: PdfDict) => void,
  keys?: readonly string[]
): void {
  const wanted = keys && new Set(keys)
  /** Object numbers; negative for an object that is reached as a name table. */
  const reached = new Set<number>()
  const mayChange = (dict: PdfDict) => {
    if (!wanted) return true
    for (const key of dict.keys()) if (wanted.has(key) || key.includes('#')) return true
    return false
  }
  // Nearly everything stays as it is, so only what changes is copied.
  const visit = (value: PdfValue, isTable: boolean): PdfValue => {
    if (typeof value === 'string') return value
    if (value instanceof Ref) {
      reached.add(isTable ? -value.num : value.num)
      return value
    }
    if (Array.isArray(value)) {
      let items = value
      for (let i = 0; i < value.length; i++) {
        const visited = visit(value[i]!, false)
        if (visited === value[i]) continue
        if (items === value) items = [...value]
        items[i] = visited
      }
      return items
    }
    let dict = value
    if (!isTable && mayChange(value)) {
      const copy = withPlainKeys(value)
      change(copy)
      if (!isSame(copy, value)) dict = copy
    }
    for (const [key, item] of dict) {
      const visited = visit(item, !isTable && NAME_TABLES.has(key))
      if (visited === item) continue
      if (dict === value) dict = new Map(value)
      dict.set(key, visited)
    }
    return dict
  }
  visit(file.trailer.get('Root')!, false)
  // A set's iterator also visits what is added meanwhile.
  for (const signed of reached) {
    const num = Math.abs(signed)
    const object = file.object(num)
    const value = object && visit(object.value, signed < 0)
    if (value && value !== object.value) file.set(num, value, object.data)
  }
}

function isSame(a: PdfDict, b: PdfDict): boolean {
  if (a.size !== b.size) return false
  for (const [key, value] of a) if (b.get(key) !== value) return false
  return true
}

/** Malicious files spell "AA" as "#41#41" to get past filters. */
function withPlainKeys(dict: PdfDict): PdfDict {
  const plain: PdfDict = new Map()
  for (const [key, value] of dict) {
    const decoded = key.includes('#') ? decodeName(key) : key
    plain.set(decoded === key || /^\w+$/.test(decoded) ? decoded : key, value)
  }
  return plain
}

/** The name that an entry holds, decoded and without its slash; "" when it holds none. */
export function nameIn(file: EditedFile, dict: PdfDict, key: string): string {
  const value = file.resolve(dict.get(key) ?? withPlainKeys(dict).get(key))
  return typeof value === 'string' && value.startsWith('/') ? decodeName(value.slice(1)) : ''
}
