// Commands that carry a form's answers to and from other files.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

registerDialog(
  'form-merge',
  lazy(async () => (await import('./merge-dialog')).MergeDialog)
)
registerDialog(
  'form-collect',
  lazy(async () => (await import('./collect-dialog')).CollectDialog)
)

defs([
  {
    id: 'form-merge',
    label: 'Fill from a spreadsheet',
    icon: 'sheet',
    tab: 'Forms',
    tip: 'Make a filled copy of this form for each row of a CSV or Excel file.',
    kw: 'mail merge data merge batch fill csv excel',
    act: 'fill',
    filePages: 'form',
    run: async () => (await import('./merge-dialog')).askForMerge(app.doc!)
  },
  {
    id: 'form-collect',
    label: 'Collect answers',
    icon: 'inbox',
    tab: 'Forms',
    tip: 'Put the answers from many filled-in forms into one spreadsheet.',
    kw: 'merge data export responses compile',
    needsDoc: false,
    run: () => app.dialog('form-collect')
  },
  {
    id: 'form-export',
    label: 'Export data',
    icon: 'file-output',
    tab: 'Forms',
    tip: 'Save what is filled in as XFDF, FDF, JSON or a spreadsheet-ready text file.',
    filePages: 'form',
    run: async () => (await import('./exchange')).exportFormData(app.doc!)
  },
  {
    id: 'form-import',
    label: 'Import data',
    icon: 'file-symlink',
    tab: 'Forms',
    tip: 'Fill the form from an XFDF, FDF, JSON, CSV or text file.',
    act: 'fill',
    filePages: 'form',
    run: async () => (await import('./exchange')).importFormData(app.doc!)
  }
])
