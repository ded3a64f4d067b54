// The file that saving gives: the one that was opened if nothing has changed, that one plus a single
// incremental update, or a full save.

import { equal } from '../../common/crypto/bytes'
import { withModificationDate } from '../document/xmp'
import type { OpenDocument } from '../open-document'
import { EditedFile } from './edited-file'
import { FileVersion } from './file-version'
import { reachable } from './full-save'
import { compactedInParts } from './loaded-file'
import { withDifferences } from './object-diff'
import { missingObjects } from './odd-objects'
import { startsWith } from './origin'
import { pageFacts } from './page-facts'
import { type PdfValue, toText, writeValue } from './pdf-syntax'
import { hasPages, readBack } from './read-back'
import { openSaved, type SavedFile } from './saved-file'

export interface SaveOptions {
  removeSecurity?: boolean
  incremental?: boolean
  /** A full save even of an unchanged document, to drop what its file no longer uses. */
  rewrite?: boolean
  /** When it is saved: a changed document gets this date of modification. */
  date?: Date
  /** For a recovery copy when nothing else works: better a file with gaps than none. */
  unchecked?: boolean
}

/** Whether the document's file came with damage, rather than only with something in front of it. */
export function wasDamaged(doc: OpenDocument): boolean {
  const { loaded, origin } = doc
  return !!loaded.repair || (!!origin.repair && !origin.repair.isSound)
}

/** What is lost of a document's file, as far as anything tells of it. */
export type Loss = 'end' | 'pages' | 'parts'

export function lossOf(doc: OpenDocument): Loss | null {
  const { origin, password } = doc
  const { damaged, result } = origin.repair ?? {}
  if (damaged && wasDamaged(doc)) {
    const end = toText(damaged.subarray(damaged.length - LONGEST_END))
    if (!end.includes('startxref')) return 'end'
  }
  if (origin.lacksPages) return 'pages'
  if (!result || !wasDamaged(doc)) return null
  const file = openSaved(result, password)
  let isLost = false
  const read = (num: number) => {
    const object = file.object(num)
    isLost ||= !object || object.value === 'null'
    return object
  }
  reachable(read, file.trailerToKeep())
  return isLost ? 'parts' : null
}

/** Some writers leave blanks behind the end. */
const LONGEST_END = 4096

/** How many signatures are still there, with the bytes that they cover. */
export function keptSignatures(doc: OpenDocument): number {
  // No reader trusts what had to be repaired.
  const isAppended = !wasDamaged(doc) && startsWith(doc.version(), doc.origin)
  return isAppended ? doc.signatureFields().signatures.length : 0
}

const sameFile = (a: FileVersion, b: FileVersion) =>
  a === b || (a.length === b.length && equal(a.whole(), b.whole()))

type NewFile = Uint8Array<ArrayBuffer>

/** Always a buffer of its own, because it moves to the page. */
export function savedBytes(doc: OpenDocument, options: SaveOptions): NewFile {
  const file = savedFile(doc, options)
  return file instanceof FileVersion ? file.copy() : file
}

/** A new file, or a version of the document's own. What isn't the user's own file is read back. */
export function savedFile(
  doc: OpenDocument,
  { removeSecurity, incremental, rewrite, unchecked, date }: SaveOptions
): FileVersion | NewFile {
  const { engine } = doc
  if (unchecked) return engine.write(doc.forReading().docPtr)
  const file = doc.version()
  const { origin, password, loaded } = doc
  const pages = () => pageFacts(engine, doc.forReading().docPtr)
  const changedPages = () => (loaded.isJust(file) ? undefined : pages())
  const dated = () =>
    (date && withModificationDate(new EditedFile(engine, file, password), date)) ?? file
  const whole = () => {
    const saved = compactedInParts(engine, dated(), password, removeSecurity, changedPages())
    // One that is small lies in a buffer of its own.
    return saved.parts.length > 1 ? saved : saved.whole()
  }
  if (removeSecurity || rewrite) return whole()
  // A repair that only served to open the file is no change.
  const { repair } = origin
  if (repair && sameFile(file, repair.result)) return repair.damaged
  // Replaced by a whole new file, it has no bytes that a signature covers.
  if (!startsWith(file, origin)) return whole()
  if (file.length === origin.length && (incremental || origin.isUnchanged)) return file
  const now = openSaved(file, password)
  const base = openSaved(file.upTo(origin.length), password)
  const numbers = now.numbersFrom(origin.length)
  const isBack = (incremental || origin.isUnchanged) && saysTheSame(base, now, numbers)
  if (isBack && hasPages(engine, base.bytes, password, pages()))
    return repair?.damaged ?? base.bytes
  if (!incremental) return whole()
  // Each change has appended an update; what was typed and deleted again mustn't reach the disk.
  const result = dated()
  const last = openSaved(result, password)
  const changed = last.numbersFrom(origin.length)
  return readBack(engine, password, { file: result, pages: changedPages() }, [
    () => withDifferences(base, last, changed),
    () => withUsedObjects(base, last, changed)
  ])
}

/** One update with all of these objects that are still in use, whatever they say. */
export function withUsedObjects(base: SavedFile, now: SavedFile, numbers: number[]): FileVersion {
  const trailer = now.trailerToKeep()
  const used = reachable(num => now.object(num), trailer)
  const changed = new Set(numbers)
  return base.updatedWith(new Map([...used].filter(([num]) => changed.has(num))), trailer)
}

/**
 * Whether the updates only repeat what the file says, as when pages were turned and turned back. Nothing
 * leads to their new objects then.
 */
function saysTheSame(base: SavedFile, now: SavedFile, numbers: number[]): boolean {
  const isSame = (key: string) =>
    writeValue(base.trailer.get(key) ?? 'null') === writeValue(now.trailer.get(key) ?? 'null')
  const missing = missingObjects(base, numbers)
  return (
    ['Root', 'Info', 'Encrypt'].every(isSame) &&
    numbers.every(num => {
      const [old, object] = [base, now].map(file => file.object(num))
      if (!old) return !missing.has(num)
      if (!object || old.data || object.data || old.gen !== object.gen) return false
      return plainText(base, old.value) === plainText(now, object.value)
    })
  )
}

/** An object's text, whatever the order of its entries; a page's is without what says nothing. */
function plainText(file: SavedFile, value: PdfValue): string {
  if (!(value instanceof Map)) return writeValue(value)
  const dict = new Map([...value].sort(([a], [b]) => (a < b ? -1 : 1)))
  if (dict.get('Type') === '/Page') {
    let owner = file.dict(dict.get('Parent'))
    for (let steps = 0; !owner.has('Rotate') && owner.has('Parent') && steps < 100; steps++)
      owner = file.dict(owner.get('Parent'))
    if (dict.get('Rotate') === (owner.get('Rotate') ?? '0')) dict.delete('Rotate')
    if (String(dict.get('Annots')) === '') dict.delete('Annots')
  }
  return writeValue(dict)
}
