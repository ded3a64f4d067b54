// How a document's pages are shown, and where in them a view is to be.
import type { Point, Rect } from '../../../engine/types'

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

/** A page, or a height of it, near the top of the view. */
export interface PageTarget {
  page: number
  /** Below the page's top, in points. */
  y?: number
  /** The page's end in place of its top. */
  end?: boolean
  /** The view moves only if some of this part of the page is out of sight; without `y` it comes to the middle. */
  rect?: Rect
  /** The pixels of the view above it, by default a few. */
  above?: number
  /** The view may glide there. */
  smooth?: boolean
}

/** A page point that lies at a place of the view, in pixels from its top left corner. */
export interface PinnedPoint {
  page: number
  point: Point
  at: Point
  /** It lies there already, and stays through the next layout: nobody wants to go there. */
  keeps?: boolean
}

/** Where a view is to be as soon as it is on screen and its pages are laid out. */
export type ScrollTarget = PageTarget | PinnedPoint
