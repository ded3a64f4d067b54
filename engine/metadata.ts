// The document's information: title, author, dates and the like.
import type { EngineHost } from './host'
import { settled } from './layer'
import type { DocMetadata } from './types'

/** What is missing stays as it is; null removes an entry. */
export function setMetadata(host: EngineHost, id: string, metadata: Partial<DocMetadata>): true {
  settled(host.e.setMetadata(host.doc(id), metadata))
  return true
}
