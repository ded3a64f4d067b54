// An open PDF: its engine, view, selection, and what was read of its pages, kept until they change.
import type {
  Annot,
  DocInfo,
  LinkTarget,
  PageInfo,
  PageText,
  Rect,
  SearchHit
} from '../../engine/types'
import { DocChanges } from './doc-changes'
import { Engine, RenderQueue } from './engine-client'
import { basename, uid } from './util'

export type PageMode = 'continuous' | 'single' | 'two-continuous' | 'two'
export type PageFit = 'width' | 'page' | 'height'

export interface ViewState {
  /** 1 is 100%. */
  zoom: number
  /** Null for a fixed zoom. */
  fit: PageFit | null
  mode: PageMode
  /** In the two-page modes the first page stands alone. */
  cover: boolean
  /** Clockwise quarter turns of the view, 0 to 3. */
  rot: number
  page: number
  /** Pages of a spread run right to left. */
  rtl?: boolean
}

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
  | { kind: 'pages'; pages: number[] }

/** Where the viewer shall scroll after its next layout. */
export interface ScrollRequest {
  page: number
  x?: number
  y?: number
  smooth?: boolean
}

export interface PageLink {
  rect: Rect
  target: LinkTarget
}

/** A page's text with the index at which each line starts. */
export interface LinedText extends PageText {
  lines: number[]
}

/** A drawn page. Whoever drops one closes its bitmap. */
export interface CachedBitmap {
  bmp: ImageBitmap
  w: number
  h: number
  /** Pixels per point. */
  scale: number
  /** The page's combined version when it was drawn. */
  ver: number
  /** Whether comments were hidden. */
  hide?: boolean
}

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
}

/** The envelope of a file encrypted for certificates. */
export interface CertLock {
  seed: Uint8Array
  envelopes: Uint8Array[]
  perms: number
}

/** Unsigned files up to this size stay in memory, for a restart of the engine. */
const KEPT_BYTES = 64 * 1024 * 1024

export class Doc extends DocChanges {
  /** Asks whether a read-only document may be changed; the message bar sets it. */
  static guardHook: ((doc: Doc) => Promise<boolean>) | null = null

  readonly id = uid()
  engine = new Engine()
  readonly queue = new RenderQueue()
  path: string | null = null
  name = 'Untitled'
  info: DocInfo | null = null
  password = ''
  /** The file as opened or last saved, when it is kept. */
  bytes: Uint8Array | null = null
  version = 0
  /** Content version of each page. */
  pageVer: number[] = []
  /** Version of each page's annotations. */
  annVer: number[] = []
  view: ViewState = { zoom: 1, fit: 'width', mode: 'continuous', cover: false, rot: 0, page: 0 }
  sel: Selection | null = null
  readonly bitmaps = new Map<number, CachedBitmap>()
  readonly thumbs = new Map<number, CachedBitmap>()
  search: SearchState | null = null
  scrollTo: ScrollRequest | null = null
  /** Saves are appended to the file, so that its signatures stay valid. */
  incremental = false
  readonly listeners = new Set<() => void>()
  onChange: (() => void) | null = null
  closed = false
  /** Why the document is read-only, or "". */
  locked = ''

  // What other parts keep with the document.
  /** Names the view; the second half of a split window has its own. */
  viewKey?: string
  /** This is the second half of a split window. */
  twin?: boolean
  /** The second view of a split window. */
  twinOwn?: { bitmaps: Map<number, CachedBitmap> }
  guides?: { x: number[]; y: number[] }
  hideAnnots?: boolean
  presentSaved?: ViewState
  /** Form-design tools are on. */
  designForms?: boolean
  /** A font with CFF outlines was embedded. */
  cff?: boolean
  /** A password change that the next full save applies. */
  securityPending?: unknown
  certLock?: CertLock
  /** `version` when the recovery copy of this run was written. */
  recoverVer?: number
  lastRestart?: number

  #dirty = false

  get pages(): PageInfo[] {
    return this.info?.pages ?? []
  }
  get count(): number {
    return this.info?.pageCount ?? 0
  }
  /** There are changes that aren't saved. */
  get dirty(): boolean {
    return this.#dirty
  }
  set dirty(dirty: boolean) {
    this.#dirty = dirty
  }

  /** Tells everyone who shows the document that it looks different now. */
  touch(): void {
    this.version++
    this.onChange?.()
    for (const listener of this.listeners) listener()
  }

  /** Fails with an `EngineError`: code "password" or "format" when that is why. */
  open(_bytes: Uint8Array, _password = ''): Promise<DocInfo> {
    throw new Error('TODO')
  }

  setInfo(_info: DocInfo): void {
    throw new Error('TODO')
  }

  refreshInfo(): Promise<void> {
    throw new Error('TODO')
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

  /** These pages look different or hold other things now. */
  invalidate(
    _pages: number[] | 'all',
    _scope: { content?: boolean; annots?: boolean } = { content: true, annots: true }
  ): void {
    throw new Error('TODO')
  }

  /** Pages came, went, moved or turned, or the whole document was replaced. */
  structureChanged(): Promise<void> {
    throw new Error('TODO')
  }

  annots(_page: number): Promise<Annot[]> {
    throw new Error('TODO')
  }
  /** The page's annotations when they are known, without asking the engine. */
  cachedAnnots(_page: number): Annot[] | null {
    throw new Error('TODO')
  }
  text(_page: number): Promise<LinedText> {
    throw new Error('TODO')
  }
  cachedText(_page: number): LinedText | null {
    throw new Error('TODO')
  }
  links(_page: number): Promise<PageLink[]> {
    throw new Error('TODO')
  }

  /** False for a page that stopped the engine when it was drawn: it isn't tried again. */
  canDraw(page: number): boolean {
    return !this.engine.refused.has(`draw ${page}`)
  }

  /** The whole file as it would be saved now. */
  saveBytes(): Promise<Uint8Array> {
    throw new Error('TODO')
  }

  /** Reloads the document from a full save of itself, which drops what nothing uses any more. */
  compact(): Promise<void> {
    throw new Error('TODO')
  }

  dispose(): void {
    throw new Error('TODO')
  }

  /** Whether the document may be changed now; asks when it is read-only. */
  async guard(): Promise<boolean> {
    if (!this.locked) return true
    if (Doc.guardHook && !(await Doc.guardHook(this))) return false
    this.locked = ''
    return true
  }

  async mustEdit(): Promise<void> {
    if (await this.guard()) return
    throw Object.assign(new Error('Not changed: the file is read-only.'), { quiet: true })
  }
}
