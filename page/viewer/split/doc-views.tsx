// What a document's column shows of its pages: one view, or two halves with a line between them that can
// be dragged. Each has its rulers while they are on.
import { useRef, useState } from 'preact/hooks'
import { app, type SplitDirection } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import type { DocView } from '../../core/document/doc-view'
import { lazy } from '../../core/lazy'
import { clamp } from '../../core/util'
import { Viewer } from '../viewer'
import { splitOf, twinOf, workInHalf } from './split'
import './doc-views.css'

/**
 * Imported inside the callback, so this module doesn't pull in the rulers' code when it loads.
 */
const Rulers = lazy(async () => (await import('../guides/rulers')).Rulers)

/** Percent of the room that each half keeps. */
const LEAST_SHARE = 15

/**
 * The main half is rendered with or without a split. The second one needs a direction, and
 * `twinOf` makes its view here if it doesn't exist yet. During a presentation both stay mounted
 * without the line, and `Half` hides the one that isn't in front.
 */
export function DocViews({ doc, active }: { doc: Doc; active: boolean }) {
  const dir = splitOf(doc)
  // The first half's percentage; the second gets the rest. It outlives a split as long as this
  // component stays mounted, so the next split starts with the last share.
  const [share, setShare] = useState(50)
  // Keyed by view, so that the main half keeps its component and state when the second one comes
  // or goes.
  const half = (own: DocView, percent: number) => (
    <Half key={own.viewKey} doc={doc} own={own} active={active} share={percent} />
  )
  return (
    <div class="doc-views" data-split={dir ?? undefined}>
      {half(doc.mainView, share)}
      {dir && !app.ui.presenting && <SplitLine dir={dir} share={share} setShare={setShare} />}
      {dir && half(twinOf(doc), 100 - share)}
    </div>
  )
}

function Half(props: { doc: Doc; own: DocView; active: boolean; share: number }) {
  const { doc, own, active, share } = props
  // Only the front half of the active document has an active `Viewer`. Without a split that is the
  // main view, which `join` puts back in front.
  const isFront = doc.frontView === own
  // A presentation has the screen for itself.
  const { presenting } = app.ui
  const hasRulers = app.settings.showRulers && !presenting
  // Bound to the capture phase, so this half is in front before anything inside it handles the
  // press or the focus. The focus that follows a press changes nothing more, as `workInHalf`
  // returns early.
  const turnHere = () => workInHalf(doc, own)
  return (
    <div
      class="doc-half"
      style={{ flexGrow: share }}
      hidden={presenting && !isFront}
      data-front={(active && isFront && !!doc.twinOwn && !presenting) || undefined}
      data-rulers={hasRulers || undefined}
      onPointerDownCapture={turnHere}
      onFocusCapture={turnHere}
    >
      <Viewer doc={doc} active={active && isFront} own={own} />
      {hasRulers && <Rulers doc={doc} own={own} />}
    </div>
  )
}

interface SplitLineProps {
  dir: SplitDirection
  share: number
  setShare(percent: number): void
}

function SplitLine({ dir, share, setShare }: SplitLineProps) {
  const line = useRef<HTMLDivElement>(null)
  // Keeps the share between 15 and 85: a pointer at 5 percent gives 15.
  const set = (percent: number) => setShare(clamp(percent, LEAST_SHARE, 100 - LEAST_SHARE))
  // `less` shrinks the first half and `more` enlarges it, so the line moves the way the arrow
  // points.
  const [less, more] = dir === 'lr' ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown']
  return (
    // biome-ignore lint/a11y/useSemanticElements: a line can't be dragged
    <div
      ref={line}
      class="split-line"
      role="separator"
      tabIndex={0}
      aria-label="Split"
      aria-orientation={dir === 'lr' ? 'vertical' : 'horizontal'}
      aria-valuenow={Math.round(share)}
      onKeyDown={event => {
        const step = event.key === more ? 5 : event.key === less ? -5 : 0
        // Other keys, Tab among them, pass through untouched.
        if (!step) return
        event.preventDefault()
        // Otherwise handlers further up would get the arrow key as well.
        event.stopPropagation()
        set(share + step)
      }}
      onPointerDown={event => {
        event.preventDefault()
        // Capture keeps the moves coming when the pointer leaves the thin line. It also marks the
        // drag for `onPointerMove`; the browser releases it when the pointer goes up, so no
        // handler is needed for that.
        event.currentTarget.setPointerCapture(event.pointerId)
      }}
      onPointerMove={({ currentTarget, pointerId, clientX, clientY }) => {
        if (!currentTarget.hasPointerCapture(pointerId)) return
        const { left, top, width, height } = currentTarget.parentElement!.getBoundingClientRect()
        // In a parent 1000 pixels wide that starts at 200, a pointer at 500 gives 30 percent.
        set(100 * (dir === 'lr' ? (clientX - left) / width : (clientY - top) / height))
      }}
      onDblClick={() => setShare(50)}
    />
  )
}
