// FPDF_FILEACCESS: PDFium reads a file where this program has it, so that no copy fills the engine's memory.
import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import type { FileVersion } from './file-version'

/** The bytes of an FPDF_FILEACCESS: the file's length, the function that reads it, and its first argument. */
const STRUCT_BYTES = 12

export interface OpenFile {
  file: FileVersion
  password: string
  /** How many bytes PDFium has read. It keeps a copy of every stream until the document is closed. */
  bytesRead: number
}

export class FileReader {
  private readonly struct: number
  private readonly readBlock: number
  /** By the numbers that PDFium names them by. */
  private readonly files = new Map<number, OpenFile>()
  private readonly numbers = new Map<number, number>()
  private last = 0
  /** How much of the file is copied, while PDFium begins an incremental update with a copy of it. */
  private copied = Number.NaN

  constructor(private readonly m: WrappedPdfiumModule) {
    const { pdfium } = m
    this.struct = pdfium.wasmExports.malloc(STRUCT_BYTES)
    this.readBlock = pdfium.addFunction(
      (number: number, from: number, to: number, size: number) => {
        // Whoever takes the update has this part of the file.
        if (from >>> 0 === this.copied) this.copied += size
        else {
          const open = this.files.get(number)!
          open.bytesRead += size
          try {
            pdfium.HEAPU8.set(open.file.subarray(from >>> 0, (from >>> 0) + size), to)
          } catch {
            // A failure can't pass through PDFium. The rest of the file won't arrive either, and says why.
            return 0
          }
        }
        return 1
      },
      'iiiii'
    )
    const { FPDF_CloseDocument: close } = m
    const corrected: Partial<WrappedPdfiumModule> = {
      FPDF_CloseDocument: docPtr => {
        this.files.delete(this.numbers.get(docPtr)!)
        this.numbers.delete(docPtr)
        return close(docPtr)
      }
    }
    Object.assign(m, corrected)
  }

  /** The document's address; 0 when PDFium can't open it. */
  open(file: FileVersion, password: string): number {
    // PDFium counts its bytes in 32 bits.
    if (file.length >= 2 ** 32) throw new Error('This file is larger than 4 GB.')
    const number = ++this.last
    this.files.set(number, { file, password, bytesRead: 0 })
    // PDFium keeps a copy of the record.
    this.m.pdfium.HEAPU32.set([file.length, this.readBlock, number], this.struct >> 2)
    const docPtr = this.m.FPDF_LoadCustomDocument(this.struct, password)
    if (docPtr) this.numbers.set(docPtr, number)
    else this.files.delete(number)
    return docPtr
  }

  /** What a document was opened from; nothing for a new one. */
  sourceOf(docPtr: number): OpenFile | undefined {
    return this.files.get(this.numbers.get(docPtr)!)
  }

  /** While `write` saves an incremental update, PDFium gets no copy of the file that it begins with. */
  withoutCopying<T>(write: () => T): T {
    this.copied = 0
    try {
      return write()
    } finally {
      this.copied = Number.NaN
    }
  }
}
