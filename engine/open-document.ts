// An open document: what PDFium has loaded of it, its versions for undo, and the way to its file.
import { attempt } from './attempt'
import { documentInfo } from './document/document-info'
import type { DrawnFields } from './fields/drawn-fields'
import { needsWhole } from './file/arriving-file'
import { badFormat, type OpenedFile, openFile, openOrRepair } from './file/file-opening'
import { isInOrder } from './file/file-repair'
import { FileVersion } from './file/file-version'
import { compacted, LoadedFile } from './file/loaded-file'
import { type Origin, repairedOrigin } from './file/origin'
import { fetchPageTree } from './file/page-tree-fetching'
import { withoutMissingPages } from './file/page-tree-repair'
import { openSaved } from './file/saved-file'
import { type SaveOptions, savedBytes } from './file/saving'
import { readSignatureFields, type SignatureFields } from './file/signature-fields'
import { type Snapshot, Snapshots } from './file/snapshots'
import type { CachedPage } from './pages/page-cache'
import { PageCache } from './pages/page-cache'
import { type PageReading, readPages } from './pages/page-reading'
import type { PdfEngine } from './pdf-engine'
import { HardPages } from './reading/hard-pages'
import { forgetFonts } from './text/fonts'
import type { DocInfo, PageGeometry, PageInfo } from './types'

/** Page content that isn't in the document yet; a run of additions is batched to be quick. */
export interface PendingContent {
  /** Puts it into the document. */
  settle(): void
  /** Drops it. */
  close(): void
}

/** What PDFium has open. Whatever puts another file in its place starts a new one. */
interface Loaded {
  pageCount: number
  /** Those that were read until now. */
  pages: PageInfo[]
  geometries: PageGeometry[]
  file: LoadedFile
  pageCache: PageCache
  /** Pages that stay loaded while some of their objects are hidden. */
  heldPages: Map<number, CachedPage>
  /** By page, as far as it has been drawn. */
  drawnFields: Map<number, DrawnFields | null>
  /** PDFium's form-fill environment, if the document can't have changed since it was made. */
  form?: { handle: number; info: number }
  /** The document as a file, if it can't have changed since it was written. */
  current?: FileVersion
  pending?: PendingContent
  /** PDFium has read so much just to open it. */
  openedWith: number
  /** It goes on waiting whatever is asked of the document. */
  isHeldBack?: boolean
  signatureFields?: SignatureFields
}

/** What PDFium may have read of a file before it begins anew, beside what that itself makes it read. */
const MOST_READ = 16_000_000
const READS_FOR_OPENING = 20

/** So that whoever draws a page of a long document needn't wait for all of them. */
const PAGES_AT_A_TIME = 5000

/** How many bytes incremental updates may always add before a full save. */
const SPARE = 10_000_000

export class OpenDocument {
  /** Bytes of the file as opened or last replaced. */
  size: number
  readonly snapshots = new Snapshots()
  hardPages = new HardPages()
  /** The password that opens the document; "" for none. */
  password = ''
  origin!: Origin
  /** The file's size after its last full save, without superseded objects. */
  private compactSize: number
  private loadedNow!: Loaded
  private isOpen = false
  /** Operations that go on while others get their turn. */
  private atWork = 0
  /** What the document is to go on with, open beside it. */
  private next?: OpenedFile

  constructor(
    readonly engine: PdfEngine,
    readonly id: string,
    opened: OpenedFile
  ) {
    this.size = opened.file.length
    this.compactSize = opened.file.length
    this.take(opened)
  }

  // Reading and changing

  /** Makes PDFium's document complete, so that it can be read: changes that wait are put into it. */
  forReading(): this {
    const pending = this.due
    if (pending) {
      this.now.pending = undefined
      pending.settle()
    }
    // Settling has reloaded the document.
    this.engine.inUse = this.now.file
    return this
  }

  /**
   * The same for whoever changes PDFium's document, or goes by what PDFium says while changing the file. A
   * damaged file is repaired first, and the document has to be written anew before it is a file again.
   */
  forChange(): this {
    const repair = this.forReading().repaired()
    if (repair) this.reload(repair)
    this.closeForm()
    this.now.current = undefined
    this.now.file.mayBeChanged = true
    return this.forReading()
  }

  /** Notes an operation that goes on using what PDFium has loaded. */
  async during<T>(work: Promise<T>): Promise<T> {
    this.atWork++
    try {
      return await work
    } finally {
      this.atWork--
    }
  }

  /**
   * PDFium keeps every stream that it has read, and writes them all with the next change: after a search, that
   * would be a whole scan. So between two operations it begins anew with the document, unless the next one is
   * about a `page` that it would have to read again.
   */
  beginAnew(page?: unknown): void {
    const { engine, now, pageCache } = this
    const { file, heldPages, openedWith, pending } = now
    const { bytesRead } = engine.files.sourceOf(file.docPtr)!
    if (bytesRead < MOST_READ + READS_FOR_OPENING * openedWith) return
    const isInUse = pageCache.loaded.some(one => one.isInUse)
    if (pageCache.has(page as number) || isInUse || heldPages.size || pending || this.atWork) return
    if (file.mayBeChanged) {
      this.reload(this.version(), true)
      return
    }
    const docPtr = engine.files.open(file.file, this.password)
    if (!docPtr) return
    this.release()
    file.docPtr = docPtr
    now.pageCache = new PageCache(engine.m, docPtr)
  }

  private get due(): PendingContent | undefined {
    const { pending, isHeldBack } = this.now
    return isHeldBack ? undefined : pending
  }

  /** Runs `use` on a loaded page, while changes to others go on waiting: applying them would reload it. */
  holdingBack<T>(use: () => T): T {
    const { now } = this
    const before = now.isHeldBack
    now.isHeldBack = true
    try {
      return use()
    } finally {
      now.isHeldBack = before
    }
  }

  /** What a damaged file is repaired to. The document goes on from there. */
  private repaired(): FileVersion | null {
    const { file } = this.now
    const result = file.repair
    if (result && this.origin.repair?.result !== result)
      this.origin = repairedOrigin(this.origin, file.file, result)
    return result
  }

  // What PDFium has of it. Changes may still wait: `forReading` comes first where these matter.

  private get now(): Loaded {
    if (!this.isOpen) throw new Error('This document is not open.')
    return this.loadedNow
  }

  /** When a document opens, maybe only the first ones are read. */
  get hasReadPages(): boolean {
    return this.now.pages.length >= this.now.pageCount
  }

  /** The same, with all pages. */
  private get whole(): Loaded {
    const { pageCount, pages, geometries: geo } = this.now
    if (!this.hasReadPages) {
      const { m, mem } = this.engine
      attempt(() => fetchPageTree(openSaved(this.now.file.file, this.password)))
      if (!readPages(m, mem, this.docPtr, { pages, geo }, pageCount)) this.repairPageTree()
    }
    return this.now
  }

  /** Reads some of the pages ahead of `whole`. False when there is nothing left to read. */
  readNextPages(): boolean {
    const { pageCount, pages, geometries: geo } = this.now
    const { m, mem } = this.engine
    const end = Math.min(pages.length + PAGES_AT_A_TIME, pageCount)
    // A page that is missing is seen to once they are all needed.
    const isRead = readPages(m, mem, this.docPtr, { pages, geo }, end)
    return isRead && end < pageCount
  }

  /** Goes on with the pages that are there, when the page tree promises one that isn't. */
  private repairPageTree(): void {
    const { engine, password, origin } = this
    const { file } = this.now
    const result = withoutMissingPages(openSaved(file.repair ?? file.file, password))
    const opened = openFile(engine, result, password)
    if (opened.read.pages.length < opened.count) {
      engine.m.FPDF_CloseDocument(opened.docPtr)
      throw badFormat()
    }
    this.take(opened)
    this.compactSize = result.length
    this.origin = { ...repairedOrigin(origin, file.file, result), lacksPages: true }
  }

  get pageCache(): PageCache {
    return this.now.pageCache
  }

  /** PDFium's handle. */
  get docPtr(): number {
    return this.now.file.docPtr
  }

  get pages(): PageInfo[] {
    return this.whole.pages
  }

  get geometries(): PageGeometry[] {
    return this.whole.geometries
  }

  get loaded(): LoadedFile {
    return this.whole.file
  }

  /** For whoever needs no more pages than were read: of a file that is still arriving, all would be fetched. */
  get soFar(): Readonly<Pick<Loaded, 'file' | 'current'>> {
    return this.now
  }

  get heldPages(): Map<number, CachedPage> {
    return this.whole.heldPages
  }

  get drawnFields(): Map<number, DrawnFields | null> {
    return this.now.drawnFields
  }

  get current(): FileVersion | undefined {
    return this.whole.current
  }

  get pending(): PendingContent | undefined {
    return this.whole.pending
  }

  set pending(content: PendingContent | undefined) {
    this.whole.pending = content
  }

  page(page: number): PageInfo {
    const info = this.now.pages[page] ?? this.pages[page]
    if (!info) throw new Error(`There is no page ${page + 1}.`)
    return info
  }

  geo(page: number): PageGeometry {
    this.page(page)
    return this.now.geometries[page]
  }

  // Its file

  /** Puts another file in the document's place. */
  private exchange(file: FileVersion, password: string, known?: PageReading): void {
    this.forReading()
    const opened = openFile(this.engine, file, password, known)
    // What the new file is appended to is for the caller to say.
    const { origin } = this
    this.take(opened)
    this.origin = origin
  }

  /** Goes on with a file that PDFium has opened. */
  private take({ file, docPtr, password, count, read, origin, isUnproven }: OpenedFile): void {
    const { engine } = this
    this.close()
    this.loadedNow = {
      pageCount: count,
      pages: read.pages,
      geometries: read.geo,
      file: new LoadedFile(engine, file, docPtr, password, !isUnproven),
      pageCache: new PageCache(engine.m, docPtr),
      openedWith: engine.files.sourceOf(docPtr)!.bytesRead,
      heldPages: new Map(),
      drawnFields: new Map()
    }
    this.password = password
    this.origin = origin
    this.isOpen = true
  }

  /** Takes the document out of PDFium. */
  close(): void {
    if (!this.isOpen) return
    const { engine, loadedNow } = this
    const { file, heldPages, drawnFields, pending } = loadedNow
    attempt(() => pending?.close())
    for (const page of heldPages.values()) attempt(() => page.release())
    for (const fields of drawnFields.values()) attempt(() => fields?.close())
    this.release()
    if (engine.inUse === file) engine.inUse = undefined
    this.isOpen = false
  }

  /** Takes some more of a file that is still arriving. False once it is there, and found in order. */
  async takeMore(): Promise<boolean> {
    const { file } = this.now.file
    if (await file.arriving?.takeSome()) return true
    if (!isInOrder(file, this.password)) throw needsWhole()
    return false
  }

  /** Closes what PDFium has of it. */
  private release(): void {
    const { engine, loadedNow } = this
    const { pageCache, file } = loadedNow
    attempt(() => forgetFonts(engine, file.docPtr))
    this.closeForm()
    pageCache.close()
    engine.m.FPDF_CloseDocument(file.docPtr)
  }

  /** The versions of its file that are kept. */
  get files(): FileVersion[] {
    return [this.loadedNow.file.file, ...this.snapshots.files]
  }

  /** The document as a file; written anew only when it may have changed. */
  version(): FileVersion {
    const { file } = this.now.file
    // Nothing changes it while it arrives, and looking for damage would fetch all of it.
    if (!file.isWhole) return file
    if (this.due) this.forReading()
    const { whole } = this
    if (!whole.current) {
      this.repaired()
      whole.current = this.withChanges()
    }
    return whole.current
  }

  /** The same in one piece, for which a large document is copied. */
  written(): Uint8Array<ArrayBuffer> {
    return this.version().whole()
  }

  private withChanges(): FileVersion {
    const file = this.now.file.withChanges()
    if (!this.hasOutgrown(file)) return file
    const short = compacted(this.engine, file, this.password)
    this.compactSize = short.length
    return FileVersion.of(short)
  }

  /** A signed file never has: a signature covers a byte range, which must stay at its start. */
  private hasOutgrown({ length }: FileVersion): boolean {
    return length > 2 * this.compactSize + SPARE && !this.signatureFields().signatures.length
  }

  save(options: SaveOptions = {}): Uint8Array<ArrayBuffer> {
    return savedBytes(this, options)
  }

  /** Reloads the document without the objects that are deleted or superseded. It breaks signatures. */
  compact(): void {
    this.reload(compacted(this.engine, this.version(), this.password), true)
  }

  /**
   * Exchanges the document's file for a changed one of the same pages, unnoticed by whoever has it open. When
   * their sizes, rotations and labels are the same too, they aren't read again.
   */
  reload(
    file: Uint8Array<ArrayBuffer> | FileVersion,
    samePages = false,
    password = this.password
  ): void {
    const { pages, geometries: geo } = this.whole
    const known = samePages ? { pages, geo } : undefined
    const version = FileVersion.of(file)
    this.exchange(version, password, known)
    if (!this.hasOutgrown(version)) this.now.current = version
  }

  /** Goes on with another file, which counts as the user's own from here on. */
  replace(bytes: Uint8Array | ArrayBuffer, password = ''): DocInfo {
    this.openNext(bytes, password)
    return this.goOn()
  }

  /** What another document opens that is to be as this one is now. */
  asOpened(): OpenedFile {
    const { file, password, origin } = this.asItIs()
    return { ...openFile(this.engine, file, password), origin }
  }

  /** Opens the file that `goOn` will put in the document's place, so that it can be written meanwhile. */
  openNext(bytes: Uint8Array | ArrayBuffer, password = ''): void {
    this.dropNext()
    this.next = openFile(this.engine, FileVersion.of(bytes), password || this.password)
  }

  dropNext(): void {
    if (this.next) this.engine.m.FPDF_CloseDocument(this.next.docPtr)
    this.next = undefined
  }

  goOn(): DocInfo {
    const { next } = this
    if (!next) throw new Error('There is no other file to go on with.')
    this.next = undefined
    this.take(next)
    this.size = next.file.length
    this.compactSize = next.file.length
    return this.info()
  }

  // Undo

  snapshot(): number {
    return this.snapshots.add(this.asItIs())
  }

  asItIs(): Snapshot {
    // Writing the file may repair it, and then it has another origin.
    const file = this.version()
    const { password, origin } = this
    return { file, password, origin }
  }

  restore(snap: number): DocInfo {
    const { file, password, origin } = this.snapshots.get(snap)
    this.exchange(file, password)
    this.now.current = file
    this.origin = origin
    return this.info()
  }

  // Its form

  /**
   * PDFium's form-fill environment. Opening one reads the whole form, so the document keeps it until something
   * may change it.
   */
  form(): number {
    const { m } = this.engine
    const { now } = this.forReading()
    if (!now.form) {
      const info = m.PDFiumExt_OpenFormFillInfo()
      now.form = { info, handle: m.PDFiumExt_InitFormFillEnvironment(this.docPtr, info) }
    }
    return now.form.handle
  }

  private closeForm(): void {
    const { form } = this.loadedNow
    if (!form) return
    this.engine.m.PDFiumExt_ExitFormFillEnvironment(form.handle)
    this.engine.m.PDFiumExt_CloseFormFillInfo(form.info)
    this.loadedNow.form = undefined
  }

  // Information

  /** Of its pages all are told, or those that were read until now. */
  info(allPages = true): DocInfo {
    return documentInfo(this.forReading(), allPages ? this.whole : this.now)
  }

  signatureFields(): SignatureFields {
    const { now } = this
    const hasForm = this.engine.m.FPDF_GetFormType(this.docPtr) !== 0
    const read = () => attempt(() => now.file.read(readSignatureFields))
    // Read on first need: only reloading changes them.
    now.signatureFields ??= (hasForm && read()) || { count: 0, signatures: [] }
    return now.signatureFields
  }
}

/** Opens a user's file for as long as something is taken from it. Whoever gets it closes it. */
export const openDocument = (
  engine: PdfEngine,
  id: string,
  file: Uint8Array | ArrayBuffer,
  password = '',
  firstPages = Number.POSITIVE_INFINITY
) => new OpenDocument(engine, id, openOrRepair(engine, file, password, firstPages))
