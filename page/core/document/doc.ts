// An open PDF: its engine and file, its views and what was drawn for them, and what is selected.

import { noteFault } from '../../../common/faults'
import type { FilePlace } from '../../../common/file-place'
import { isTooLarge } from '../../../common/large-arrays'
import type { DocInfo, PageInfo, SearchHit } from '../../../engine/types'
import { cancelled, Refusal } from '../errors'
import { hook } from '../hook'
import { basename, clamp, copyBytes, uid } from '../util'
import { DocPages } from './doc-pages'
import { type CachedBitmap, type DocView, newView } from './doc-view'
import { type Engine, passOn, takeEngine } from './engine-client'
import type { XfaState } from './file-pages'
import { HeavyPages } from './heavy-pages'
import { KeptState, type Restart } from './kept-state'
import { pageNow } from './moved-pages'
import { type ChangeAct, mayChangeCertified, mayLoseSignatures, mustAllow } from './permissions'
import { type FileKey, keyOf, type Protection } from './protection'
import { RenderQueue } from './render-queue'
import type { UnreadPages } from './unread-pages'
import type { ScrollTarget, ViewState } from './view-state'

/** Text from the anchor `start` to the moving end, which lies on `page2` when that is there. */
export interface TextSelection {
  kind: 'text'
  page: number
  start: number
  end: number
  page2?: number
  end2?: number
}

export type Selection =
  | TextSelection
  | { kind: 'annots'; page: number; ids: string[] }
  /** `reading` is the page that was being read when they were selected. */
  | { kind: 'pages'; pages: number[]; reading?: number }

/** What a search found; replaced by a new record whenever results are added. */
export interface SearchState {
  query: string
  /** Bits: 1 match case, 2 whole words. */
  flags: number
  results: { page: number; hits: SearchHit[] }[]
  /** The current hit among all of them, -1 for none. */
  index: number
  running: boolean
  done: boolean
  total: number
  /** Known once it is done. */
  unread?: UnreadPages
}

/** A file of the document that lies in its engine. Whoever gets it ends it. */
export interface SavedParts {
  size: number
  part(from: number, to: number): Promise<Uint8Array>
  end(): void
}

/** Unsigned files up to this size stay in memory, for a restart of the engine. */
const KEPT_BYTES = 64 * 1024 * 1024

/** Whether a read-only document may be changed after all; asks the user. */
export const mayEditLocked = hook<(doc: Doc) => Promise<boolean>>('mayEditLocked')

/** Told of a document that hides more than before: whatever the program keeps of it may still tell that. */
export const dropTraces = hook<(doc: Doc) => Promise<void>>('dropTraces')

export class Doc extends DocPages {
  readonly id = uid()
  readonly queue = new RenderQueue()
  path: string | null = null
  name = 'Untitled'
  /** Raised by `touch`. */
  version = 0
  /** Raised whenever the document is marked changed. */
  edits = 0
  readonly mainView = newView(this.id, {
    zoom: 1,
    fit: 'width',
    mode: 'continuous',
    cover: false,
    rot: 0,
    page: 0
  })
  /** The second half of a split view. */
  twinOwn?: DocView
  /** The half that the user works in: commands zoom and move this one. */
  frontView: DocView = this.mainView
  sel: Selection | null = null
  readonly thumbs = new Map<number, CachedBitmap>()
  search: SearchState | null = null
  readonly listeners = new Set<() => void>()
  onChange: (() => void) | null = null
  closed = false
  /** Why the document is read-only, or "". */
  locked = ''
  /** Nobody watches the work on it (recipes, command-line jobs): what would be asked fails instead. */
  unattended = false

  // What other parts keep with the document.
  guides?: { x: number[]; y: number[] }
  hideAnnots?: boolean
  presentSaved?: ViewState
  /** Form-design tools are on. */
  designForms?: boolean
  xfa?: XfaState
  /** `edits` when the recovery copy of this run was written. */
  recoverVer?: number
  /** `edits` of what the document's file has. */
  savedVer = 0
  lastRestart?: number

  readonly heavyPages = new HeavyPages(this)
  readonly kept = new KeptState(this)

  #dirty = false

  constructor(public engine = takeEngine()) {
    super()
  }

  get view(): ViewState {
    return this.frontView.view
  }
  set view(view: ViewState) {
    this.frontView.view = view
  }
  get bitmaps(): DocView['bitmaps'] {
    return this.frontView.bitmaps
  }
  get scrollTo(): ScrollTarget | null {
    return this.frontView.scrollTo
  }
  get viewKey(): string {
    return this.frontView.viewKey
  }
  /** One, or both halves. */
  get views(): DocView[] {
    return this.twinOwn ? [this.mainView, this.twinOwn] : [this.mainView]
  }

  /** There are changes that aren't saved. */
  get dirty(): boolean {
    return this.#dirty
  }
  set dirty(dirty: boolean) {
    this.#dirty = dirty
    if (!dirty) return
    this.edits++
    void this.kept.renewSoon()
  }

  /** Takes a view of the document there, now or once it is on screen. A later call holds. */
  goTo(target: ScrollTarget, half = this.frontView): void {
    const page = clamp(target.page, 0, Math.max(0, this.count - 1))
    half.view.page = page
    half.scrollTo = { ...target, page }
    this.touch()
  }

  /** Tells everyone who shows the document that it looks different now. */
  touch(): void {
    this.version++
    this.onChange?.()
    for (const listener of this.listeners) listener()
  }

  /**
   * Fails with an `EngineError`: code "password" or "format" when that is why. With `firstPages`, a long
   * document shows sooner: the pages behind them are taken for alike until `readPages`. One that is given
   * by its place then shows before the engine has fetched all of it, unless it is far; code "whole" when it can't
   * be opened so.
   */
  async open(
    file: Uint8Array | FilePlace,
    key: FileKey = '',
    firstPages?: number
  ): Promise<DocInfo> {
    const { engine, id } = this
    await this.#prepare(engine)
    const isHere = file instanceof Uint8Array
    // What goes to the engine in parts is copied on its way.
    const moved = isHere && !isTooLarge(file) ? await copyBytes(file) : null
    const transfer = moved ? [moved.buffer] : []
    const arrives = !isHere && !file.isFar && firstPages !== undefined
    const content = moved ?? (isHere || arrives ? file : await engine.fetchFile(file))
    const password = typeof key === 'string' ? key : ''
    const info = await engine.callT('open', transfer, id, content, password, firstPages)
    this.opened(key, info)
    this.setInfo(info)
    this.guessPages()
    if (isHere) {
      const kept = this.keepBytes(file) ? file : null
      this.savedAs(kept)
      if (kept) this.kept.opened(kept)
    } else {
      this.savedAs(null)
      this.kept.opened(file)
      const arrival = arrives ? engine.completeFile(id) : Promise.resolve()
      arrival.then(
        () => this.kept.rest().catch(noteFault),
        () => {}
      )
      // Signatures are about all of its bytes.
      if (info.signatureCount) {
        await arrival
        this.savedAs(await engine.call('save', id, { incremental: true }))
      }
    }
    return info
  }

  /** Goes on in this engine as if it had been the document's all the time. */
  async resume(engine: Engine, { state, parts, edits, protection }: Restart): Promise<void> {
    await this.#prepare(engine)
    const files = new Map<number, Uint8Array>()
    for (const [number, part] of parts)
      files.set(number, part instanceof Uint8Array ? part : await engine.fetchFile(part))
    const buffers = [...files.values()].flatMap(({ buffer }) => (buffer as ArrayBuffer) ?? [])
    const info = await engine.callT('resume', buffers, this.id, state, files)
    void this.kept.rest().catch(noteFault)
    this.restoreProtection(protection)
    this.engine = engine
    // Pages that were read between two of them would close the note in which somebody is typing.
    for (const edit of edits) await this.redoSmall(edit)
    await this.reload(info)
  }

  async #prepare(engine: Engine): Promise<void> {
    engine.drawHeavy = request => this.heavyPages.draw(request)
    engine.hasUnsaved = () => this.dirty && this.recoverVer !== this.edits && !this.kept.isCurrent
    engine.beforeNewWork = () => this.kept.renew()
    await engine.ready
  }

  override savedAs(...args: Parameters<DocPages['savedAs']>): void {
    super.savedAs(...args)
    this.kept.saved()
  }

  /** Looks for damage in small parts. The first change would wait until that is done. */
  checkObjects(): Promise<void> {
    const { engine } = this
    return engine.inSpareTime(async () => !this.closed && engine.call('checkNextObjects', this.id))
  }

  /** The file's new place, or null for none; the name follows a path. */
  setFile(path: string | null): void {
    this.path = path
    if (path) this.name = basename(path)
  }

  /** Whether a file of this document stays in memory. */
  keepBytes(bytes: Uint8Array): boolean {
    return bytes.length <= KEPT_BYTES || (this.info?.signatureCount ?? 0) > 0
  }

  /** Pages came, went or moved, or the whole document was replaced. With `pages`, only these have turned. */
  async structureChanged(info?: DocInfo, pages?: number[]): Promise<void> {
    this.engine.forgetPages()
    await this.reload(info, pages)
  }

  /**
   * Forgets what was read or drawn, if not only `pages` have turned. The views stay at what they show, wherever
   * that stands now. `info` saves asking the engine for it.
   */
  async reload(info?: DocInfo, pages?: number[]): Promise<void> {
    const { pages: before } = this
    const places = this.views.map(half => half.place?.() ?? { page: half.view.page })
    await this.renewInfo(info)
    // What was read of a turned page is told out of date by its version.
    if (pages) this.#turnPictures(pages, before)
    else {
      this.#dropPictures()
      this.forgetReads()
      this.queue.cancel(() => true)
    }
    for (const [i, half] of this.views.entries()) {
      const place = places[i]!
      const { page, isGone } = pageNow(before, this.pages, place.page)
      if (isGone || page !== place.page) this.goTo(isGone ? { page } : { ...place, page }, half)
    }
    this.invalidate(pages ?? 'all')
  }

  /** False for a page that stopped the engine when it was drawn: it isn't tried again. */
  canDraw(page: number): boolean {
    const isDamaged = this.engine.refused.get(`draw ${page}`) === 'damaged'
    return !isDamaged && !this.heavyPages.givenUp.has(page)
  }

  /** Brings the data of an XFA form up to date with the answers. */
  async syncXfa(): Promise<void> {
    if (this.xfa?.changed) await this.xfa.sync()
    else if (this.filled.size && this.info?.formType === 3)
      await this.engine.call('copyAnswersToXfa', this.id, [...this.filled])
  }

  /** The whole file as it would be saved now. With a `date`, a changed one says that it was modified then. */
  async saveBytes(date?: Date): Promise<Uint8Array> {
    await this.syncXfa()
    return this.engine.call('save', this.id, { incremental: this.protection.incremental, date })
  }

  /** The same for a large document, whose file stays in the engine and is taken from there in parts. */
  async saveInParts(date?: Date): Promise<SavedParts> {
    await this.syncXfa()
    const { engine, id } = this
    const { incremental } = this.protection
    const { arrayInParts, size } = await engine.call('saveInParts', id, { incremental, date })
    return {
      size,
      part: (from, to) => engine.call('keptPart', arrayInParts, from, to),
      end: () => void engine.call('dropKept', arrayInParts).catch(() => {})
    }
  }

  /** Reloads the document from a full save of itself, which drops what nothing uses any more. */
  async compact(): Promise<void> {
    const { incremental, password } = this.protection
    if (incremental) return
    await this.inTurn(async () => {
      await this.syncXfa()
      const bytes = await this.engine.call('save', this.id, { rewrite: true })
      const info = await this.engine.callT(
        'replace',
        [bytes.buffer as ArrayBuffer],
        this.id,
        bytes,
        password
      )
      this.kept.forget()
      await this.structureChanged(info)
    })
  }

  /**
   * Goes on from another revision of its file, with no way back. The caller holds the turn. The engine opens the
   * file while `write` writes it; `opened` tells whether it could.
   */
  async startOver(
    bytes: Uint8Array,
    protection: Protection,
    write?: (opened: Promise<unknown>) => Promise<unknown>
  ): Promise<void> {
    const opened = this.engine.call('openNext', this.id, bytes, protection.password)
    try {
      await Promise.all([opened, write?.(opened)])
    } catch (failure) {
      this.engine.call('dropNext', this.id).catch(() => {})
      throw failure
    }
    const before = this.pages
    const info = await this.engine.call('goOn', this.id)
    this.forgetSteps()
    this.opened(keyOf(protection), info)
    this.savedAs(bytes)
    this.kept.forget()
    const isAlike = (page: PageInfo, i: number) => {
      const { w, h, rot } = before[i] ?? {}
      return page.w === w && page.h === h && page.rot === rot
    }
    // The pictures of the same pages stay until there are new ones.
    const isSame = info.pageCount === before.length && info.pages.every(isAlike)
    await this.structureChanged(info, isSame ? [] : undefined)
    if (isSame) this.invalidate('all')
  }

  /** Frees everything; the document can't be used afterwards. The next one may get its engine. */
  dispose(passesOnEngine = false): void {
    this.closed = true
    this.savedAs(null)
    this.kept.forget()
    this.xfa?.release()
    this.#dropPictures()
    this.queue.cancel(() => true)
    this.heavyPages.end()
    if (passesOnEngine) passOn(this.engine, this.id)
    else this.engine.terminate()
  }

  /** Whether the document may be changed now; asks when it is read-only. */
  async guard(): Promise<boolean> {
    if (!this.locked) return true
    if (this.unattended) throw new Refusal(`${this.name} is read-only.`)
    if (!(await mayEditLocked(this))) return false
    this.locked = ''
    return true
  }

  async mustEdit(act: ChangeAct = 'modify'): Promise<void> {
    mustAllow(this, act)
    if (!(await mayChangeCertified(this, act)))
      throw cancelled('Not changed: the file is certified.')
    await this.mustKeepSignatures()
    if (!(await this.guard())) throw cancelled('Not changed: the file is read-only.')
  }

  protected dropTraces(): Promise<void> {
    return dropTraces(this as Doc)
  }

  protected async mustKeepSignatures(): Promise<void> {
    if (!(await mayLoseSignatures(this))) throw cancelled('Not changed: the file is signed.')
  }

  #dropPictures(): void {
    for (const pictures of [this.thumbs, ...this.views.map(({ bitmaps }) => bitmaps)]) {
      for (const { bmp } of pictures.values()) bmp.close()
      pictures.clear()
    }
  }

  /** Until a page is drawn anew, its picture turns with it. */
  #turnPictures(pages: number[], before: PageInfo[]): void {
    for (const page of pages) {
      this.thumbs.get(page)?.bmp.close()
      this.thumbs.delete(page)
      const turns = this.pages[page]!.rot - before[page]!.rot + 4
      for (const { bitmaps } of this.views) {
        const picture = bitmaps.get(page)
        if (picture) picture.turns = ((picture.turns ?? 0) + turns) % 4
      }
    }
  }
}
