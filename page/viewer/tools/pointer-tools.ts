// Three tools that come with the window: the hand, the marquee zoom and the snapshot.

import type { Rect } from '../../../engine/types'
import { app } from '../../core/app'
import { mustAllow } from '../../core/document/permissions'
import { clamp, PX } from '../../core/util'
import { velm } from '../../core/velm'
import { MAX_ZOOM, MIN_ZOOM, type ToolEvent } from '../controller'
import { boxTool, type Drag } from './box-tool'
import { registerTool, toolInUse } from './tools'
import './pointer-tools.css'

/** Fits an area into the view; a click zooms one step about its point. */
function zoomToArea(rect: Rect, { doc, vc, ppp, e }: ToolEvent, { page, pressed }: Drag) {
  // Measured in pixels on the screen, so a shaky click counts as a click at every zoom.
  if (rect.w * ppp < 8 || rect.h * ppp < 8) {
    vc.zoomBy(e.altKey ? 1 / 1.5 : 1.5, pressed.x, pressed.y)
    return
  }
  // After an odd number of quarter turns the sides change places: 100 by 50 points show 50 wide
  // and 100 high.
  const [w, h] = vc.lay.rot % 2 ? [rect.h, rect.w] : [rect.w, rect.h]
  const fit = Math.min(vc.vw / (w * PX), vc.vh / (h * PX))
  doc.view.fit = null
  // The tighter side decides, and 5% is left free around the area.
  doc.view.zoom = clamp(fit * 0.95, MIN_ZOOM, MAX_ZOOM)
  const point = { x: rect.x + rect.w / 2, y: rect.y + rect.h / 2 }
  doc.goTo({ page, point, at: { x: vc.vw / 2, y: vc.vh / 2 } })
}

/**
 * Limits the longer side of the copied picture: 1200 points get scale 2, while 300 would get 8 and
 * are held to 4.
 */
const MOST_PIXELS = 2400

async function copyArea(rect: Rect, { doc }: ToolEvent, { page }: Drag) {
  if (rect.w < 3 || rect.h < 3) return
  // Fetched before the first await, while the tool that made the drag is still the current one. An
  // error on the way skips done(), so the tool stays chosen.
  const done = toolInUse()
  mustAllow(doc, 'copy')
  const picture = await doc.engine.call('encodePage', doc.id, page, {
    scale: Math.min(4, MOST_PIXELS / Math.max(rect.w, rect.h)),
    rect,
    annots: !doc.hideAnnots
  })
  await velm.writeClipboard({ image: picture.data })
  app.toast('Copied the area as a picture. Paste it in another program.', 'ok')
  done()
}

registerTool({ id: 'hand', label: 'Hand', cls: 'tool-hand' })

registerTool(
  boxTool({
    id: 'zoom',
    label: 'Marquee zoom',
    cls: 'tool-zoom',
    hint: 'Drag around an area to zoom to it, or click to zoom in. Alt+click zooms out.',
    look: 'drag-zoom',
    done: zoomToArea
  })
)

registerTool(
  boxTool({
    id: 'snapshot',
    label: 'Snapshot',
    cls: 'tool-cross',
    hint: 'Drag around an area to copy it as a picture.',
    look: 'drag-snapshot',
    // A refusal by mustAllow also arrives here, since an async function turns a throw into a
    // rejection.
    done: (rect, e, drag) => copyArea(rect, e, drag).catch(error => app.error(error))
  })
)
