// The PDF engine layer over PDFium, with its faults corrected. The library keeps many of its methods
// to itself; `LayerInside` lists those that this program calls or replaces.
import { PdfiumNative } from '@embedpdf/engines/pdfium'
import type { PdfDocumentObject, PdfErrorReason, PdfPageObject, Task } from '@embedpdf/models'
import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import type { Annot, EngineRect, FormFieldValue, PageBox, Point, StampSource } from './types'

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
  readonly pageCache: { forceReleaseAll(): void }
  acquirePage(page: number): PageContext
  borrowPage<T>(page: number, use: (page: PageContext) => T): T
}

/** The layer's methods that it keeps to itself. `doc` and `page` are its own records. */
interface LayerInside {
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
  setAnnotString(annot: number, key: string, text: string): boolean
  setAppearanceFromPdf(docPtr: number, annot: number, pdf: ArrayBuffer): boolean
  setPageAnnoRect(
    doc: PdfDocumentObject,
    page: PdfPageObject,
    annot: number,
    rect: EngineRect
  ): boolean
  setAnnotationDefaultAppearance(
    annot: number,
    font: number,
    size: number | undefined,
    color: string | undefined
  ): boolean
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
  flattenAnnotation(doc: PdfDocumentObject, page: PdfPageObject, annot: Named): LayerTask<boolean>
  setFormFieldValue(
    doc: PdfDocumentObject,
    page: PdfPageObject,
    widget: Named,
    value: FormFieldValue
  ): LayerTask<boolean>
  renameWidgetField(
    doc: PdfDocumentObject,
    page: PdfPageObject,
    widget: Named,
    name: string
  ): LayerTask<boolean>
  /** Moves the first widget into the second one's field. */
  shareWidgetField(
    doc: PdfDocumentObject,
    page: PdfPageObject,
    widget: Named,
    targetPage: PdfPageObject,
    targetWidget: Named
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

const INK = 15
const WIDGET = 20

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
  correctRects(layer)
  correctInk(layer)
  correctFieldAppearance(layer, m)
  keepPageContent(layer, own)
  return layer
}

/** The layer converts the top-left corner only, which is another corner on a rotated page. */
function correctRects(layer: EngineLayer): void {
  layer.convertPageRectToDeviceRect = (doc, page, box) => {
    const a = layer.convertPagePointToDevicePoint(doc, page, { x: box.left, y: box.top })
    const b = layer.convertPagePointToDevicePoint(doc, page, { x: box.right, y: box.bottom })
    return {
      origin: { x: Math.min(a.x, b.x), y: Math.min(a.y, b.y) },
      size: { width: Math.abs(a.x - b.x), height: Math.abs(a.y - b.y) }
    }
  }
}

/** PDFium widens an ink annotation by half its stroke on each side whenever it draws it anew. */
function correctInk(layer: EngineLayer): void {
  const narrow = (annot: Annot): Annot => {
    const half = annot.type === INK ? (annot.strokeWidth || 0) / 2 : 0
    const { origin, size } = annot.rect
    if (!half || size.width <= 2 * half || size.height <= 2 * half) return annot
    const rect = {
      origin: { x: origin.x + half, y: origin.y + half },
      size: { width: size.width - 2 * half, height: size.height - 2 * half }
    }
    const unrotatedRect = annot.unrotatedRect ?? (annot.rotation ? annot.rect : undefined)
    return { ...annot, rect, unrotatedRect }
  }
  const { createPageAnnotation: create, updatePageAnnotation: update } = layer
  layer.createPageAnnotation = (doc, page, annot, context) =>
    create.call(layer, doc, page, narrow(annot), context)
  layer.updatePageAnnotation = (doc, page, annot) => update.call(layer, doc, page, narrow(annot))
}

/** The fonts that every form knows, by the engine's font numbers. */
export const DA_FONT_NAMES = [
  'Cour',
  'CoBo',
  'CoBO',
  'CoOb',
  'Helv',
  'HeBo',
  'HeBO',
  'HeOb',
  'TiRo',
  'TiBo',
  'TiBI',
  'TiIt',
  'Symb',
  'ZaDb'
]

/** What a form field's text is set in: font, size and colour, as the PDF states them. */
export function fieldAppearance(font: number, size?: number, color?: string): string {
  const digits = /^#?([0-9a-f]{6})$/i.exec(color ?? '')?.[1] ?? '000000'
  const parts = [0, 2, 4].map(at =>
    String(Number((Number.parseInt(digits.slice(at, at + 2), 16) / 255).toFixed(3)))
  )
  const [r, g, b] = parts
  const paint = r === g && g === b ? `${r} g` : `${parts.join(' ')} rg`
  return `/${DA_FONT_NAMES[font] ?? 'Helv'} ${Math.max(0, size || 0)} Tf ${paint}`
}

/** The layer names fonts in a field that the form doesn't know. */
function correctFieldAppearance(layer: EngineLayer, m: WrappedPdfiumModule): void {
  const others = layer.setAnnotationDefaultAppearance
  layer.setAnnotationDefaultAppearance = (annot, font, size, color) =>
    m.FPDFAnnot_GetSubtype(annot) === WIDGET
      ? layer.setAnnotString(annot, 'DA', fieldAppearance(font, size, color))
      : others.call(layer, annot, font, size, color)
}

/**
 * The layer writes a page's content again for every change of an annotation. The content isn't
 * concerned, and objects that are hidden just then would be missing from it for good.
 */
function keepPageContent(layer: EngineLayer, own: WrappedPdfiumModule): void {
  const write = own.FPDFPage_GenerateContent
  const keeping =
    <Args extends unknown[], Result>(change: (...args: Args) => Result) =>
    (...args: Args): Result => {
      Object.assign(own, { FPDFPage_GenerateContent: () => true })
      try {
        return change.apply(layer, args)
      } finally {
        Object.assign(own, { FPDFPage_GenerateContent: write })
      }
    }
  layer.createPageAnnotation = keeping(
    layer.createPageAnnotation
  ) as typeof layer.createPageAnnotation
  layer.updatePageAnnotation = keeping(layer.updatePageAnnotation)
  layer.removePageAnnotation = keeping(layer.removePageAnnotation)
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
