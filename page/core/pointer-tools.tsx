// Three tools that come with the window: the hand, the marquee zoom and the snapshot.
import type { Point, Rect } from '../../engine/types'
import { MAX_ZOOM, MIN_ZOOM, type ToolEvent } from '../viewer/controller'
import { app } from './app'
import type { Doc } from './doc'
import { registerTool, type Tool, toolDone } from './tools'
import { clamp, normRect, PX } from './util'
import { velm } from './velm'
import './pointer-tools.css'

/** A rectangle being dragged out on one page. */
interface Drag {
  doc: Doc
  page: number
  from: Point
  to: Point
  /** Where the press was, in window pixels. */
  pressed: Point
}

interface DragOut extends Omit<Tool, 'down' | 'move' | 'up' | 'overlay'> {
  /** Class of the rectangle while it is dragged. */
  look: string
  done: (rect: Rect, e: ToolEvent, drag: Drag) => unknown
}

/** A tool that drags out a rectangle on the page where it was pressed. */
function dragOut({ look, done, ...tool }: DragOut): Tool {
  let drag: Drag | null = null
  const rectOf = ({ from, to }: Drag) => normRect(from.x, from.y, to.x, to.y)
  return {
    ...tool,
    down({ doc, i, x, y, e }) {
      drag = { doc, page: i, from: { x, y }, to: { x, y }, pressed: { x: e.clientX, y: e.clientY } }
    },
    move({ vc, i, x, y }) {
      if (!drag || i !== drag.page) return
      drag.to = { x, y }
      vc.emitPage(i)
    },
    up(e) {
      if (!drag) return
      const ended = drag
      drag = null
      e.vc.emitPage(ended.page)
      return done(rectOf(ended), e, ended)
    },
    overlay(doc, page, ppp) {
      if (drag?.doc !== doc || drag.page !== page) return null
      const { x, y, w, h } = rectOf(drag)
      return <rect class={look} x={x * ppp} y={y * ppp} width={w * ppp} height={h * ppp} />
    }
  }
}

/** Fits an area into the view; a click zooms one step about its point. */
export function zoomToArea(rect: Rect, { doc, vc, ppp, e }: ToolEvent, { page, pressed }: Drag) {
  if (rect.w * ppp < 8 || rect.h * ppp < 8) {
    vc.zoomBy(e.altKey ? 1 / 1.5 : 1.5, pressed.x, pressed.y)
    return
  }
  const [w, h] = vc.lay.rot % 2 ? [rect.h, rect.w] : [rect.w, rect.h]
  const fit = Math.min(vc.vw / (w * PX), vc.vh / (h * PX))
  doc.view.fit = null
  doc.view.zoom = clamp(fit * 0.95, MIN_ZOOM, MAX_ZOOM)
  const middle = { px: rect.x + rect.w / 2, py: rect.y + rect.h / 2 }
  vc.anchor = { i: page, ...middle, sx: vc.vw / 2, sy: vc.vh / 2 }
  doc.touch()
}

const MOST_PIXELS = 2400

async function copyArea(rect: Rect, { doc }: ToolEvent, { page }: Drag) {
  if (rect.w < 3 || rect.h < 3) return
  const picture = await doc.engine.call('encodePage', doc.id, page, {
    scale: Math.min(4, MOST_PIXELS / Math.max(rect.w, rect.h)),
    rect,
    annots: !doc.hideAnnots
  })
  await velm.writeClipboard({ image: picture.data })
  app.toast('Copied the area as a picture. Paste it in another program.', 'ok')
  toolDone()
}

registerTool({ id: 'hand', label: 'Hand', cls: 'tool-hand' })

registerTool(
  dragOut({
    id: 'zoom',
    label: 'Marquee zoom',
    cls: 'tool-zoom',
    hint: 'Drag around an area to zoom to it, or click to zoom in. Alt+click zooms out.',
    look: 'drag-zoom',
    done: zoomToArea
  })
)

registerTool(
  dragOut({
    id: 'snapshot',
    label: 'Snapshot',
    cls: 'tool-cross',
    hint: 'Drag around an area to copy it as a picture.',
    look: 'drag-snapshot',
    done: (rect, e, drag) => copyArea(rect, e, drag).catch(error => app.error(error))
  })
)
