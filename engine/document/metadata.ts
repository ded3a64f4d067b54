// The document information dictionary: title, author, dates and the like.

import { Ref } from '../file/pdf-syntax'
import { openSaved } from '../file/saved-file'
import type { EngineHost } from '../host'
import { settled } from '../layer'
import type { DocMetadata } from '../types'
import { updateXmp } from './xmp'

/** What is missing stays as it is; null removes an entry. */
export function setMetadata(host: EngineHost, id: string, metadata: Partial<DocMetadata>): true {
  ensureInfo(host, id)
  const doc = host.doc(id)
  const before: Record<string, unknown> = { ...settled(host.e.getMetadata(doc)) }
  settled(host.e.setMetadata(doc, metadata))
  const changed = Object.entries(metadata).filter(
    ([key, value]) => String(value ?? '') !== String(before[key] ?? '')
  )
  if (changed.length) updateXmp(host, id, Object.fromEntries(changed))
  return true
}

/** PDFium makes an information dictionary where there is none, but leaves it out of the trailer. */
export function ensureInfo(host: EngineHost, id: string): void {
  const file = openSaved(host.version(id), host.peek(id).pw)
  const info = file.trailer.get('Info')
  if (info instanceof Ref && file.resolve(info) instanceof Map) return
  const objects = new Map([[file.size, { value: file.dict(info) }]])
  host.reload(id, file.updatedWith(objects, new Map([['Info', new Ref(file.size)]])), true)
}
