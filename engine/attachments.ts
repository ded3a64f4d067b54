// Files embedded in the document as a whole.
import type { EngineHost } from './host'
import { settled } from './layer'
import type { AttachmentInfo } from './types'

export function attachments(host: EngineHost, id: string): AttachmentInfo[] {
  return settled(host.e.getAttachments(host.doc(id)))
}
