// The wheel over a view: with Ctrl it zooms, and in the one-page modes it turns pages at their ends.
import { clamp } from '../core/util'
import type { ViewerCtl } from './controller'
import { isContinuous, PAGE_MARGIN } from './layout'

/** A trackpad sends many small turns: they add up to one notch before a page turns. */
const NOTCH_PX = 50

export function listenToWheel(vc: ViewerCtl, signal: AbortSignal): void {
  const el = vc.el!
  let turned = 0

  const isAtEnd = (down: boolean) =>
    down ? el.scrollTop + el.clientHeight >= el.scrollHeight - 2 : el.scrollTop < PAGE_MARGIN

  /** False where the view has to scroll instead. */
  const turnPage = ({ deltaY, deltaMode }: WheelEvent): boolean => {
    const { doc, own } = vc
    const down = deltaY > 0
    const step = own.view.mode === 'two' ? 2 : 1
    const target = clamp(own.view.page + (down ? step : -step), 0, doc.count - 1)
    // The last spread, or the first one, has no other to turn to.
    if (!isAtEnd(down) || vc.box(target)) {
      turned = 0
      return false
    }
    turned += deltaMode === WheelEvent.DOM_DELTA_PIXEL ? deltaY : Math.sign(deltaY) * NOTCH_PX
    if (Math.abs(turned) < NOTCH_PX) return true
    turned = 0
    doc.goTo({ page: target, end: !down }, own)
    return true
  }

  const turn = (e: WheelEvent) => {
    if (e.ctrlKey) {
      e.preventDefault()
      const strength = e.deltaMode === WheelEvent.DOM_DELTA_PIXEL ? 0.0022 : 0.05
      vc.zoomBy(Math.exp(-strength * e.deltaY), e.clientX, e.clientY)
    } else if (!isContinuous(vc.own.view.mode) && e.deltaY && turnPage(e)) e.preventDefault()
  }
  el.addEventListener('wheel', turn, { signal, passive: false })
}
