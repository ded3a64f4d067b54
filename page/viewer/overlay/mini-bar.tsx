// The small toolbar beside selected text.
import { useLayoutEffect, useRef } from 'preact/hooks'
import { app } from '../../core/app'
import { can, run } from '../../core/commands'
import { IconButton } from '../../core/controls'
import type { IconName } from '../../core/controls/icons'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { ctl } from '../controller'
import { runSearch } from '../search/search'
import { linkSelection, redactSelection } from '../tools/select-tool'
import { miniBar, selectedText } from '../tools/text-selection'
import { place } from './place'

/**
 * Characters of the selection that are searched for; the rest of a longer one is left out.
 */
const LONGEST_SEARCH = 120

async function findSelected(doc: Doc): Promise<void> {
  const words = (await selectedText(doc)).trim().slice(0, LONGEST_SEARCH)
  // A selection of nothing but spaces leaves the pane and the last search as they are.
  if (!words) return
  // The pane is shown before the search starts, so it is there while the search runs.
  app.ui.leftPane = 'search'
  app.notify()
  await runSearch(doc, words)
}

/** Pixels from the point where the selection ended to the bar's upper left corner, and to the view's edges. */
const OFFSET = { right: -20, down: 14 }
const MARGIN = 4

/** Puts the bar below its point, or above it where the view ends, and never beyond the view's edges. */
function keepInView(bar: HTMLElement, view: HTMLElement): void {
  // Both numbers are shifts from the bar's own point, not positions in the view.
  const moveTo = (right: number, down: number) => {
    bar.style.setProperty('--right', `${right}px`)
    bar.style.setProperty('--down', `${down}px`)
  }
  // Without this the measurement below would include the shift from the last call, and the bar
  // would wander.
  moveTo(0, 0)
  const { left, top, width, height } = bar.getBoundingClientRect()
  const room = view.getBoundingClientRect()
  // The largest shifts that keep the bar inside the view's right and bottom edges; they are
  // negative when it already reaches past them.
  const most = {
    right: room.left + view.clientWidth - MARGIN - width - left,
    down: room.top + view.clientHeight - MARGIN - height - top
  }
  // With a bar 40 high at 700 and the view ending at 720, `most.down` is 720 - 4 - 40 - 700 = -24.
  // The usual 14 doesn't fit, so the shift is -14 - 40 = -54, which ends the bar 14 above its
  // point.
  const down = OFFSET.down <= most.down ? OFFSET.down : Math.min(most.down, -OFFSET.down - height)
  // The left and top limits are applied last, so they win when the bar is larger than the view.
  moveTo(
    Math.max(room.left + MARGIN - left, Math.min(OFFSET.right, most.right)),
    Math.max(room.top + MARGIN - top, down)
  )
}

export function SelectionMiniBar({ doc, page, ppp }: { doc: Doc; page: number; ppp: number }) {
  const { at } = miniBar
  const bar = useRef<HTMLDivElement>(null)
  // Scrolling takes it along with its text.
  useLayoutEffect(() => {
    // Runs before the browser paints, so the bar isn't seen at its unshifted place. On pages that
    // show no bar the ref is null and nothing is measured.
    const view = ctl(doc)?.el
    if (bar.current && view) keepInView(bar.current, view)
  }, [at, ppp, doc.view.rot])
  // The selection is compared by identity, so replacing it hides the bar even if the new one
  // covers the same words.
  if (at?.doc !== doc.id || at.page !== page || at.sel !== doc.sel) return null
  if (!app.settings.miniBar || (app.ui.tool !== 'select' && app.ui.tool !== 'hand')) return null

  const button = (icon: IconName, label: string, action: (() => unknown) | null) => (
    <IconButton
      icon={icon}
      label={label}
      disabled={!action}
      onClick={() => {
        // Cleared before the action starts, so that the redraw by `doc.touch()` takes the bar away
        // without waiting for the action to finish.
        miniBar.at = null
        if (action) void attempt(action)
        doc.touch()
      }}
    />
  )
  const command = (icon: IconName, label: string, id: string) =>
    button(icon, label, can(id) ? () => run(id) : null)
  return (
    <div
      ref={bar}
      class="mini-bar"
      translate
      role="toolbar"
      aria-label="Selected text"
      data-own-presses
      style={place(at.x * ppp, at.y * ppp)}
    >
      {command('highlighter', 'Highlight', 'tool-highlight')}
      {command('underline', 'Underline', 'tool-underline')}
      {command('strikethrough', 'Strikethrough', 'tool-strikeout')}
      <hr />
      {command('copy', 'Copy', 'copy')}
      {button('link-2', 'Add link', () => linkSelection(doc))}
      {button('eraser', 'Mark for redaction', () => redactSelection(doc))}
      {button('search', 'Find in this document', () => findSelected(doc))}
    </div>
  )
}
