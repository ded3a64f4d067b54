// The File view: what is done with whole files, over the documents.
import { useLayoutEffect, useRef } from 'preact/hooks'
import { app } from '../core/app'
import { can } from '../core/commands'
import { Icon, keepFocusInside, onEscape, useFocusReturn } from '../core/controls'
import type { IconName } from '../core/controls/icons'
import { lazy } from '../core/lazy'
import { closeBackstage, runClosed, showBackstage } from './backstage-state'
import './backstage.css'

/** A row without a command shows its own page. */
const BACKSTAGE_PAGES: { id: string; label: string; icon: IconName; command?: string }[] = [
  { id: 'home', label: 'Home', icon: 'app-window' },
  { id: 'new', label: 'New', icon: 'file-plus' },
  { id: 'open', label: 'Open', icon: 'folder-open' },
  { id: 'info', label: 'Info', icon: 'info' },
  { id: 'save', label: 'Save', icon: 'save', command: 'save' },
  { id: 'saveas', label: 'Save As', icon: 'file-down', command: 'save-as' },
  { id: 'export', label: 'Export', icon: 'file-output' },
  { id: 'print', label: 'Print', icon: 'printer', command: 'print' },
  { id: 'email', label: 'Email', icon: 'mail', command: 'email' },
  { id: 'close', label: 'Close', icon: 'x', command: 'close' },
  { id: 'options', label: 'Options', icon: 'settings' },
  { id: 'about', label: 'About', icon: 'circle-question-mark' }
]
/** They describe the open document. */
const DOCUMENT_PAGES = ['info', 'export']

const BackstagePage = lazy(async () => (await import('./backstage-pages')).BackstagePage)

export function Backstage() {
  const view = useRef<HTMLDivElement>(null)
  useFocusReturn()
  useLayoutEffect(() => {
    view.current?.querySelector<HTMLElement>('.backstage-nav .on')?.focus()
    return onEscape(closeBackstage)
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
        <button type="button" aria-label="Back" onClick={closeBackstage}>
          <Icon name="arrow-left" />
        </button>
        <p class="backstage-name" translate={false}>
          Vellumora <small>Tindlecraft</small>
        </p>
        {BACKSTAGE_PAGES.map(({ id, label, icon, command }) => (
          <button
            key={id}
            type="button"
            class={id === shown ? 'on' : ''}
            data-page={id}
            aria-current={id === shown ? 'page' : undefined}
            disabled={command ? !can(command) : DOCUMENT_PAGES.includes(id) && !app.doc}
            onClick={() => (command ? runClosed(command) : showBackstage(id))}
          >
            <Icon name={icon} />
            {label}
          </button>
        ))}
      </nav>
      {/* Each page begins at its top. */}
      <div class="backstage-page" key={shown}>
        {shown && <BackstagePage page={shown} />}
      </div>
    </div>
  )
}
