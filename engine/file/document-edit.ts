// Edits to the indirect objects of an open document, for changes that PDFium has no API for.

import type { OpenDocument } from '../open-document'
import { EditedFile } from './edited-file'
import { mapValue, type PdfDict, type PdfValue, Ref } from './pdf-syntax'

/**
 * Lets `change` edit the document's objects, appends them as an incremental update and reloads the
 * document; nothing happens when it fails. Strings and streams are in the clear, also in an encrypted
 * document. With `samePages` the caller promises that page sizes, rotations and labels stay, so they
 * aren't read again.
 */
export function editDocument<T>(
  doc: OpenDocument,
  change: (file: EditedFile) => T,
  samePages = false
): T {
  const file = readableFile(doc)
  const result = change(file)
  if (file.changed.size) doc.reload(file.update(), samePages)
  return result
}

/** Applies the changes made to a `readableFile` to the document; for `samePages` see `editDocument`. */
export function putChanges(doc: OpenDocument, copy: EditedFile, samePages = true): void {
  const put = (file: EditedFile) => {
    // The document may have got new objects of its own meanwhile.
    const newRefs = new Map<number, Ref>()
    for (const num of copy.changed.keys()) if (num >= copy.size) newRefs.set(num, file.add('null'))
    const renumber = (part: string | Ref) => (part instanceof Ref && newRefs.get(part.num)) || part
    for (const [num, { value, data }] of copy.changed)
      file.set(newRefs.get(num)?.num ?? num, mapValue(value, renumber), data)
  }
  editDocument(doc, put, samePages)
}

/** Changes the dictionary at this path of keys from the document catalog; see `changeDict`. */
export function changeCatalog(
  file: EditedFile,
  path: string[],
  change: (dict: PdfDict) => void
): void {
  changeDict(file, file.trailer.get('Root'), path, change)
}

/**
 * Changes the dictionary at this path of keys, creating it if missing. It stays in its indirect object,
 * which others may refer to.
 */
export function changeDict(
  file: EditedFile,
  start: PdfValue | undefined,
  path: string[],
  change: (dict: PdfDict) => void
): void {
  const write = (value: PdfValue | undefined, [key, ...rest]: string[]): PdfValue => {
    if (value instanceof Ref) {
      file.set(value.num, write(file.resolve(value), key === undefined ? [] : [key, ...rest]))
      return value
    }
    const dict: PdfDict = new Map(value instanceof Map ? value : [])
    if (key === undefined) change(dict)
    else dict.set(key, write(dict.get(key), rest))
    return dict
  }
  write(start, path)
}

/** The document's objects with all strings and streams decrypted, to be copied from. */
export function readableFile(doc: OpenDocument): EditedFile {
  return new EditedFile(doc.engine, doc.version(), doc.password)
}

/**
 * Lets `look` read the document's objects. With `asLoaded` it may miss the latest changes, for which PDFium
 * would have to be asked.
 */
export function lookInto<T>(doc: OpenDocument, look: (file: EditedFile) => T, asLoaded = false): T {
  const { engine, soFar, password } = doc
  if (soFar.current || !asLoaded) return look(readableFile(doc))
  return soFar.file.read(file => look(new EditedFile(engine, file.bytes, password)))
}
