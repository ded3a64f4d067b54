// Starts PDFium with quick calls. The library's own wrappers spend microseconds on every call, which
// is most of the time wherever a page's characters or a document's pages are read one by one.
import { init, type WrappedPdfiumModule } from '@embedpdf/pdfium'

type Wrapper = WrappedPdfiumModule['pdfium']['cwrap']
type Call = (...args: unknown[]) => number

/** What its text extraction gives for the hyphen of a word that a line's end divides. */
export const PDFIUM_HYPHEN = 2

/** All engines of a page share one compiled module, so that only the first start pays for compiling. */
export async function startPdfium(wasm: WebAssembly.Module): Promise<WrappedPdfiumModule> {
  const overrides: Parameters<typeof init>[0] & { cwrap?: Wrapper } = {
    instantiateWasm(imports, receive) {
      const instance = new WebAssembly.Instance(wasm, imports)
      receive(instance)
      return instance.exports
    },
    // The library wraps PDFium's functions right after this, with the wrapper that it finds here.
    onRuntimeInitialized() {
      overrides.cwrap = quickWrapper(overrides as unknown as WrappedPdfiumModule['pdfium'])
    }
  }
  const m = await init(overrides)
  m.PDFiumExt_Init()
  correctImages(m)
  return m
}

/** Their second argument is a key of the annotation's dictionary, and there are few different ones. */
const BY_KEY = new Set(['FPDFAnnot_GetStringValue', 'FPDFAnnot_GetLinkedAnnot', 'FPDFAnnot_HasKey'])

/** Hands numbers straight to PDFium; most calls with strings keep the library's wrapper. */
function quickWrapper(pdfium: WrappedPdfiumModule['pdfium']): Wrapper {
  const { cwrap, wasmExports } = pdfium
  const exports = wasmExports as unknown as Record<string, Call | undefined>
  const keys = new Map<string, number>()
  const keyPtr = (key: string) => {
    if (!keys.has(key)) {
      const size = 3 * key.length + 1
      keys.set(key, wasmExports.malloc(size))
      pdfium.stringToUTF8(key, keys.get(key)!, size)
    }
    return keys.get(key)
  }
  const wrap = (name: string, result: 'boolean' | 'number' | null, args: string[]) => {
    const call = exports[name]
    if (call && BY_KEY.has(name))
      return result === 'boolean'
        ? (annot: number, key: string) => call(annot, keyPtr(key)) !== 0
        : (annot: number, key: string, ...rest: number[]) => call(annot, keyPtr(key), ...rest)
    if (!call || args.includes('string')) return cwrap(name, result, args as 'number'[])
    if (result !== 'boolean') return call
    return (...numbers: unknown[]) => call(...numbers) !== 0
  }
  return wrap as unknown as Wrapper
}

/** PDFium accepts images that it can't decode; their pixel size is then zero. */
function correctImages(m: WrappedPdfiumModule): void {
  const { EPDFImageObj_SetPng: png, EPDFImageObj_SetJpeg: jpeg, pdfium } = m
  const hasSize = (image: number) => {
    const ptr = pdfium.wasmExports.malloc(8)
    m.FPDFImageObj_GetImagePixelSize(image, ptr, ptr + 4)
    const [w, h] = pdfium.HEAPU32.subarray(ptr >> 2, (ptr >> 2) + 2)
    pdfium.wasmExports.free(ptr)
    return w > 0 && h > 0
  }
  const checked =
    (set: typeof png): typeof png =>
    (pages, count, image, data, size) =>
      set(pages, count, image, data, size) && hasSize(image)
  Object.assign(m, { EPDFImageObj_SetPng: checked(png), EPDFImageObj_SetJpeg: checked(jpeg) })
}
