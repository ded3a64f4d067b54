// The PDF engine layer over PDFium, with its faults corrected. The library keeps many of its methods
// to itself; `LayerInside` lists those that this program calls or replaces.
import { PdfiumNative } from '@embedpdf/engines/pdfium'
import type { PdfDocumentObject, PdfErrorReason, PdfPageObject, Task } from '@embedpdf/models'
import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import type { EngineRect, PageBox, Point } from './types'

/** A loaded page, from the layer's page cache. */
export interface PageContext {
  readonly docPtr: number
  readonly pageIdx: number
  readonly pagePtr: number
  /** Set once the text page has been made; whoever closes it early must clear it. */
  textPagePtr?: number
  getTextPage(): number
  /** Runs `use` with a form-fill environment of the document that knows this page. */
  withFormHandle<T>(use: (form: number) => T): T
  /** Gives back what `acquirePage` took. */
  release(): void
  disposeImmediate(): void
}

/** An open document in the layer: its PDFium handle and its loaded pages. */
export interface DocContext {
  readonly filePtr: number
  readonly docPtr: number
  readonly pageCache: { forceReleaseAll(): void }
  acquirePage(page: number): PageContext
  borrowPage<T>(page: number, use: (page: PageContext) => T): T
}

interface LayerInside {
  cache: {
    setDocument(id: string, filePtr: number, docPtr: number): void
    getContext(id: string): DocContext | undefined
    closeDocument(id: string): boolean
  }
  /** Counts what file copies and pictures take, and refuses what would go past 2 GiB. */
  memoryManager: { malloc(size: number): number; free(ptr: number): void }
  convertPagePointToDevicePoint(doc: PdfDocumentObject, page: PdfPageObject, point: Point): Point
  convertPageRectToDeviceRect(doc: PdfDocumentObject, page: PdfPageObject, box: PageBox): EngineRect
}

export type EngineLayer = Pick<PdfiumNative, keyof PdfiumNative> & LayerInside

export type FontLoader = (name: string) => Uint8Array | null

const noto = (family: string, italics: boolean) => [
  { url: `${family}-Regular.ttf`, weight: 400 },
  { url: `${family}-Bold.ttf`, weight: 700 },
  ...(italics
    ? [
        { url: `${family}-Italic.ttf`, weight: 400, italic: true },
        { url: `${family}-BoldItalic.ttf`, weight: 700, italic: true }
      ]
    : [])
]

/** Font files by PDFium's character sets, for text whose font isn't in the document. */
const FALLBACK_FONTS = {
  204: noto('NotoSans', true), // Cyrillic
  161: noto('NotoSans', true), // Greek
  163: noto('NotoSans', true), // Vietnamese
  178: noto('NotoNaskhArabic', false),
  177: noto('NotoSansHebrew', false),
  128: 'cjk/NotoSansJP-Regular.otf',
  129: 'cjk/NotoSansKR-Regular.otf',
  134: 'cjk/NotoSansSC-Regular.otf',
  136: 'cjk/NotoSansTC-Regular.otf'
}

export function createLayer(m: WrappedPdfiumModule, fontLoader?: FontLoader): EngineLayer {
  const native = new PdfiumNative(m, {
    fontFallback: fontLoader ? { fonts: FALLBACK_FONTS, fontLoader } : null
  })
  const layer = native as unknown as EngineLayer
  // The library converts the top-left corner only, which is another corner on a rotated page.
  layer.convertPageRectToDeviceRect = (doc, page, box) => {
    const a = layer.convertPagePointToDevicePoint(doc, page, { x: box.left, y: box.top })
    const b = layer.convertPagePointToDevicePoint(doc, page, { x: box.right, y: box.bottom })
    return {
      origin: { x: Math.min(a.x, b.x), y: Math.min(a.y, b.y) },
      size: { width: Math.abs(a.x - b.x), height: Math.abs(a.y - b.y) }
    }
  }
  return layer
}

/** A failure with the code that its caller acts on. */
export function codedError(message: string, code: string | number): Error {
  return Object.assign(new Error(message), { code })
}

/**
 * The result of a layer's task. The layer works at once, so its tasks are settled when it returns
 * them; not waiting keeps an operation in one piece.
 */
export function settled<T>(task: Task<T, PdfErrorReason>): T {
  const state = task.state
  if (state.stage === 1) return state.result
  if (state.stage === 0) throw new Error('The PDF engine did not finish its work.')
  throw codedError(`Task rejected: ${JSON.stringify(state.reason)}`, state.reason.code)
}
