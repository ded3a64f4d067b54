// Commands for finding and removing hidden information.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

// Puts four commands on the Protect tab for finding and removing hidden information. Three of them
// open the same 'sanitize' dialog and differ only in the form they ask for, while
// 'remove-metadata' does its work at once, without a dialog. The dialog and the removal code are
// imported when they are first needed.
defs([
  {
    id: 'sanitize',
    label: 'Sanitize',
    icon: 'sparkles',
    tab: 'Protect',
    tip: 'Remove hidden information before sharing: properties, metadata, attachments, scripts, comments and more.',
    kw: 'clean scrub hidden',
    act: 'modify',
    // Without a form the dialog falls back to its own default, 'sanitize'.
    run: () => app.dialog('sanitize', { doc: app.doc })
  },
  {
    id: 'remove-metadata',
    label: 'Remove properties',
    icon: 'file-minus',
    tab: 'Protect',
    tip: 'Clear the title, author and other properties and the metadata stored in the file.',
    act: 'modify',
    run: async () => (await import('./sanitize')).removeProperties(app.doc!)
  },
  {
    id: 'remove-hidden',
    label: 'Remove hidden info',
    icon: 'eye-off',
    tab: 'Protect',
    tip: 'Choose hidden things to remove: attachments, scripts, invisible text, layers.',
    act: 'modify',
    run: () => app.dialog('sanitize', { doc: app.doc, form: 'hidden' })
  },
  {
    id: 'examine',
    label: 'Examine document',
    icon: 'scan-search',
    tab: 'Protect',
    tip: 'See what this PDF holds that readers might not notice, and remove any of it.',
    kw: 'inspect hidden metadata audit document inspector',
    run: () => app.dialog('sanitize', { doc: app.doc, form: 'examine' })
  }
])

// The name has to match the one given to app.dialog above and by the clean-up action in
// sanitize.ts.
registerDialog(
  'sanitize',
  lazy(async () => (await import('./sanitize-dialog')).SanitizeDialog)
)
