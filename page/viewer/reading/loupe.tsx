// The magnifier: a round lens that follows the pointer over the pages.
import { useLayoutEffect, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { onEscape } from '../../core/controls'
import { clamp } from '../../core/util'
import { controllers, type ViewerCtl } from '../controller'
import { putPixels, withPixels } from '../drawing/canvases'
import './loupe.css'

const LENS_SIZE = 220
const LEAST = 1.5
const MOST = 8

/** Kept while the magnifier is off. */
let magnification = 3

export function Loupe() {
  const lens = useRef<HTMLDivElement>(null)
  const canvas = useRef<HTMLCanvasElement>(null)
  const [times, setTimes] = useState(magnification)
  // Its listeners go with the lens, not a frame later.
  useLayoutEffect(() => {
    let at: { x: number; y: number; view: ViewerCtl } | null = null
    let isDrawing = false
    let isAsked = false
    const off = () => {
      app.ui.loupe = false
      app.notify()
    }
    /** One picture at a time; meanwhile only the newest place counts. */
    const draw = async () => {
      isAsked = true
      if (isDrawing) return
      isDrawing = true
      while (isAsked && at) {
        isAsked = false
        await drawLens(at, canvas.current!).then(
          isPage => lens.current && (lens.current.hidden = !isPage || !at),
          // The lens keeps its last picture.
          () => {}
        )
      }
      isDrawing = false
    }
    const viewAt = ({ target }: Event) => {
      const viewer = target instanceof Element && target.closest('.viewer')
      return [...controllers.values()].find(({ el }) => viewer && el === viewer)
    }
    const move = (event: PointerEvent) => {
      const view = viewAt(event)
      at = view ? { x: event.clientX, y: event.clientY, view } : null
      if (!at) lens.current!.hidden = true
      lens.current!.style.translate = `${event.clientX}px ${event.clientY}px`
      if (at) void draw()
    }
    const wheel = (event: WheelEvent) => {
      if (!event.ctrlKey || !viewAt(event)) return
      // The pages under the lens would zoom.
      event.preventDefault()
      event.stopPropagation()
      magnification = clamp(magnification - Math.sign(event.deltaY) / 2, LEAST, MOST)
      setTimes(magnification)
      void draw()
    }
    const over = new AbortController()
    const { signal } = over
    window.addEventListener('pointermove', move, { signal, capture: true })
    window.addEventListener('wheel', wheel, { signal, capture: true, passive: false })
    const release = onEscape(off)
    return () => {
      at = null
      over.abort()
      release()
    }
  }, [])
  return (
    <div class="loupe" ref={lens} hidden aria-hidden="true">
      <canvas ref={canvas} />
      <span>{times}×</span>
    </div>
  )
}

/** Draws what lies around a place of the window; false between the pages. */
async function drawLens(
  { x, y, view }: { x: number; y: number; view: ViewerCtl },
  canvas: HTMLCanvasElement
): Promise<boolean> {
  const hit = view.hit(x, y)
  if (!hit) return false
  const { doc, lay } = view
  const side = LENS_SIZE / (magnification * lay.ppp)
  const options = {
    scale: (LENS_SIZE * devicePixelRatio) / side,
    rect: { x: hit.x - side / 2, y: hit.y - side / 2, w: side, h: side },
    annots: !doc.hideAnnots,
    forms: true
  }
  await withPixels(doc, hit.i, options, pixels => {
    putPixels(canvas, pixels)
    canvas.style.rotate = `${lay.rot * 90}deg`
  })
  return true
}
