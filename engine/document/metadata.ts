// The document information dictionary: title, author, dates and the like.

import { Ref } from '../file/pdf-syntax'
import { openSaved } from '../file/saved-file'
import { settled } from '../layer'
import type { OpenDocument } from '../open-document'
import type { DocMetadata } from '../types'
import { updateXmp } from './xmp'

/** What is missing stays as it is; null removes an entry. */
export function setMetadata(doc: OpenDocument, metadata: Partial<DocMetadata>): true {
  ensureInfo(doc)
  const { record, engine } = doc.forChange()
  const before: Record<string, unknown> = { ...settled(engine.layer.getMetadata(record)) }
  settled(engine.layer.setMetadata(record, metadata))
  const changed = Object.entries(metadata).filter(
    ([key, value]) => String(value ?? '') !== String(before[key] ?? '')
  )
  if (changed.length) updateXmp(doc, Object.fromEntries(changed))
  return true
}

/** PDFium makes an information dictionary where there is none, but leaves it out of the trailer. */
export function ensureInfo(doc: OpenDocument): void {
  const file = openSaved(doc.version(), doc.password)
  const info = file.trailer.get('Info')
  if (info instanceof Ref && file.resolve(info) instanceof Map) return
  const objects = new Map([[file.size, { value: file.dict(info) }]])
  doc.reload(file.updatedWith(objects, new Map([['Info', new Ref(file.size)]])), true)
}
