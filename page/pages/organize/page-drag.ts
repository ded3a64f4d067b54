// Dragging thumbnails: to another place in their list, or onto another document to copy them.
import { app } from '../../core/app'
import { onEscape } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { ctl } from '../../viewer/controller'
import { withOps } from './load-ops'
import { type DropSpot, dropIndex } from './thumb-layout'

const DRAG_PX = 6
/** This near to its top or bottom edge the list scrolls, faster the nearer. */
const EDGE_PX = 48
const FASTEST_PX_PER_MS = 3

interface PageDrag {
  doc: Doc
  pages: number[]
  list: HTMLElement
  spotAt(clientX: number, clientY: number): DropSpot
  /** Shows where the pages would go; null once the drag is over. */
  show(state: { spot: DropSpot | null } | null): void
  /** The button was released without a drag. */
  clicked(): void
}

/** The other document under the pointer, and where copies would go in it. */
function pageDropTarget(x: number, y: number, source: Doc) {
  const holder = document.elementFromPoint(x, y)?.closest<HTMLElement>('[data-doc]')
  const doc = app.docs.find(({ id }) => id === holder?.dataset.doc)
  if (!doc || doc === source) return null
  const hit = holder!.closest('.doc-column') && ctl(doc)?.hit(x, y)
  return { doc, at: hit ? hit.i + 1 : doc.count }
}

/** Follows a press until its button is released or Escape is pressed. */
export function followPress(press: PointerEvent, drag: PageDrag): void {
  const { doc, pages, list } = drag
  const listening = new AbortController()
  const { signal } = listening
  let { clientX: x, clientY: y } = press
  let label: HTMLElement | undefined
  let lastFrame = 0

  const spot = () => (list.contains(document.elementFromPoint(x, y)) ? drag.spotAt(x, y) : null)
  const frame = (now: number) => {
    if (signal.aborted) return
    const copies = !!pageDropTarget(x, y, doc)
    document.documentElement.dataset.pageDrag = copies ? 'copy' : 'move'
    label!.style.translate = `${x + 14}px ${y + 14}px`
    if (!copies) list.scrollTop += edgeSpeed(list, x, y) * Math.min(50, now - lastFrame)
    lastFrame = now
    drag.show({ spot: spot() })
    requestAnimationFrame(frame)
  }
  const begin = () => {
    label = document.body.appendChild(document.createElement('div'))
    label.className = 'page-drag-label'
    label.textContent = pages.length === 1 ? `Page ${pages[0]! + 1}` : `${pages.length} pages`
    signal.addEventListener('abort', onEscape(end))
    frame((lastFrame = performance.now()))
  }
  const end = () => {
    listening.abort()
    label?.remove()
    delete document.documentElement.dataset.pageDrag
    drag.show(null)
  }
  const moved = (event: PointerEvent) => {
    x = event.clientX
    y = event.clientY
    if (!label && Math.hypot(x - press.clientX, y - press.clientY) >= DRAG_PX) begin()
  }
  const released = () => {
    end()
    if (!label) return drag.clicked()
    const target = pageDropTarget(x, y, doc)
    const place = spot()
    if (target) void withOps(ops => ops.copyPagesTo(doc, pages, target.doc, target.at))
    else if (place) void withOps(ops => ops.movePagesTo(doc, pages, dropIndex(place)))
  }
  window.addEventListener('pointermove', moved, { signal })
  window.addEventListener('pointerup', released, { signal })
  window.addEventListener('pointercancel', end, { signal })
  window.addEventListener('blur', end, { signal })
}

/** Pixels a millisecond that the list scrolls by; negative upwards. */
function edgeSpeed(list: HTMLElement, x: number, y: number): number {
  const { left, right, top, bottom } = list.getBoundingClientRect()
  // Higher up the pointer is on its way to a document's tab.
  if (x < left || x > right || y < top) return 0
  const depth = Math.max(0, y - bottom + EDGE_PX) - Math.max(0, top + EDGE_PX - y)
  return Math.sign(depth) * Math.min(1, Math.abs(depth) / EDGE_PX) ** 2 * FASTEST_PX_PER_MS
}
