// PDFium with what all documents of one engine share: its memory, fonts, and how files get in and out.
import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import type { FileSource } from './file/arriving-file'
import { FileReader } from './file/file-reader'
import type { FileVersion } from './file/file-version'
import { FileWriter, FULL, INCREMENTAL } from './file/file-writer'
import type { SavedFile } from './file/saved-file'
import { correctMetadataSaving } from './file/xmp-saving'
import { withSoundXref } from './file/xref-writer'
import { EngineHeap } from './heap'
import { LargeArrays } from './large-arrays'
import { startPdfium } from './pdfium'
import { encodeOnCanvas } from './reading/canvas'
import { type FontLoader, installFallbackFonts } from './text/fallback-fonts'
import { putLanguageFirst } from './text/opentype/sfnt'
import type { EngineProgress } from './types'

/** What annotations ask of the file that PDFium has loaded for their document. */
export interface FileInUse {
  readonly docPtr: number
  /** The object numbers of the annotations that changes have touched; 0 for any direct one. */
  readonly touched: Set<number>
  /** The numbers of annotations whose /NM an earlier one on their page has too. */
  readonly namesakes: Set<number>
  /** The blend modes of the annotations drawn since the file was loaded, by their object numbers. */
  readonly blendModes: Map<number, number>
  /** Whether the file has an object of this number, rather than PDFium having made it. */
  isStored(num: number): boolean
  read<T>(use: (file: SavedFile) => T): T
}

export class PdfEngine {
  readonly mem: EngineHeap
  /** Where operations that take long report to; the worker sends it on to the page. */
  onProgress: (progress: EngineProgress) => void = () => {}
  /** Encodes pixels as an image file; a browser's canvas unless replaced, as tests in Node must. */
  encodePicture = encodeOnCanvas
  /** How files are fetched that the host keeps open. */
  sourceAt: (address: string) => FileSource = () => {
    throw new Error('There is no host to fetch files from.')
  }
  readonly largeArrays = new LargeArrays()
  /** That of the document which the running operation works on. */
  inUse?: FileInUse

  private readonly writer: FileWriter

  private constructor(
    readonly m: WrappedPdfiumModule,
    readonly files: FileReader,
    readonly loadFont: FontLoader,
    /** Font files by name: those the page registered and fallback fonts that were needed. */
    readonly fontData: Map<string, Uint8Array>
  ) {
    this.mem = new EngineHeap(m)
    this.writer = new FileWriter(m, this.mem)
  }

  /** Starts PDFium. The loader finds fallback fonts; each is asked for once. */
  static async create(wasm: WebAssembly.Module, loadFont: FontLoader): Promise<PdfEngine> {
    const m = await startPdfium(wasm)
    const fontData = new Map<string, Uint8Array>()
    const loadOnce: FontLoader = name => {
      const known = fontData.get(name)
      if (known) return known
      const bytes = loadFont(name)
      if (!bytes) return null
      const [, language] = /NotoSans(SC|TC|JP|KR)/.exec(name) ?? []
      if (language) putLanguageFirst(bytes, language)
      fontData.set(name, bytes)
      return bytes
    }
    installFallbackFonts(m, loadOnce)
    const files = new FileReader(m)
    correctMetadataSaving(m, files)
    return new PdfEngine(m, files, loadOnce, fontData)
  }

  /** Notes that a change concerns this annotation: the appearance streams of the others aren't saved. */
  touch(annot: number): void {
    this.inUse?.touched.add(this.m.EPDFAnnot_GetObjectNumber(annot))
  }

  /** The file that a PDFium document makes; a full rewrite unless the flags say otherwise. */
  write(docPtr: number, flags = FULL): Uint8Array<ArrayBuffer> {
    const bytes = this.writer.write(docPtr, flags)
    if (!bytes) throw new Error('Vellumora could not write the PDF.')
    return flags === INCREMENTAL ? withSoundXref(bytes) : bytes
  }

  /** Only what PDFium appends to the file that a document was opened from. */
  writeUpdate(docPtr: number, { length }: FileVersion): Uint8Array<ArrayBuffer> {
    const write = () => this.writer.write(docPtr, INCREMENTAL, length)
    const update = this.files.withoutCopying(write)
    if (!update) throw new Error('Vellumora could not write the PDF.')
    return withSoundXref(update, length)
  }
}
