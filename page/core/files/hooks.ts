// What opening and saving need of the floors above. The window fills it in before any file opens.
import type { CertLock, Doc } from '../document/doc'

export interface FileHooks {
  /** Turns other kinds of files into PDFs; the last one opened, or null after saying why not. */
  createFromFiles(paths: string[]): Promise<Doc | null>
  isCertLocked(bytes: Uint8Array): boolean
  /**
   * The plain PDF, and its lock if it really has one; null when it can't be opened, after telling the user
   * why. A file under the `known` lock opens without a question.
   */
  openForMe(
    bytes: Uint8Array,
    name: string,
    known?: CertLock
  ): Promise<{ bytes: Uint8Array; lock?: CertLock } | null>
  lockForCerts(bytes: Uint8Array, lock: CertLock): Promise<Uint8Array>
  /** Asks for the first page's picture before the document's view exists. */
  drawEarly(doc: Doc): unknown
}

export const fileHooks = {} as FileHooks

/** Called for each document that has opened, before it shows: the place for its messages. */
export const openHooks: ((doc: Doc) => void)[] = []
