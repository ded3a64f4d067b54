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
  if (!doc.certLock) return bytes
  const appends =
    !isRewritten && doc.incremental && (await doc.engine.call('keptSignatures', doc.id)) > 0
  return lockForCerts(bytes, doc.certLock, appends)
}

/** Changes of a file that is signed and only for some people are appended to it as it was. */
export function keepSignedFile(doc: Doc, file: Uint8Array): void {
  if (!doc.certLock || !doc.incremental) return
  doc.sealedBytes = file.slice()
  doc.certLock = { ...doc.certLock, signedFile: doc.sealedBytes }
}
