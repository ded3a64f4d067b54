// The pan-and-zoom window: a small picture of the page with a box for the part on screen.

import { useEffect, useRef } from 'preact/hooks'
import { noteFault } from '../../../common/faults'
import type { Point } from '../../../engine/types'
import { app } from '../../core/app'
import { run } from '../../core/commands'
import { IconButton } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { useRedraw } from '../../core/redraw'
import { inRect, PX, unitOf } from '../../core/util'
import { ctl, viewScrolled } from '../controller'
import { putPixels, withPixels } from '../drawing/canvases'
import { pictureVersion } from '../drawing/pictures'
import { toShown } from '../layout'
import './pan-zoom.css'

/** The picture's longer side. */
const PANZOOM_SIZE = 200

/**
 * Scrolling the view redraws this window, and dragging in it scrolls the view through centre, so
 * the box is never moved directly: it is drawn from what the view reports as visible.
 */
export function PanZoom({ doc }: { doc: Doc }) {
  const redraw = useRedraw()
  useEffect(() => viewScrolled.listen(redraw), [])
  const { page } = doc.view
  const info = doc.pages[page]
  const vc = ctl(doc)
  // This return must stay below the hooks, which have to run in the same order at each drawing.
  if (!info) return null
  // A page of 600 by 800 gives 200 / 800 = 0.25, so the picture is 150 by 200 pixels.
  const scale = PANZOOM_SIZE / Math.max(info.w, info.h)
  const seen = vc?.visibleRect(page)
  const close = () => {
    app.ui.panzoom = false
    app.notify()
  }

  // The corner, the scale and the offset are taken once per press and hold for the whole drag,
  // even though the window is redrawn meanwhile.
  const press = (event: PointerEvent & { currentTarget: HTMLElement }) => {
    const picture = event.currentTarget
    const corner = picture.getBoundingClientRect()
    const pointOf = ({ clientX, clientY }: PointerEvent) => ({
      x: (clientX - corner.left) / scale,
      y: (clientY - corner.top) / scale
    })
    const start = pointOf(event)
    // The box stays under the pointer where it was taken; a press beside it brings its middle there.
    const isInside = seen && inRect(seen, start.x, start.y)
    // The offset runs from the box's middle to the pointer. With a box at x 100, 200 wide, a press
    // at 150 gives -50; moving to 160 then centres 210, 10 further than the old middle of 200.
    const off = isInside
      ? { x: start.x - seen.x - seen.w / 2, y: start.y - seen.y - seen.h / 2 }
      : { x: 0, y: 0 }
    const follow = (to: PointerEvent) => {
      const { x, y } = pointOf(to)
      centre(doc, page, { x: x - off.x, y: y - off.y })
    }
    // A press inside the box scrolls nothing until the pointer moves.
    if (!isInside) follow(event)
    event.preventDefault()
    // Capture keeps the moves coming when the pointer leaves the picture. Losing it, by release or
    // cancel, ends the drag.
    picture.setPointerCapture(event.pointerId)
    picture.addEventListener('pointermove', follow)
    const end = () => picture.removeEventListener('pointermove', follow)
    picture.addEventListener('lostpointercapture', end, { once: true })
  }

  return (
    <div class="pan-zoom" role="dialog" aria-label="Pan and zoom">
      <div class="pan-zoom-head">
        <b>Page {page + 1}</b>
        <IconButton icon="x" label="Close" onClick={close} />
      </div>
      <div
        class="pan-zoom-page"
        style={{ width: `${info.w * scale}px`, height: `${info.h * scale}px` }}
        onPointerDown={press}
      >
        <PagePicture key={`${doc.id} ${page}`} doc={doc} page={page} scale={scale} />
        {seen && (
          <i
            style={{
              left: `${seen.x * scale}px`,
              top: `${seen.y * scale}px`,
              width: `${seen.w * scale}px`,
              height: `${seen.h * scale}px`
            }}
          />
        )}
      </div>
      <div class="pan-zoom-foot">
        <IconButton icon="minus" label="Zoom out" onClick={() => run('zoom-out')} />
        <span>
          {Math.round(((vc?.lay.ppp ?? PX) / PX / unitOf(doc.pages[doc.view.page])) * 100)}%
        </span>
        <IconButton icon="plus" label="Zoom in" onClick={() => run('zoom-in')} />
      </div>
    </div>
  )
}

/**
 * The caller's key holds the document and page, so another page starts with a fresh canvas instead
 * of showing the old picture.
 */
function PagePicture({ doc, page, scale }: { doc: Doc; page: number; scale: number }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const ver = pictureVersion(doc, page)
  useEffect(() => {
    // Pixels can arrive after a newer drawing was asked for or the canvas has gone; this flag
    // keeps such late ones from being put there.
    let isOver = false
    const options = { scale: scale * devicePixelRatio, annots: !doc.hideAnnots, forms: true }
    withPixels(doc, page, options, pixels => {
      if (!isOver && canvas.current) putPixels(canvas.current, pixels)
      // The last picture stays, or the empty paper.
    }).catch(noteFault)
    return () => {
      isOver = true
    }
  }, [ver, scale, doc.hideAnnots])
  return <canvas ref={canvas} width={1} height={1} />
}

/** Brings a point of the page to the middle of the view. */
function centre(doc: Doc, page: number, { x, y }: Point): void {
  // The picture ignores the view's rotation, so the point is turned first. Then, with the page's
  // top at 1000, the point 300 down, 2 pixels per unit and a view 800 high, the top becomes 1000 +
  // 600 - 400 = 1200.
  const vc = ctl(doc)
  const box = vc?.box(page)
  if (!vc || !box) return
  const { ppp, rot } = vc.lay
  const shown = toShown(doc.pages[page]!, rot, x, y)
  vc.scrollTo(box.y + shown.y * ppp - vc.vh / 2, box.x + shown.x * ppp - vc.vw / 2)
}
