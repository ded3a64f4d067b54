// What a presentation adds to the page: how pages come in, the pointer as a dot, and the timer.
import { useEffect, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { wantsCalm } from '../../core/theme'
import { presentOpts, stopPresenting } from './presenting'
import './present-extras.css'

export function PresentExtras() {
  const { transition, pointer, timer } = presentOpts()
  useEffect(() => {
    const { dataset } = document.documentElement
    dataset.presenting = wantsCalm() ? 'none' : transition
    dataset.pointer = pointer ? 'dot' : 'arrow'
    return () => {
      delete dataset.presenting
      delete dataset.pointer
    }
  }, [])
  // The last document was closed.
  useEffect(() => void (app.doc || stopPresenting()))
  return timer ? <Timer /> : null
}

function Timer() {
  const [started] = useState(Date.now)
  const [now, setNow] = useState(started)
  useEffect(() => {
    const ticking = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(ticking)
  }, [])
  return <div class="present-timer">{clockText(now - started)}</div>
}

/** "12:05" */
function clockText(elapsedMs: number): string {
  const seconds = Math.round(elapsedMs / 1000)
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}
