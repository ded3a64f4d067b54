// HarfBuzz's two WebAssembly modules, the shaper and the subsetter. The package's own wrapper starts
// asynchronously at import; engine operations run in one piece, so the C interface is called directly.
import type { FontLoader } from '../fallback-fonts'

/** Every exported C function takes and returns numbers; pointers are offsets into the memory. */
type Exports = Record<string, (...args: number[]) => number>

const MEMORY_MODE_WRITABLE = 2
const WASM_PAGE = 65536

export class HarfBuzz {
  readonly c: Exports
  private readonly memory: WebAssembly.Memory

  constructor(wasm: Uint8Array) {
    const stop = () => {
      throw new Error('The text shaper stopped.')
    }
    const env = {
      _abort_js: stop,
      _emscripten_runtime_keepalive_clear: () => {},
      _setitimer_js: () => 0,
      emscripten_resize_heap: (size: number) => {
        this.memory.grow(Math.ceil((size - this.memory.buffer.byteLength) / WASM_PAGE))
        return 1
      }
    }
    const module = new WebAssembly.Module(wasm as Uint8Array<ArrayBuffer>)
    const imports = { env, wasi_snapshot_preview1: { proc_exit: stop } }
    const { exports } = new WebAssembly.Instance(module, imports)
    this.memory = exports.memory as WebAssembly.Memory
    this.c = exports as Exports
    const start = this.c._initialize ?? this.c.__wasm_call_ctors
    start()
  }

  /** Views of the memory; any call that allocates may detach them. */
  bytes(ptr: number, length: number): Uint8Array {
    return new Uint8Array(this.memory.buffer, ptr, length)
  }

  ints(ptr: number, count: number): Int32Array {
    return new Int32Array(this.memory.buffer, ptr, count)
  }

  /** Runs `use` with a copy of the data in HarfBuzz's memory. */
  with<T>(data: ArrayBufferView, use: (ptr: number) => T): T {
    const ptr = this.c.malloc(Math.max(4, data.byteLength))
    if (!ptr) throw new Error('The text shaper stopped.')
    try {
      this.bytes(ptr, data.byteLength).set(
        new Uint8Array(data.buffer, data.byteOffset, data.byteLength)
      )
      return use(ptr)
    } finally {
      this.c.free(ptr)
    }
  }

  /** An hb_face_t over a font file that lies at this address. */
  face(ptr: number, length: number, index: number): number {
    const blob = this.c.hb_blob_create(ptr, length, MEMORY_MODE_WRITABLE, 0, 0)
    const face = this.c.hb_face_create(blob, index)
    this.c.hb_blob_destroy(blob)
    return face
  }
}

const started = new Map<string, HarfBuzz>()

function start(file: string, load: FontLoader): HarfBuzz {
  if (!started.has(file)) {
    const wasm = load(file)
    if (!wasm) throw new Error('The text shaper is missing. Install Vellumora again.')
    started.set(file, new HarfBuzz(wasm))
  }
  return started.get(file)!
}

export const shaper = (load: FontLoader) => start('harfbuzz.wasm', load)
export const subsetter = (load: FontLoader) => start('harfbuzz-subset.wasm', load)

/** An OpenType tag as the number that HarfBuzz takes. */
export function tag(name: string): number {
  return Array.from(name).reduce((sum, char) => (sum << 8) | char.charCodeAt(0), 0)
}
