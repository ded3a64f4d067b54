// The header row that every side pane shows.
import type { ComponentChildren } from 'preact'
import { app } from '../../core/app'
import { useFocusReturn } from '../../core/controls'

export interface PaneHeaderProps {
  title: string
  /** The pane's own buttons. */
  children?: ComponentChildren
}

export function PaneHeader({ title, children }: PaneHeaderProps) {
  // A pane that closes gives the keyboard back to the button that opened it.
  useFocusReturn()
  return (
    <header class="pane-header">
      <h2>{title}</h2>
      {children}
      <button
        type="button"
        class="icon-button"
        aria-label="Close pane"
        data-tip="Close pane"
        onClick={() => showPane(null)}
      >
        ✕
      </button>
    </header>
  )
}

/** Shows a side pane, or none, and remembers the choice for the next start. */
export async function showPane(id: string | null): Promise<void> {
  app.ui.leftPane = id
  app.notify()
  try {
    await app.saveSettings({ leftPane: id })
  } catch (error) {
    app.error(error)
  }
}
