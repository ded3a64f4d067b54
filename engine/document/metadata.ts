// The document information dictionary: title, author, dates and the like.

import { changeDict, editDocument } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { parsePdfDate, pdfDate } from '../file/pdf-dates'
import { Ref, textString } from '../file/pdf-syntax'
import { openSaved } from '../file/saved-file'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import type { DocMetadata } from '../types'
import { writeXmp } from './xmp'

const KEYS: Record<keyof DocMetadata, string> = {
  title: 'Title',
  author: 'Author',
  subject: 'Subject',
  keywords: 'Keywords',
  producer: 'Producer',
  creator: 'Creator',
  creationDate: 'CreationDate',
  modificationDate: 'ModDate'
}

/**
 * An entry that the file lacks comes back as null, not as an empty string, and so does a date that
 * is missing or can't be parsed. setMetadata depends on this when it compares old and new values.
 */
export function readMetadata({ m, mem }: PdfEngine, docPtr: number): DocMetadata {
  const text = (name: keyof DocMetadata) => {
    const key = KEYS[name]
    if (!m.EPDF_HasMetaText(docPtr, key)) return null
    return mem.readUtf16((ptr, size) => m.FPDF_GetMetaText(docPtr, key, ptr, size))
  }
  const date = (name: keyof DocMetadata) => parsePdfDate(text(name) ?? '') ?? null
  return {
    title: text('title'),
    author: text('author'),
    subject: text('subject'),
    keywords: text('keywords'),
    producer: text('producer'),
    creator: text('creator'),
    creationDate: date('creationDate'),
    modificationDate: date('modificationDate')
  }
}

/** What is missing stays as it is; null removes an entry. */
export function setMetadata(doc: OpenDocument, metadata: Partial<DocMetadata>): true {
  const before = readMetadata(doc.engine, doc.docPtr)
  // Comparing as text lets a Date match an equal Date, which `!==` on the objects would not. An
  // empty string, null and undefined all count as null, so { title: '' } for a file without a
  // title gives 'null' on both sides and is dropped.
  const changed = Object.entries(metadata).filter(
    ([name, value]) => String(value || null) !== String(before[name as keyof DocMetadata])
  )
  if (!changed.length) return true
  // Must run before the edit, since changeDict is handed the trailer's Info and needs an object
  // there to change. It may reload the document; `before` holds plain values, so it outlasts that.
  ensureInfo(doc)
  const write = (file: EditedFile) => {
    changeDict(file, file.trailer.get('Info'), [], info => {
      for (const [name, value] of changed) {
        const key = KEYS[name as keyof DocMetadata]
        // An empty value removes the entry instead of storing an empty string.
        if (!value) info.delete(key)
        else info.set(key, value instanceof Date ? `(${pdfDate(value)})` : textString(value))
      }
    })
    // The XMP gets the same changed entries and no others, so that the two places are updated in
    // one edit.
    writeXmp(file, Object.fromEntries(changed))
  }
  editDocument(doc, write, true)
  return true
}

/** For a file whose document information isn't an object of its own. */
export function ensureInfo(doc: OpenDocument): void {
  const file = openSaved(doc.version(), doc.password)
  const info = file.trailer.get('Info')
  // Going on from here means that Info is missing, written directly in the trailer, or a reference
  // that leads to no dictionary.
  if (info instanceof Ref && file.resolve(info) instanceof Map) return
  // Object numbers run from 0 to size - 1, so the size itself is the first free one: with a size
  // of 12 the dictionary becomes object 12. What a direct dictionary held moves along with it.
  const objects = new Map([[file.size, { value: file.dict(info) }]])
  doc.reload(file.updatedWith(objects, new Map([['Info', new Ref(file.size)]])), true)
}
