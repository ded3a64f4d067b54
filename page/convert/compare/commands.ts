// The command that compares two versions of a document.
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

// The import sits inside the loader, so the dialog's module is asked for when that runs and not
// already when the commands are registered.
registerDialog(
  'compare',
  lazy(async () => (await import('./compare-dialog')).CompareDialog)
)
registerDialog(
  'compare-result',
  lazy(async () => (await import('./result-dialog')).CompareResultDialog)
)

defs([
  {
    id: 'compare',
    label: 'Compare files',
    icon: 'git-compare',
    tab: 'Convert',
    tip: 'Find what changed between two versions of a document.',
    kw: 'diff differences versions',
    needsDoc: false,
    // Both versions can come from files, so this runs without an open document.
    run: async () => (await import('./compare')).compareCommand()
  }
])
