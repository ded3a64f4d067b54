// The command that makes a new PDF from a page template.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

// The templates load only when the dialog is first wanted.
registerDialog(
  'templates',
  lazy(async () => (await import('./templates-dialog')).TemplatesDialog)
)

defs([
  {
    id: 'create-template',
    label: 'From a template',
    icon: 'layout-template',
    tab: 'Convert',
    tip: 'Lined, graph and music paper, planners, calendars, sign-in sheets, invoices and more.',
    kw: 'new blank paper graph lined calendar invoice form template',
    needsDoc: false,
    // Passes no document, since a template makes a new one. That is also why the command works
    // with nothing open.
    run: () => app.dialog('templates')
  }
])
