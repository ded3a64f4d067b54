// Traces of redacted content outside content streams: metadata, the structure tree, unused
// resources.
import { usedNames } from '../content/resource-names'
import { type OwnContent, ownContent } from '../file/content-owners'
import { decodeName, type EditedFile } from '../file/edited-file'
import { type PdfValue, Ref, toBytes, toText } from '../file/pdf-syntax'
import type { SavedObject } from '../file/saved-file'

/**
 * Removes the catalog's PieceInfo, where applications keep their own copies and search indexes, and
 * the thumbnails in the XMP metadata.
 */
export function removePrivateData(file: EditedFile): void {
  const root = file.trailer.get('Root') as Ref
  const catalog = new Map(file.dict(root))
  catalog.delete('PieceInfo')
  const metadata = file.stream(catalog.get('Metadata'))
  const text = metadata ? toText(file.decoded(metadata)) : ''
  const rest = text.replace(/<(\w+:Thumbnails)\b[\s\S]*?<\/\1>/g, '')
  if (metadata && rest !== text) {
    // XMP stays uncompressed so that programs that don't parse PDF can find it.
    const entries = new Map(file.dict(metadata.value)).set('Length', String(rest.length))
    for (const key of ['Filter', 'DecodeParms']) entries.delete(key)
    catalog.set('Metadata', file.add(entries, toBytes(rest)))
  }
  file.set(root.num, catalog)
}

/** Entries of a structure element that may repeat its content. The title often repeats a heading. */
const ALTERNATE_TEXT = ['ActualText', 'Alt', 'E', 'T']

/**
 * Removes alternate text from the structure elements that own these MCIDs, and from their
 * ancestors.
 */
export function removeAlternateText(file: EditedFile, tags: Map<number, Set<number>>): void {
  const root = file.catalog.get('StructTreeRoot')
  const tree = file.dict(root).get('ParentTree')
  const known = new Set<number>()
  for (const [parents, numbers] of tags) {
    const owner = numberTreeEntry(file, tree, parents)
    const list = file.resolve(owner)
    const elements = Array.isArray(list) ? Array.from(numbers, number => list[number]) : [owner]
    for (let element of elements)
      while (element instanceof Ref && !known.has(element.num)) {
        known.add(element.num)
        const entries = file.dict(element)
        if (ALTERNATE_TEXT.some(key => entries.has(key)))
          file.set(
            element.num,
            new Map([...entries].filter(([key]) => !ALTERNATE_TEXT.includes(key)))
          )
        element = entries.get('P')
      }
  }
}

function numberTreeEntry(
  file: EditedFile,
  tree: PdfValue | undefined,
  number: number
): PdfValue | undefined {
  const node = file.dict(tree)
  const numbers = file.list(node.get('Nums'))
  const at = numbers.findIndex((item, i) => i % 2 === 0 && Number(file.resolve(item)) === number)
  if (at >= 0) return numbers[at + 1]
  const kid = file.list(node.get('Kids')).find(child => {
    const [first, last] = file.numbers(file.dict(child).get('Limits'))
    return number >= first && number <= last
  })
  return kid && numberTreeEntry(file, kid, number)
}

/**
 * Nulls those of these objects that no content stream uses any more. Resource dictionaries may
 * still list them, because they are shared or list more than is used.
 */
export function removeUnusedResources(file: EditedFile, candidates: Set<number>): void {
  if (!candidates.size) return
  const seen = new Set<number>()
  const waiting: PdfValue[] = [file.trailer.get('Root')!]
  const isCandidate = (value: PdfValue) => value instanceof Ref && candidates.has(value.num)
  const addResources = ({ resources, text }: OwnContent) => {
    let used: Set<string> | undefined
    for (const [kind, list] of resources) {
      const entries = file.resolve(list)
      if (!(entries instanceof Map)) continue
      for (const [name, item] of entries) {
        if (isCandidate(item)) used ??= usedNames(file, text(), resources)
        if (!isCandidate(item) || used?.has(`${kind}/${decodeName(name)}`)) waiting.push(item)
      }
    }
  }
  const visit = (object: SavedObject) => {
    const { value } = object
    const content = ownContent(file, object)
    if (content) addResources(content)
    if (Array.isArray(value)) waiting.push(...value)
    if (!(value instanceof Map)) return
    // The structure tree refers to what is shown, but shows nothing.
    for (const [key, item] of value)
      if (key !== 'Resources' && key !== 'StructTreeRoot') waiting.push(item)
  }
  while (waiting.length) {
    const value = waiting.pop()!
    if (!(value instanceof Ref)) visit({ value })
    else if (!seen.has(value.num)) {
      seen.add(value.num)
      const object = file.object(value.num)
      if (object) visit(object)
    }
  }
  for (const num of candidates) if (!seen.has(num)) file.set(num, 'null')
}
