// What is known of a document's pages: their number and sizes, and their text, comments and links, which are
// read once for each version of a page.
import { ACTION } from '../../../common/actions'
import { LINK } from '../../../common/annot-subtypes'
import type { Annot, DocInfo, LinkTarget, PageInfo, PageText, Rect } from '../../../engine/types'
import { fromE, overlaps } from '../util'
import { DocChanges } from './doc-changes'
import { PageReads } from './page-reads'
import { rightsUnder } from './permissions'
import { seenText } from './text-geometry'

export interface PageLink {
  rect: Rect
  target: LinkTarget
}

/** A page's text with the index at which each line starts. */
export interface LinedText extends PageText {
  lines: number[]
  /** With what layers hide, where they hide some. */
  whole?: PageText
}

/** Pages that are looked at in one go, so that others needn't wait for the engine. */
const UNITS_AT_A_TIME = 500

export abstract class DocPages extends DocChanges {
  info: DocInfo | null = null
  /** Content version of each page. */
  pageVer: number[] = []
  /** Version of each page's annotations. */
  annVer: number[] = []

  readonly #annots = new PageReads<Annot[]>()
  readonly #texts = new PageReads<LinedText>()
  readonly #links = new PageReads<PageLink[]>()
  #units = new Map<number, number>()
  /** Counts the readings: a later one calls the earlier off. */
  #unitRun = 0
  #savedOn?: Date
  /** The page list that holds guesses. */
  #guessed: PageInfo[] | null = null

  get pages(): PageInfo[] {
    return this.info?.pages ?? []
  }
  get count(): number {
    return this.info?.pageCount ?? 0
  }

  /** A long document opens with its first pages. Until `readPages`, the others are taken for alike. */
  protected guessPages(): void {
    const { pages, pageCount } = this.info!
    this.#guessed = pages.length < pageCount ? pages : null
    while (pages.length < pageCount)
      pages.push({ ...pages.at(-1)!, label: String(pages.length + 1), objectNumber: 0 })
  }

  /** Whether nothing has told of those others yet. */
  get unread(): boolean {
    return this.info !== null && this.info.pages === this.#guessed
  }

  async readPages(): Promise<void> {
    while (await this.engine.call('readNextPages', this.id));
    const { pages, pageCount } = await this.engine.call('info', this.id)
    if (!this.unread) return
    this.setInfo({ ...this.info!, pages, pageCount })
    this.touch()
  }

  setInfo(info: DocInfo): void {
    const { lock } = this.protection
    this.info = lock ? { ...info, ...rightsUnder(lock) } : info
    this.#tellSaving()
    this.#tellUnits()
    this.logicVer++
    for (const versions of [this.pageVer, this.annVer]) {
      while (versions.length < info.pageCount) versions.push(0)
      versions.length = info.pageCount
    }
  }

  /** Its changes are in its file since this moment. */
  savedOn(date: Date): void {
    this.#savedOn = date
    this.#tellSaving()
  }

  /** The engine's copy keeps the date with which it was opened. */
  #tellSaving(): void {
    const { metadata } = this.info ?? {}
    if (this.#savedOn && metadata?.modificationDate) metadata.modificationDate = this.#savedOn
  }

  /** Finds the pages whose lengths are in larger units than points. They are rare: everything else goes first. */
  async readUnits(): Promise<void> {
    const run = ++this.#unitRun
    const units = new Map<number, number>()
    for (let page = 0; page < this.count; page += UNITS_AT_A_TIME) {
      const some = await this.engine.call('userUnits', this.id, page, page + UNITS_AT_A_TIME)
      if (run !== this.#unitRun) return
      for (const [at, unit] of some) units.set(at, unit)
    }
    this.#units = units
    this.#tellUnits()
    if (units.size) this.touch()
  }

  #tellUnits(): void {
    for (const [page, unit] of this.#units)
      if (this.pages[page]) Object.assign(this.pages[page], { unit })
  }

  async refreshInfo(): Promise<void> {
    this.setInfo(await this.engine.call('info', this.id))
  }

  /** After pages may have come, gone or turned. `info` saves asking the engine for it. */
  protected async renewInfo(info?: DocInfo): Promise<void> {
    const [hadUnits, { count }] = [this.#units.size > 0, this]
    this.#units.clear()
    if (info) this.setInfo(info)
    else await this.refreshInfo()
    // Pages with larger units can only come from other files.
    if (hadUnits) await this.readUnits()
    else if (this.count > count) this.readUnits().catch(() => {})
  }

  /** These pages look different or hold other things now. */
  invalidate(
    pages: number[] | 'all',
    scope: { content?: boolean; annots?: boolean } = { content: true, annots: true }
  ): void {
    for (const page of pages === 'all' ? this.pageVer.keys() : pages) {
      if (scope.content) this.pageVer[page]!++
      if (scope.content || scope.annots) this.annVer[page]!++
    }
    this.touch()
  }

  protected forgetReads(): void {
    for (const reads of [this.#annots, this.#texts, this.#links]) reads.clear()
  }

  annots(page: number): Promise<Annot[]> {
    return this.#annots.read(page, this.annVer[page]!, () =>
      this.engine.call('annots', this.id, page)
    )
  }

  /** The page's annotations when they are known, without asking the engine. */
  cachedAnnots(page: number): Annot[] | null {
    return this.#annots.known(page, this.annVer[page]!)
  }

  text(page: number): Promise<LinedText> {
    return this.#texts.read(page, this.pageVer[page]!, async () => {
      const text = await this.engine.call('pageText', this.id, page)
      return { ...seenText(text), lines: lineStarts(text.chars) }
    })
  }

  cachedText(page: number): LinedText | null {
    return this.#texts.known(page, this.pageVer[page]!)
  }

  /** Link annotations first, then the web addresses in the page's text that none of them covers. */
  links(page: number): Promise<PageLink[]> {
    return this.#links.read(page, this.pageVer[page]!, async () => {
      const [annots, addresses] = await Promise.all([
        this.annots(page),
        this.engine.call('webLinks', this.id, page).catch(() => [])
      ])
      const links = annots.flatMap(({ type, rect, target }): PageLink[] =>
        type === LINK && target ? [{ rect: fromE(rect), target }] : []
      )
      const found = addresses.flatMap(({ url, rects }) =>
        rects
          .filter(rect => !links.some(link => overlaps(link.rect, rect)))
          .map((rect): PageLink => {
            return { rect, target: { type: 'action', action: { type: ACTION.web, uri: url } } }
          })
      )
      return [...links, ...found]
    })
  }
}

/** The index of each line's first character. */
function lineStarts(chars: string[]): number[] {
  const starts = [0]
  chars.forEach((char, i) => {
    if (char === '\n') starts.push(i + 1)
  })
  return starts
}
