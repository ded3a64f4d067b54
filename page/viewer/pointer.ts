// What the pointer, the wheel and the Space bar do in a view: tools, panning, zooming, turning pages.
import { app } from '../core/app'
import { clamp } from '../core/util'
import type { ToolEvent, ViewerCtl } from './controller'
import { isContinuous, PAGE_MARGIN } from './layout'
import { currentTool, getTool, type Tool, waitsForTool } from './tools/tools'

/** Elements that answer presses themselves; mark others with `data-own-presses`. */
const OWN_PRESSES = 'select, input, textarea, button, [contenteditable], [data-own-presses]'
const TYPING = 'input, textarea, select, [contenteditable]'

/** Closer to an edge than this, a drag scrolls the view. */
const EDGE_PX = 24
const EDGE_STEP_PX = 14
const EDGE_INTERVAL_MS = 30

/** A press that moves no farther is a click. */
const CLICK_PX = 3
/** Two presses on one spot within this time are a double click. */
const DOUBLE_CLICK_MS = 500

/** A trackpad sends many small turns: they add up to one notch before a page turns. */
const NOTCH_PX = 50

type Drag =
  | { kind: 'tool'; tool: Tool; pointer: number }
  | { kind: 'pan'; pointer: number; x: number; y: number; left: number; top: number }

export interface PointerState {
  panning: boolean
  /** The Space bar is held: every press pans. */
  space: boolean
}

/**
 * Listens on the view's scrolling element until the answered function is called. `changed` hears of
 * a new state.
 */
export function listenToPointer(
  vc: ViewerCtl,
  isActive: () => boolean,
  changed: (state: PointerState) => void
): () => void {
  const el = vc.el!
  const state: PointerState = { panning: false, space: false }
  const touches = new Map<number, { x: number; y: number }>()
  let pinch = 0
  let drag: Drag | null = null
  let lastPress: PointerEvent | null = null
  /** The second presses of double clicks. */
  const second = new WeakSet<PointerEvent>()
  /** A press on a link, whose text may be about to be selected. */
  let onLink: PointerEvent | null = null
  let edgeTimer: ReturnType<typeof setInterval> | undefined
  let turned = 0
  let steps = false

  const set = (patch: Partial<PointerState>) => {
    Object.assign(state, patch)
    changed({ ...state })
  }

  const capture = (e: PointerEvent) => {
    try {
      el.setPointerCapture(e.pointerId)
    } catch {
      // The pointer has gone already; the drag then ends with the next release.
    }
  }

  const fingers = () => {
    const [a, b] = [...touches.values()]
    return { a: a!, b: b!, distance: Math.hypot(a!.x - b!.x, a!.y - b!.y) || 1 }
  }

  const press = (e: PointerEvent) => {
    if (e.button === 0 && !isOnScrollBar(el, e) && waitsForTool(() => press(e), true)) return
    const tool = currentTool()
    const pans = e.button === 1 || state.space || (e.button === 0 && tool?.id === 'hand')
    // A page can be full of links: it is dragged by them, too.
    const link = pans && e.target instanceof Element && e.target.closest('.page-link, .page-field')
    if (ownsPress(e) && !link) {
      const isText = e.target instanceof Element && !!e.target.closest('.page-link')
      onLink = isText && !e.button && e.pointerType === 'mouse' && tool?.id === 'select' ? e : null
      return
    }
    if (isOnScrollBar(el, e)) {
      vc.dragsBar = true
      return
    }
    steps = false
    el.removeAttribute('data-ring')
    el.focus({ preventScroll: true })
    const selecting = tool?.id === 'select' || tool?.id === 'hand'
    if (e.pointerType === 'touch') {
      touches.set(e.pointerId, { x: e.clientX, y: e.clientY })
      if (touches.size === 2) {
        pinch = fingers().distance
        stopEdgeScroll()
        drag = null
        return
      }
      // One finger scrolls, which the system does by itself.
      if (selecting) return
    }
    if (pans) {
      e.preventDefault()
      // The hand still follows a link that it only clicks.
      if (!link || tool?.id !== 'hand' || e.button || state.space) capture(e)
      const { top } = vc
      const left = el.scrollLeft
      drag = { kind: 'pan', pointer: e.pointerId, x: e.clientX, y: e.clientY, left, top }
      set({ panning: true })
      return
    }
    if (e.button !== 0) return
    // A pen draws at once; its eraser end selects.
    const draws = e.pointerType === 'pen' && selecting && app.settings.penDraws
    const used = (draws && getTool('pencil')) || tool
    if (used && !(used.clickPlaces && second.has(e))) use(used, e)
  }

  // Anywhere in the window: a dialog that chooses what to place closes with the first press.
  const notePress = (e: PointerEvent) => {
    const sinceLast = lastPress ? e.timeStamp - lastPress.timeStamp : Infinity
    if (sinceLast < DOUBLE_CLICK_MS && !isFar(e, lastPress!.clientX, lastPress!.clientY))
      second.add(e)
    lastPress = e
  }

  const use = (used: Tool, e: PointerEvent) => {
    const event = toolEvent(vc, e, used.loose)
    if (!event) used.outside?.(vc.doc)
    else if (used.down?.(event) !== false) {
      drag = { kind: 'tool', tool: used, pointer: e.pointerId }
      capture(e)
    }
  }

  // The browser keeps the release of the scroll bar to itself.
  const letGoOfBar = (e: PointerEvent) => {
    if (!e.buttons) vc.dragsBar = false
  }

  const move = (e: PointerEvent) => {
    if (waitsForTool(() => move(e))) return
    if (touches.has(e.pointerId)) touches.set(e.pointerId, { x: e.clientX, y: e.clientY })
    if (onLink && isFar(e, onLink.clientX, onLink.clientY)) {
      // Captured, the pointer clicks no link when it is released.
      use(currentTool()!, onLink)
      onLink = null
    }
    if (pinch) {
      const { a, b, distance } = fingers()
      const ratio = distance / pinch
      if (Math.abs(ratio - 1) <= 0.02) return
      vc.zoomBy(ratio, (a.x + b.x) / 2, (a.y + b.y) / 2)
      pinch = distance
    } else if (drag?.kind === 'pan') {
      if (isFar(e, drag.x, drag.y) && !el.hasPointerCapture(e.pointerId)) capture(e)
      vc.scrollTo(drag.top - (e.clientY - drag.y), drag.left - (e.clientX - drag.x))
    } else if (drag) {
      const event = toolEvent(vc, e, true)
      if (event) drag.tool.move?.(event)
      edgeScroll(e)
    } else if (!e.buttons) {
      const event = ownsPress(e) ? null : toolEvent(vc, e)
      el.style.cursor = (event && currentTool()?.hover?.(event)) ?? ''
    }
  }

  const release = (e: PointerEvent) => {
    if (waitsForTool(() => release(e))) return
    touches.delete(e.pointerId)
    onLink = null
    if (touches.size < 2) pinch = 0
    stopEdgeScroll()
    const ended = drag
    drag = null
    if (ended?.kind === 'pan') set({ panning: false })
    else if (ended) {
      const nowhere = { doc: vc.doc, vc, i: -1, x: 0, y: 0, e, ppp: vc.lay.ppp, inside: false }
      ended.tool.up?.(toolEvent(vc, e, true) ?? nowhere)
    }
  }

  const edgeScroll = (e: PointerEvent) => {
    stopEdgeScroll()
    const { left, top, right, bottom } = el.getBoundingClientRect()
    const step = (at: number, low: number, high: number) =>
      at < low + EDGE_PX ? -EDGE_STEP_PX : at > high - EDGE_PX ? EDGE_STEP_PX : 0
    const across = step(e.clientX, left, right)
    const down = step(e.clientY, top, bottom)
    if (!across && !down) return
    edgeTimer = setInterval(() => {
      el.scrollBy(across, down)
      // The page moves under a pointer that rests, so the tool hears of it.
      const event = toolEvent(vc, e, true)
      if (drag?.kind === 'tool' && event) drag.tool.move?.(event)
    }, EDGE_INTERVAL_MS)
  }
  const stopEdgeScroll = () => clearInterval(edgeTimer)

  const wheel = (e: WheelEvent) => {
    if (e.ctrlKey) {
      e.preventDefault()
      const strength = e.deltaMode === WheelEvent.DOM_DELTA_PIXEL ? 0.0022 : 0.05
      vc.zoomBy(Math.exp(-strength * e.deltaY), e.clientX, e.clientY)
    } else if (!isContinuous(vc.own.view.mode) && e.deltaY && turnsPage(e)) e.preventDefault()
  }

  /** In the one-page modes the wheel turns pages at the page's ends. */
  const turnsPage = (e: WheelEvent): boolean => {
    const { doc, own } = vc
    const { view } = own
    const step = view.mode === 'two' ? 2 : 1
    const down = e.deltaY > 0
    const target = clamp(view.page + (down ? step : -step), 0, doc.count - 1)
    const atEnd = down
      ? el.scrollTop + el.clientHeight >= el.scrollHeight - 2
      : el.scrollTop < PAGE_MARGIN
    // The last spread, or the first one, has no other to turn to.
    if (!atEnd || vc.box(target)) {
      turned = 0
      return false
    }
    turned += e.deltaMode === WheelEvent.DOM_DELTA_PIXEL ? e.deltaY : Math.sign(e.deltaY) * NOTCH_PX
    if (Math.abs(turned) < NOTCH_PX) return true
    turned = 0
    doc.goTo({ page: target, end: !down }, own)
    return true
  }

  const doubleClick = (e: MouseEvent) => {
    if (waitsForTool(() => doubleClick(e))) return
    const event = ownsPress(e) ? null : toolEvent(vc, e)
    if (event) currentTool()?.dbl?.(event)
  }
  const context = (e: MouseEvent) => {
    // A text field on a page has the menu of all text fields.
    if (e.target instanceof Element && e.target.closest(TYPING)) return
    e.preventDefault()
    const event = ownsPress(e) ? null : toolEvent(vc, e)
    if (event) currentTool()?.context?.(event)
  }
  // Without this the system would scroll with both fingers of a pinch.
  const secondFinger = (e: TouchEvent) => {
    if (e.touches.length > 1 && e.cancelable) e.preventDefault()
  }

  const keyDown = (e: KeyboardEvent) => {
    if (e.code !== 'Space' || e.repeat || !isActive()) return
    const focus = document.activeElement
    if (focus?.closest(TYPING) || focus?.matches('.page-field:focus-visible')) return
    // On the pages the key would scroll; a focused button still gets its click.
    if (el.contains(focus) || focus === document.body) e.preventDefault()
    set({ space: true })
  }
  const keyUp = (e: KeyboardEvent) => {
    if (e.code === 'Space' && state.space) set({ space: false })
  }
  const leave = () => state.space && set({ space: false })
  // The focus ring is for those who step through the window's parts, not for those who read on.
  const noteKey = (e: KeyboardEvent) => {
    steps = e.key === 'Tab' || e.key === 'F6'
  }
  const noteFocus = () => el.toggleAttribute('data-ring', steps)

  const ended = new AbortController()
  const { signal } = ended
  el.addEventListener('pointerdown', press, { signal })
  el.addEventListener('pointermove', move, { signal })
  el.addEventListener('pointerup', release, { signal })
  el.addEventListener('pointercancel', release, { signal })
  el.addEventListener('focus', noteFocus, { signal })
  el.addEventListener('dblclick', doubleClick, { signal })
  el.addEventListener('contextmenu', context, { signal })
  el.addEventListener('touchstart', secondFinger, { signal, passive: false })
  el.addEventListener('wheel', wheel, { signal, passive: false })
  addEventListener('pointerdown', notePress, { signal, capture: true })
  addEventListener('pointermove', letGoOfBar, { signal })
  addEventListener('pointerup', letGoOfBar, { signal })
  addEventListener('keydown', noteKey, { signal, capture: true })
  addEventListener('keydown', keyDown, { signal })
  addEventListener('keyup', keyUp, { signal })
  addEventListener('blur', leave, { signal })
  return () => {
    ended.abort()
    stopEdgeScroll()
  }
}

const isFar = ({ clientX, clientY }: PointerEvent, x: number, y: number) =>
  Math.hypot(clientX - x, clientY - y) > CLICK_PX

function isOnScrollBar(el: HTMLElement, { target, clientX, clientY }: MouseEvent): boolean {
  const { left, top } = el.getBoundingClientRect()
  const beyond = clientX - left >= el.clientWidth || clientY - top >= el.clientHeight
  return target === el && beyond
}

function ownsPress(e: Event): boolean {
  return e.target instanceof Element && !!e.target.closest(OWN_PRESSES)
}

/** What a tool hears of a pointer event; null off every page, or without any page when `loose`. */
function toolEvent(vc: ViewerCtl, e: PointerEvent | MouseEvent, loose = false): ToolEvent | null {
  const hit = vc.hit(e.clientX, e.clientY, loose)
  if (!hit) return null
  const { i, x, y, inside } = hit
  return { doc: vc.doc, vc, i, x, y, e, ppp: vc.lay.ppp, inside }
}
