// How a document's pages are shown.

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
