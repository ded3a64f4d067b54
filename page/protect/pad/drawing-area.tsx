// The area in which a signature is drawn with mouse, finger or pen.
import type { RefObject } from 'preact'
import { useLayoutEffect, useRef } from 'preact/hooks'
import type { Point } from '../../../engine/types'
import { Button } from '../../core/controls'

/**
 * The canvas's own pixels, whatever size the page shows it at.
 */
const [WIDTH_PX, HEIGHT_PX] = [1200, 380]
const DOT_RADIUS_PX = 3

const middle = (a: Point, b: Point): [number, number] => [(a.x + b.x) / 2, (a.y + b.y) / 2]

interface DrawingAreaProps {
  /**
   * The parent owns the ref, so that it can read the finished drawing.
   */
  canvas: RefObject<HTMLCanvasElement | null>
  ink: string
}

export function DrawingArea({ canvas, ink }: DrawingAreaProps) {
  // A ref and not state, since strokes go straight to the canvas and need no render. It is null
  // between strokes.
  const stroke = useRef<{ pointer: number; points: Point[] } | null>(null)
  const context = () => canvas.current!.getContext('2d')!

  // Another ink colours what is drawn already, too.
  useLayoutEffect(() => {
    // "source-in" paints only where there is ink already and keeps its transparency, so soft edges
    // survive and an empty canvas stays empty. The other settings stay in the context for the
    // strokes to come.
    const pen = Object.assign(context(), {
      fillStyle: ink,
      strokeStyle: ink,
      lineCap: 'round',
      lineJoin: 'round',
      globalCompositeOperation: 'source-in'
    })
    pen.fillRect(0, 0, WIDTH_PX, HEIGHT_PX)
    // Without this, new strokes would show only where they cross old ones.
    context().globalCompositeOperation = 'source-over'
  }, [ink])

  const pointOf = ({ clientX, clientY }: PointerEvent): Point => {
    const { left, top, width, height } = canvas.current!.getBoundingClientRect()
    // On a canvas shown 600 pixels wide, a point 150 from its left edge lands at 150 * 1200 / 600
    // = 300.
    return { x: ((clientX - left) * WIDTH_PX) / width, y: ((clientY - top) * HEIGHT_PX) / height }
  }
  const down = (event: PointerEvent) => {
    // A hand that rests on the screen mustn't take over from the pen.
    if (event.button || (stroke.current && event.pointerType === 'touch')) return
    // Keeps the moves and the release coming here when the pointer leaves the canvas.
    canvas.current!.setPointerCapture(event.pointerId)
    stroke.current = { pointer: event.pointerId, points: [pointOf(event)] }
  }
  const move = (event: PointerEvent) => {
    if (stroke.current?.pointer !== event.pointerId) return
    const { points } = stroke.current
    const pen = context()
    // The browser reports one move a frame; a quick hand would get corners.
    const coalesced = event.getCoalescedEvents()
    for (const sample of coalesced.length ? coalesced : [event]) {
      // `push` returns the new length; a curve needs three points.
      if (points.push(pointOf(sample)) < 3) continue
      const [a, b, c] = points.slice(-3)
      // A pen draws 3 to 7 pixels wide, and 5 when it reports no pressure.
      pen.lineWidth = sample.pointerType === 'pen' ? 3 + 4 * (sample.pressure || 0.5) : 4.5
      pen.beginPath()
      pen.moveTo(...middle(a, b))
      // Each curve ends where the next one starts, halfway between two points, so the joints are
      // smooth. For (0,0), (10,0), (10,10) it runs from (5,0) to (10,5), bending towards (10,0).
      pen.quadraticCurveTo(b.x, b.y, ...middle(b, c))
      pen.stroke()
    }
  }
  const up = (event: PointerEvent) => {
    if (stroke.current?.pointer !== event.pointerId) return
    const { points } = stroke.current
    stroke.current = null
    // With fewer than three points `move` has drawn nothing, so a tap leaves a dot.
    if (points.length >= 3) return
    const pen = context()
    pen.beginPath()
    pen.arc(points[0].x, points[0].y, DOT_RADIUS_PX, 0, 2 * Math.PI)
    pen.fill()
  }

  return (
    <>
      <canvas
        class="pad-paper pad-drawing"
        ref={canvas}
        width={WIDTH_PX}
        height={HEIGHT_PX}
        aria-label="Drawing area"
        onPointerDown={down}
        onPointerMove={move}
        onPointerUp={up}
        onPointerCancel={up}
      />
      <div class="pad-line">
        <span>Sign with your mouse, finger or pen.</span>
        <Button label="Clear" onClick={() => context().clearRect(0, 0, WIDTH_PX, HEIGHT_PX)} />
      </div>
    </>
  )
}
