// Commands for scanned pages and for pages as pictures.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

// The name must match the one given to `app.dialog` below. The import sits inside a function, so
// registering the dialog does not load its module or the picture code behind it.
registerDialog(
  'rasterize',
  lazy(async () => (await import('./dialogs')).RasterizeDialog)
)
registerDialog(
  'clean-scans',
  lazy(async () => (await import('./dialogs')).CleanScansDialog)
)

// Saving pictures asks for `copy`, the same right that `extractImages` demands, while the commands
// that alter pages ask for `modify`.
defs([
  {
    id: 'pages-rasterize',
    label: 'Pages to pictures',
    icon: 'image',
    tab: 'Pages',
    tip: 'Replace everything on pages with one picture of the page, so nothing can be selected, copied or changed.',
    kw: 'rasterize flatten image only',
    act: 'modify',
    filePages: 'edit',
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
    filePages: 'edit',
    // `app.doc` is read when the command runs, not when it is defined, so it is the document open
    // at that moment. The `!` relies on there being one.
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
    filePages: 'edit',
    // No dialog is registered for this one: `askToStraighten` takes the selected pages and asks
    // only when none are selected and the document has more than one.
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
    filePages: 'edit',
    run: () => app.dialog('clean-scans', { doc: app.doc })
  }
])
