// Commands for the size and the boxes of pages, with their dialogs.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { selPages } from '../../core/document/page-selection'
import { lazy } from '../../core/lazy'

const ops = () => import('./geometry-ops')
const dialogs = () => import('./sheet-dialogs')
const opening = (dialog: string) => () => app.dialog(dialog, { doc: app.doc })

registerDialog(
  'crop',
  lazy(async () => (await import('./crop-dialog')).CropDialog)
)
registerDialog(
  'resize',
  lazy(async () => (await dialogs()).ResizeDialog)
)
registerDialog(
  'nup',
  lazy(async () => (await dialogs()).NupDialog)
)
registerDialog(
  'margins',
  lazy(async () => (await dialogs()).MarginsDialog)
)
registerDialog(
  'step-repeat',
  lazy(async () => (await dialogs()).StepRepeatDialog)
)

defs([
  {
    id: 'pages-crop',
    label: 'Crop pages',
    icon: 'crop',
    tab: 'Pages',
    tip: 'Trim the edges of pages.',
    act: 'modify',
    filePages: 'edit',
    run: opening('crop')
  },
  {
    id: 'pages-crop-auto',
    label: 'Crop white margins',
    icon: 'scan',
    tab: 'Pages',
    tip: 'Trim the blank margins around the content of the selected pages.',
    act: 'modify',
    filePages: 'edit',
    run: async () => (await ops()).cropToContent(app.doc!, selPages(app.doc!))
  },
  {
    id: 'pages-uncrop',
    label: 'Undo cropping',
    icon: 'expand',
    tab: 'Pages',
    tip: 'Show the full page area of the selected pages again.',
    act: 'modify',
    filePages: 'edit',
    run() {
      const doc = app.doc!
      const pages = selPages(doc)
      return doc.change('Remove crop', () => doc.engine.call('uncropPages', doc.id, pages))
    }
  },
  {
    id: 'pages-resize',
    label: 'Change page size',
    icon: 'maximize-2',
    tab: 'Pages',
    tip: 'Fit pages to a paper size, such as Letter or A4.',
    act: 'modify',
    filePages: 'edit',
    run: opening('resize')
  },
  {
    id: 'pages-nup',
    label: 'Pages per sheet',
    icon: 'grid-3x3',
    tab: 'Pages',
    tip: 'Make a new PDF with several pages on each sheet (2-up, 4-up…).',
    kw: 'n-up imposition',
    act: 'copy',
    filePages: 'edit',
    run: async () => (await ops()).pagesPerSheet(app.doc!)
  },
  {
    id: 'pages-margins',
    label: 'Add margins',
    icon: 'square-dashed',
    tab: 'Pages',
    tip: 'Make pages larger by adding blank space around them, for binding holes or notes.',
    kw: 'enlarge expand border white space canvas size',
    act: 'modify',
    filePages: 'edit',
    run: opening('margins')
  },
  {
    id: 'pages-repeat',
    label: 'Step and repeat',
    icon: 'layout-grid',
    tab: 'Pages',
    tip: 'Fill a sheet with copies of a page, for business cards, labels and tickets, with cut marks.',
    kw: 'business cards labels tickets copies imposition n-up same',
    act: 'copy',
    filePages: 'edit',
    run: opening('step-repeat')
  }
])
