// The header row that every side pane shows.
import type { ComponentChildren } from 'preact'
import { app } from '../../core/app'
import { useFocusReturn } from '../../core/controls'

interface PaneHeaderProps {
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
        onClick={() => choosePane(null)}
      >
        ✕
      </button>
    </header>
  )
}

/** Shows a side pane for what was just done. */
export function showPane(id: string | null): void {
  app.ui.leftPane = id
  app.notify()
}

/** Shows the side pane that the user chose, or none, and remembers the choice for the next start. */
export async function choosePane(id: string | null): Promise<void> {
  showPane(id)
  try {
    await app.saveSettings({ leftPane: id })
  } catch (error) {
    app.error(error)
  }
}
