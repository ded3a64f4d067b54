// Changes to the objects of an open document, where PDFium has no calls for them.

import type { EngineHost } from '../host'
import { EditedFile } from './edited-file'
import { NO_SECURITY } from './file-writer'
import { encryptNew } from './object-encryption'
import { isText, mapValue, type PdfDict, type PdfValue, Ref } from './pdf-syntax'
import { openSaved } from './saved-file'

/**
 * Lets `change` work on the document's objects and puts the result in the document's place; nothing
 * happens when it fails. In an encrypted document, texts and data are as they are stored: `readable` has
 * them as they are meant, and they can be written in new objects only. Pages whose sizes, turns and
 * labels stay the `samePages` aren't read again.
 */
export function editDocument<T>(
  host: EngineHost,
  id: string,
  change: (file: EditedFile, readable: () => EditedFile) => T,
  samePages = false
): T {
  const written = new EditedFile(host, host.written(id))
  if (!written.trailer.has('Encrypt')) {
    const result = change(written, () => written)
    if (written.changed.size) exchange(host, id, written.finish(), samePages)
    return result
  }
  const { docPtr } = host.e.cache.getContext(id)!
  // Objects that stand in streams together can't be read once they are encrypted.
  const whole = host.write(docPtr)
  const edited = new EditedFile(host, whole)
  let plain: EditedFile | undefined
  const result = change(edited, () => {
    plain ??= readableFile(host, id)
    return plain
  })
  if (!edited.changed.size) return result
  const changed = encryptNew(host, whole, host.peek(id).pw, edited)
  // What was signed stays in front.
  const front = host.signedCount(docPtr) ? written.bytes : whole
  exchange(host, id, openSaved(front).with(changed), samePages)
  return result
}

/**
 * Puts the changes of a readable copy into the document, whose pages keep their sizes, turns and labels. It may
 * be encrypted, when only new objects can have texts.
 */
export function putChanges(host: EngineHost, id: string, copy: EditedFile): void {
  const put = (file: EditedFile) => {
    const isEncrypted = file.trailer.has('Encrypt')
    const places = new Map<number, Ref>()
    for (const num of copy.changed.keys()) if (num >= copy.size) places.set(num, file.add('null'))
    for (const [num, { value, data }] of copy.changed) {
      const place = places.get(num)
      const own = mapValue(value, part => {
        if (part instanceof Ref) return places.get(part.num) ?? part
        return isEncrypted && !place && isText(part) ? file.add(part) : part
      })
      file.set(place?.num ?? num, own, data)
    }
  }
  editDocument(host, id, put, true)
}

/** How much a file may always grow before what nothing refers to any more is left out of it. */
const SPARE = 10_000_000

function exchange(
  host: EngineHost,
  id: string,
  bytes: Uint8Array<ArrayBuffer>,
  samePages: boolean
): void {
  host.reload(id, bytes, samePages)
  const state = host.peek(id)
  // The next change begins with a new file then.
  if (bytes.length > 2 * state.compact + SPARE) state.current = undefined
}

/** Changes the dictionary that these entries lead to from the document's catalog; see `changeDict`. */
export function changeCatalog(
  file: EditedFile,
  path: string[],
  change: (dict: PdfDict) => void
): void {
  changeDict(file, file.trailer.get('Root'), path, change)
}

/**
 * Changes the dictionary that these entries lead to. It stays in its object, whose texts are encrypted for
 * that object alone; a missing one is made.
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

/** The document's objects with all texts and data readable, to be copied from. */
export function readableFile(host: EngineHost, id: string): EditedFile {
  const file = new EditedFile(host, host.written(id))
  if (!file.trailer.has('Encrypt')) return file
  return new EditedFile(host, host.write(host.e.cache.getContext(id)!.docPtr, NO_SECURITY))
}
