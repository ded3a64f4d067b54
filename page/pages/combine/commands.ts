// The command that combines files, and its dialog.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

registerDialog(
  'combine',
  lazy(async () => (await import('./combine-dialog')).CombineDialog)
)

defs([
  {
    id: 'combine',
    label: 'Combine files',
    icon: 'combine',
    tab: 'Pages',
    tip: 'Put PDFs, pictures and documents together into one PDF.',
    kw: 'merge join',
    needsDoc: false,
    run: () => app.dialog('combine', { doc: app.doc })
  }
])
