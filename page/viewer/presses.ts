// What a press in a view does until it is released: it pans, pinches, or drives the current tool.
import { app } from '../core/app'
import type { ToolEvent, ViewerCtl } from './controller'
import { currentTool, getTool, type Tool, waitsForTool } from './tools/tools'

/** Elements that answer presses themselves; mark others with `data-own-presses`. */
const OWN_PRESSES = 'select, input, textarea, button, [contenteditable], [data-own-presses]'

/** Closer to an edge than this, a drag scrolls the view. */
const EDGE_PX = 24
const EDGE_STEP_PX = 14
const EDGE_INTERVAL_MS = 30

/** A press that moves no farther is a click. */
const CLICK_PX = 3
/** Two presses on one spot within this time are a double click. */
const DOUBLE_CLICK_MS = 500

type Drag =
  { kind: 'tool'; tool: Tool } | { kind: 'pan'; from: PointerEvent; left: number; top: number }

export interface PointerState {
  panning: boolean
  /** The Space bar is held: every press pans. */
  space: boolean
}

export class Presses {
  state: PointerState = { panning: false, space: false }
  private readonly el: HTMLElement
  private readonly isSecond: (press: PointerEvent) => boolean
  private drag: Drag | null = null
  /** On a link, whose text may be about to be selected. */
  private linkPress: PointerEvent | null = null
  private readonly touches = new Map<number, PointerEvent>()
  /** How far apart two fingers were when they last zoomed; 0 without them. */
  private pinch = 0
  private edgeTimer: ReturnType<typeof setInterval> | undefined

  constructor(
    private readonly vc: ViewerCtl,
    private readonly changed: (state: PointerState) => void,
    signal: AbortSignal
  ) {
    this.el = vc.el!
    this.isSecond = doubleClicks(signal)
    signal.addEventListener('abort', () => clearInterval(this.edgeTimer))
  }

  set(change: Partial<PointerState>): void {
    this.state = { ...this.state, ...change }
    this.changed(this.state)
  }

  /** `focus` gives the view the keys. */
  press(e: PointerEvent, focus: () => void): void {
    const isOnBar = isOnScrollBar(this.el, e)
    if (e.button === 0 && !isOnBar && waitsForTool(() => this.press(e, focus), true)) return
    const tool = currentTool()
    const pans = e.button === 1 || this.state.space || (e.button === 0 && tool?.id === 'hand')
    // A page can be full of links: it is dragged by them, too.
    const pansLink = pans && isOn(e, '.page-link, .page-field')
    if (isOn(e, OWN_PRESSES) && !pansLink) {
      const selects = e.button === 0 && e.pointerType === 'mouse' && tool?.id === 'select'
      this.linkPress = selects && isOn(e, '.page-link') ? e : null
      return
    }
    if (isOnBar) {
      this.vc.dragsBar = true
      return
    }
    focus()
    const isReading = tool?.id === 'select' || tool?.id === 'hand'
    if (e.pointerType === 'touch' && this.startsPinch(e)) return
    // One finger scrolls, which the system does by itself.
    if (e.pointerType === 'touch' && isReading) return
    if (pans) this.startPan(e, pansLink)
    if (pans || e.button !== 0) return
    // A pen draws at once; its eraser end selects.
    const draws = e.pointerType === 'pen' && isReading && app.settings.penDraws
    const used = (draws && getTool('pencil')) || tool
    if (used && !(used.clickPlaces && this.isSecond(e))) this.startTool(used, e)
  }

  move(e: PointerEvent): void {
    if (waitsForTool(() => this.move(e))) return
    if (this.touches.has(e.pointerId)) this.touches.set(e.pointerId, e)
    if (this.linkPress && isFar(e, this.linkPress)) {
      // Captured, the pointer clicks no link when it is released.
      this.startTool(currentTool()!, this.linkPress)
      this.linkPress = null
    }
    const drag = this.drag
    if (this.pinch) this.zoomByPinch()
    else if (drag?.kind === 'pan') {
      const { from, left, top } = drag
      if (isFar(e, from) && !this.el.hasPointerCapture(e.pointerId)) this.capture(e)
      this.vc.scrollTo(top - (e.clientY - from.clientY), left - (e.clientX - from.clientX))
    } else if (drag) {
      this.moveTool(e)
      this.scrollAtEdge(e)
    } else if (!e.buttons) {
      const event = pageEvent(this.vc, e)
      this.el.style.cursor = (event && currentTool()?.hover?.(event)) ?? ''
    }
  }

  release(e: PointerEvent): void {
    if (waitsForTool(() => this.release(e))) return
    this.touches.delete(e.pointerId)
    if (this.touches.size < 2) this.pinch = 0
    this.linkPress = null
    clearInterval(this.edgeTimer)
    const drag = this.drag
    this.drag = null
    if (drag?.kind === 'pan') this.set({ panning: false })
    else if (drag) {
      const vc = this.vc
      const nowhere = { doc: vc.doc, vc, i: -1, x: 0, y: 0, e, ppp: vc.lay.ppp, inside: false }
      drag.tool.up?.(toolEvent(vc, e, true) ?? nowhere)
    }
  }

  private startTool(tool: Tool, e: PointerEvent): void {
    const event = toolEvent(this.vc, e, tool.loose)
    if (!event) tool.outside?.(this.vc.doc)
    else if (tool.down?.(event) !== false) {
      this.drag = { kind: 'tool', tool }
      this.capture(e)
    }
  }

  private moveTool(e: PointerEvent): void {
    const event = toolEvent(this.vc, e, true)
    if (event && this.drag?.kind === 'tool') this.drag.tool.move?.(event)
  }

  private startPan(e: PointerEvent, isOnLink: boolean): void {
    e.preventDefault()
    // The hand still follows a link that it only clicks.
    if (!isOnLink || e.button || this.state.space) this.capture(e)
    this.drag = { kind: 'pan', from: e, left: this.el.scrollLeft, top: this.vc.top }
    this.set({ panning: true })
  }

  private startsPinch(e: PointerEvent): boolean {
    this.touches.set(e.pointerId, e)
    if (this.touches.size !== 2) return false
    this.pinch = this.fingers().distance
    this.drag = null
    clearInterval(this.edgeTimer)
    return true
  }

  private zoomByPinch(): void {
    const { x, y, distance } = this.fingers()
    const ratio = distance / this.pinch
    if (Math.abs(ratio - 1) <= 0.02) return
    this.vc.zoomBy(ratio, x, y)
    this.pinch = distance
  }

  /** The distance of the first two, and the point between them. */
  private fingers() {
    const [a, b] = [...this.touches.values()] as [PointerEvent, PointerEvent]
    return {
      x: (a.clientX + b.clientX) / 2,
      y: (a.clientY + b.clientY) / 2,
      distance: Math.hypot(a.clientX - b.clientX, a.clientY - b.clientY) || 1
    }
  }

  private capture(e: PointerEvent): void {
    try {
      this.el.setPointerCapture(e.pointerId)
    } catch {
      // The pointer has gone already; the drag then ends with the next release.
    }
  }

  private scrollAtEdge(e: PointerEvent): void {
    clearInterval(this.edgeTimer)
    const { left, top, right, bottom } = this.el.getBoundingClientRect()
    const step = (at: number, low: number, high: number) =>
      at < low + EDGE_PX ? -EDGE_STEP_PX : at > high - EDGE_PX ? EDGE_STEP_PX : 0
    const across = step(e.clientX, left, right)
    const down = step(e.clientY, top, bottom)
    if (!across && !down) return
    this.edgeTimer = setInterval(() => {
      this.el.scrollBy(across, down)
      // The page moves under a pointer that rests, so the tool hears of it.
      this.moveTool(e)
    }, EDGE_INTERVAL_MS)
  }
}

/**
 * Tells the second press of a double click. The first may be anywhere in the window: a dialog that chooses what
 * to place closes with it.
 */
function doubleClicks(signal: AbortSignal): (press: PointerEvent) => boolean {
  const second = new WeakSet<PointerEvent>()
  let last: PointerEvent | undefined
  const note = (e: PointerEvent) => {
    if (last && e.timeStamp - last.timeStamp < DOUBLE_CLICK_MS && !isFar(e, last)) second.add(e)
    last = e
  }
  addEventListener('pointerdown', note, { signal, capture: true })
  return press => second.has(press)
}

const isFar = (a: PointerEvent, b: PointerEvent) =>
  Math.hypot(a.clientX - b.clientX, a.clientY - b.clientY) > CLICK_PX

function isOnScrollBar(el: HTMLElement, { target, clientX, clientY }: MouseEvent): boolean {
  const { left, top } = el.getBoundingClientRect()
  const beyond = clientX - left >= el.clientWidth || clientY - top >= el.clientHeight
  return target === el && beyond
}

export function isOn({ target }: Event, selector: string): boolean {
  return target instanceof Element && !!target.closest(selector)
}

/** What a tool hears of a pointer event; null off every page, or without any page when `loose`. */
function toolEvent(vc: ViewerCtl, e: PointerEvent | MouseEvent, loose = false): ToolEvent | null {
  const hit = vc.hit(e.clientX, e.clientY, loose)
  if (!hit) return null
  const { i, x, y, inside } = hit
  return { doc: vc.doc, vc, i, x, y, e, ppp: vc.lay.ppp, inside }
}

/** The same for events that press nothing; null also on what answers presses itself. */
export function pageEvent(vc: ViewerCtl, e: PointerEvent | MouseEvent): ToolEvent | null {
  return isOn(e, OWN_PRESSES) ? null : toolEvent(vc, e)
}
