// The command that shows a document's properties.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

registerDialog(
  'properties',
  lazy(async () => (await import('./properties-dialog')).PropertiesDialog)
)

defs([
  {
    id: 'properties',
    label: 'Document properties',
    icon: 'info',
    tab: 'File',
    tip: 'Title, author, keywords, security, fonts and other facts about the PDF.',
    keys: 'Ctrl+D',
    run: () => app.dialog('properties', { doc: app.doc })
  }
])
