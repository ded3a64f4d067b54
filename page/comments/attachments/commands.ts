// Commands for the files that a PDF carries, and their pane.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { lazy } from '../../core/lazy'
import { registerPane } from '../../viewer/panes/panes'

const attachedFiles = () => import('./attached-files')

registerPane(
  'attachments',
  lazy(async () => (await import('./attachments-pane')).Attachments)
)

defs([
  {
    id: 'attach-add',
    label: 'Attach files',
    icon: 'paperclip',
    tab: 'Edit',
    tip: 'Keep other files inside this PDF (they travel with it).',
    act: 'modify',
    run: async () => (await attachedFiles()).addAttachments(app.doc!)
  },
  {
    id: 'attach-save-all',
    label: 'Save all attached files',
    icon: 'folder-down',
    tab: 'Edit',
    tip: 'Save every file kept inside this PDF into a folder.',
    kw: 'extract attachments portfolio export',
    run: async () => (await attachedFiles()).saveAllAttachments(app.doc!)
  },
  {
    id: 'portfolio-make',
    label: 'Bundle files into a PDF',
    icon: 'package',
    tab: 'Convert',
    tip: 'Keep files of any kind (spreadsheets, pictures, other PDFs) inside one PDF with a cover page: a portfolio.',
    kw: 'portfolio package bundle binder',
    needsDoc: false,
    run: async () => (await import('./portfolio')).bundleChosenFiles()
  }
])
