// The tool "Prepare form": selecting, moving and resizing fields with the pointer and the keys.
import type { Point, Rect } from '../../../engine/types'
import { app } from '../../core/app'
import { keyName } from '../../core/commands'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { cornersOf } from '../../edit/tool/drag-geometry'
import type { ToolEvent } from '../../viewer/controller'
import { ARROWS, registerTool, setTool } from '../../viewer/tools/tools'
import { resized, shifted } from './arranging'
import { boxesOn, fieldAt, select, selectedBoxes, selectedPage, setDesigning } from './boxes'
import { arrange, deleteSelected, fieldMenu, openSettings } from './field-menu'
import { fieldOutlines } from './field-outlines'

/**
 * The upper limit only: cornerAt lowers it for small boxes. Distances are turned into screen
 * pixels before they are compared with it, so a handle is as easy to hit at any zoom.
 */
const HANDLE_REACH_PX = 7
/** A press that moves no farther only selects. */
const CLICK_PX = 2

/**
 * One gesture from press to release. Both points are in page units, and `to` is always judged
 * against `from`, so the steps of a move never add up rounding or drift.
 */
interface Drag {
  page: number
  /** The corner that resizes; -1 moves. */
  corner: number
  from: Point
  /** None while the pointer is where it was pressed. */
  to?: Point
}

/**
 * Shared by press, move, up, overlay and key. Setting it to null drops the gesture: a release that
 * follows finds nothing to commit, which is how Escape and a change of tool cancel a drag.
 */
let drag: Drag | null = null

registerTool({
  id: 'form-design',
  label: 'Prepare form',
  hint: 'Click a field to select it; drag to move, corners to resize. Double-click for its settings. Delete removes it.',
  // A field may have been moved past the page's edge.
  loose: true,
  down: press,
  move(event) {
    if (!drag) return
    const to = pointOn(drag.page, event)
    const isFar = Math.hypot(to.x - drag.from.x, to.y - drag.from.y) * event.ppp > CLICK_PX
    // Coming back to within the threshold clears the target again, so a field dragged out and
    // returned to its place leaves no undo step.
    drag.to = isFar ? to : undefined
    event.vc.emitPage(drag.page)
  },
  up({ doc }) {
    // Kept in a local because the shared drag is cleared before arranging starts, while the
    // callback still needs the corner and both points. It runs the same `dragged` as the overlay,
    // so the result matches the preview.
    const ended = drag
    drag = null
    if (!ended?.to) return
    const label = ended.corner < 0 ? 'Move field' : 'Resize field'
    return arrange(doc, ended.page, label, rects => dragged(rects, ended))
  },
  hover(event) {
    const corner = cornerAt(event)
    if (corner >= 0) return corner % 2 ? 'nesw-resize' : 'nwse-resize'
    return fieldAt(event.doc, event.i, event.x, event.y) && 'move'
  },
  dbl({ doc, i, x, y }) {
    const box = fieldAt(doc, i, x, y)
    if (box) openSettings(doc, i, box)
  },
  context({ doc, i, x, y, e }) {
    const box = fieldAt(doc, i, x, y)
    if (!box) return
    // A right-click on a selected field keeps the whole selection; on another field it selects
    // that one alone first.
    if (!selectedBoxes(doc, i).some(({ id }) => id === box.id)) select(doc, i, [box.id])
    app.openMenu(e.clientX, e.clientY, fieldMenu(doc, i, box))
  },
  key,
  overlay(doc, page, ppp) {
    const boxes = selectedBoxes(doc, page)
    const rects = dragged(
      boxes.map(({ rect }) => rect),
      drag
    )
    // Ids and rectangles are paired by index, so `dragged` must return as many rectangles as it
    // gets, in the same order.
    return fieldOutlines(boxesOn(doc, page), ppp, new Map(boxes.map(({ id }, i) => [id, rects[i]])))
  },
  activate: () => setDesigning(true),
  deactivate() {
    drag = null
    setDesigning(false)
  }
})

function press(event: ToolEvent): boolean {
  const { doc, i: page, x, y, e } = event
  const corner = cornerAt(event)
  // Handles come before fields: a press just outside the box can still be on its corner, and would
  // otherwise count as a miss and clear the selection.
  if (corner < 0) {
    const hit = fieldAt(doc, page, x, y)
    const ids = selectedBoxes(doc, page).map(({ id }) => id)
    const toggles = e.shiftKey || e.ctrlKey || e.metaKey
    if (!hit || (toggles && ids.includes(hit.id))) {
      select(doc, page, hit ? ids.filter(id => id !== hit.id) : [])
      return false
    }
    // A plain press on a field that is already selected leaves the selection alone, so that
    // several fields can be dragged together.
    if (!ids.includes(hit.id)) select(doc, page, toggles ? [...ids, hit.id] : [hit.id])
  }
  drag = { page, corner, from: { x, y } }
  return true
}

/** Over another page, the pointer keeps its last place on this one. */
const pointOn = (page: number, { i, x, y }: ToolEvent): Point =>
  i === page ? { x, y } : (drag!.to ?? drag!.from)

/** The handle under the pointer; -1 for none. */
function cornerAt({ doc, i, x, y, ppp }: ToolEvent): number {
  const [box, second] = selectedBoxes(doc, i)
  if (!box || second) return -1
  const distances = cornersOf(box.rect).map(corner => Math.hypot(corner.x - x, corner.y - y) * ppp)
  // A box of 9 by 12 pixels has a diagonal of 15, so its reach is 5, not 7. Its middle is 7.5 from
  // each corner and still moves it.
  const nearest = Math.min(...distances)
  // The middle of a tiny check box still moves it.
  const reach = Math.min(HANDLE_REACH_PX, (Math.hypot(box.rect.w, box.rect.h) * ppp) / 3)
  return nearest <= reach ? distances.indexOf(nearest) : -1
}

function dragged(rects: Rect[], drag: Drag | null): Rect[] {
  if (!drag?.to) return rects
  const { corner, from, to } = drag
  if (corner < 0) return shifted(rects, to.x - from.x, to.y - from.y)
  return rects.map(rect => resized(rect, corner, to))
}

function key(event: KeyboardEvent, doc: Doc): boolean {
  const { key, shiftKey, repeat } = event
  const page = selectedPage(doc)
  const [first] = selectedBoxes(doc, page)
  // Each press undoes one layer: first the drag, then the selection, then the tool itself. It
  // comes before the check of the target, so it doesn't depend on where the focus is.
  if (key === 'Escape') {
    if (drag) drag = null
    else if (first) select(doc, page, [])
    else setTool('select')
    doc.touch()
    return true
  }
  // The ribbon and the panes have their own use for these keys.
  const isOnPages = event.target === document.body || (event.target as Element).closest('.viewer')
  if (!first || !isOnPages) return false
  if (keyName(event) === 'Ctrl+C') {
    app.toast("Fields can't be copied with Ctrl+C. Right-click them to duplicate them.")
    return true
  }
  if (event.ctrlKey || event.altKey || event.metaKey) return false
  if (key === 'Delete' || key === 'Backspace') void attempt(() => deleteSelected(doc, page))
  else if (key === 'Enter') openSettings(doc, page, first)
  else if (ARROWS[key]) {
    const [dx, dy] = ARROWS[key].map(step => step * (shiftKey ? 10 : 1))
    // Passing `repeat` on lets the presses of a held key share one undo step.
    void arrange(doc, page, 'Move field', rects => shifted(rects, dx, dy), repeat)
  } else return false
  return true
}
