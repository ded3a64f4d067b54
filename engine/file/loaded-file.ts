// The file that PDFium has loaded for a document, and the way from PDFium's working copy back to a file
// that differs from it only in what was changed.

import type { PdfEngine } from '../pdf-engine'
import { withTempDoc } from '../temp-doc'
import { repairedFile } from './file-repair'
import { FileVersion } from './file-version'
import { FULL, NO_SECURITY } from './file-writer'
import { fullSaveInParts } from './full-save'
import { withDifferences } from './object-diff'
import { oddObjects } from './odd-objects'
import type { PageFacts } from './page-facts'
import { readBack } from './read-back'
import { openSaved, SavedFile } from './saved-file'

const OBJECTS_AT_A_TIME = 200

export class LoadedFile {
  /** The object numbers of the annotations that changes have touched; 0 for any direct one. */
  readonly touched = new Set<number>()
  /** The numbers of annotations whose /NM an earlier one on their page has too. */
  readonly namesakes = new Set<number>()
  /** The blend modes of the annotations drawn since the file was loaded, by their object numbers. */
  readonly blendModes = new Map<number, number>()
  /** False for as long as the document has only been read. */
  mayBeChanged = false
  private objectCount?: number
  private repaired?: FileVersion | null
  /** The parser of `checkNext`, which frees what it has read, and the first object that is still unread. */
  private check?: { file: SavedFile; next: number }

  constructor(
    private readonly engine: PdfEngine,
    readonly file: FileVersion,
    public docPtr: number,
    private readonly password: string,
    /** The program wrote it, or has repaired it. */
    isSound: boolean
  ) {
    if (isSound) this.repaired = null
  }

  /** Reads some of the objects ahead of `repair`. False when there is nothing left to read. */
  checkNext(): boolean {
    if (this.repaired !== undefined) return false
    this.check ??= { file: new SavedFile(this.file, this.password), next: 1 }
    const { file, next } = this.check
    const end = Math.min(next + OBJECTS_AT_A_TIME, file.size)
    // A repair waits until it is needed.
    if (oddObjects(file, next, end).length) return false
    this.check.next = end
    if (end < file.size) return true
    this.repaired = null
    this.check = undefined
    return false
  }

  /**
   * The file to go on with when objects of this one are damaged; null for a sound one. All are read to find
   * out, so it is asked for at the first change, and where the file's objects are taken over.
   */
  get repair(): FileVersion | null {
    if (this.repaired === undefined) {
      const { file, next } = this.check ?? { file: openSaved(this.file, this.password), next: 1 }
      const isSound = oddObjects(file, next).length === 0
      this.check = undefined
      const result = isSound ? null : repairedFile(this.engine, this.file, this.password)
      this.repaired = result === this.file ? null : result
    }
    return this.repaired
  }

  read<T>(use: (file: SavedFile) => T): T {
    try {
      return use(openSaved(this.repaired ?? this.file, this.password))
    } catch (error) {
      // Whether it is damaged may not have been asked yet.
      if (this.repaired !== undefined || !this.repair) throw error
      return use(openSaved(this.repair, this.password))
    }
  }

  /** Whether the file has an object of this number, rather than PDFium having made it. */
  isStored(num: number): boolean {
    this.objectCount ??= this.read(file => file.size)
    return num > 0 && num < this.objectCount
  }

  /** Whether PDFium has only read this file since it was loaded. */
  isJust(file: FileVersion): boolean {
    return !this.mayBeChanged && this.file === file
  }

  /** The document as a file: this one, with the changes made through PDFium appended. */
  withChanges(): FileVersion {
    const { engine, file, docPtr, password } = this
    if (!this.mayBeChanged) return this.repair ?? file
    const now = openSaved(file.append(engine.writeUpdate(docPtr, file)), password)
    const numbers = now.numbersFrom(file.length)
    return withDifferences(openSaved(file, password), now, numbers, num => this.touched.has(num))
  }
}

/**
 * A file without what is deleted or superseded, read back. It is to have these pages, or those that it had
 * before.
 */
export const compacted = (...args: Parameters<typeof compactedInParts>): Uint8Array<ArrayBuffer> =>
  compactedInParts(...args).whole()

/** The same without copying what is large: that stays in the memory of the old file. */
export function compactedInParts(
  engine: PdfEngine,
  file: Uint8Array | FileVersion,
  password: string,
  decrypt = false,
  pages?: PageFacts
): FileVersion {
  const flags = decrypt ? NO_SECURITY : FULL
  return readBack(engine, password, { pages, file }, [
    () => fullSaveInParts(openSaved(file, password), { decrypt }),
    () => FileVersion.of(withTempDoc(engine, file, password, ptr => engine.write(ptr, flags)))
  ])
}
