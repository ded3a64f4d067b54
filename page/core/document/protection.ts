// How a document's file is protected: who can open it, and whether its signatures stay valid. A `Protection`
// never changes: what happens to a document gives it another one, and undo brings the earlier one back.
import type { DocInfo } from '../../../engine/types'
import type { Engine } from './engine-client'

/** The envelope of a file encrypted for certificates. */
export interface CertLock {
  readonly seed: Uint8Array
  readonly envelopes: Uint8Array[]
  readonly perms: number
  /** It was made here: whoever protects a document stays its owner for as long as it is open. */
  readonly isOwn?: boolean
  /** The encrypted file that the document was opened from, if that is signed: changes are appended to it. */
  readonly signedFile?: Uint8Array
}

/** What opens a file: its password, "" for none, or the lock that one of its envelopes has given. */
export type FileKey = string | CertLock

/** How the next save protects the file. It has a password or a lock, never both. */
export type Protection = (
  | { readonly password: string; readonly lock?: undefined }
  | { readonly password: ''; readonly lock: CertLock }
) & {
  /** Saves are appended to the file, so that its signatures stay valid. */
  readonly incremental: boolean
  /** Higher with all that was removed: a file with a lower number still tells some of it. */
  readonly removals: number
  /** The same for its passwords and locks. 0 while everybody can open it and do anything with it. */
  readonly locks: number
}

/** The document's file as it was opened or last saved. */
export interface SavedFile {
  /** As the engine reads it, without its lock; null when it isn't kept. */
  readonly bytes: Uint8Array | null
  /** The `signedFile` of its lock is the file as it lies on the disk. */
  readonly protection: Protection
}

const NONE: Protection = { password: '', incremental: false, removals: 0, locks: 0 }

/** Whether a file with this protection keeps to itself what one with the `other` tells. */
export const hidesMore = (protection: Protection, other: Protection): boolean =>
  protection.removals > other.removals || protection.locks > other.locks

const opensWith = (key: FileKey) =>
  typeof key === 'string' ? { password: key } : ({ password: '', lock: key } as const)

export const keyOf = ({ lock, password }: Protection): FileKey => lock ?? password

export abstract class DocProtection {
  abstract readonly id: string
  abstract readonly engine: Engine
  abstract readonly info: DocInfo | null
  /** There are changes that aren't saved. */
  abstract dirty: boolean
  abstract refreshInfo(): Promise<void>
  #protection = NONE
  #saved: SavedFile = { bytes: null, protection: NONE }
  /** Undo doesn't lower them: what is removed or locked next is something else. */
  #removals = 0
  #locks = 0
  #canLoseSignatures = false

  get protection(): Protection {
    return this.#protection
  }
  get saved(): SavedFile {
    return this.#saved
  }
  /** The file on the disk, and what the program keeps of it, tell what was removed or locked away since. */
  get hasSecretsOnDisk(): boolean {
    return hidesMore(this.#protection, this.#saved.protection)
  }
  /** The user has agreed to give up the signatures that the file has. */
  get canLoseSignatures(): boolean {
    return this.#canLoseSignatures
  }
  agreeToLoseSignatures(): void {
    this.#canLoseSignatures = true
  }

  // What happens within a change, which undo takes back

  /** Replaces whatever password the document has. Reopened, it must not hold its own author to the limits. */
  async encrypt(user: string, owner: string, permissions: number): Promise<void> {
    await this.engine.call('encrypt', this.id, user, owner, permissions)
    const { removals } = this.#protection
    this.#protection = { password: owner, incremental: false, removals, locks: ++this.#locks }
  }

  async decrypt(): Promise<void> {
    await this.engine.call('decrypt', this.id)
    const { removals } = this.#protection
    // An incremental update would stay encrypted like the rest of the file.
    this.#protection = { password: '', incremental: false, removals, locks: 0 }
  }

  /** The next save writes the file whole: an incremental update would keep all that was removed. */
  giveUpSignatures(): void {
    this.#protection = { ...this.#protection, incremental: false }
  }

  /** The same when nobody shall find it any more, nor in what the program itself keeps of the file. */
  contentRemoved(): void {
    this.giveUpSignatures()
    this.#protection = { ...this.#protection, removals: ++this.#removals }
  }

  /** Changes for whom the file is encrypted. Without a lock, it won't be. */
  protected setLock(lock: CertLock | undefined): void {
    const { incremental, removals } = this.#protection
    this.#protection = {
      ...opensWith(lock ?? ''),
      incremental,
      removals,
      locks: lock ? ++this.#locks : 0
    }
  }

  protected restoreProtection(protection: Protection): void {
    this.#protection = protection
  }

  // What happens to the file

  /** False when this isn't the owner's password. */
  async unlockOwner(password: string): Promise<boolean> {
    if (!(await this.engine.call('unlockOwner', this.id, password))) return false
    const { incremental, removals, locks } = this.#protection
    this.#protection = { password, incremental, removals, locks }
    await this.refreshInfo()
    return true
  }

  /** The document goes on as a file that this key opens. */
  protected opened(key: FileKey, { signatureCount, encrypted }: DocInfo): void {
    const isSigned = signatureCount > 0
    const isLocked = encrypted || typeof key !== 'string'
    if (isLocked) this.#locks ||= 1
    const own = typeof key === 'string' || isSigned ? key : { ...key, signedFile: undefined }
    this.#protection = {
      ...opensWith(own),
      incremental: isSigned,
      removals: this.#removals,
      locks: isLocked ? this.#locks : 0
    }
    this.#canLoseSignatures = false
  }

  /** `file` is what lies on the disk: these bytes, encrypted if there is a lock. */
  savedAs(bytes: Uint8Array | null, protection = this.#protection, file?: Uint8Array): void {
    const { lock } = protection
    const signedFile = this.info?.signatureCount ? file : undefined
    this.#saved = {
      bytes,
      protection: lock && file ? { ...protection, lock: { ...lock, signedFile } } : protection
    }
  }

  /** It was opened from a copy with changes that its own file lacks. With `hasSecrets`, that tells more. */
  wentAheadOf(saved: SavedFile, hasSecrets = false): void {
    this.dirty = true
    const { removals, locks } = saved.protection
    this.#protection = {
      ...this.#protection,
      removals: hasSecrets ? ++this.#removals : removals,
      locks: Math.min(this.#protection.locks, locks)
    }
    this.#saved = saved
  }
}
