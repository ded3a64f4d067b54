// The pages of a document that PDFium has loaded. The last few stay for some seconds: most are asked for again.
import type { WrappedPdfiumModule } from '@embedpdf/pdfium'

const MOST_PAGES = 10
const KEPT_MS = 5000

export class CachedPage {
  /** Set once the text page has been made; whoever closes it early must clear it. */
  textPagePtr?: number
  /** Set once PDFium takes objects for changed that aren't, and would regenerate the content stream. */
  isSpoilt = false
  private users = 0
  private expiry?: ReturnType<typeof setTimeout>
  private isClosed = false

  constructor(
    private readonly m: WrappedPdfiumModule,
    readonly docPtr: number,
    readonly pageIdx: number,
    readonly pagePtr: number,
    private readonly forget: () => void
  ) {}

  getTextPage(): number {
    this.textPagePtr ??= this.m.FPDFText_LoadPage(this.pagePtr)
    return this.textPagePtr
  }

  get isInUse(): boolean {
    return this.users > 0
  }

  take(): this {
    clearTimeout(this.expiry)
    this.users++
    return this
  }

  /** Gives back what was taken. The page is closed some time after the last one has done so. */
  release(): void {
    if (this.isClosed || --this.users) return
    this.expiry = setTimeout(() => this.close(), KEPT_MS)
  }

  close(): void {
    if (this.isClosed) return
    this.isClosed = true
    clearTimeout(this.expiry)
    if (this.textPagePtr !== undefined) this.m.FPDFText_ClosePage(this.textPagePtr)
    this.m.FPDF_ClosePage(this.pagePtr)
    this.forget()
  }
}

export class PageCache {
  /** The one that was taken longest ago comes first. */
  private readonly pages = new Map<number, CachedPage>()
  /** What was loaded for one operation only. The next one often asks for the same page. */
  private passing?: CachedPage

  constructor(
    private readonly m: WrappedPdfiumModule,
    readonly docPtr: number
  ) {}

  get loaded(): CachedPage[] {
    return [...this.pages.values()]
  }

  has(index: number): boolean {
    return this.pages.has(index)
  }

  /** Loads a page, which stays until it is released. */
  acquire(index: number): CachedPage {
    if (this.passing?.pageIdx === index) this.passing = undefined
    const page = this.pages.get(index) ?? this.load(index)
    this.pages.delete(index)
    this.pages.set(index, page)
    return page.take()
  }

  /** Runs `use` on a page. One that wasn't loaded before is closed when the next one is loaded. */
  borrow<T>(index: number, use: (page: CachedPage) => T): T {
    const isPassing = !this.has(index) || this.passing?.pageIdx === index
    const page = this.acquire(index)
    try {
      return use(page)
    } finally {
      page.release()
      if (isPassing) this.passing = page
    }
  }

  close(): void {
    for (const page of this.loaded) page.close()
  }

  private load(index: number): CachedPage {
    if (!this.passing?.isInUse) this.passing?.close()
    if (this.pages.size >= MOST_PAGES) this.loaded.find(page => !page.isInUse)?.close()
    const pagePtr = this.m.FPDF_LoadPage(this.docPtr, index)
    return new CachedPage(this.m, this.docPtr, index, pagePtr, () => this.pages.delete(index))
  }
}
