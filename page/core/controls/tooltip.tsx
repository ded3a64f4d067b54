// The window's one tooltip: it reads the marks of the element under the pointer.
import { useEffect, useRef, useState } from 'preact/hooks'
import './tooltip.css'

const WAIT_MS = 600

interface Tip {
  x: number
  y: number
  title?: string
  keys?: string
  /** Left out when it only repeats the title. */
  text?: string
}

/** What the tooltip of a marked element says, and where it stands in a window of that size. */
function tipOf(element: HTMLElement, width: number, height: number): Tip {
  const { tip, tipt: title, keys } = element.dataset
  const box = element.getBoundingClientRect()
  const below = box.bottom + 6
  return {
    x: Math.max(4, Math.min(box.left, width - 310)),
    y: height - below < 60 ? below - 80 : below,
    title,
    keys,
    text: tip === title ? undefined : tip
  }
}

export function Tooltip() {
  const [tip, setTip] = useState<Tip | null>(null)
  const over = useRef<Element | null>(null)
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    // What comes back under a resting pointer, as when a dialog closes, is no news.
    let pressedAt = ''
    const placeOf = ({ clientX, clientY }: PointerEvent) => `${clientX} ${clientY}`
    const moved = (event: PointerEvent) => {
      if (placeOf(event) === pressedAt) return
      pressedAt = ''
      const element = (event.target as Element).closest?.<HTMLElement>('[data-tip]') ?? null
      if (element === over.current) return
      over.current = element
      clearTimeout(timer)
      setTip(null)
      if (element)
        timer = setTimeout(() => {
          if (element.isConnected) setTip(tipOf(element, window.innerWidth, window.innerHeight))
        }, WAIT_MS)
    }
    const hide = () => {
      clearTimeout(timer)
      setTip(null)
    }
    const forget = () => {
      over.current = null
      hide()
    }
    const pressed = (event: PointerEvent) => {
      pressedAt = placeOf(event)
      forget()
    }
    window.addEventListener('pointerover', moved)
    window.addEventListener('pointerdown', pressed, true)
    window.addEventListener('keydown', hide, true)
    window.addEventListener('wheel', forget, { capture: true, passive: true })
    document.documentElement.addEventListener('pointerleave', forget)
    return () => {
      clearTimeout(timer)
      window.removeEventListener('pointerover', moved)
      window.removeEventListener('pointerdown', pressed, true)
      window.removeEventListener('keydown', hide, true)
      window.removeEventListener('wheel', forget, true)
      document.documentElement.removeEventListener('pointerleave', forget)
    }
  }, [])
  if (!tip) return null
  return (
    <div class="tooltip" role="tooltip" style={{ left: `${tip.x}px`, top: `${tip.y}px` }}>
      {tip.title && (
        <b>
          {tip.title}
          {tip.keys && ` (${tip.keys})`}
        </b>
      )}
      {tip.text && <div>{tip.text}</div>}
    </div>
  )
}
