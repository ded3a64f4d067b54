// The rulers along the top and the left of a view, and dragging guides out of them.
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import type { DocView } from '../../core/document/doc-view'
import { type LengthUnit, UNIT_PT, unitOf } from '../../core/util'
import { controllers, type ViewerCtl } from '../controller'
import { place } from '../overlay/place'
import { addGuide } from './guides'
import { showPosition } from './pointer-position'
import { drawRuler } from './ruler-drawing'
import './rulers.css'

const UNIT_NAMES: Record<LengthUnit, string> = {
  in: 'inches',
  cm: 'centimeters',
  mm: 'millimeters',
  pt: 'points'
}
const DECIMALS: Record<LengthUnit, number> = { in: 2, cm: 2, mm: 1, pt: 0 }

export function Rulers({ doc, own }: { doc: Doc; own: DocView }) {
  const { units } = app.settings
  const top = useRef<HTMLCanvasElement>(null)
  const left = useRef<HTMLCanvasElement>(null)
  const redraw = useRef(() => {})
  /** The line that follows a drag: its direction, and where it is in the window. */
  const [dragged, setDragged] = useState<{ isAcross: boolean; at: number } | null>(null)

  useEffect(() => {
    const vc = controllers.get(own.viewKey)
    const el = vc?.el
    if (!vc || !el) return
    let pointer: { x: number; y: number } | null = null
    let frame = 0
    const draw = () => {
      frame = 0
      const box = vc.box(own.view.page) ?? vc.lay.boxesIn(0)[0]
      if (!box || !vc.isShown || !top.current || !left.current) return
      const { ppp } = vc.lay
      const both = { unit: app.settings.units, ppp: ppp / unitOf(doc.pages[box.i]) }
      drawRuler(top.current, {
        ...both,
        isAcross: true,
        length: el.clientWidth,
        origin: box.x - el.scrollLeft,
        pointer: pointer?.x ?? null
      })
      drawRuler(left.current, {
        ...both,
        isAcross: false,
        length: el.clientHeight,
        origin: box.y - vc.top,
        pointer: pointer?.y ?? null
      })
    }
    const ask = () => {
      frame ||= requestAnimationFrame(draw)
    }
    redraw.current = ask
    const move = ({ clientX, clientY }: PointerEvent) => {
      const corner = el.getBoundingClientRect()
      pointer = { x: clientX - corner.left, y: clientY - corner.top }
      showPosition(positionText(vc, clientX, clientY))
      ask()
    }
    const leave = () => {
      pointer = null
      showPosition('')
      ask()
    }
    const ended = new AbortController()
    const { signal } = ended
    el.addEventListener('scroll', ask, { signal, passive: true })
    el.addEventListener('pointermove', move, { signal, passive: true })
    el.addEventListener('pointerleave', leave, { signal })
    const sizes = new ResizeObserver(ask)
    sizes.observe(el)
    doc.listeners.add(ask)
    return () => {
      ended.abort()
      sizes.disconnect()
      doc.listeners.delete(ask)
      cancelAnimationFrame(frame)
      showPosition('')
    }
  }, [doc, own])
  // The theme and the unit may be other ones now.
  useLayoutEffect(() => redraw.current())

  const drag = (event: PointerEvent, isAcross: boolean) => {
    if (event.button !== 0) return
    const ruler = event.currentTarget as HTMLElement
    event.preventDefault()
    ruler.setPointerCapture(event.pointerId)
    const follow = (to: PointerEvent) =>
      setDragged({ isAcross, at: isAcross ? to.clientY : to.clientX })
    const drop = (to: PointerEvent) => placeGuide(doc, own, to, isAcross)
    ruler.addEventListener('pointermove', follow)
    ruler.addEventListener('pointerup', drop, { once: true })
    const end = () => {
      ruler.removeEventListener('pointermove', follow)
      ruler.removeEventListener('pointerup', drop)
      setDragged(null)
    }
    ruler.addEventListener('lostpointercapture', end, { once: true })
    follow(event)
  }

  return (
    <>
      <div class="ruler-corner" data-tip={`Rulers in ${UNIT_NAMES[units]}`}>
        {units}
      </div>
      <canvas
        class="ruler ruler-top"
        ref={top}
        data-tip="Drag down to place a guide"
        onPointerDown={event => drag(event, true)}
      />
      <canvas
        class="ruler ruler-left"
        ref={left}
        data-tip="Drag right to place a guide"
        onPointerDown={event => drag(event, false)}
      />
      {dragged && (
        <div
          class="guide-drag"
          data-across={dragged.isAcross}
          style={dragged.isAcross ? place(0, dragged.at) : place(dragged.at, 0)}
        />
      )}
    </>
  )
}

/** The pointer's place on its page: "2.50, 1.00 in"; "" beside the pages. */
function positionText(vc: ViewerCtl, clientX: number, clientY: number): string {
  const hit = vc.hit(clientX, clientY)
  if (!hit) return ''
  const { units } = app.settings
  const perUnit = UNIT_PT[units] / unitOf(vc.doc.pages[hit.i])
  const length = (along: number) => (along / perUnit).toFixed(DECIMALS[units])
  return `${length(hit.x)}, ${length(hit.y)} ${units}`
}

function placeGuide(
  doc: Doc,
  own: DocView,
  { clientX, clientY }: PointerEvent,
  isAcross: boolean
): void {
  const vc = controllers.get(own.viewKey)
  const view = vc?.el?.getBoundingClientRect()
  // Pages go on behind the rulers, where nobody sees them.
  if (!vc || !view || clientX < view.left || clientY < view.top) return
  const hit = vc.hit(clientX, clientY)
  if (!hit) return
  // In a view that is turned by a quarter, a line across the screen runs down the page.
  const axis = isAcross === (vc.lay.rot % 2 === 0) ? 'y' : 'x'
  addGuide(doc, axis, hit[axis])
}
