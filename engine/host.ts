// The documents that are open in one PDF engine: opening, information, saving, snapshots, closing.
import type { PdfDocumentObject, PdfPageObject } from '@embedpdf/models'
import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import { FileWriter, FULL, INCREMENTAL, NO_SECURITY } from './file/file-writer'
import { isReadable } from './file/saved-file'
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
import { encodeOnCanvas } from './reading/rendering'
import type { DocInfo, DocMetadata, EngineProgress, PageGeometry, PageInfo } from './types'

export interface DocState {
  id: string
  /** The engine layer's record of the document. */
  obj: PdfDocumentObject
  pages: PageInfo[]
  geo: PageGeometry[]
  /** Bytes of the file as opened or last replaced. */
  size: number
  /** Whole saved files by snapshot id, oldest first. */
  snaps: Map<number, Uint8Array<ArrayBuffer>>
  snapBytes: number
  nextSnap: number
  /** Pages that stay loaded while some of their objects are hidden. */
  hold: Map<number, PageContext>
  /** PDFium's form-fill environment, if the document can't have changed since it was made. */
  form?: { handle: number; info: number }
  /** The password that opens the document; "" for none. */
  pw: string
  /** The serialised document, if it can't have changed since it was written. */
  current?: Uint8Array<ArrayBuffer>
  /** PDFium has loaded every object, so its next incremental update would repeat them all. */
  allRead?: boolean
  /** The file's size after its last full save, without superseded objects. */
  compact: number
  /** Writes page content that is still pending; a run of additions is batched to be quick. */
  settle?: () => void
}

export interface SaveOptions {
  removeSecurity?: boolean
  incremental?: boolean
}

const SNAPSHOT_BUDGET = 600_000_000

/** Files up to this size are kept after saving, for the next change. */
const KEPT_BYTES = 64 * 1024 * 1024

/** How many bytes incremental updates may always add before a full save. */
const SPARE = 10_000_000

interface LoadedFile {
  filePtr: number
  docPtr: number
  size: number
  pw: string
  count: number
  read: PageReading
}

export class EngineHost {
  /** Called with the host and a document's id whenever that document closes. */
  static readonly closeHooks: ((host: EngineHost, id: string) => void)[] = []

  readonly docs = new Map<string, DocState>()
  readonly mem: EngineHeap
  /** Where operations that take long report to; the worker sends it on to the page. */
  onProgress: (progress: EngineProgress) => void = () => {}
  /** Which password opens a snapshot: the document may have been given another one since. */
  private readonly snapshotPasswords = new WeakMap<Uint8Array, string>()
  /** Encodes pixels as an image file; a browser's canvas unless replaced, as tests in Node must. */
  encodePicture = encodeOnCanvas

  private readonly writer: FileWriter
  /** Above 0 while something only reads documents. */
  private readers = 0

  private constructor(
    readonly m: WrappedPdfiumModule,
    readonly e: EngineLayer,
    /** Font files by name: those the page registered and fallback fonts that were needed. */
    readonly fontData: Map<string, Uint8Array>
  ) {
    this.mem = new EngineHeap(m)
    this.writer = new FileWriter(m, this.mem)
    const { setAnnotString } = e
    e.setAnnotString = (...args) => {
      // Annotations without a name get one when they are read.
      for (const state of this.docs.values()) state.current = undefined
      return setAnnotString.apply(e, args)
    }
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
        if (bytes) fontData.set(name, bytes)
        return bytes
      })
    return new EngineHost(m, createLayer(m, loader), fontData)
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

  /** Whatever reads or changes a document's content comes through here. */
  st(id: string): DocState {
    this.use(id)
    return this.peek(id)
  }

  private use(id: string): void {
    const state = this.find(id)
    if (!this.readers) {
      state.current = undefined
      this.closeForm(state)
    }
    const { settle } = state
    state.settle = undefined
    settle?.()
  }

  /** The state alone: added page content may still be pending. */
  peek(id: string): DocState {
    const state = this.find(id)
    const { obj, pages, geo } = state
    if (pages.length < obj.pageCount) {
      const { docPtr } = this.e.cache.getContext(id)!
      readPages(this.m, this.mem, docPtr, { records: obj.pages, pages, geo }, obj.pageCount)
    }
    return state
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
    return this.describe(this.adopt(id, this.load(bytes, password, noPages(), firstPages)))
  }

  /** Loads a file beside what is open, so that a file that can't be opened costs nothing. */
  private load(
    content: Uint8Array | ArrayBuffer,
    pw: string,
    read = noPages(),
    firstPages = Number.POSITIVE_INFINITY
  ): LoadedFile {
    const bytes = content instanceof Uint8Array ? content : new Uint8Array(content)
    const size = bytes.length
    const filePtr = this.e.memoryManager.malloc(Math.max(1, size))
    let docPtr = 0
    try {
      this.mem.write(filePtr, bytes)
      docPtr = this.m.FPDF_LoadMemDocument(filePtr, size, pw)
      if (!docPtr) throw openingError(this.m.FPDF_GetLastError(), pw)
      const count = this.m.FPDF_GetPageCount(docPtr)
      if (count <= 0) throw openingError(BAD_FORMAT, pw)
      readPages(this.m, this.mem, docPtr, read, Math.min(count, firstPages))
      return { filePtr, docPtr, size, pw, count, read }
    } catch (error) {
      if (docPtr) this.m.FPDF_CloseDocument(docPtr)
      this.e.memoryManager.free(filePtr)
      throw error
    }
  }

  /** Makes a loaded file the document of this id, in place of the one that is open under it. */
  private adopt(id: string, file: LoadedFile): DocState {
    this.close(id)
    this.e.cache.setDocument(id, file.filePtr, file.docPtr)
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
      size: file.size,
      compact: file.size,
      snaps: new Map(),
      snapBytes: 0,
      nextSnap: 1,
      hold: new Map(),
      pw: file.pw
    }
    this.docs.set(id, state)
    return state
  }

  /** Puts another file in a document's place and keeps its snapshots. */
  private exchange(
    id: string,
    bytes: Uint8Array | ArrayBuffer,
    password: string,
    known?: PageReading
  ): DocState {
    const { snaps, snapBytes, nextSnap } = this.st(id)
    const kept = { snaps, snapBytes, nextSnap }
    const file = this.hasRoom(bytes.byteLength)
      ? this.load(bytes, password, known)
      : this.loadInPlace(id, bytes, password, kept)
    return Object.assign(this.adopt(id, file), kept)
  }

  /** Whether the engine's memory holds a file of this size beside what is open. */
  private hasRoom(size: number): boolean {
    const { memoryManager: heap } = this.e
    const ptr = attempt(() => heap.malloc(size))
    if (ptr) heap.free(ptr)
    return ptr !== undefined
  }

  /** Loads a file after closing the document, which is opened again if that fails. */
  private loadInPlace(
    id: string,
    bytes: Uint8Array | ArrayBuffer,
    password: string,
    kept: Pick<DocState, 'snaps' | 'snapBytes' | 'nextSnap'>
  ): LoadedFile {
    const before = this.written(id)
    const { size, compact, pw } = this.peek(id)
    this.close(id)
    try {
      return this.load(bytes, password)
    } catch (error) {
      Object.assign(this.adopt(id, this.load(before, pw)), { ...kept, size, compact })
      throw error
    }
  }

  close(id: string): void {
    const state = this.docs.get(id)
    if (!state) return
    for (const hook of EngineHost.closeHooks) attempt(() => hook(this, id))
    this.releaseHeld(state)
    this.closeForm(state)
    attempt(() => this.e.cache.closeDocument(id))
    this.docs.delete(id)
  }

  closeAll(): void {
    for (const id of this.docs.keys()) this.close(id)
  }

  /** Closes a held page; its next use shows it as stored, without hidden objects. */
  reloadPage(id: string, page: number): void {
    const { hold } = this.st(id)
    hold.get(page)?.disposeImmediate()
    hold.delete(page)
  }

  /**
   * Runs `use` with a form-fill environment that knows the page. Making one reads the whole form, so it
   * stays for the next page while the document is only read.
   */
  withForm(id: string, { pagePtr }: PageContext, use: (form: number) => void): void {
    const { m } = this
    const docPtr = this.docPtr(id)
    const state = this.peek(id)
    if (!state.form) {
      const info = m.PDFiumExt_OpenFormFillInfo()
      state.form = { info, handle: m.PDFiumExt_InitFormFillEnvironment(docPtr, info) }
    }
    const { handle } = state.form
    m.FORM_OnAfterLoadPage(pagePtr, handle)
    try {
      use(handle)
    } finally {
      m.FORM_OnBeforeClosePage(pagePtr, handle)
      if (!this.readers) this.closeForm(state)
    }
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
    return this.describe(this.st(id))
  }

  private describe(state: DocState): DocInfo {
    const { m, mem } = this
    const { id } = state
    const docPtr = this.docPtr(id)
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
      signatureCount: this.signedCount(docPtr),
      signatureFields: Math.max(0, m.FPDF_GetSignatureCount(docPtr)),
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

  /** Signatures that have been signed; empty signature fields don't count. */
  signedCount(docPtr: number): number {
    let signed = 0
    for (let i = this.m.FPDF_GetSignatureCount(docPtr) - 1; i >= 0; i--) {
      const signature = this.m.FPDF_GetSignatureObject(docPtr, i)
      if (signature && this.m.FPDFSignatureObj_GetContents(signature, 0, 0) > 0) signed++
    }
    return signed
  }

  private language(docPtr: number): string | null {
    const read = (buffer: number, size: number) =>
      this.m.EPDFCatalog_GetLanguage(docPtr, buffer, size)
    return read(0, 0) ? this.mem.readUtf16(read) : null
  }

  // Saving

  save(id: string, { removeSecurity, incremental }: SaveOptions = {}): Uint8Array<ArrayBuffer> {
    this.flushHeld(id)
    const flags = removeSecurity ? NO_SECURITY : incremental ? INCREMENTAL : FULL
    const bytes = this.write(this.docPtr(id), flags)
    // PDFium has now loaded every object, and would write them all into the next incremental update.
    const state = this.peek(id)
    state.allRead ||= flags === FULL && !this.signedCount(this.docPtr(id))
    // The answer moves to the page, so a copy of a file that isn't too large stays here.
    if (state.allRead && flags === FULL && bytes.length <= KEPT_BYTES)
      state.current ??= bytes.slice()
    return bytes
  }

  /** The document as a file for the worker's own use; written anew only when it may have changed. */
  written(id: string): Uint8Array<ArrayBuffer> {
    if (this.peek(id).settle) this.st(id)
    const state = this.peek(id)
    state.current ??= this.withChanges(state)
    return state.current
  }

  /** Prefers an incremental update, which takes a fraction of the time of a full save. */
  private withChanges(state: DocState): Uint8Array<ArrayBuffer> {
    const { docPtr } = this.e.cache.getContext(state.id)!
    if (!state.allRead && this.m.FPDF_DocumentHasValidCrossReferenceTable(docPtr)) {
      const bytes = this.write(docPtr, INCREMENTAL)
      const isShort = bytes.length < 2 * state.compact + SPARE
      // A signature covers a byte range, which must stay at the start of the file.
      if (isReadable(bytes) && (isShort || this.signedCount(docPtr))) return bytes
    }
    const bytes = this.write(docPtr)
    state.compact = bytes.length
    return bytes
  }

  /**
   * Exchanges a document for a changed file of the same pages, unnoticed by whoever has it open. When
   * their sizes, rotations and labels are the same too, they aren't read again.
   */
  reload(id: string, bytes: Uint8Array<ArrayBuffer>, samePages = false): void {
    const { size, compact, pw, obj, pages, geo } = this.peek(id)
    const known = samePages ? { records: obj.pages, pages, geo } : undefined
    const state = this.exchange(id, bytes, pw, known)
    Object.assign(state, { size, compact, current: bytes })
  }

  /** The file that a PDFium document makes; a full rewrite unless the flags say otherwise. */
  write(docPtr: number, flags = FULL): Uint8Array<ArrayBuffer> {
    const bytes = this.writer.write(docPtr, flags)
    if (!bytes) throw new Error('Vellumora could not write the PDF.')
    return flags === INCREMENTAL ? withCompleteXrefStream(bytes) : bytes
  }

  /** Hidden objects are still in the page's content, so there is nothing to settle. */
  flushHeld(id: string): void {
    this.st(id)
  }

  // Snapshots

  snapshot(id: string): number {
    const bytes = this.written(id)
    const state = this.peek(id)
    const snap = state.nextSnap++
    state.snaps.set(snap, bytes)
    this.snapshotPasswords.set(bytes, state.pw)
    state.snapBytes += bytes.length
    for (const old of state.snaps.keys()) {
      if (state.snapBytes <= SNAPSHOT_BUDGET || state.snaps.size <= 2) break
      this.dropSnapshot(id, old)
    }
    return snap
  }

  hasSnapshot(id: string, snap: number): boolean {
    return this.st(id).snaps.has(snap)
  }

  restore(id: string, snap: number): DocInfo {
    const { snaps, size, compact, pw } = this.st(id)
    const bytes = snaps.get(snap)
    if (!bytes) throw new Error('That change can no longer be undone.')
    const state = this.exchange(id, bytes, this.snapshotPasswords.get(bytes) ?? pw)
    Object.assign(state, { size, compact, current: bytes })
    return this.reading(() => this.info(id))
  }

  replace(id: string, bytes: Uint8Array | ArrayBuffer, password = ''): DocInfo {
    this.exchange(id, bytes, password || this.st(id).pw)
    return this.info(id)
  }

  dropSnapshot(id: string, snap: number): void {
    const state = this.docs.get(id)
    const bytes = state?.snaps.get(snap)
    if (!state || !bytes) return
    state.snaps.delete(snap)
    state.snapBytes -= bytes.length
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

function openingError(code: number, password: string): Error {
  if (code === BAD_PASSWORD)
    return codedError(
      password ? 'The password is not correct.' : 'This PDF needs a password to open.',
      'password'
    )
  if (code === BAD_FORMAT)
    return codedError('This file is not a PDF, or it is damaged beyond repair.', 'format')
  return new Error('Vellumora could not open this file. FPDF_LoadMemDocument failed')
}

/** For steps whose failure must not stop what comes after them, such as closing. */
function attempt<T>(step: () => T): T | undefined {
  try {
    return step()
  } catch {
    return undefined
  }
}
