// Digital signatures as the file has them. Whether they are valid is found out elsewhere.
import type { EngineHost } from '../host'
import type { SignatureInfo } from '../types'

export function signatures(host: EngineHost, id: string): SignatureInfo[] {
  // A copy, because the buffers of an answer move to the page.
  return structuredClone(host.signatureFields(id).signatures)
}
