// What opening and saving need of the floors above. The window fills it in before any file opens.
import type { CertLock, Doc } from '../document/doc'

export interface FileHooks {
  /** Turns other kinds of files into PDFs; the last one opened, or null after saying why not. */
  createFromFiles(paths: string[]): Promise<Doc | null>
  isCertLocked(bytes: Uint8Array): boolean
  /**
   * The plain PDF, and its lock if it really has one; null when it can't be opened, after telling the user
   * why. A file under the `known` lock opens without a question; with `asks` false, one that needs a
   * question fails.
   */
  openForMe(
    bytes: Uint8Array,
    name: string,
    known?: CertLock,
    asks?: boolean
  ): Promise<{ bytes: Uint8Array; lock?: CertLock } | null>
  lockForCerts(bytes: Uint8Array, lock: CertLock, incremental: boolean): Promise<Uint8Array>
  /** Takes the file's text out of the indexes that searches of folders have kept. */
  forgetFileText(path: string): Promise<void>
  /** Asks for the first page's picture before the document's view exists. */
  drawEarly(doc: Doc): unknown
}

export const fileHooks = {} as FileHooks

/** The document's bytes as they may go to the disk: a file that only some people may read stays so. */
export async function sealed(
  doc: Doc,
  bytes: Uint8Array,
  isRewritten = false
): Promise<Uint8Array> {
  if (!doc.certLock) return bytes
  const appends =
    !isRewritten && doc.incremental && (await doc.engine.call('keptSignatures', doc.id)) > 0
  return fileHooks.lockForCerts(bytes, doc.certLock, appends)
}

/** Changes of a file that is signed and only for some people are appended to it as it was. */
export function keepSignedFile(doc: Doc, file: Uint8Array): void {
  if (!doc.certLock || !doc.incremental) return
  doc.sealedBytes = file.slice()
  doc.certLock = { ...doc.certLock, signedFile: doc.sealedBytes }
}

/** Called for each document that has opened, before it shows: the place for its messages. */
export const openHooks: ((doc: Doc) => void)[] = []
