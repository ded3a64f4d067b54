// Strips that may be wider than their place, such as tabs: every wheel scrolls them, and where one goes
// on beyond an end, a button stands there.
import type { RefObject } from 'preact'
import { useLayoutEffect, useState } from 'preact/hooks'
import { wantsCalm } from '../theme'
import { Icon } from './icon'
import './strip.css'

/** For mice whose wheel turns only up and down. */
export function scrollAcross(event: WheelEvent): void {
  ;(event.currentTarget as Element).scrollLeft += event.deltaY
}

interface StripEndsProps {
  /** The element that scrolls; it stands beside this one in an element of its size. */
  strip: RefObject<HTMLElement | null>
  /** Changes whenever the strip may have got wider or narrower inside. */
  drawn: unknown
}

export function StripEnds({ strip, drawn }: StripEndsProps) {
  const [beyond, setBeyond] = useState({ left: false, right: false })
  useLayoutEffect(() => {
    const el = strip.current!
    const look = () => {
      const left = el.scrollLeft > 1
      const right = el.scrollLeft + el.clientWidth < el.scrollWidth - 1
      setBeyond(now => (now.left === left && now.right === right ? now : { left, right }))
    }
    const observer = new ResizeObserver(look)
    observer.observe(el)
    el.addEventListener('scroll', look)
    return () => {
      observer.disconnect()
      el.removeEventListener('scroll', look)
    }
  }, [strip, drawn])
  return (
    <>
      {beyond.left && <ScrollButton strip={strip} direction={-1} />}
      {beyond.right && <ScrollButton strip={strip} direction={1} />}
    </>
  )
}

/** For the mouse only: the keyboard's focus scrolls a strip by itself. */
function ScrollButton({ strip, direction }: Pick<StripEndsProps, 'strip'> & { direction: 1 | -1 }) {
  const scroll = (event: MouseEvent) => {
    event.stopPropagation()
    const { current: el } = strip
    const behavior = wantsCalm() ? 'instant' : 'smooth'
    el?.scrollBy({ left: direction * 0.8 * el.clientWidth, behavior })
  }
  return (
    <button
      type="button"
      class={`strip-end strip-end-${direction > 0 ? 'right' : 'left'}`}
      aria-hidden="true"
      tabIndex={-1}
      onClick={scroll}
    >
      <Icon name={direction > 0 ? 'chevron-right' : 'chevron-left'} />
    </button>
  )
}
