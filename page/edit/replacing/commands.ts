// The command that replaces words in the page text.
import { app } from '../../core/app'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'
import { pageDefs } from '../../pages/page-defs'

registerDialog(
  'find-replace',
  lazy(async () => (await import('./replace-dialog')).FindReplaceDialog)
)

pageDefs([
  {
    id: 'find-replace',
    label: 'Find & replace',
    icon: 'replace-all',
    tab: 'Edit',
    tip: 'Replace words in the page text everywhere they appear.',
    kw: 'replace text substitute',
    act: 'modify',
    run: () => app.dialog('find-replace', { doc: app.doc })
  }
])
