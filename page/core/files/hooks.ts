// What opening and saving need of the floors above. The window fills it in before any file opens.
import type { Doc } from '../document/doc'
import type { CertLock, FileKey } from '../document/protection'
import { hook, signal } from '../hook'

/** Turns other kinds of files into PDFs; the last one opened, or null after saying why not. */
export const createFromFiles = hook<(paths: string[]) => Promise<Doc | null>>('createFromFiles')

export const isCertLocked = hook<(bytes: Uint8Array) => boolean>('isCertLocked')

/**
 * The plain PDF, and its lock if it really has one; null when it can't be opened, after telling the user
 * why. A file under the `known` lock opens without a question; with `asks` false, one that needs a
 * question fails.
 */
export const openForMe =
  hook<
    (
      bytes: Uint8Array,
      name: string,
      known?: FileKey,
      asks?: boolean
    ) => Promise<{ bytes: Uint8Array; lock?: CertLock } | null>
  >('openForMe')

export const lockForCerts =
  hook<(bytes: Uint8Array, lock: CertLock, incremental: boolean) => Promise<Uint8Array>>(
    'lockForCerts'
  )

/** Asks when something is missing in the document. False stops the save. */
export const beforeSave = hook<(doc: Doc) => Promise<boolean>>('beforeSave', async () => true)

/** Takes the file's text out of the indexes that searches of folders have kept. */
export const forgetFileText = hook<(path: string) => Promise<void>>('forgetFileText')

/** Asks for the first page's picture before the document's view exists. */
export const drawEarly = hook<(doc: Doc) => unknown>('drawEarly')

/** Told of each document that has opened, before it shows: the moment for its messages. */
export const docOpened = signal<[doc: Doc]>()
