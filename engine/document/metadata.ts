// The document information dictionary: title, author, dates and the like.

import type { EngineHost } from '../host'
import { settled } from '../layer'
import type { DocMetadata } from '../types'
import { updateXmp } from './xmp'

/** What is missing stays as it is; null removes an entry. */
export function setMetadata(host: EngineHost, id: string, metadata: Partial<DocMetadata>): true {
  const doc = host.doc(id)
  const before: Record<string, unknown> = { ...settled(host.e.getMetadata(doc)) }
  settled(host.e.setMetadata(doc, metadata))
  const changed = Object.entries(metadata).filter(
    ([key, value]) => String(value ?? '') !== String(before[key] ?? '')
  )
  if (changed.length) updateXmp(host, id, Object.fromEntries(changed))
  return true
}
