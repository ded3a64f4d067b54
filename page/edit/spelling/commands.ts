// The spelling check's command.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

// Adds the F7 command, which opens the spelling dialog on the current document, and registers that
// dialog under the name the command uses.
defs([
  {
    id: 'check-spelling',
    label: 'Check spelling',
    icon: 'spell-check',
    tab: 'Comment',
    tip: 'Look for misspelled words in comments and form fields, with suggestions. Uses the English dictionary that comes with Vellumora; nothing is sent anywhere.',
    kw: 'spelling spell check typos mistakes proofread',
    keys: 'F7',
    filePages: 'edit',
    run: () => app.dialog('check-spelling', { doc: app.doc })
  }
])

// The import stands inside a function, so loading the command does not load the dialog.
registerDialog(
  'check-spelling',
  lazy(async () => (await import('./spelling-dialog')).SpellingDialog)
)
