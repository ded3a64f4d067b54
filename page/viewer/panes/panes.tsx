// The side panes: their table, the rail of buttons that opens them, and the column that holds one.

import type { ComponentType } from 'preact'
import { app } from '../../core/app'
import { can } from '../../core/commands'
import { IconButton } from '../../core/controls'
import type { IconName } from '../../core/controls/icons'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { lazy } from '../../core/lazy'
import { togglePane } from '../navigate'
import { SearchPane } from '../search/search-pane'
import { PaneResizer } from './pane-resizer'
import './panes.css'

interface Pane {
  id: string
  icon: IconName
  title: string
  /** Set by the feature that the pane belongs to. */
  show?: ComponentType<{ doc: Doc }>
}

/** In the order of their buttons. */
const PANES: Pane[] = [
  { id: 'thumbs', icon: 'layout-grid', title: 'Page thumbnails' },
  { id: 'bookmarks', icon: 'bookmark', title: 'Bookmarks' },
  { id: 'comments', icon: 'message-square', title: 'Comments' },
  { id: 'attachments', icon: 'paperclip', title: 'Attachments' },
  { id: 'search', icon: 'text-search', title: 'Search' },
  { id: 'fields', icon: 'form', title: 'Form fields' },
  { id: 'signatures', icon: 'badge-check', title: 'Signatures' },
  { id: 'layers', icon: 'layers', title: 'Layers' },
  { id: 'tags', icon: 'list-tree', title: 'Reading structure' },
  { id: 'dests', icon: 'map-pin', title: 'Named places' }
]

export function registerPane(id: string, show: ComponentType<{ doc: Doc }>): void {
  PANES.find(pane => pane.id === id)!.show = show
}

registerPane(
  'bookmarks',
  lazy(async () => (await import('./bookmarks-pane')).BookmarksPane)
)
registerPane(
  'dests',
  lazy(async () => (await import('./dests-pane')).DestsPane)
)
// Not loaded late: what is typed right behind its shortcut belongs into its box.
registerPane('search', SearchPane)

/** One button for each pane; a click shows it, or hides it when it shows. */
export function PaneRail({ doc }: { doc: Doc }) {
  const hits = doc.search?.total ?? 0
  return (
    <div class="pane-rail" role="toolbar" aria-label="Panes" aria-orientation="vertical">
      {PANES.map(({ id, icon, title }) => (
        <IconButton
          key={id}
          class="pane-rail-button"
          icon={icon}
          label={title}
          id={`pane-${id}`}
          on={app.ui.leftPane === id}
          disabled={!can(`pane-${id}`)}
          onClick={() => togglePane(id)}
        >
          {id === 'search' && hits > 0 && <b class="pane-badge">{hits > 99 ? '99+' : hits}</b>}
        </IconButton>
      ))}
    </div>
  )
}

const MIN_WIDTH = 160
const MAX_WIDTH = 560

export function LeftPane({ doc }: { doc: Doc }) {
  const pane = PANES.find(({ id }) => id === app.ui.leftPane)
  const width = Math.max(MIN_WIDTH, app.ui.leftWidth)
  return (
    <aside class="left-pane" style={{ width: `${width}px` }} aria-label={pane?.title}>
      {pane?.show && <pane.show key={`${doc.id} ${pane.id}`} doc={doc} />}
      <PaneResizer
        width={width}
        min={MIN_WIDTH}
        max={MAX_WIDTH}
        edge="right"
        onResize={wanted => {
          app.ui.leftWidth = wanted
          app.notify()
        }}
        onEnd={() => attempt(() => app.saveSettings({ leftWidth: app.ui.leftWidth }))}
      />
    </aside>
  )
}
