// How wide the lines of a cell or a label may become before they run into what stands beside them.
import { readsRightToLeft } from '../../../common/bidi'
import { OBJECT } from '../../../common/page-objects'
import { rightOf } from '../../../common/rects'
import type { PageObject } from '../../../engine/content/content-types'
import type { Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { cachedBlocks } from '../blocks/blocks'
import { type ContentBlock, isEditableText } from '../blocks/grouping'
import { hasInk } from '../blocks/lines'
import { ALIGN } from '../blocks/paragraphs'
import { evenColumns } from '../blocks/shared-edges'

// In sizes of the text.
const GAP = 0.6
const PADDING = 0.3
/** The lines of another column may stand half a line higher. */
const SAME_ROW = 0.05
/** The rules between the columns of a table are thinner than this. */
const MAX_RULE = 3

/** Whether lines keep their right end when they become longer. */
export const growsLeft = ({ align, rtl, text }: ContentBlock): boolean =>
  align === ALIGN.right || (align === ALIGN.left && (rtl ?? readsRightToLeft(text)))

/** In points; no limit where nothing stands beside the block. */
export function roomBeside(doc: Doc, page: number, block: ContentBlock): number {
  const { box, ks, size, align } = block
  const own = new Set(ks)
  const [left, right] = [box.x, box.x + box.w]
  let [from, to] = [Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY]
  for (const object of cachedBlocks(doc, page)?.objs ?? []) {
    const { y, h, x, w } = object.box
    const isLevel = y + h > box.y + SAME_ROW * size && y < box.y + box.h - SAME_ROW * size
    if (!isLevel || own.has(object.k)) continue
    const gap = gapBefore(object)
    if (gap !== undefined && x >= right) to = Math.min(to, x - gap * size)
    else if (gap !== undefined && x + w <= left) from = Math.max(from, x + w + gap * size)
    else if (isFrame(object, size) && x < left && x + w > right) {
      to = Math.min(to, x + w - PADDING * size)
      from = Math.max(from, x + PADDING * size)
    }
  }
  const column = columnBeside(doc, page, block)
  if (column !== undefined) to = Math.min(to, column - GAP * size)
  const between = rulesAround(box, cachedBlocks(doc, page)?.objs ?? [])
  for (const around of [between, columnAround(doc, page, block)])
    if (around) {
      from = Math.max(from, around.x)
      to = Math.min(to, rightOf(around))
    }
  if (align === ALIGN.center) return box.w + 2 * Math.min(left - from, to - right)
  return growsLeft(block) ? right - from : to - left
}

/** The column in which a block stands, also where those beside it have ended. */
function columnAround(doc: Doc, page: number, { box, size }: ContentBlock): Rect | undefined {
  const isAround = ({ x, y, w, h }: Rect) =>
    box.x > x - PADDING * size &&
    rightOf(box) < x + w + PADDING * size &&
    box.y < y + h &&
    box.y + box.h > y
  const bands = cachedBlocks(doc, page)?.columns ?? []
  return bands.flatMap(band => evenColumns(band, doc.pages[page]!.w)).find(isAround)
}

/** In sizes of the text: how near the lines of a column are, and how long. */
const [NEAR, LONG] = [2, 8]

/** Where the column at the right begins whose lines go on above and below a heading, which stands between two of them. */
function columnBeside(doc: Doc, page: number, { box, size }: ContentBlock): number | undefined {
  const lines = (cachedBlocks(doc, page)?.blocks ?? []).flatMap(({ lines }) =>
    lines.filter(({ x, w }) => x > box.x + box.w && w > LONG * size)
  )
  const above = lines.filter(({ y, h }) => y + h <= box.y + size && y + h > box.y - NEAR * size)
  const under = box.y + box.h
  const below = lines.filter(({ y }) => y >= under - size && y < under + NEAR * size)
  const goesOn = above.filter(({ x }) => below.some(other => Math.abs(other.x - x) < size))
  return goesOn.length ? Math.min(...goesOn.map(({ x }) => x)) : undefined
}

/** The rule above a block that has its like below, as those of a table without column lines. */
function rulesAround(box: Rect, objects: PageObject[]): Rect | undefined {
  const rules = objects
    .filter(object => object.active && isDrawn(object) && object.box.h < MAX_RULE)
    .map(({ box }) => box)
    .filter(({ x, w }) => x < box.x + 1 && x + w > box.x + box.w - 1)
  const below = rules.filter(({ y }) => y > box.y + box.h - 1)
  const isLike = (a: Rect, b: Rect) => Math.abs(a.x - b.x) < 1 && Math.abs(a.w - b.w) < 1
  return rules.find(rule => rule.y < box.y && below.some(other => isLike(rule, other)))
}

function gapBefore(object: PageObject): number | undefined {
  if (isEditableText(object)) return hasInk(object) ? GAP : undefined
  const { type, box, active } = object
  const isRule = type === OBJECT.path && box.w < MAX_RULE
  const stands = box.h > 2 * MAX_RULE && (isRule || isDrawn(object))
  return active && (stands || type === OBJECT.image) ? PADDING : undefined
}

const isDrawn = ({ type, stroked, filled, color }: PageObject) =>
  type === OBJECT.path && (stroked || (filled && color !== '#ffffff'))

/** A border, or the background of a side bar or a card. That of a single line goes with its text. */
const isFrame = (object: PageObject, size: number) =>
  object.active && isDrawn(object) && (object.stroked || object.box.h > 2 * size)
