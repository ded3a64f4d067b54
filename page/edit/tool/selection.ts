// Finding blocks on a page, and the changes that keep them selected.
import type { Matrix } from '../../../common/matrix'
import type { PathStyle } from '../../../engine/content/content-types'
import type { Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { cancelled } from '../../core/errors'
import { inRect } from '../../core/util'
import { blocksNow, type ContentBlock, pageBlocks } from '../blocks/blocks'
import { editState, redraw } from './state'

const HIT_ORDER = ['text', 'image', 'path']

/** The blocks under a point: text first, then pictures, then shapes, the smallest of a kind first. */
export function blocksAt(doc: Doc, page: number, x: number, y: number): ContentBlock[] {
  const isThin = ({ kind, box }: ContentBlock) => kind === 'path' && Math.min(box.w, box.h) < 4
  const rank = ({ kind }: ContentBlock) => HIT_ORDER.indexOf(kind)
  return blocksNow(doc, page)
    .filter(block => inRect(block.box, x, y, isThin(block) ? 3 : 2))
    .sort((a, b) => rank(a) - rank(b) || a.box.w * a.box.h - b.box.w * b.box.h)
}

export function blockAt(doc: Doc, page: number, x: number, y: number): ContentBlock | undefined {
  return blocksAt(doc, page, x, y)[0]
}

type WantedBlock = Pick<ContentBlock, 'kind' | 'box'>

/** After a change: selects the blocks of the regrouped page that stand at these boxes. */
async function reselect(doc: Doc, page: number, wanted: WantedBlock[]): Promise<void> {
  const { blocks, ver } = await pageBlocks(doc, page)
  if (ver !== doc.pageVer[page] || editState.editing) return
  const taken = new Set<ContentBlock>()
  for (const { kind, box } of wanted) {
    let best: ContentBlock | undefined
    let least = Number.POSITIVE_INFINITY
    for (const block of blocks) {
      const cost = block.kind === kind && !taken.has(block) ? mismatch(block.box, box) : least
      if (cost < least) [best, least] = [block, cost]
    }
    if (best) taken.add(best)
  }
  editState.page = page
  editState.sels = [...taken]
  redraw(doc)
}

function mismatch(a: Rect, b: Rect): number {
  const distance = Math.abs(a.x - b.x + (a.w - b.w) / 2) + Math.abs(a.y - b.y + (a.h - b.h) / 2)
  const growth = Math.abs(a.w - b.w) + Math.abs(a.h - b.h)
  return distance > 3 || growth > 30 ? Number.POSITIVE_INFINITY : 4 * distance + growth
}

/** A number on a ball belongs to its line, and can also be chosen by itself. */
export const keysOf = (blocks: ContentBlock[]): number[] => [
  ...new Set(blocks.flatMap(block => block.ks))
]

/**
 * Changes the selected blocks as one undo step, and selects them again where `boxOf` says that they
 * are then; with null they aren't selected again.
 */
export async function changeSel(
  doc: Doc,
  label: string,
  work: (page: number, blocks: ContentBlock[]) => Promise<unknown>,
  boxOf: ((block: ContentBlock) => Rect) | null = block => block.box
): Promise<void> {
  const { page, sels } = editState
  if (!sels.length) return
  const ver = doc.pageVer[page]
  const checked = () => {
    // A change that ran first may have given the keys to other objects.
    if (doc.pageVer[page] !== ver) throw cancelled()
    return work(page, sels)
  }
  await doc.change(label, checked, [page])
  if (boxOf)
    await reselect(
      doc,
      page,
      sels.map(block => ({ kind: block.kind, box: boxOf(block) }))
    )
}

const transform = (doc: Doc, matrix: Matrix) => (page: number, blocks: ContentBlock[]) =>
  doc.engine.call('transformObjects', doc.id, page, keysOf(blocks), matrix)

export async function moveSel(doc: Doc, dx: number, dy: number): Promise<void> {
  if (!dx && !dy) return
  const moved = ({ box }: ContentBlock) => ({ ...box, x: box.x + dx, y: box.y + dy })
  await changeSel(doc, 'Move', transform(doc, [1, 0, 0, 1, dx, dy]), moved)
}

/** Stretches the one selected picture or shape to a new box. */
export async function resizeSel(doc: Doc, to: Rect): Promise<void> {
  const { sel } = editState
  if (!sel) return
  const { x, y, w, h } = sel.box
  const sx = w > 0.5 ? to.w / w : 1
  const sy = h > 0.5 ? to.h / h : 1
  const label = sel.kind === 'image' ? 'Resize picture' : 'Resize shape'
  const matrix: Matrix = [sx, 0, 0, sy, to.x - x * sx, to.y - y * sy]
  await changeSel(doc, label, transform(doc, matrix), () => ({ ...to, w: w * sx, h: h * sy }))
}

export async function deleteSel(doc: Doc): Promise<void> {
  const { sels } = editState
  const what = sels.length > 1 ? `${sels.length} items` : (sels[0]?.what ?? 'text')
  const remove = (page: number) => doc.engine.call('deleteObjects', doc.id, page, keysOf(sels))
  const deleting = changeSel(doc, `Delete ${what}`, remove, null)
  editState.sel = null
  await deleting
}

/** Graphics and shadings have no fill or line of their own. */
export const isShape = ({ what }: ContentBlock): boolean => what === 'line' || what === 'shape'

/** The line widths on offer. */
export const THICKNESSES = [0.25, 0.5, 1, 1.5, 2, 3, 4, 6]

/** Changes the fill and line of the selected shapes. */
export async function shapeStyle(doc: Doc, style: PathStyle, label = 'Shape style'): Promise<void> {
  const ks = keysOf(editState.sels.filter(isShape))
  if (ks.length)
    await changeSel(doc, label, page => doc.engine.call('setPathStyle', doc.id, page, ks, style))
}
