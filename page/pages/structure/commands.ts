// Commands of page labels, the opening view and bookmarks from headings.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

// The dialog's module is imported only when it is wanted, so it adds nothing to the start of the
// program. The same holds for the one below.
registerDialog(
  'page-labels',
  lazy(async () => (await import('./page-labels-dialog')).PageLabelsDialog)
)
registerDialog(
  'initial-view',
  lazy(async () => (await import('./opening-view-dialog')).OpeningViewDialog)
)

defs([
  {
    id: 'page-labels',
    label: 'Page numbering',
    icon: 'list-ordered',
    tab: 'Pages',
    tip: 'Number pages the way a book does: i, ii, iii for the front, then 1, 2, 3; or add prefixes like A-1.',
    kw: 'page labels roman',
    act: 'modify',
    filePages: 'edit',
    // The dialog gets the document that is open now and keeps to it.
    run: () => app.dialog('page-labels', { doc: app.doc })
  },
  {
    id: 'bookmarks-auto',
    label: 'Bookmarks from headings',
    icon: 'bookmark-plus',
    tab: 'Edit',
    tip: 'Make a bookmark for every heading, nested by heading size.',
    kw: 'outline table of contents toc',
    act: 'assemble',
    filePages: 'edit',
    // Asks first if there are bookmarks already. The `!` relies on the command running only with a
    // document open. Its `act` is the same "assemble" under which the bookmarks are written.
    run: async () => (await import('./heading-bookmarks')).askForAutoBookmarks(app.doc!)
  }
])

defs([
  {
    id: 'initial-view',
    label: 'Opening view',
    icon: 'app-window',
    tab: 'Edit',
    tip: 'Choose how the PDF opens for everyone: which page, zoom, side pane and layout.',
    kw: 'initial view open action page mode',
    act: 'modify',
    filePages: 'edit',
    run: () => app.dialog('initial-view', { doc: app.doc })
  }
])
