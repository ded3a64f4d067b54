// The tool that puts a finished code on a page, by a click or a drag.
import type { Point, Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { clamp } from '../../core/util'
import { type Drag, dragRect, dragTool, svgRect } from '../../viewer/tools/box-tool'
import { registerTool, toolDone } from '../../viewer/tools/tools'
import type { CodeToPlace } from './barcodes'
import './barcodes.css'

/** A drag that spans less in either direction counts as a click. */
const MIN_DRAG = 8

let pending: CodeToPlace
let hovered: { doc: Doc; page: number; at: Point } | null = null

export function setBarcode(code: CodeToPlace): void {
  pending = code
}

async function placeBarcode(doc: Doc, page: number, rect: Rect, code: CodeToPlace) {
  const add = () => doc.engine.call('addPdfPage', doc.id, page, { data: code.bytes, page: 0, rect })
  await doc.change(`Add ${code.label}`, add, [page])
}

/** The code around a click, or fitted into a dragged box; all of it is on the page, or it can't be read. */
function frameOf(drag: Omit<Drag, 'pressed'>): Rect {
  const page = drag.doc.pages[drag.page]!
  const box = dragRect(drag)
  const isClick = box.w < MIN_DRAG || box.h < MIN_DRAG
  const fitting = ({ w, h }: { w: number; h: number }) => Math.min(w / pending.w, h / pending.h)
  const scale = Math.min(isClick ? 1 : fitting(box), fitting(page))
  const [w, h] = [pending.w * scale, pending.h * scale]
  const { x, y } = isClick ? { x: drag.from.x - w / 2, y: drag.from.y - h / 2 } : box
  return { x: clamp(x, 0, page.w - w), y: clamp(y, 0, page.h - h), w, h }
}

const outline = (rect: Rect, ppp: number) => <rect class="barcode-frame" {...svgRect(rect, ppp)} />

const dragging = dragTool({
  id: 'barcode',
  clickPlaces: true,
  label: 'Place code',
  hint: 'Click to place the code, or drag to size it.',
  cls: 'tool-cross',
  hover({ doc, i, x, y, vc }) {
    if (hovered && hovered.page !== i) vc.emitPage(hovered.page)
    hovered = { doc, page: i, at: { x, y } }
    vc.emitPage(i)
    return 'copy'
  },
  deactivate() {
    hovered = null
  },
  draw: (drag, ppp) => outline(frameOf(drag), ppp),
  async done(drag) {
    toolDone()
    await placeBarcode(drag.doc, drag.page, frameOf(drag), pending)
    app.toast(`Added the ${pending.label}. Move it with Edit text & pictures.`, 'ok')
  }
})

registerTool({
  ...dragging,
  overlay(doc, page, ppp) {
    const dragged = dragging.overlay?.(doc, page, ppp)
    if (dragged || hovered?.doc !== doc || hovered.page !== page) return dragged
    return outline(frameOf({ doc, page, from: hovered.at, to: hovered.at }), ppp)
  }
})
