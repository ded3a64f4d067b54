// Commands for scanned pages and for pages as pictures.
import { app } from '../../core/app'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'
import { pageDefs } from '../page-defs'

registerDialog(
  'rasterize',
  lazy(async () => (await import('./dialogs')).RasterizeDialog)
)
registerDialog(
  'clean-scans',
  lazy(async () => (await import('./dialogs')).CleanScansDialog)
)

pageDefs([
  {
    id: 'pages-rasterize',
    label: 'Pages to pictures',
    icon: 'image',
    tab: 'Pages',
    tip: 'Replace everything on pages with one picture of the page, so nothing can be selected, copied or changed.',
    kw: 'rasterize flatten image only',
    act: 'modify',
    run: () => app.dialog('rasterize', { doc: app.doc })
  },
  {
    id: 'extract-images',
    label: 'Save all pictures',
    icon: 'images',
    tab: 'Convert',
    tip: 'Save every picture in this PDF as its own file.',
    kw: 'extract images photos',
    act: 'copy',
    run: async () => (await import('./pictures')).saveAllPictures(app.doc!)
  },
  {
    id: 'pages-straighten',
    label: 'Straighten pages',
    icon: 'ruler-dimension-line',
    tab: 'Pages',
    tip: 'Turn crooked scans so the lines of text run level.',
    kw: 'deskew skew crooked tilt',
    act: 'modify',
    run: async () => (await import('./clean-up')).askToStraighten(app.doc!)
  },
  {
    id: 'scan-clean',
    label: 'Clean up scans',
    icon: 'sparkles',
    tab: 'Pages',
    tip: 'Make scanned pages easier to read: whiter paper, darker ink, fewer specks, or pure black and white.',
    kw: 'enhance despeckle background contrast',
    act: 'modify',
    run: () => app.dialog('clean-scans', { doc: app.doc })
  }
])
