// What the content editor has selected and is editing. Light enough for command rows to import.
import type { Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import type { ContentBlock } from '../blocks/grouping'
import type { TextEdit, TextStyle } from '../text/text-edit'
import type { SnapGuide, SnapLines } from './drag-geometry'

export interface EditDrag {
  kind: 'marquee' | 'move' | 'resize' | 'width'
  /** Where the press was. */
  sx: number
  sy: number
  /** How far the pointer has come; for a move, after snapping. */
  dx: number
  dy: number
  /** Whether the pointer has gone far enough for this to be no click. */
  moved?: boolean
  /** The dragged corner, clockwise from the top left one. */
  k?: number
  /** The frame adds to the selection. */
  add?: boolean
  /** What a click selects instead: the next block under the pointer. */
  again?: ContentBlock
  /** The new box of a resize or width drag. */
  nb?: Rect
  guides?: SnapGuide[]
  /** The pointer has let go, and the page is being changed. */
  isWaiting?: boolean
  /** What the moved blocks may snap to. */
  lines?: SnapLines
}

class EditState {
  /** The page of the selection. */
  page = -1
  /** "page:id" of the block under the pointer. */
  hot = ''
  drag: EditDrag | null = null
  editing: TextEdit | null = null
  /** The look of the next new text. The family "=" stands for the fonts of the PDF. */
  style: TextStyle = {
    family: 'Helvetica',
    bold: false,
    italic: false,
    size: 12,
    color: '#000000',
    align: 0
  }
  #selected: { doc: Doc; page: number; ver: number; blocks: ContentBlock[] } | null = null

  /**
   * The selected blocks. Their keys name objects of one version of one page, so the selection is empty
   * once that page has changed or while another document is active. Set `page` first.
   */
  get sels(): ContentBlock[] {
    const own = this.#selected
    const holds = own?.doc === app.doc && own?.page === this.page
    return own && holds && own.doc.pageVer[own.page] === own.ver ? own.blocks : []
  }
  set sels(blocks: ContentBlock[]) {
    const { doc } = app
    const { page } = this
    this.#selected = doc && blocks.length ? { doc, page, ver: doc.pageVer[page], blocks } : null
  }

  get sel(): ContentBlock | undefined {
    return this.sels[0]
  }
  set sel(block: ContentBlock | null | undefined) {
    this.sels = block ? [block] : []
  }
}

export const editState = new EditState()

export const isStraightText = (block?: ContentBlock | null): block is ContentBlock =>
  block?.kind === 'text' && !block.fixed

/** The selected block, when that is one picture. */
export function onePicture(): ContentBlock | undefined {
  const { sels } = editState
  return sels.length === 1 && sels[0].kind === 'image' ? sels[0] : undefined
}

/** Makes a text block's look the current style. */
export function takeLook({ kind, fixed, bold, italic, size, color, align }: ContentBlock): void {
  if (kind !== 'text') return
  const family = fixed ? editState.style.family : '='
  editState.style = { family, bold, italic, size: Math.round(size * 10) / 10, color, align }
}

/** Redraws the overlays of the pages, the editing bar and the ribbon. */
export function redraw(doc: Doc): void {
  doc.touch()
  app.notify()
}
