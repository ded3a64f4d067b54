// The documents that are open in one PDF engine: opening, information, saving, snapshots, closing.
import type { PdfDocumentObject, PdfPageObject } from '@embedpdf/models'
import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import { FileReader } from './file/file-reader'
import { fromHeader, isInOrder, repairedFile } from './file/file-repair'
import { FileVersion } from './file/file-version'
import { FileWriter, FULL, INCREMENTAL } from './file/file-writer'
import { compacted, LoadedFile } from './file/loaded-file'
import { withoutMissingPages } from './file/page-tree-repair'
import { openSaved } from './file/saved-file'
import { type Origin, originOf, repairedOrigin, type SaveOptions, savedBytes } from './file/saving'
import { readSignatureFields, type SignatureFields } from './file/signature-fields'
import { correctMetadataSaving } from './file/xmp-saving'
import { withCompleteXrefStream } from './file/xref-writer'
import { pageToPdf, pdfToPage } from './geometry'
import { EngineHeap } from './heap'
import {
  codedError,
  createLayer,
  type DocContext,
  type EngineLayer,
  type FontLoader,
  type PageContext,
  settled
} from './layer'
import { noPages, type PageReading, readPages } from './pages/page-reading'
import { startPdfium } from './pdfium'
import { encodeOnCanvas } from './reading/canvas'
import { HardPages } from './reading/hard-pages'
import { putLanguageFirst } from './text/opentype/sfnt'
import type { DocInfo, DocMetadata, EngineProgress, PageGeometry, PageInfo } from './types'

/** A version of the document that undo or redo can bring back. */
interface Snapshot {
  file: FileVersion
  /** The document may have been given another one since. */
  password: string
  /** What it is appended to, so that signatures outlive an undone full rewrite. */
  origin: Origin
}

export interface DocState {
  id: string
  /** The engine layer's record of the document. */
  obj: PdfDocumentObject
  pages: PageInfo[]
  geo: PageGeometry[]
  /** Bytes of the file as opened or last replaced. */
  size: number
  /** By snapshot id, oldest first. */
  snaps: Map<number, Snapshot>
  nextSnap: number
  /** Pages that stay loaded while some of their objects are hidden. */
  hold: Map<number, PageContext>
  hard: HardPages
  /** PDFium's form-fill environment, if the document can't have changed since it was made. */
  form?: { handle: number; info: number }
  /** The password that opens the document; "" for none. */
  pw: string
  /** The document as a file, if it can't have changed since it was written. */
  current?: FileVersion
  loaded: LoadedFile
  origin: Origin
  /** Read on first need: only reloading changes them. */
  signatureFields?: SignatureFields
  /** The file's size after its last full save, without superseded objects. */
  compact: number
  /** Writes page content that is still pending; a run of additions is batched to be quick. */
  settle?: () => void
}

/** For what snapshots take beside the open document. */
const SNAPSHOT_BUDGET = 600_000_000

/** How many bytes incremental updates may always add before a full save. */
const SPARE = 10_000_000

interface OpenedFile {
  origin: Origin
  file: FileVersion
  docPtr: number
  pw: string
  count: number
  read: PageReading
  /** Nobody knows yet whether all its objects can be read. */
  isUnproven?: boolean
}

export class EngineHost {
  /** Called with the host and a document's id whenever that document closes. */
  static readonly closeHooks: ((host: EngineHost, id: string) => void)[] = []

  readonly docs = new Map<string, DocState>()
  readonly mem: EngineHeap
  /** Where operations that take long report to; the worker sends it on to the page. */
  onProgress: (progress: EngineProgress) => void = () => {}
  /** Encodes pixels as an image file; a browser's canvas unless replaced, as tests in Node must. */
  encodePicture = encodeOnCanvas

  private readonly writer: FileWriter
  /** Above 0 while something only reads documents. */
  private readers = 0
  /** The file of the document that the running operation works on. */
  inUse?: LoadedFile

  private constructor(
    readonly m: WrappedPdfiumModule,
    readonly files: FileReader,
    readonly e: EngineLayer,
    /** Font files by name: those the page registered and fallback fonts that were needed. */
    readonly fontData: Map<string, Uint8Array>
  ) {
    this.mem = new EngineHeap(m)
    this.writer = new FileWriter(m, this.mem)
  }

  /** Starts PDFium. The loader finds fallback fonts; each is asked for once. */
  static async create(wasm: WebAssembly.Module, loadFont?: FontLoader): Promise<EngineHost> {
    const m = await startPdfium(wasm)
    const fontData = new Map<string, Uint8Array>()
    const loader: FontLoader | undefined =
      loadFont &&
      (name => {
        const known = fontData.get(name)
        if (known) return known
        const bytes = loadFont(name)
        if (!bytes) return null
        const [, language] = /NotoSans(SC|TC|JP|KR)/.exec(name) ?? []
        if (language) putLanguageFirst(bytes, language)
        fontData.set(name, bytes)
        return bytes
      })
    const files = new FileReader(m)
    correctMetadataSaving(m, files)
    return new EngineHost(m, files, createLayer(m, loader), fontData)
  }

  // Finding documents and pages

  /** Runs what leaves documents as they are: the next change needn't write them anew. */
  reading<T>(run: () => T): T {
    this.readers++
    try {
      return run()
    } finally {
      this.readers--
    }
  }

  get isReading(): boolean {
    return this.readers > 0
  }

  /** Notes that a change concerns this annotation: the appearance streams of the others aren't saved. */
  touch(annot: number): void {
    if (!this.readers) this.inUse?.touched.add(this.m.EPDFAnnot_GetObjectNumber(annot))
  }

  /** Whatever reads or changes a document's content comes through here. */
  st(id: string): DocState {
    this.use(id)
    return this.peek(id)
  }

  private use(id: string): void {
    const state = this.find(id)
    const { settle } = state
    state.settle = undefined
    if (!this.readers) this.closeForm(state)
    settle?.()
    const repair = !this.readers && this.repairOf(this.find(id))
    if (repair) this.reload(id, repair)
    // Settling has reloaded the document.
    const settledState = this.find(id)
    this.inUse = settledState.loaded
    if (this.readers) return
    settledState.current = undefined
    settledState.loaded.mayBeChanged = true
  }

  /** What a damaged file is repaired to. The document goes on from there. */
  private repairOf(state: DocState): FileVersion | null {
    const { loaded, origin } = state
    const result = loaded.repair
    if (result && origin.repair?.result !== result)
      state.origin = repairedOrigin(origin, loaded.file, result)
    return result
  }

  /** The state alone: added page content may still be pending. */
  peek(id: string): DocState {
    const state = this.find(id)
    const { obj, pages, geo } = state
    if (pages.length < obj.pageCount) {
      const { docPtr } = this.e.cache.getContext(id)!
      if (!readPages(this.m, this.mem, docPtr, { records: obj.pages, pages, geo }, obj.pageCount))
        return this.repairPageTree(state)
    }
    return state
  }

  /** Goes on with the pages that are there, when the page tree promises one that isn't. */
  private repairPageTree({ id, loaded, pw, size, origin, snaps, nextSnap, hard }: DocState) {
    const result = withoutMissingPages(openSaved(loaded.repair ?? loaded.file, pw))
    const file = this.load(result, pw)
    if (file.read.pages.length < file.count) {
      this.m.FPDF_CloseDocument(file.docPtr)
      throw openingError(BAD_FORMAT, pw)
    }
    const kept = { size, snaps, nextSnap, hard }
    return Object.assign(this.adopt(id, file), kept, {
      origin: { ...repairedOrigin(origin, loaded.file, result), lacksPages: true }
    })
  }

  /** The state of a document of which maybe only the first pages were read. */
  private find(id: string): DocState {
    const state = this.docs.get(id)
    if (!state) throw new Error('This document is not open.')
    return state
  }

  ctx(id: string): DocContext {
    this.use(id)
    const ctx = this.e.cache.getContext(id)
    if (!ctx) throw new Error('This document is not open.')
    return ctx
  }

  docPtr(id: string): number {
    return this.ctx(id).docPtr
  }

  doc(id: string): PdfDocumentObject {
    return this.st(id).obj
  }

  page(id: string, page: number): PdfPageObject {
    const record = this.find(id).obj.pages[page] ?? this.peek(id).obj.pages[page]
    if (!record) throw new Error(`There is no page ${page + 1}.`)
    return record
  }

  geo(id: string, page: number): PageGeometry {
    this.page(id, page)
    return this.find(id).geo[page]
  }

  // Opening and closing

  /** The answer tells of `firstPages` at most; the others are read when something needs them. */
  open(
    id: string,
    bytes: Uint8Array | ArrayBuffer,
    password = '',
    firstPages = Number.POSITIVE_INFINITY
  ): DocInfo {
    const file = this.loadOrRepair(bytes, password, firstPages)
    this.adopt(id, file).origin.isUnchanged = true
    const hasGap = file.read.pages.length < Math.min(file.count, firstPages)
    try {
      return this.reading(() => this.describe(hasGap ? this.peek(id) : this.find(id)))
    } catch (error) {
      this.close(id)
      throw error
    }
  }

  /** Opens a file whose pages are only to be read. The answer is their number. */
  openPages(id: string, bytes: Uint8Array, password = ''): number {
    this.adopt(id, this.loadOrRepair(bytes, password, 1)).origin.isUnchanged = true
    return this.peek(id).obj.pageCount
  }

  /** Damage that PDFium doesn't see, or that would mislead it, is repaired before the document opens. */
  private loadOrRepair(
    content: Uint8Array | ArrayBuffer,
    password: string,
    firstPages: number
  ): OpenedFile {
    const given = FileVersion.of(content)
    const file = fromHeader(given)
    const load = (version: FileVersion) => this.load(version, password, noPages(), firstPages)
    const loadRepaired = (result: FileVersion) => {
      const opened = load(result)
      opened.origin.repair = { damaged: given, result }
      return opened
    }
    if (isInOrder(file, password))
      try {
        const opened = file === given ? load(given) : loadRepaired(file)
        opened.isUnproven = true
        if (this.m.FPDF_DocumentHasValidCrossReferenceTable(opened.docPtr)) return opened
        this.m.FPDF_CloseDocument(opened.docPtr)
      } catch (error) {
        if ((error as { code?: string }).code !== 'format') throw error
      }
    const result = attempt(() => repairedFile(this, file, password))
    return result ? loadRepaired(result) : load(given)
  }

  /** Loads a file beside what is open, so that a file that can't be opened costs nothing. */
  private load(
    file: FileVersion,
    pw: string,
    read = noPages(),
    firstPages = Number.POSITIVE_INFINITY
  ): OpenedFile {
    const docPtr = this.files.open(file, pw)
    try {
      if (!docPtr) throw openingError(this.m.FPDF_GetLastError(), pw)
      const count = this.m.FPDF_GetPageCount(docPtr)
      if (count <= 0) throw openingError(BAD_FORMAT, pw)
      readPages(this.m, this.mem, docPtr, read, Math.min(count, firstPages))
      return { file, docPtr, pw, count, read, origin: originOf(file) }
    } catch (error) {
      if (docPtr) this.m.FPDF_CloseDocument(docPtr)
      throw error
    }
  }

  /** Makes a loaded file the document of this id, in place of the one that is open under it. */
  private adopt(id: string, file: OpenedFile): DocState {
    this.close(id)
    // The layer would free a copy of the file, which there isn't.
    this.e.cache.setDocument(id, 0, file.docPtr)
    const state: DocState = {
      id,
      obj: {
        id,
        pageCount: file.count,
        pages: file.read.records,
        isEncrypted: !!this.m.EPDF_IsEncrypted(file.docPtr),
        isOwnerUnlocked: !!this.m.EPDF_IsOwnerUnlocked(file.docPtr),
        permissions: this.m.FPDF_GetDocPermissions(file.docPtr),
        normalizedRotation: false
      },
      pages: file.read.pages,
      geo: file.read.geo,
      size: file.file.length,
      compact: file.file.length,
      loaded: new LoadedFile(this, file.file, file.docPtr, file.pw, !file.isUnproven),
      origin: file.origin,
      snaps: new Map(),
      nextSnap: 1,
      hold: new Map(),
      hard: new HardPages(),
      pw: file.pw
    }
    this.docs.set(id, state)
    return state
  }

  /** Puts another file in a document's place and keeps its snapshots. */
  private exchange(id: string, file: FileVersion, password: string, known?: PageReading): DocState {
    const { snaps, nextSnap, origin, hard } = this.reading(() => this.st(id))
    const loaded = this.load(file, password, known)
    return Object.assign(this.adopt(id, loaded), { snaps, nextSnap, origin, hard })
  }

  close(id: string): void {
    const state = this.docs.get(id)
    if (!state) return
    for (const hook of EngineHost.closeHooks) attempt(() => hook(this, id))
    this.releaseHeld(state)
    this.closeForm(state)
    attempt(() => this.e.cache.closeDocument(id))
    this.docs.delete(id)
    if (this.inUse === state.loaded) this.inUse = undefined
  }

  /** The versions of a document's file that are kept for it. */
  filesOf(id: string): FileVersion[] {
    const state = this.docs.get(id)
    return state ? [state.loaded.file, ...Array.from(state.snaps.values(), snap => snap.file)] : []
  }

  closeAll(): void {
    for (const id of this.docs.keys()) this.close(id)
  }

  /**
   * Runs `use` with a form-fill environment that knows the page. Making one reads the whole form, so it
   * stays for the next page while the document is only read.
   */
  withForm(id: string, { pagePtr }: { pagePtr: number }, use: (form: number) => void): void {
    const { m } = this
    const handle = this.formOf(id)
    m.FORM_OnAfterLoadPage(pagePtr, handle)
    try {
      use(handle)
    } finally {
      m.FORM_OnBeforeClosePage(pagePtr, handle)
      if (!this.readers) this.closeForm(this.peek(id))
    }
  }

  /** The environment that a document has until something may change it. */
  formOf(id: string): number {
    const { m } = this
    const docPtr = this.docPtr(id)
    const state = this.peek(id)
    if (!state.form) {
      const info = m.PDFiumExt_OpenFormFillInfo()
      state.form = { info, handle: m.PDFiumExt_InitFormFillEnvironment(docPtr, info) }
    }
    return state.form.handle
  }

  private closeForm(state: DocState): void {
    if (!state.form) return
    this.m.PDFiumExt_ExitFormFillEnvironment(state.form.handle)
    this.m.PDFiumExt_CloseFormFillInfo(state.form.info)
    state.form = undefined
  }

  private releaseHeld(state: DocState): void {
    for (const page of state.hold.values()) attempt(() => page.release())
    state.hold.clear()
  }

  // Information

  info(id: string): DocInfo {
    return this.reading(() => this.describe(this.st(id)))
  }

  private describe(state: DocState): DocInfo {
    const { m, mem } = this
    const { id } = state
    const docPtr = this.docPtr(id)
    const { count, signatures } = this.signatureFields(id)
    return {
      id,
      pageCount: state.obj.pageCount,
      pages: state.pages,
      encrypted: !!m.EPDF_IsEncrypted(docPtr),
      ownerUnlocked: !!m.EPDF_IsOwnerUnlocked(docPtr),
      permissions: m.FPDF_GetDocPermissions(docPtr) >>> 0,
      securityRevision: m.FPDF_GetSecurityHandlerRevision(docPtr),
      version: mem.with(4, ptr => (m.FPDF_GetFileVersion(docPtr, ptr) ? mem.i32(ptr) : 0)),
      formType: m.FPDF_GetFormType(docPtr),
      signatureCount: signatures.length,
      signatureFields: count,
      jsCount: Math.max(0, m.FPDFDoc_GetJavaScriptActionCount(docPtr)),
      attachmentCount: Math.max(0, m.FPDFDoc_GetAttachmentCount(docPtr)),
      tagged: !!m.FPDFCatalog_IsTagged(docPtr),
      lang: attempt(() => this.language(docPtr)) ?? null,
      pageMode: m.FPDFDoc_GetPageMode(docPtr),
      metadata: (attempt(() => settled(this.e.getMetadata(state.obj))) ??
        {}) as Partial<DocMetadata>,
      fileSize: state.size
    }
  }

  signatureFields(id: string): SignatureFields {
    const state = this.find(id)
    const hasForm = this.m.FPDF_GetFormType(this.e.cache.getContext(id)!.docPtr) !== 0
    const read = () => attempt(() => state.loaded.read(readSignatureFields))
    state.signatureFields ??= (hasForm && read()) || { count: 0, signatures: [] }
    return state.signatureFields
  }

  private language(docPtr: number): string | null {
    const read = (buffer: number, size: number) =>
      this.m.EPDFCatalog_GetLanguage(docPtr, buffer, size)
    return read(0, 0) ? this.mem.readUtf16(read) : null
  }

  // Saving

  save(id: string, options: SaveOptions = {}): Uint8Array<ArrayBuffer> {
    return this.reading(() => savedBytes(this, id, options))
  }

  /** The document as a file; written anew only when it may have changed. */
  version(id: string): FileVersion {
    if (this.peek(id).settle) this.reading(() => this.st(id))
    const state = this.peek(id)
    if (!state.current) {
      this.repairOf(state)
      state.current = this.withChanges(state)
    }
    return state.current
  }

  /** The same in one piece, for which a large document is copied. */
  written(id: string): Uint8Array<ArrayBuffer> {
    return this.version(id).whole()
  }

  private withChanges(state: DocState): FileVersion {
    const file = state.loaded.withChanges()
    if (!this.hasOutgrown(state, file)) return file
    const short = compacted(this, file, state.pw)
    state.compact = short.length
    return FileVersion.of(short)
  }

  /** A signed file never has: a signature covers a byte range, which must stay at its start. */
  private hasOutgrown({ id, compact }: DocState, { length }: FileVersion): boolean {
    return length > 2 * compact + SPARE && !this.signatureFields(id).signatures.length
  }

  /** Reloads the document without the objects that are deleted or superseded. It breaks signatures. */
  compact(id: string): void {
    this.reload(id, compacted(this, this.version(id), this.peek(id).pw), true)
  }

  /**
   * Exchanges a document for a changed file of the same pages, unnoticed by whoever has it open. When
   * their sizes, rotations and labels are the same too, they aren't read again.
   */
  reload(
    id: string,
    file: Uint8Array<ArrayBuffer> | FileVersion,
    samePages = false,
    pw = this.peek(id).pw
  ): void {
    const { size, compact, obj, pages, geo } = this.peek(id)
    const known = samePages ? { records: obj.pages, pages, geo } : undefined
    const version = FileVersion.of(file)
    const state = this.exchange(id, version, pw, known)
    Object.assign(state, { size, compact })
    if (!this.hasOutgrown(state, version)) state.current = version
  }

  /** The file that a PDFium document makes; a full rewrite unless the flags say otherwise. */
  write(docPtr: number, flags = FULL): Uint8Array<ArrayBuffer> {
    const bytes = this.writer.write(docPtr, flags)
    if (!bytes) throw new Error('Vellumora could not write the PDF.')
    return flags === INCREMENTAL ? withCompleteXrefStream(bytes) : bytes
  }

  /** Only what PDFium appends to the file that a document was opened from. */
  writeUpdate(docPtr: number, { length }: FileVersion): Uint8Array<ArrayBuffer> {
    const write = () => this.writer.write(docPtr, INCREMENTAL, length)
    const update = this.files.withoutCopying(write)
    if (!update) throw new Error('Vellumora could not write the PDF.')
    return withCompleteXrefStream(update, length)
  }

  // Snapshots

  snapshot(id: string): number {
    const file = this.version(id)
    const { snaps, pw, nextSnap, origin } = this.peek(id)
    snaps.set(nextSnap, { file, password: pw, origin })
    this.peek(id).nextSnap++
    const taken = () => file.sizeOfOthers(Array.from(snaps.values(), snap => snap.file))
    for (const old of snaps.keys()) {
      if (snaps.size <= 2 || taken() <= SNAPSHOT_BUDGET) break
      snaps.delete(old)
    }
    return nextSnap
  }

  hasSnapshot(id: string, snap: number): boolean {
    return this.st(id).snaps.has(snap)
  }

  restore(id: string, snap: number): DocInfo {
    const { snaps, size, compact } = this.peek(id)
    const snapshot = snaps.get(snap)
    if (!snapshot) throw new Error('That change can no longer be undone.')
    const state = this.exchange(id, snapshot.file, snapshot.password)
    const { file, origin } = snapshot
    Object.assign(state, { size, compact, current: file, origin })
    return this.reading(() => this.info(id))
  }

  replace(id: string, bytes: Uint8Array | ArrayBuffer, password = ''): DocInfo {
    const file = FileVersion.of(bytes)
    this.exchange(id, file, password || this.peek(id).pw).origin = originOf(file)
    return this.info(id)
  }

  dropSnapshot(id: string, snap: number): void {
    this.docs.get(id)?.snaps.delete(snap)
  }

  // Points

  toDev(id: string, page: number, x: number, y: number): [number, number] {
    return pdfToPage(this.geo(id, page), x, y)
  }

  toPdf(id: string, page: number, x: number, y: number): [number, number] {
    return pageToPdf(this.geo(id, page), x, y)
  }
}

/** PDFium's reasons for not opening a file. */
const BAD_FORMAT = 3
const BAD_PASSWORD = 4
const BAD_SECURITY = 5

function openingError(code: number, password: string): Error {
  if (code === BAD_PASSWORD)
    return codedError(
      password ? 'The password is not correct.' : 'This PDF needs a password to open.',
      'password'
    )
  if (code === BAD_FORMAT)
    return codedError('This file is not a PDF, or it is damaged beyond repair.', 'format')
  if (code === BAD_SECURITY)
    return codedError(
      'Vellumora could not open this file. It has a kind of protection that Vellumora does not know.',
      'security'
    )
  return new Error('Vellumora could not open this file. It may be damaged.')
}

/** For steps whose failure must not stop what comes after them, such as closing. */
function attempt<T>(step: () => T): T | undefined {
  try {
    return step()
  } catch {
    return undefined
  }
}
