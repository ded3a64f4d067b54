// The File view: what is done with whole files, over the documents.
import { useLayoutEffect, useRef } from 'preact/hooks'
import { app } from '../core/app'
import { can, run } from '../core/commands'
import { Icon, keepFocusInside, onEscape, useFocusReturn } from '../core/controls'
import type { IconName } from '../core/controls/icons'
import { OptionsPage } from './options-page'
import { RecentFiles } from './recent-files'
import './backstage.css'

/** A row shows its page, or closes the view and runs its command. */
const ROWS: { label: string; icon: IconName; page?: string; command?: string }[] = [
  { label: 'Home', icon: 'app-window', page: 'home' },
  { label: 'Open', icon: 'folder-open', command: 'open' },
  { label: 'Save', icon: 'save', command: 'save' },
  { label: 'Save As', icon: 'file-down', command: 'save-as' },
  { label: 'Print', icon: 'printer', command: 'print' },
  { label: 'Email', icon: 'mail', command: 'email' },
  { label: 'Close', icon: 'x', command: 'close' },
  { label: 'Options', icon: 'settings', page: 'options' }
]

export function Backstage() {
  const view = useRef<HTMLDivElement>(null)
  useFocusReturn()
  useLayoutEffect(() => {
    view.current?.querySelector<HTMLElement>('.backstage-nav .on')?.focus()
    return onEscape(close)
  }, [])
  const shown = app.ui.backstage
  return (
    <div
      class="backstage"
      role="dialog"
      aria-modal="true"
      aria-label="File"
      ref={view}
      onKeyDown={keepFocusInside}
    >
      <nav class="backstage-nav" aria-label="File">
        <button type="button" aria-label="Back" onClick={close}>
          <Icon name="arrow-left" />
        </button>
        {ROWS.map(({ label, icon, page, command }) => (
          <button
            key={label}
            type="button"
            class={page === shown ? 'on' : ''}
            aria-current={page === shown ? 'page' : undefined}
            disabled={command ? !can(command) : false}
            onClick={() => {
              app.ui.backstage = page ?? null
              app.notify()
              if (command) void run(command)
            }}
          >
            <Icon name={icon} />
            {label}
          </button>
        ))}
      </nav>
      <div class="backstage-page">
        <h1>{shown === 'options' ? 'Options' : 'Home'}</h1>
        {shown === 'options' ? <OptionsPage /> : <RecentFiles />}
      </div>
    </div>
  )
}

function close() {
  app.ui.backstage = null
  app.notify()
}
