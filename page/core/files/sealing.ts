// Files that are encrypted for the certificates of some people: the engine has them in the clear, the disk
// never does.
import type { Doc } from '../document/doc'
import { lockForCerts } from './hooks'

/** The document's bytes as they may go to the disk: a file that only some people may read stays so. */
export async function sealed(
  doc: Doc,
  bytes: Uint8Array,
  isRewritten = false
): Promise<Uint8Array> {
  const { lock, incremental } = doc.protection
  if (!lock) return bytes
  const appends =
    !isRewritten && incremental && (await doc.engine.call('keptSignatures', doc.id)) > 0
  return lockForCerts(bytes, lock, appends)
}
