// The file that PDFium has loaded for a document, and the way from PDFium's working copy back to a file
// that differs from it only in what was changed.
import type { EngineHost } from '../host'
import { withTempDoc } from '../temp-doc'
import { FULL, INCREMENTAL, NO_SECURITY } from './file-writer'
import { fullSave } from './full-save'
import { withDifferences } from './object-diff'
import { encodeName, type PdfDict, Ref, textString } from './pdf-syntax'
import { isReadable, SavedFile } from './saved-file'

export class LoadedFile {
  /** The object numbers of the annotations that changes have touched; 0 for any direct one. */
  readonly touched = new Set<number>()
  /** The numbers of annotations whose /NM an earlier one on their page has too. */
  readonly namesakes = new Set<number>()
  /** False for as long as the document has only been read. */
  mayBeChanged = false
  /** PDFium's rewrite of a damaged file; null for a sound one. */
  private rebuilt?: Uint8Array<ArrayBuffer> | null
  private objectCount?: number

  constructor(
    private readonly host: EngineHost,
    private readonly filePtr: number,
    private readonly size: number,
    readonly docPtr: number,
    private readonly password: string
  ) {}

  /** Valid only until the next call of PDFium, which may move the heap. */
  view(): Uint8Array {
    return this.host.m.pdfium.HEAPU8.subarray(this.filePtr, this.filePtr + this.size)
  }

  bytes(): Uint8Array<ArrayBuffer> {
    return this.view().slice()
  }

  /** Whether the cross-reference sections are wrong, so that nothing can be appended to the file. */
  get isDamaged(): boolean {
    if (this.rebuilt === undefined) this.rebuilt = this.isSound() ? null : this.rebuild()
    return this.rebuilt !== null
  }

  /** Whether these bytes are no more than the repair of this file. */
  isRebuilt(bytes: Uint8Array): boolean {
    return bytes === this.rebuilt
  }

  private isSound(): boolean {
    const isValid = this.host.m.FPDF_DocumentHasValidCrossReferenceTable(this.docPtr)
    return isValid && isReadable(this.view())
  }

  /** From a copy of its own: the open document has been displayed. */
  private rebuild(): Uint8Array<ArrayBuffer> {
    return withTempDoc(this.host, this.bytes(), this.password, docPtr => this.rewrite(docPtr))
  }

  /** After rebuilding a cross-reference table, PDFium leaves out the document information dictionary. */
  private rewrite(docPtr: number): Uint8Array<ArrayBuffer> {
    const bytes = this.host.write(docPtr)
    const file = new SavedFile(bytes, this.password)
    const ref = file.trailer.get('Info')
    if (!(ref instanceof Ref) || file.has(ref.num)) return bytes
    const value = infoEntries(this.host, docPtr)
    return value.size ? file.with(new Map([[ref.num, { value }]])) : bytes
  }

  /** Reads the file's objects without copying it. `use` must neither call PDFium nor keep the file. */
  read<T>(use: (file: SavedFile) => T): T {
    return use(new SavedFile(this.isDamaged ? this.rebuilt! : this.view(), this.password))
  }

  /** Whether the file has an object of this number, rather than PDFium having made it. */
  isStored(num: number): boolean {
    this.objectCount ??= this.read(file => file.size)
    return num > 0 && num < this.objectCount
  }

  /** The document as a sound file: this one, with the changes made through PDFium appended. */
  withChanges(): Uint8Array<ArrayBuffer> {
    const { host, docPtr, password, isDamaged } = this
    if (!this.mayBeChanged) return this.rebuilt ?? this.bytes()
    const written = isDamaged ? this.rewrite(docPtr) : host.write(docPtr, INCREMENTAL)
    const base = new SavedFile(this.rebuilt ?? written.subarray(0, this.size), password)
    const now = new SavedFile(written, password)
    const numbers = now.numbersFrom(isDamaged ? 0 : this.size)
    const result = withDifferences(base, now, numbers, num => this.touched.has(num))
    return result === base.bytes
      ? (this.rebuilt ?? result.slice())
      : (result as Uint8Array<ArrayBuffer>)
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
  bytes: Uint8Array,
  password: string,
  decrypt = false
): Uint8Array<ArrayBuffer> {
  try {
    return fullSave(new SavedFile(bytes, password), { decrypt })
  } catch {
    return withTempDoc(host, bytes, password, ptr => host.write(ptr, decrypt ? NO_SECURITY : FULL))
  }
}
