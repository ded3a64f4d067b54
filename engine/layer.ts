// The PDF engine layer over PDFium. The library keeps many of its methods to itself; `LayerInside` lists
// those that this program calls.
import { PdfiumNative } from '@embedpdf/engines/pdfium'
import { PdfErrorCode, type PdfErrorReason, type Task } from '@embedpdf/models'
import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import type { FormField, LinkTarget } from './types'

/** A loaded page, from the layer's page cache. */
export interface PageContext {
  readonly docPtr: number
  readonly pageIdx: number
  readonly pagePtr: number
  /** Set once the text page has been made; whoever closes it early must clear it. */
  textPagePtr?: number
  /** Set once PDFium takes objects for changed that aren't, and would regenerate the content stream. */
  isSpoilt?: boolean
  getTextPage(): number
  withAnnotation<T>(index: number, use: (annot: number) => T): T
  /** How many users have taken the page and not given it back. */
  getRefCount(): number
  /** Gives back what `acquirePage` took. */
  release(): void
  disposeImmediate(): void
}

/** An open document in the layer: its PDFium handle and its loaded pages. */
export interface DocContext {
  readonly docPtr: number
  /** The pages that are loaded: the last few, for some seconds. */
  readonly pageCache: { cache: Map<number, PageContext> }
  acquirePage(page: number): PageContext
  borrowPage<T>(page: number, use: (page: PageContext) => T): T
}

/** The layer's methods that it keeps to itself. `doc` and `page` are its own records. */
interface LayerInside {
  /** Finds the program's own fonts by their files' names. */
  loadFont: FontLoader
  cache: {
    setDocument(id: string, filePtr: number, docPtr: number): void
    getContext(id: string): DocContext | undefined
    closeDocument(id: string): boolean
  }
  /** Counts what file copies and pictures take, and refuses what would go past 2 GiB. */
  memoryManager: { malloc(size: number): number; free(ptr: number): void }
  /** Takes the action if there is one, else the destination. */
  readPdfBookmarkTarget(
    docPtr: number,
    getAction: () => number,
    getDest: () => number
  ): LinkTarget | undefined
  /** Takes the destination if there is one, else the action. */
  readPdfLinkAnnoTarget(
    docPtr: number,
    getAction: () => number,
    getDest: () => number
  ): LinkTarget | undefined
  applyLinkTarget(docPtr: number, annot: number, target: LinkTarget): boolean
  readPdfWidgetAnnoField(form: number, widget: number): FormField
  readButtonExportValue(widget: number): string | undefined
  /** A widget's /MK colours: 0 border, 1 background. */
  getMKColor(widget: number, kind: number): string | undefined
}

export type EngineLayer = Omit<Pick<PdfiumNative, keyof PdfiumNative>, keyof LayerInside> &
  LayerInside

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
  layer.loadFont = fontLoader ?? (() => null)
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
  throw rejection(state.reason)
}

/** A failure in the layer's own form, for what this program does in its place. */
export function layerError(code: keyof typeof PdfErrorCode, message: string): Error {
  return rejection({ code: PdfErrorCode[code], message })
}

function rejection(reason: PdfErrorReason): Error {
  return codedError(`Task rejected: ${JSON.stringify(reason)}`, reason.code)
}
