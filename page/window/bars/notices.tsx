// What floats over the window: notices, and the box that shows a long task.
import { useEffect, useRef } from 'preact/hooks'
import { app } from '../../core/app'
import {
  Button,
  focusFirst,
  Icon,
  keepFocusInside,
  onEscape,
  recordKey,
  useFocusReturn
} from '../../core/controls'
import type { IconName } from '../../core/controls/icons'
import './notices.css'

/**
 * Keyed by the kinds of app.toasts, so the type check fails if a new kind gets no icon.
 */
const ICONS: Record<(typeof app.toasts)[number]['kind'], IconName> = {
  info: 'info',
  ok: 'circle-check',
  error: 'circle-alert'
}

/**
 * Running side tasks come before the toasts. Only errors take the alert role, which screen readers
 * announce at once; the rest wait their turn in the polite live region.
 */
export function Notices() {
  return (
    <div class={app.dialogs.length ? 'notices notices-top' : 'notices'} aria-live="polite">
      {app.sideTasks.map(task => (
        <div key={recordKey(task)} class="notice notice-info">
          <Icon name="save" />
          <span>{task.label}…</span>
          <button type="button" onClick={task.cancel}>
            Cancel
          </button>
        </div>
      ))}
      {app.toasts.map(({ id, text, kind, action }) => (
        <div key={id} class={`notice notice-${kind}`} role={kind === 'error' ? 'alert' : undefined}>
          <Icon name={ICONS[kind]} />
          <span>{text}</span>
          {action && (
            <button
              type="button"
              onClick={async () => {
                // The notice goes, and the window is redrawn, before the action runs, so a slow
                // action can't be started again by a second click. The second notify shows what
                // the action changed, even if it failed.
                app.toasts = app.toasts.filter(notice => notice.id !== id)
                app.notify()
                try {
                  await action.run()
                } catch (error) {
                  app.error(error)
                }
                app.notify()
              }}
            >
              {action.label}
            </button>
          )}
        </div>
      ))}
    </div>
  )
}

export function BusyBox() {
  // A dialog that isn't in busy.behind counts as the task's question. With "options" behind and a
  // confirmation opened on top, the confirmation is missing from the list, so the box steps aside
  // until it closes.
  const { busy, dialogs } = app
  // The box would cover the task's own question, and both would wait for ever.
  const isAsking = dialogs.some(dialog => !busy?.behind.includes(dialog))
  return busy && !isAsking ? <Busy {...busy} /> : null
}

function Busy({ label, cancel, done = 0, total }: NonNullable<typeof app.busy>) {
  const box = useRef<HTMLDivElement>(null)
  useFocusReturn()
  useEffect(() => {
    // The effect runs once per mount, so the Escape handler looks up app.busy at the press instead
    // of keeping the first render's cancel. A task without a cancel still takes the key, and
    // nothing happens.
    if (box.current) focusFirst(box.current, 'button')
    // Escape must not reach a dialog below.
    return onEscape(() => app.busy?.cancel?.())
  }, [])
  // Without a total, or with 0, there is no percentage: the bar turns endless and aria-valuenow is
  // left out. The done count may be a fraction: 2.7 of 8 draws the bar at 34%, while the text
  // rounds down to "2 of 8".
  const percent = total ? Math.round((100 * done) / total) : undefined
  return (
    <div class="busy-cover" onWheel={scrollPagesBehind}>
      <div
        class="busy"
        role="dialog"
        aria-modal="true"
        aria-label={label}
        tabIndex={-1}
        ref={box}
        onKeyDown={keepFocusInside}
      >
        <div class="busy-label">
          <span>{label}</span>…
        </div>
        <div
          class={percent === undefined ? 'busy-bar busy-endless' : 'busy-bar'}
          role="progressbar"
          aria-label={label}
          aria-valuenow={percent}
        >
          <i style={percent === undefined ? undefined : { width: `${percent}%` }} />
        </div>
        <div class="busy-foot">
          <span>{total ? `${Math.floor(done)} of ${total}` : ''}</span>
          {cancel && <Button label="Cancel" onClick={cancel} />}
        </div>
      </div>
    </div>
  )
}

/** The cover keeps clicks from the document, which can still be read while the task runs. */
function scrollPagesBehind({ clientX, clientY, deltaX, deltaY, ctrlKey }: WheelEvent): void {
  // Ctrl with the wheel is the gesture for zooming, not for scrolling.
  if (ctrlKey) return
  // The window is inert meanwhile, so hit testing doesn't find it.
  for (const viewer of document.querySelectorAll('.viewer')) {
    // Left and top count as inside, right and bottom don't, so a point on the edge shared by two
    // viewers scrolls just one of them.
    const { left, right, top, bottom } = viewer.getBoundingClientRect()
    if (clientX >= left && clientX < right && clientY >= top && clientY < bottom)
      viewer.scrollBy(deltaX, deltaY)
  }
}
