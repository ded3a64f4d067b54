// The WebAssembly heap, for calls into PDFium: scoped allocations, numbers, bytes and strings.
import type { WrappedPdfiumModule } from '@embedpdf/pdfium'

/** A PDFium call that fills a buffer with a text and answers the size in bytes that it needs or has filled. */
type TextCall = (buffer: number, size: number) => number

const SCRATCH_BYTES = 1024
const MOST_BYTES = 2 ** 31

export class EngineHeap {
  /** For small answers that are read at once: annotations have tens of thousands of entries. */
  readonly scratch: number
  readonly scratchSize = SCRATCH_BYTES
  /** Views of the heap, for characters that are read one by one. They have no length any more once it has grown. */
  private floats: Float32Array = new Float32Array()
  private doubles: Float64Array = new Float64Array()

  constructor(private readonly m: WrappedPdfiumModule) {
    this.scratch = this.alloc(SCRATCH_BYTES)
  }

  /** At least one byte, so that the address is never null. */
  alloc(size: number): number {
    // Of a larger number, malloc would see the lower 32 bits alone.
    const ptr = size < MOST_BYTES && this.m.pdfium.wasmExports.malloc(Math.max(1, size))
    if (!ptr) throw new Error('The PDF engine has no memory left for this.')
    return ptr
  }

  free(ptr: number): void {
    if (ptr) this.m.pdfium.wasmExports.free(ptr)
  }

  /** Runs `use` with a block that is freed afterwards, also when `use` fails. */
  with<T>(size: number, use: (ptr: number) => T): T {
    const ptr = this.alloc(size)
    try {
      return use(ptr)
    } finally {
      this.free(ptr)
    }
  }

  f32(ptr: number, index = 0): number {
    if (!this.floats.length) this.floats = this.m.pdfium.HEAPF32
    return this.floats[(ptr >> 2) + index]
  }

  f64(ptr: number, index = 0): number {
    if (!this.doubles.length) this.doubles = this.m.pdfium.HEAPF64
    return this.doubles[(ptr >> 3) + index]
  }

  i32(ptr: number, index = 0): number {
    return this.m.pdfium.HEAP32[(ptr >> 2) + index]
  }

  u32(ptr: number, index = 0): number {
    return this.m.pdfium.HEAPU32[(ptr >> 2) + index]
  }

  setF32(ptr: number, values: ArrayLike<number>): void {
    this.m.pdfium.HEAPF32.set(values, ptr >> 2)
  }

  /** Runs `use` with the address of these 32-bit floats. */
  withF32<T>(values: ArrayLike<number>, use: (ptr: number) => T): T {
    return this.with(values.length * 4, ptr => {
      this.setF32(ptr, values)
      return use(ptr)
    })
  }

  /** Runs `use` with the address of these 32-bit integers. */
  withI32<T>(values: ArrayLike<number>, use: (ptr: number) => T): T {
    return this.with(values.length * 4, ptr => {
      this.m.pdfium.HEAP32.set(values, ptr >> 2)
      return use(ptr)
    })
  }

  /** A copy of the bytes, in a buffer of its own. */
  read(ptr: number, length: number): Uint8Array<ArrayBuffer> {
    return this.m.pdfium.HEAPU8.slice(ptr, ptr + length)
  }

  write(ptr: number, bytes: Uint8Array): void {
    this.m.pdfium.HEAPU8.set(bytes, ptr)
  }

  /** Runs `use` with the address of a copy of these bytes. */
  withBytes<T>(bytes: Uint8Array, use: (ptr: number) => T): T {
    return this.with(bytes.length, ptr => {
      this.write(ptr, bytes)
      return use(ptr)
    })
  }

  /** Runs `use` with the address of the text as UTF-16, null-terminated. */
  withUtf16<T>(text: string, use: (ptr: number) => T): T {
    const size = (text.length + 1) * 2
    return this.with(size, ptr => {
      this.m.pdfium.stringToUTF16(text, ptr, size)
      return use(ptr)
    })
  }

  readUtf16(call: TextCall): string {
    return this.readText(call, (ptr, size) => (size > 2 ? this.m.pdfium.UTF16ToString(ptr) : ''))
  }

  readUtf8(call: TextCall): string {
    return this.readText(call, (ptr, size) => this.m.pdfium.UTF8ToString(ptr, size))
  }

  private readText(call: TextCall, decode: (ptr: number, size: number) => string): string {
    const size = call(this.scratch, SCRATCH_BYTES)
    if (size < SCRATCH_BYTES) return decode(this.scratch, size)
    // It may have been cut off.
    const whole = call(0, 0)
    return this.with(whole, ptr => {
      call(ptr, whole)
      return decode(ptr, whole)
    })
  }
}
