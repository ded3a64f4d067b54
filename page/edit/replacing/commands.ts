// The command that replaces words in the page text.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

// The import stands inside the function, so loading the commands doesn't load the dialog's module.
registerDialog(
  'find-replace',
  lazy(async () => (await import('./replace-dialog')).FindReplaceDialog)
)

defs([
  {
    id: 'find-replace',
    label: 'Find & replace',
    icon: 'replace-all',
    tab: 'Edit',
    tip: 'Replace words in the page text everywhere they appear.',
    kw: 'replace text substitute',
    act: 'modify',
    filePages: 'edit',
    // The name must equal the registered one. The document is looked up when the command runs, not
    // when it is defined.
    run: () => app.dialog('find-replace', { doc: app.doc })
  }
])
