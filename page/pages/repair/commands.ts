// Commands of repairing, slimming, splitting by content and turning pages upright.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

registerDialog(
  'space',
  lazy(async () => (await import('./space-dialog')).SpaceDialog)
)

defs([
  {
    id: 'split-content',
    label: 'Split by content',
    icon: 'scissors',
    tab: 'Pages',
    tip: 'Start a new file at each blank page, or at each page with the words you choose.',
    kw: 'separate divide blank separator sheet',
    act: 'copy',
    filePages: 'edit',
    run: async () => (await import('./content-splitting')).askToSplit(app.doc!)
  },
  {
    id: 'repair',
    label: 'Save a repaired copy',
    icon: 'wrench',
    tab: 'File',
    tip: 'Write a fresh, tidy copy of a damaged PDF that Vellumora managed to open.',
    kw: 'fix corrupt broken damaged recover',
    run: async () => (await import('./repaired-copy')).repairCopy(app.doc!)
  },
  {
    id: 'slim',
    label: 'What takes space',
    icon: 'pie-chart',
    tab: 'Convert',
    tip: 'See what makes the file big, and remove extras you do not need.',
    kw: 'audit space usage optimize fonts thumbnails',
    run: () => app.dialog('space', { doc: app.doc })
  },
  {
    id: 'pages-auto-rotate',
    label: 'Turn pages upright',
    icon: 'rotate-cw-square',
    tab: 'Pages',
    tip: 'Find scanned pages lying on their side or upside down and turn them.',
    kw: 'auto rotate orientation sideways upside down scan',
    act: 'assemble',
    filePages: 'edit',
    run: async () => (await import('./upright')).turnUpright(app.doc!)
  }
])
