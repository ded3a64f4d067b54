// The view scrolls by itself while one reads.
import { app } from '../../core/app'
import { isTextField } from '../../core/commands'
import { onEscape } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import type { DocView } from '../../core/document/doc-view'
import { listed } from '../../core/listed'
import { clamp } from '../../core/util'
import { controllers } from '../controller'
import { isContinuous } from '../layout'
import { pageStep } from '../navigate'
import { halfOrRest } from '../split/split'

interface AutoScroll {
  doc: Doc
  /** The half of a split view that scrolls. */
  half: DocView
  /** Pixels a second; below 0 it goes up. */
  speed: number
  paused: boolean
  /** The part of a pixel that is still to be scrolled. */
  rest: number
  /** A page whose end is in view, and the pixels that would have been scrolled since. */
  ended: { page: number; pixels: number }
  /** When the last frame came, and the next one that was asked for. */
  last: number
  frame: number
  /** Gives the Escape key back. */
  release(): void
}

const USUAL_SPEED = 45
const SPEED_STEP = 15
const FASTEST = 600
/** After a long frame the text mustn't jump. */
const LONGEST_FRAME_MS = 100

let running: AutoScroll | null = null

export function startAutoScroll(doc: Doc): void {
  stopAutoScroll()
  const half = doc.frontView
  if (!scrollerOf(doc, half)) return
  const speed = app.settings.scrollSpeed || USUAL_SPEED
  const state: AutoScroll = {
    doc,
    half,
    speed,
    paused: false,
    rest: 0,
    ended: { page: -1, pixels: 0 },
    last: performance.now(),
    release: onEscape(stopAutoScroll),
    frame: 0
  }
  running = state
  const step = (now: number) => {
    const el = scrollerOf(doc, half)
    if (!el || doc.closed || app.doc !== doc) return stopAutoScroll()
    state.frame = requestAnimationFrame(step)
    if (!state.paused) scroll(state, el, Math.min(now - state.last, LONGEST_FRAME_MS))
    state.last = now
  }
  state.frame = requestAnimationFrame(step)
  window.addEventListener('keydown', pressed, true)
  showState(state)
}

export function stopAutoScroll(): void {
  if (!running) return
  cancelAnimationFrame(running.frame)
  window.removeEventListener('keydown', pressed, true)
  running.release()
  running = null
  app.ui.autoScroll = null
  app.notify()
}

/** What scrolls: the reading view while it is open, else the pages; null for a document out of sight. */
function scrollerOf(doc: Doc, half: DocView): HTMLElement | null {
  if (app.ui.reflow === doc.id) return document.querySelector('.reading-scroller')
  const vc = controllers.get(halfOrRest(doc, half).viewKey)
  return vc?.isShown ? vc.el : null
}

function scroll(state: AutoScroll, el: HTMLElement, elapsedMs: number): void {
  state.rest += (state.speed * elapsedMs) / 1000
  const pixels = Math.trunc(state.rest)
  if (!pixels) return
  state.rest -= pixels
  const before = el.scrollTop
  el.scrollBy({ top: pixels, behavior: 'instant' })
  if (el.scrollTop === before && !isStillRead(state, el, pixels)) turnPage(state, pixels > 0)
}

/** Whether the next page comes only when this one is left. */
const isPaged = ({ doc, half }: AutoScroll) =>
  !isContinuous(halfOrRest(doc, half).view.mode) && app.ui.reflow !== doc.id

/** What is in view at the end of a page stays as long as it would take to scroll by. */
function isStillRead(state: AutoScroll, el: HTMLElement, pixels: number): boolean {
  if (!isPaged(state)) return false
  const { page } = halfOrRest(state.doc, state.half).view
  const before = state.ended.page === page ? state.ended.pixels : 0
  state.ended = { page, pixels: before + Math.abs(pixels) }
  return state.ended.pixels < el.clientHeight
}

/** At the end of what is laid out: the next page, or the end of it all. */
function turnPage(state: AutoScroll, down: boolean): void {
  const { doc } = state
  const half = halfOrRest(doc, state.half)
  const { page } = half.view
  const to = down ? page + pageStep(half) : Math.max(0, page - pageStep(half))
  if (!isPaged(state) || to >= doc.count || to === page) {
    stopAutoScroll()
    return
  }
  doc.goTo({ page: to, end: !down }, half)
}

function pressed(event: KeyboardEvent): void {
  const { key, ctrlKey, altKey, metaKey, target } = event
  const state = running
  if (!state || ctrlKey || altKey || metaKey || isTextField(target) || app.dialogs.length) return
  if (key === ' ') state.paused = !state.paused
  else if (/^(ArrowDown|\+|=)$/.test(key)) state.speed += SPEED_STEP
  else if (/^(ArrowUp|-)$/.test(key)) state.speed -= SPEED_STEP
  else return
  event.preventDefault()
  event.stopImmediatePropagation()
  state.speed = clamp(state.speed, -FASTEST, FASTEST)
  const scrollSpeed = Math.abs(state.speed) || USUAL_SPEED
  if (scrollSpeed !== app.settings.scrollSpeed)
    app.saveSettings({ scrollSpeed }).catch(failure => app.error(failure))
  showState(state)
}

function showState({ paused, speed }: AutoScroll): void {
  const steps = Math.round(Math.abs(speed) / SPEED_STEP)
  const motion = `${speed > 0 ? 'down' : 'up'} at speed ${steps}`
  app.ui.autoScroll = paused ? 'paused' : listed([motion])
  app.notify()
}
