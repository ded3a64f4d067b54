// What the pointer does with the edit tool: selecting, framing, moving and resizing blocks.
import type { Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { inRect, normRect, overlaps, unionRects } from '../../core/util'
import type { ToolEvent } from '../../viewer/controller'
import { areBlocksComing, blocksNow, type ContentBlock } from '../blocks/blocks'
import { setTextWidth } from '../text/formatting'
import { handlesOf, resizedBox, type SnapLines, snapLinesOf, snapMove } from './drag-geometry'
import { blockAt, blocksAt, moveSel, resizeSel } from './selection'
import { type EditDrag, editState, isStraightText, redraw, takeLook } from './state'

/**
 * These three distances are in screen pixels, so they feel the same at every zoom. Page distances
 * are multiplied by `ppp` to compare: at 2 pixels per unit, a handle is caught from 3.5 units
 * away.
 */
const HANDLE_REACH_PX = 7
const CLICK_PX = 2
const SNAP_PX = 6
/** Among more, there would be a line at every pixel. */
const MOST_TO_SNAP_TO = 2000

/** Which handle of the only selected block is under the pointer; -1 for none. */
function handleAt({ i, x, y, ppp }: ToolEvent): number {
  const { sels, page } = editState
  // Handles exist for a single selected block, and only on the page it is on.
  if (sels.length !== 1 || page !== i) return -1
  return handlesOf(sels[0], sels[0].box).findIndex(
    handle => Math.hypot(handle.x - x, handle.y - y) * ppp <= HANDLE_REACH_PX
  )
}

export function selectOnly(page: number, block: ContentBlock): void {
  // Set before `sel`, whose setter ties the block to the current page and that page's version.
  editState.page = page
  editState.sel = block
  takeLook(block)
}

/**
 * Decides what a press selects and which kind of drag it may become. The page itself isn't changed
 * before release.
 */
export function press(event: ToolEvent): void {
  const { doc, i, x, y, e } = event
  const start = { sx: x, sy: y, dx: 0, dy: 0 }
  const k = handleAt(event)
  if (k >= 0) {
    // A text block has one handle, for its width, so `k` matters just for pictures and shapes,
    // where it is the corner.
    editState.drag = { ...start, kind: editState.sel!.kind === 'text' ? 'width' : 'resize', k }
    return
  }
  const add = e.shiftKey || e.ctrlKey || e.metaKey
  // A selection is of one page: the keys of another page's blocks would name other objects here.
  const before = editState.page === i ? editState.sels : []
  const hits = blocksAt(doc, i, x, y)
  // A block that is already selected wins over those listed before it, so that it can be dragged
  // from beneath them.
  const chosen = hits.find(block => before.includes(block)) ?? hits[0]
  const isSelected = before.includes(chosen)
  editState.page = i
  // A press on empty space clears the selection, unless a modifier key is held to add to it.
  if (!chosen) editState.sels = add ? before : []
  else if (add) editState.sels = isSelected ? before.filter(b => b !== chosen) : [...before, chosen]
  else if (!isSelected) editState.sel = chosen
  const { sels } = editState
  // Clicking again on the only selected block goes on to the next one under the pointer. With hits
  // [text, picture] and the picture selected, (1 + 1) % 2 gives the text. It is just noted here
  // and takes effect on release if there was no drag, so the selected block can still be moved.
  const cycles = !add && isSelected && sels.length === 1 && hits.length > 1
  const again = cycles ? hits[(hits.indexOf(chosen) + 1) % hits.length] : undefined
  // Ctrl-clicking the last selected block leaves nothing to move, hence the null.
  if (!chosen) editState.drag = { ...start, kind: 'marquee', add }
  else editState.drag = sels.length ? { ...start, kind: 'move', again } : null
  if (sels.length === 1) takeLook(sels[0])
  redraw(doc)
}

export function drag({ doc, vc, i, x, y, e, ppp }: ToolEvent): void {
  const { drag, sel } = editState
  if (!drag || i !== editState.page) return
  // Counted from the press each time, not from the last event, so an earlier snap doesn't add up
  // or hold the blocks fast.
  drag.dx = x - drag.sx
  drag.dy = y - drag.sy
  // Judged before snapping, which would turn the tremor of a click into a move.
  drag.moved ||= Math.hypot(drag.dx, drag.dy) * ppp > CLICK_PX
  // Once set, `moved` stays set: dragging back to the start doesn't turn the drag into a click.
  if (!drag.moved) return
  drag.guides = []
  // Alt turns snapping off for a move. In a resize it frees a picture from its proportions,
  // whereas a shape keeps them only with Shift.
  if (drag.kind === 'move' && !e.altKey && app.settings.snap) snap(doc, drag, ppp)
  else if (drag.kind === 'resize' && sel)
    drag.nb = resizedBox(sel.box, drag.k!, { x, y }, sel.kind === 'image' ? !e.altKey : e.shiftKey)
  else if (drag.kind === 'width' && sel)
    drag.nb = { ...sel.box, w: Math.max(3 * sel.size, x - sel.box.x) }
  vc.emitPage(i)
}

function snap(doc: Doc, drag: EditDrag, ppp: number): void {
  const { page, sels } = editState
  if (!sels.length) return
  // Gathered on the first snap and kept for the rest of the drag, as going through all blocks at
  // every pointer event would be slow.
  drag.lines ??= linesOf(doc, page, sels)
  const box = unionRects(sels.map(block => block.box))
  // Overwrites `dx` and `dy` with the snapped offset and sets `guides`. The reach is turned into
  // page units: at 1.5 pixels per unit, 6 pixels are 4 units.
  Object.assign(drag, snapMove(box, { x: drag.dx, y: drag.dy }, drag.lines, SNAP_PX / ppp))
}

/** What moved blocks snap to: the page, its guides and the other blocks. */
function linesOf(doc: Doc, page: number, moved: ContentBlock[]): SnapLines {
  const { w, h } = doc.pages[page]
  const blocks = blocksNow(doc, page)
  const others =
    blocks.length > MOST_TO_SNAP_TO
      ? []
      : blocks.filter(b => !moved.includes(b) && (b.box.w || b.box.h))
  // The moved blocks are left out above, or they would snap to their own old place.
  const edges = snapLinesOf(others.map(block => block.box))
  return {
    x: [0, w / 2, w, ...(doc.guides?.x ?? []), ...edges.x],
    y: [0, h / 2, h, ...(doc.guides?.y ?? []), ...edges.y]
  }
}

export const frameOf = ({ sx, sy, dx, dy }: EditDrag): Rect => normRect(sx, sy, sx + dx, sy + dy)

/**
 * Carries out the drag that press began and drag updated. A press that never became a drag at most
 * selects the next block.
 */
export async function release({ doc }: ToolEvent): Promise<void> {
  // Held in a local variable, since a new press may put another drag in its place while the page
  // is being changed; the check at the end then leaves that one alone.
  const { drag, page, sel } = editState
  if (!drag) return
  drag.isWaiting = true
  redraw(doc)
  try {
    if (!drag.moved) {
      if (drag.again) selectOnly(page, drag.again)
    } else if (drag.kind === 'marquee') selectFramed(doc, drag)
    else if (drag.kind === 'move') await moveSel(doc, drag.dx, drag.dy)
    else if (drag.kind === 'resize' && drag.nb) await resizeSel(doc, drag.nb)
    else if (drag.nb && sel && Math.abs(drag.nb.w - sel.box.w) > 2)
      await setTextWidth(doc, drag.nb.w)
  } finally {
    // Only now, so that the outline doesn't jump back while the page is changed.
    if (editState.drag === drag) editState.drag = null
    redraw(doc)
  }
}

/**
 * A shape has to lie wholly within the frame, while text and pictures need only touch it. So a
 * small frame over a large background shape doesn't pick that up.
 */
function selectFramed(doc: Doc, drag: EditDrag): void {
  const frame = frameOf(drag)
  const isInside = ({ x, y, w, h }: Rect) => inRect(frame, x, y) && inRect(frame, x + w, y + h)
  const framed = blocksNow(doc, editState.page).filter(({ kind, box }) =>
    kind === 'path' ? isInside(box) : overlaps(frame, box)
  )
  editState.sels = [...new Set([...(drag.add ? editState.sels : []), ...framed])]
  if (editState.sels.length === 1) takeLook(editState.sels[0])
}

export function hover(event: ToolEvent): string | undefined {
  if (editState.editing) return
  const { doc, vc, i, x, y } = event
  const handle = handleAt(event)
  if (handle >= 0)
    return editState.sel!.kind === 'text' ? 'ew-resize' : handle % 2 ? 'nesw-resize' : 'nwse-resize'
  if (editState.drag?.isWaiting || areBlocksComing(doc, i)) return 'progress'
  const block = blockAt(doc, i, x, y)
  const hot = block ? `${i}:${block.id}` : ''
  if (hot !== editState.hot) {
    // The page that loses its highlight needs drawing as well as the one that gains it. parseInt
    // stops at the colon: "3:17" gives page 3.
    const pages = new Set([i, Number.parseInt(editState.hot || `${i}`, 10)])
    editState.hot = hot
    for (const page of pages) vc.emitPage(page)
  }
  // Straight text shows the text cursor until it is selected; from then on the cursor tells that
  // it can be moved.
  if (block) return isStraightText(block) && !editState.sels.includes(block) ? 'text' : 'move'
}
