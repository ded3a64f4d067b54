// Edits to the indirect objects of an open document, for changes that PDFium has no API for.

import type { EngineHost } from '../host'
import { EditedFile } from './edited-file'
import { NO_SECURITY } from './file-writer'
import { encryptNew } from './object-encryption'
import { isStringToken, mapValue, type PdfDict, type PdfValue, Ref } from './pdf-syntax'
import { openSaved } from './saved-file'

/**
 * Lets `change` edit the document's objects, appends them as an incremental update and reloads the
 * document; nothing happens when it fails. In an encrypted document `file` has strings and streams as
 * ciphertext: `readable` has them decrypted, and only new objects may hold new ones. With `samePages`
 * the caller promises that page sizes, rotations and labels stay, so they aren't read again.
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
  // Encrypted object streams can't be parsed here; a full save writes their objects out one by one.
  const whole = host.write(docPtr)
  const edited = new EditedFile(host, whole)
  let plain: EditedFile | undefined
  const result = change(edited, () => {
    plain ??= readableFile(host, id)
    return plain
  })
  if (!edited.changed.size) return result
  const changed = encryptNew(host, whole, host.peek(id).pw, edited)
  // The signed byte range must stay at the start of the file.
  const front = host.signedCount(docPtr) ? written.bytes : whole
  exchange(host, id, openSaved(front).with(changed), samePages)
  return result
}

/**
 * Applies the changes made to a decrypted copy to the document, whose pages keep their sizes, rotations and
 * labels. If the document is encrypted, strings move into new objects, because only those get encrypted.
 */
export function putChanges(host: EngineHost, id: string, copy: EditedFile): void {
  const put = (file: EditedFile) => {
    const isEncrypted = file.trailer.has('Encrypt')
    const newRefs = new Map<number, Ref>()
    for (const num of copy.changed.keys()) if (num >= copy.size) newRefs.set(num, file.add('null'))
    for (const [num, { value, data }] of copy.changed) {
      const newRef = newRefs.get(num)
      const own = mapValue(value, part => {
        if (part instanceof Ref) return newRefs.get(part.num) ?? part
        return isEncrypted && !newRef && isStringToken(part) ? file.add(part) : part
      })
      file.set(newRef?.num ?? num, own, data)
    }
  }
  editDocument(host, id, put, true)
}

/** How many bytes incremental updates may always add before a full save drops unreferenced objects. */
const SPARE = 10_000_000

function exchange(
  host: EngineHost,
  id: string,
  bytes: Uint8Array<ArrayBuffer>,
  samePages: boolean
): void {
  host.reload(id, bytes, samePages)
  const state = host.peek(id)
  // Forgetting the serialised file makes the next change start from a full save.
  if (bytes.length > 2 * state.compact + SPARE) state.current = undefined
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
 * because the key that encrypts its strings depends on the object number.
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
export function readableFile(host: EngineHost, id: string): EditedFile {
  const file = new EditedFile(host, host.written(id))
  if (!file.trailer.has('Encrypt')) return file
  return new EditedFile(host, host.write(host.e.cache.getContext(id)!.docPtr, NO_SECURITY))
}
