// The tool that places the waiting stamp or signature.
import type { Rect } from '../../../engine/types'
import { type Drag, dragRect, dragTool, svgRect } from '../../viewer/tools/box-tool'
import { registerTool, toolDone } from '../../viewer/tools/tools'
import { ontoPage } from '../tools/drawing/geometry'
import { type PendingStamp, placeStamp, stampPick } from './placing'
import '../tools/drawing/sketch.css'

/** A smaller drag is a click, which keeps the stamp's own size. */
const SMALLEST_DRAG = 8

function boxFor(drag: Drag, { w, h }: PendingStamp): Rect {
  const dragged = dragRect(drag)
  const scale = Math.min(dragged.w / w, dragged.h / h)
  const box =
    dragged.w < SMALLEST_DRAG || dragged.h < SMALLEST_DRAG
      ? { x: drag.from.x - w / 2, y: drag.from.y - h / 2, w, h }
      : { ...dragged, w: w * scale, h: h * scale }
  return ontoPage(box, drag.doc.pages[drag.page]!)
}

const outline = (drag: Drag, ppp: number) =>
  stampPick && <rect class="sketch-stamp" {...svgRect(boxFor(drag, stampPick), ppp)} />

/** A click where the pointer rests. */
let hovering: Drag | null = null

const placing = dragTool({
  id: 'stamp',
  clickPlaces: true,
  label: 'Stamp',
  cls: 'tool-cross',
  hint: () => stampPick?.hint ?? 'Click to place the stamp, or drag to size it. Press Esc to stop.',
  draw: outline,
  async done(drag) {
    hovering = null
    if (!stampPick) return
    const placed = placeStamp(drag.doc, drag.page, boxFor(drag, stampPick), stampPick)
    toolDone()
    await placed
  },
  hover({ doc, vc, i: page, x, y }) {
    const left = hovering?.page ?? page
    const at = { x, y }
    hovering = { doc, page, from: at, to: at, pressed: at }
    if (left !== page) vc.emitPage(left)
    vc.emitPage(page)
    return 'copy'
  },
  deactivate() {
    hovering = null
  }
})

registerTool({
  ...placing,
  overlay: (doc, page, ppp) =>
    placing.overlay?.(doc, page, ppp) ??
    (hovering?.doc === doc && hovering.page === page && outline(hovering, ppp))
})
