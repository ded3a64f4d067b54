// The margins of a Word document's pages, from where the PDF's pages have their content.
import { groupBy } from '../../../../common/group-by'
import {
  isText,
  type PageBlock,
  type PageModel,
  type RichPage
} from '../../../../common/layout/model'
import { bottomOf, rightOf, unionRects } from '../../../../common/rects'
import type { Rect } from '../../../../engine/types'
import type { Frame } from './docx-blocks'
import { extentOf, type HeaderPlan } from './docx-headers'

export interface Sheet {
  w: number
  h: number
  top: number
  bottom: number
  left: number
  right: number
  /** How far the header and the footer are from the paper's edges. */
  header: number
  footer: number
}

/** Word takes no larger page. */
export const LARGEST_SIDE = 1584
const USUAL_MARGIN = 54
const WIDEST_MARGIN = 72
/** Room for a few lines more than the PDF has, so that a page doesn't run over. */
const SLACK = 40

const isInFlow = (block: PageBlock) =>
  isText(block) ? !block.aside : block.kind !== 'img' || block.float !== 'behind'

/** A few pages that reach further out don't move the margins. */
function frameOf(boxes: Rect[]): Frame {
  const outer = Math.floor(boxes.length / 4)
  return {
    left: boxes.map(({ x }) => x).sort((a, b) => a - b)[outer],
    right: boxes.map(rightOf).sort((a, b) => b - a)[outer]
  }
}

/**
 * Pages of one size share their side margins, and those that also share a header have one sheet.
 * A page's frame is what the sheet's margins stand for on it.
 */
export function sheetsOf(
  pages: RichPage[],
  { runs }: HeaderPlan
): Map<PageModel, { sheet: Sheet; frame: Frame }> {
  const found = new Map<PageModel, { sheet: Sheet; frame: Frame }>()
  const sizeOf = ({ w, h }: PageModel) => `${Math.round(w)} ${Math.round(h)}`
  for (const alike of groupBy(pages, sizeOf).values()) {
    const { w, h } = alike[0]
    const margin = Math.min(USUAL_MARGIN, w / 8, h / 8)
    const blank = { x: margin, y: margin, w: w - 2 * margin, h: h - 2 * margin }
    const contentOf = (some: PageModel[]) =>
      some.flatMap(({ blocks }) => {
        const boxes = blocks.filter(isInFlow).map(({ bb }) => bb)
        return boxes.length ? unionRects(boxes) : []
      })
    const boxes = contentOf(alike)
    if (!boxes.length) boxes.push(blank)
    // The left and right pages of a book have their text at different places.
    const sides = [0, 1].map(side => contentOf(alike.filter(({ i }) => i % 2 === side)))
    const isBook = sides.every(side => side.length > 2)
    const frames = sides.map(side => frameOf(isBook ? side : boxes))
    const [first] = frames
    const left = Math.max(0, Math.min(first.left, w / 3))
    const isFull = first.right - first.left > w / 2
    const right = Math.max(0, isFull ? w - first.right : Math.min(w - first.right, left))
    for (const run of groupBy(alike, page => runs.get(page)).values()) {
      const own = contentOf(run)
      const all = own.length ? unionRects(own) : blank
      const headers = run.flatMap(({ header }) => extentOf(header) ?? [])
      const footers = run.flatMap(({ footer }) => extentOf(footer) ?? [])
      const header = headers.reduce((most, { bottom }) => Math.max(most, bottom), 0)
      const footer = footers.reduce((most, { top }) => Math.max(most, h - top), 0)
      const sheet: Sheet = {
        w,
        h,
        left,
        right,
        top: Math.max(0, Math.min(WIDEST_MARGIN, all.y - 2), header),
        bottom: Math.max(0, Math.min(WIDEST_MARGIN, h - bottomOf(all) - SLACK), footer),
        header: Math.max(0, Math.min(...headers.map(({ top }) => top), header)),
        footer: Math.max(0, Math.min(...footers.map(({ bottom }) => h - bottom), footer))
      }
      for (const page of run) {
        const own = frames[page.i % 2]
        const isShifted = Math.abs(own.right - own.left - (first.right - first.left)) < 12
        const start = left + (isShifted ? own.left - first.left : 0)
        found.set(page, { sheet, frame: { left: start, right: start + w - left - right } })
      }
    }
  }
  return found
}
