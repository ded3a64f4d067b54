// The originals of redacted content streams, form XObjects, patterns and images. Anything may still
// refer to one (a page outside the page tree, a marked-content reference, a private key), and a full
// save would keep it. So an original stays only if another page paints it.
import { usedNames } from '../content/resource-names'
import { ownContent } from '../file/content-owners'
import { decodeName, type EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, toText } from '../file/pdf-syntax'

/** Nulls those of these objects that no page paints any more. */
export function removeUnpainted(file: EditedFile, pages: Ref[], originals: Set<number>): void {
  if (!originals.size) return
  const painted = paintedObjects(file, pages, originals)
  for (const num of originals) if (!painted.has(num)) file.set(num, 'null')
}

/** Entries of streams that are something other than a page's content. */
const OTHER_STREAMS = ['Type', 'Subtype', 'Length1', 'N', 'FunctionType', 'ShadingType']

/** The streams that hold one of these page contents although no page paints them. */
export function strayContents(file: EditedFile, pages: Ref[], contents: Set<string>): number[] {
  if (!contents.size) return []
  const painted = paintedObjects(file, pages, new Set())
  const strays: number[] = []
  for (let num = 1; num < file.end; num++) {
    const stream = painted.has(num) ? null : file.object(num)
    if (!stream?.data || OTHER_STREAMS.some(key => file.dict(stream.value).has(key))) continue
    if (contents.has(toText(file.decoded(stream)))) strays.push(num)
  }
  return strays
}

/** Entries that lead away from what an object paints: up a tree, or to private data. */
const NOT_PAINTED = new Set(['Parent', 'P', 'PieceInfo', 'Metadata', 'AF', 'Ref', 'Resources'])

/**
 * The objects that pages and their annotations paint. Resource dictionaries are often shared, or list
 * more than is used; content streams are parsed to tell only where that matters for a suspect.
 */
function paintedObjects(file: EditedFile, pages: Ref[], suspects: Set<number>): Set<number> {
  const painted = new Set<number>()
  const waiting: (PdfValue | undefined)[] = []
  const suspicious = new Map<PdfDict, boolean>()
  const addResources = (resources: PdfDict, text: () => string) => {
    if (!suspicious.has(resources)) suspicious.set(resources, reaches(file, resources, suspects))
    const used = suspicious.get(resources) ? usedNames(file, text(), resources) : null
    for (const [kind, entries] of resources)
      for (const [name, item] of file.dict(entries))
        if (!used || used.has(`${kind}/${decodeName(name)}`)) waiting.push(item)
  }
  for (const ref of pages) {
    const page = file.dict(ref)
    const contents = page.get('Contents')
    addResources(file.dict(file.inherited(page, 'Resources')), () => file.joined(contents))
    waiting.push(contents)
    for (const annot of file.list(page.get('Annots')))
      waiting.push(file.dict(annot).get('AP'), file.dict(annot).get('MK'))
  }
  while (waiting.length) {
    const next = waiting.pop()
    if (next === undefined || (next instanceof Ref && painted.has(next.num))) continue
    if (next instanceof Ref) painted.add(next.num)
    const object = next instanceof Ref ? file.object(next.num) : { value: next }
    if (!object) continue
    const own = ownContent(file, object)
    if (own) addResources(own.resources, own.text)
    for (const child of childrenOf(object.value)) waiting.push(child)
  }
  return painted
}

/** Whether a suspect is among these resources or those of their forms, patterns and soft masks. */
function reaches(file: EditedFile, resources: PdfDict, suspects: Set<number>): boolean {
  const seen = new Set<number>()
  const waiting: PdfValue[] = suspects.size ? [resources] : []
  for (let value = waiting.pop(); value !== undefined; value = waiting.pop()) {
    if (value instanceof Ref) {
      if (suspects.has(value.num)) return true
      if (!seen.has(value.num)) waiting.push(file.object(value.num)?.value ?? 'null')
      seen.add(value.num)
      continue
    }
    for (const child of childrenOf(value)) waiting.push(child)
    if (value instanceof Map && value.has('Resources')) waiting.push(value.get('Resources')!)
  }
  return false
}

/** The arrays, dictionaries and references in a value that may lead to something painted. */
function childrenOf(value: PdfValue): PdfValue[] {
  if (value instanceof Ref) return [value]
  const children =
    value instanceof Map
      ? [...value].flatMap(([key, item]) => (leadsAway(value, key) ? [] : [item]))
      : Array.isArray(value)
        ? value
        : []
  return children.filter(child => typeof child !== 'string')
}

/** In a table of resources, glyphs or appearance states, "P" or "AF" is just a name. */
const leadsAway = (dict: PdfDict, key: string) =>
  NOT_PAINTED.has(key) && ['Type', 'Subtype', 'Length'].some(own => dict.has(own))
