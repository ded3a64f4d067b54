// Reads FDF files, which carry the comments or the answers of a PDF.
import type { EditedFile } from './edited-file'
import { mapValue, type PdfDict, Ref, readValue, toText } from './pdf-syntax'
import type { SavedObject } from './saved-file'

/** FDF needs no cross-reference table (ISO 32000-1, 12.7.7), so its objects are read one after another. */
function fdfObjects(bytes: Uint8Array): Map<number, SavedObject> {
  const text = toText(bytes)
  const objects = new Map<number, SavedObject>()
  const start = /\b(\d{1,7})\s+\d+\s+obj\b/g
  for (let found = start.exec(text); found; found = start.exec(text)) {
    const read = readValue(text, start.lastIndex)
    if (!read) break
    const { value, end } = read
    const opening = value instanceof Map && /^\s*stream\r?\n/.exec(text.slice(end, end + 20))
    let data: Uint8Array | undefined
    start.lastIndex = end
    if (opening) {
      const from = end + opening[0].length
      const length = Number(value.get('Length'))
      start.lastIndex =
        length >= 0 ? from + length : Math.max(from, text.indexOf('endstream', from))
      data = bytes.subarray(from, start.lastIndex)
      value.set('Length', String(data.length))
    }
    objects.set(Number(found[1]), { value, data })
  }
  return objects
}

/** Adds the objects to `file`, and answers the FDF dictionary; an empty one when there is none. */
export function loadFdf(file: EditedFile, bytes: Uint8Array): PdfDict {
  const objects = fdfObjects(bytes)
  const refs = new Map([...objects.keys()].map(num => [num, file.add('null')]))
  const renumbered = (part: string | Ref) =>
    part instanceof Ref ? (refs.get(part.num) ?? 'null') : part
  for (const [num, { value, data }] of objects)
    file.set(refs.get(num)!.num, mapValue(value, renumbered), data)
  const root = [...refs.values()].find(ref => file.dict(ref).has('FDF'))
  return file.dict(file.dict(root).get('FDF'))
}
