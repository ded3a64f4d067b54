// The file that PDFium has loaded for a document, and the way from PDFium's working copy back to a file
// that differs from it only in what was changed.
import type { EngineHost } from '../host'
import { withTempDoc } from '../temp-doc'
import { FileVersion } from './file-version'
import { FULL, NO_SECURITY } from './file-writer'
import { fullSave } from './full-save'
import { withDifferences } from './object-diff'
import { encodeName, type PdfDict, Ref, textString } from './pdf-syntax'
import { isReadable, openSaved, type SavedFile } from './saved-file'

export class LoadedFile {
  /** The object numbers of the annotations that changes have touched; 0 for any direct one. */
  readonly touched = new Set<number>()
  /** The numbers of annotations whose /NM an earlier one on their page has too. */
  readonly namesakes = new Set<number>()
  /** The blend modes of the annotations drawn since the file was loaded, by their object numbers. */
  readonly blendModes = new Map<number, number>()
  /** False for as long as the document has only been read. */
  mayBeChanged = false
  /** PDFium's rewrite of a damaged file; null for a sound one. */
  private rebuilt?: FileVersion | null
  private objectCount?: number

  constructor(
    private readonly host: EngineHost,
    readonly file: FileVersion,
    readonly docPtr: number,
    private readonly password: string
  ) {}

  /** Whether the cross-reference sections are wrong, so that nothing can be appended to the file. */
  get isDamaged(): boolean {
    if (this.rebuilt === undefined) this.rebuilt = this.isSound() ? null : this.rebuild()
    return this.rebuilt !== null
  }

  /** Whether this is no more than the repair of this file. */
  isRebuilt(file: FileVersion): boolean {
    return file === this.rebuilt
  }

  private isSound(): boolean {
    const isValid = this.host.m.FPDF_DocumentHasValidCrossReferenceTable(this.docPtr)
    return isValid && isReadable(this.file, this.password)
  }

  private get sound(): FileVersion {
    return this.isDamaged ? this.rebuilt! : this.file
  }

  /** From a copy of its own: the open document has been displayed. */
  private rebuild(): FileVersion {
    return withTempDoc(this.host, this.file, this.password, docPtr => this.rewrite(docPtr))
  }

  /** After rebuilding a cross-reference table, PDFium leaves out the document information dictionary. */
  private rewrite(docPtr: number): FileVersion {
    const file = openSaved(FileVersion.of(this.host.write(docPtr)), this.password)
    const ref = file.trailer.get('Info')
    if (!(ref instanceof Ref) || file.has(ref.num)) return file.bytes
    const value = infoEntries(this.host, docPtr)
    return value.size ? file.updatedWith(new Map([[ref.num, { value }]])) : file.bytes
  }

  read<T>(use: (file: SavedFile) => T): T {
    return use(openSaved(this.sound, this.password))
  }

  /** Whether the file has an object of this number, rather than PDFium having made it. */
  isStored(num: number): boolean {
    this.objectCount ??= this.read(file => file.size)
    return num > 0 && num < this.objectCount
  }

  /** The document as a sound file: this one, with the changes made through PDFium appended. */
  withChanges(): FileVersion {
    const { host, file, docPtr, password, isDamaged, sound } = this
    if (!this.mayBeChanged) return sound
    const written = isDamaged ? this.rewrite(docPtr) : file.append(host.writeUpdate(docPtr, file))
    const now = openSaved(written, password)
    const numbers = now.numbersFrom(isDamaged ? 0 : file.length)
    return withDifferences(openSaved(sound, password), now, numbers, num => this.touched.has(num))
  }
}

function infoEntries({ m, mem }: EngineHost, docPtr: number): PdfDict {
  const entries: PdfDict = new Map()
  for (let i = 0; i < m.EPDF_GetMetaKeyCount(docPtr, false); i++) {
    const key = mem.readUtf8((ptr, size) => m.EPDF_GetMetaKeyName(docPtr, i, false, ptr, size))
    const text = mem.readUtf16((ptr, size) => m.FPDF_GetMetaText(docPtr, key, ptr, size))
    if (text)
      entries.set(encodeName(key), key === 'Trapped' ? `/${encodeName(text)}` : textString(text))
  }
  return entries
}

/** A file without what is deleted or superseded. Objects too damaged for our parser are left to PDFium. */
export function compacted(
  host: EngineHost,
  file: Uint8Array | FileVersion,
  password: string,
  decrypt = false
): Uint8Array<ArrayBuffer> {
  try {
    return fullSave(openSaved(file, password), { decrypt })
  } catch {
    return withTempDoc(host, file, password, ptr => host.write(ptr, decrypt ? NO_SECURITY : FULL))
  }
}
