// The PDF engine layer over PDFium, with its faults corrected. The library keeps many of its methods
// to itself; `LayerInside` lists those that this program calls or replaces.
import { PdfiumNative } from '@embedpdf/engines/pdfium'
import {
  type PdfDocumentObject,
  PdfErrorCode,
  type PdfErrorReason,
  type PdfPageObject,
  type Task
} from '@embedpdf/models'
import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import { correctAnnotations } from './annots/layer-annots'
import type { Annot, EngineRect, LinkTarget, PageBox, Point, StampSource } from './types'

/** A loaded page, from the layer's page cache. */
export interface PageContext {
  readonly docPtr: number
  readonly pageIdx: number
  readonly pagePtr: number
  /** Set once the text page has been made; whoever closes it early must clear it. */
  textPagePtr?: number
  getTextPage(): number
  withAnnotation<T>(index: number, use: (annot: number) => T): T
  /** Runs `use` with a form-fill environment of the document that knows this page. */
  withFormHandle<T>(use: (form: number) => T): T
  /** How many users have taken the page and not given it back. */
  getRefCount(): number
  /** Gives back what `acquirePage` took. */
  release(): void
  disposeImmediate(): void
}

/** An open document in the layer: its PDFium handle and its loaded pages. */
export interface DocContext {
  readonly filePtr: number
  readonly docPtr: number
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
  /** Any annotation but a widget is read without a form-fill environment. */
  readPageAnnotation(
    doc: PdfDocumentObject,
    docPtr: number,
    page: PdfPageObject,
    annot: number,
    form?: number
  ): Annot | undefined
  getAnnotationByName(page: number, name: string): number | undefined
  removeAnnotationByName(page: number, name: string): boolean
  getAnnotString(annot: number, key: string): string | undefined
  getAnnotationDate(annot: number, key: string): Date | undefined
  setAnnotationDate(annot: number, key: string, date: Date): boolean
  setAnnotString(annot: number, key: string, text: string): boolean
  setAppearanceFromPdf(docPtr: number, annot: number, pdf: ArrayBuffer): boolean
  /** Takes the action if there is one, else the destination. */
  readPdfBookmarkTarget(
    docPtr: number,
    getAction: () => number,
    getDest: () => number
  ): LinkTarget | undefined
  /** Writes what every annotation may say: author, text, dates, flags, the annotation it replies to. */
  applyBaseAnnotationProperties(
    doc: PdfDocumentObject,
    page: PdfPageObject,
    pagePtr: number,
    annotPtr: number,
    annot: Annot
  ): boolean
  readPageAnnoRect(annot: number): PageBox
  /** The angle of an annotation with a rotation of its own, and its unrotated rectangle. */
  getAnnotExtendedRotation(annot: number): number
  readAnnotUnrotatedRect(annot: number): PageBox | null
  setAnnotationName(annot: number, icon: number): boolean
  /** An annotation's points as they are stored: turned, when it has a rotation of its own. */
  prepareAnnotationForSave(annot: Annot): Annot
  setInkList(
    doc: PdfDocumentObject,
    page: PdfPageObject,
    annot: number,
    paths: { points: Point[] }[]
  ): boolean
  setLinePoints(
    doc: PdfDocumentObject,
    page: PdfPageObject,
    annot: number,
    start: Point,
    end: Point
  ): boolean
  setPdfAnnoVertices(
    doc: PdfDocumentObject,
    page: PdfPageObject,
    annot: number,
    points: Point[]
  ): boolean
  setCalloutLine(
    doc: PdfDocumentObject,
    page: PdfPageObject,
    annot: number,
    points: Point[]
  ): boolean
  syncQuadPointsAnno(
    doc: PdfDocumentObject,
    page: PdfPageObject,
    annot: number,
    rects: EngineRect[]
  ): boolean
  setAnnotUnrotatedRect(
    doc: PdfDocumentObject,
    page: PdfPageObject,
    annot: number,
    rect: EngineRect
  ): boolean
  setPageAnnoRect(
    doc: PdfDocumentObject,
    page: PdfPageObject,
    annot: number,
    rect: EngineRect
  ): boolean
  setAnnotationFlags(annot: number, flags: string[]): boolean
  setAnnotCustom(annot: number, data: Record<string, unknown> | null): boolean
  setBorderStyle(annot: number, style: number, width: number): boolean
  /** A widget's /MK colours: 0 border, 1 background. */
  setMKColor(annot: number, kind: number, color: string): boolean
  clearMKColor(annot: number, kind: number): boolean
  setAnnotationDefaultAppearance(
    annot: number,
    font: number,
    size: number | undefined,
    color: string | undefined
  ): boolean
  getAnnotIntent(annot: number): string | undefined
  getAnnotationOpacity(annot: number): number
  getAnnotationColor(annot: number): string | undefined
  setAnnotationColor(annot: number, color: string, kind: number): boolean
  convertDevicePointToPagePoint(doc: PdfDocumentObject, page: PdfPageObject, point: Point): Point
  convertPagePointToDevicePoint(doc: PdfDocumentObject, page: PdfPageObject, point: Point): Point
  convertPageRectToDeviceRect(doc: PdfDocumentObject, page: PdfPageObject, box: PageBox): EngineRect
}

/** The layer's methods on annotations, with the records that this program sends to the page. */
interface LayerAnnotations {
  createPageAnnotation(
    doc: PdfDocumentObject,
    page: PdfPageObject,
    annot: Annot,
    source?: StampSource
  ): LayerTask<string>
  updatePageAnnotation(
    doc: PdfDocumentObject,
    page: PdfPageObject,
    annot: Annot
  ): LayerTask<boolean>
  removePageAnnotation(
    doc: PdfDocumentObject,
    page: PdfPageObject,
    annot: Named
  ): LayerTask<boolean>
}

type LayerTask<T> = Task<T, PdfErrorReason>
/** All that the layer reads of an annotation that it looks up. */
type Named = { id: string }

export type EngineLayer = Omit<
  Pick<PdfiumNative, keyof PdfiumNative>,
  keyof LayerInside | keyof LayerAnnotations
> &
  LayerInside &
  LayerAnnotations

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
  const own: WrappedPdfiumModule = { ...m }
  const native = new PdfiumNative(own, {
    fontFallback: fontLoader ? { fonts: FALLBACK_FONTS, fontLoader } : null
  })
  const layer = native as unknown as EngineLayer
  layer.loadFont = fontLoader ?? (() => null)
  correctAnnotations(layer, own)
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
