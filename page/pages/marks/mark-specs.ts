// The requests for page marks, as dialogs and batch steps make them.
import type { MarkPicture } from '../../../engine/marks/mark-types'
import type { Margins } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { allPages } from '../../core/document/page-selection'
import { parseRanges } from '../../core/util'
import type { Bates } from './fill-ins'

export interface PageSubset {
  /** Empty or "all" for every page. */
  range: string
  subset: 'all' | 'odd' | 'even'
}

export const EVERY_PAGE: PageSubset = { range: 'all', subset: 'all' }

export const isEveryPage = (range: string) => /^(all)?$/i.test(range.trim())

/** The chosen pages in the range's order, each once; null when the range can't be read. */
export function pagesOf(doc: Doc, { range, subset }: PageSubset): number[] | null {
  const pages = isEveryPage(range) ? allPages(doc) : parseRanges(range, doc.count)
  if (!pages) return null
  return [...new Set(pages)].filter(
    page => subset === 'all' || subset === (page % 2 ? 'even' : 'odd')
  )
}

/** Top or bottom, then left, centre or right. */
export const SLOTS = ['tl', 'tc', 'tr', 'bl', 'bc', 'br'] as const
export type Slot = (typeof SLOTS)[number]
export const NO_SLOTS: Record<Slot, string> = { tl: '', tc: '', tr: '', bl: '', bc: '', br: '' }

export type StampKind = 'header' | 'numbers' | 'bates'

/** Headers and footers, page numbers or Bates numbers. It is stored with them, as JSON. */
export interface StampSpec {
  slots: Record<Slot, string>
  font: string
  size: number
  color: string
  margins: Margins
  /** The number of the first chosen page. */
  start: number
  pages: PageSubset
  /** Left and right change places on even pages. */
  mirror: boolean
  bates?: Bates
  /** The artifact subtype of every slot, in place of "Header" and "Footer". */
  sub?: string
  kind?: StampKind
}

/** A picture or PDF page, with its size in points. */
export interface MarkFile extends MarkPicture {
  name: string
  w: number
  h: number
}

export interface MarkSpec {
  kind: 'watermark' | 'background'
  source: 'text' | 'color' | 'image' | 'pdf'
  text: string
  font: string
  size: number
  /** The text is as large as the page allows, whatever `size` says. */
  fit: boolean
  color: string
  file?: MarkFile
  /** Percent: of the page's width for a watermark, of the size that fits for a background. */
  scale: number
  opacity: number
  /** Degrees, counter-clockwise. */
  angle: number
  layout: 'center' | 'top' | 'bottom' | 'tile'
  behind: boolean
  pages: PageSubset
}

export const STAMP_FONTS: [font: string, label: string][] = [
  ['Helvetica', 'Helvetica (Arial)'],
  ['Helvetica-Bold', 'Helvetica Bold'],
  ['Times-Roman', 'Times'],
  ['Times-Bold', 'Times Bold'],
  ['Times-Italic', 'Times Italic'],
  ['Courier', 'Courier'],
  ['Courier-Bold', 'Courier Bold']
]
