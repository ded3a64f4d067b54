// FPDF_FILEWRITE: collects the bytes that FPDF_SaveAsCopy writes.
import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import type { EngineHeap } from '../heap'
import { release } from '../transfer'

/** Flags of FPDF_SaveAsCopy: incremental update, full save, full save without encryption. */
export const INCREMENTAL = 1
export const FULL = 2
export const NO_SECURITY = 3

/** How much of a file is taken from PDFium before the next buffer begins. */
const LEAST_PART = 2 ** 16
const LARGEST_PART = 2 ** 24

/** Takes a file from PDFium part by part, so that no second copy grows in the engine's memory. */
export class FileWriter {
  private readonly struct: number
  private parts: Uint8Array<ArrayBuffer>[] = []
  private size = 0
  /** How much of what comes next isn't wanted. */
  private skipped = 0
  /** Free bytes at the end of the last part. */
  private free = 0

  constructor(
    private readonly m: WrappedPdfiumModule,
    mem: EngineHeap
  ) {
    const take = m.pdfium.addFunction((_writer: number, ptr: number, size: number) => {
      if (this.skipped < size) this.take(m.pdfium.HEAPU8.subarray(ptr + this.skipped, ptr + size))
      this.skipped = Math.max(0, this.skipped - size)
      return 1
    }, 'iiii')
    this.struct = mem.alloc(8)
    m.pdfium.HEAP32.set([1, take], this.struct >> 2)
  }

  private take(block: Uint8Array): void {
    for (let from = 0; from < block.length; ) {
      if (!this.free) {
        this.free = Math.min(Math.max(this.size, LEAST_PART), LARGEST_PART)
        this.parts.push(new Uint8Array(this.free))
      }
      const part = this.parts.at(-1)!
      const piece = block.subarray(from, from + this.free)
      part.set(piece, part.length - this.free)
      this.free -= piece.length
      this.size += piece.length
      from += piece.length
    }
  }

  /** The file that a document makes, from this offset on. */
  write(docPtr: number, flags: number, from = 0): Uint8Array<ArrayBuffer> | null {
    this.skipped = from
    try {
      if (!this.m.FPDF_SaveAsCopy(docPtr, this.struct, flags)) return null
      const file = new Uint8Array(this.size)
      let at = 0
      for (const part of this.parts) {
        file.set(part.subarray(0, this.size - at), at)
        at += part.length
        release(part.buffer)
      }
      return file
    } finally {
      this.parts = []
      this.size = this.free = 0
    }
  }
}
