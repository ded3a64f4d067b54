// The side pane with small pictures of a document's pages.
import { app } from '../../core/app'
import { run } from '../../core/commands'
import { IconButton } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { selectedPages } from '../../core/document/page-selection'
import { clamp } from '../../core/util'
import { PaneHeader } from '../../viewer/panes/pane-header'
import { ThumbList } from './thumb-list'
import './thumbs-pane.css'

export function ThumbsPane({ doc }: { doc: Doc }) {
  const none = !selectedPages(doc).length
  return (
    <div class="thumbs-pane">
      <PaneHeader title="Pages">
        <IconButton
          icon="layout-grid"
          label="Organize pages in a large grid"
          onClick={() => run('pages-organize')}
        />
        <IconButton
          icon="rotate-cw"
          label="Rotate selected pages"
          disabled={none}
          onClick={() => run('pages-rotate-cw')}
        />
        <IconButton
          icon="trash"
          label="Delete selected pages"
          disabled={none}
          onClick={() => run('pages-delete')}
        />
      </PaneHeader>
      <ThumbList doc={doc} width={clamp(app.ui.leftWidth - 60, 80, 220)} />
    </div>
  )
}
