// Commands that put documents on paper.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { buildsOwnPages, shownXfa } from '../../core/document/file-pages'
import { endWhatCanBe } from '../../core/document/typing'
import { lazy } from '../../core/lazy'

registerDialog(
  'print',
  lazy(async () => (await import('./print-dialog')).PrintDialog)
)
registerDialog(
  'print-files',
  lazy(async () => (await import('./print-files-dialog')).PrintFilesDialog)
)

async function print(): Promise<void> {
  const { doc } = app
  if (!doc) return
  // What is being typed belongs on the paper, and so does a change that is under way.
  await endWhatCanBe(doc)
  await doc.inTurn(async () => {})
  // Until the form's pages are built, the file has only a "Please wait" to print.
  if (buildsOwnPages(doc) && !doc.xfa)
    await (await import('../../forms/xfa/opening')).showXfa(doc, true)
  if (doc.closed) return
  if (shownXfa(doc)) await (await import('../../forms/xfa/paper')).printXfa(doc)
  else await app.dialog('print', { doc })
}

defs([
  {
    id: 'print',
    label: 'Print',
    icon: 'printer',
    tab: 'File',
    keys: 'Ctrl+P',
    act: 'print',
    run: print
  },
  {
    id: 'print-files',
    label: 'Print several files',
    icon: 'printer',
    tab: 'File',
    tip: 'Print many PDFs in one go without opening them.',
    kw: 'batch print multiple',
    needsDoc: false,
    run: () => app.dialog('print-files')
  }
])
