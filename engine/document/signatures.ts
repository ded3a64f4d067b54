// Digital signatures as the file has them. Whether they are valid is found out elsewhere.
import type { OpenDocument } from '../open-document'
import type { SignatureInfo } from '../types'

export function signatures(doc: OpenDocument): SignatureInfo[] {
  // A copy, because the buffers of an answer move to the page.
  return structuredClone(doc.signatureFields().signatures)
}
