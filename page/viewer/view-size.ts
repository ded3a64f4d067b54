// The size of a view's scrolling element, by which its pages are laid out.
import type { ViewerCtl } from './controller'
import { keepPoint } from './scroll-target'

/** Measures the element now and whenever it changes, until the answered function is called. */
export function watchSize(vc: ViewerCtl): () => void {
  const el = vc.el!
  const measure = () => {
    const { clientWidth: width, clientHeight: height } = el
    if (!width || (width === vc.vw && height === vc.vh)) return false
    if (vc.vw) keepPoint(vc)
    vc.vw = width
    vc.vh = height
    vc.redraw()
    return true
  }
  measure()
  let frame = 0
  const sizes = new ResizeObserver(() => {
    if (!measure()) return
    // The new layout can bring or remove a scroll bar. Seeing that within this frame would be an
    // error ("ResizeObserver loop").
    sizes.unobserve(el)
    frame = requestAnimationFrame(() => sizes.observe(el))
  })
  sizes.observe(el)
  return () => {
    sizes.disconnect()
    cancelAnimationFrame(frame)
  }
}
