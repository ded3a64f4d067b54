// A view of a document, and the pictures that were drawn of its pages.
import type { ScrollTarget, ViewState } from './view-state'

/** One view of a document and what was drawn for it. A window may show a document in two halves. */
export interface DocView {
  /** The document's id; the second half has a key of its own. */
  readonly viewKey: string
  view: ViewState
  readonly bitmaps: Map<number, CachedBitmap<PageCanvas>>
  /** Others call `Doc.goTo`; who shows the pages takes it. */
  scrollTo: ScrollTarget | null
  /** Where it is, as long as somebody shows it: a target that leads back there. */
  place?: () => ScrollTarget
}

export const newView = (viewKey: string, view: ViewState): DocView => ({
  viewKey,
  view,
  bitmaps: new Map(),
  // From the very top, where nothing has to scroll.
  scrollTo: { page: 0, above: Number.POSITIVE_INFINITY }
})

/** A canvas that shows a page, closed like a bitmap. */
export type PageCanvas = HTMLCanvasElement & Pick<ImageBitmap, 'close'>

/** A drawn page. Whoever drops one closes its bitmap. */
export interface CachedBitmap<Picture = ImageBitmap> {
  bmp: Picture
  w: number
  h: number
  /** Pixels per point. */
  scale: number
  /** The page's combined version when it was drawn. */
  ver: number
  /** Whether comments were hidden. */
  hide?: boolean
  /** Clockwise quarter turns that the page has made since. */
  turns?: number
}
