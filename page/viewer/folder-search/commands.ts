// Commands of searching in folders.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

// The dialog's module is imported inside the function handed to `lazy`, so nothing here pulls it
// in statically. The id must stay the same as in `app.dialog` below.
registerDialog(
  'search-folder',
  lazy(async () => (await import('./folder-dialog')).FolderDialog)
)

defs([
  {
    id: 'search-folder',
    label: 'Search a folder',
    icon: 'folder-search',
    tab: 'Home',
    tip: 'Look for words in every PDF in a folder.',
    kw: 'find in files advanced search index',
    needsDoc: false,
    run: () => app.dialog('search-folder')
  }
])
