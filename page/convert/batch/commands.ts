// Commands for many files at once.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

// Registers two dialogs and the two commands for work on many files. Each dialog's module is
// imported inside a function given to `lazy`, not with this module. The first command opens its
// dialog by the name registered here; the second hands the open document to its own module.
registerDialog(
  'batch',
  lazy(async () => (await import('./batch-dialog')).BatchDialog)
)
registerDialog(
  'collect',
  lazy(async () => (await import('./collect-dialog')).CollectDialog)
)

defs([
  {
    id: 'batch',
    label: 'Many files',
    icon: 'files',
    tab: 'Convert',
    tip: 'Do one thing to many PDFs at once: shrink, OCR, protect, watermark, number, convert and more.',
    kw: 'batch bulk folder',
    needsDoc: false,
    run: () => app.dialog('batch')
  },
  {
    id: 'collect-data',
    label: 'Collect data from files',
    icon: 'table-properties',
    tab: 'Convert',
    tip: 'Draw boxes where the values are on one page (an invoice number, a date, a total), and get the same places from many like files as a spreadsheet.',
    kw: 'extract fields invoices forms many files csv excel',
    act: 'copy',
    filePages: 'form',
    // Unlike the command above, this one does not set `needsDoc: false`, and `app.doc!` relies on
    // a document being open.
    run: async () => (await import('./collect')).collectDataCommand(app.doc!)
  }
])
