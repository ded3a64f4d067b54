// Commands that make a document smaller, grey or flat.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

registerDialog(
  'compress',
  lazy(async () => (await import('./compress-dialog')).CompressDialog)
)

defs([
  {
    id: 'compress',
    label: 'Reduce size',
    icon: 'file-archive',
    tab: 'Convert',
    tip: 'Make the file smaller by shrinking large pictures.',
    kw: 'compress optimize smaller',
    act: 'modify',
    run: async () => (await import('./reduce-commands')).reduceSizeCommand(app.doc!)
  },
  {
    id: 'flatten-all',
    label: 'Flatten',
    icon: 'layers',
    tab: 'Convert',
    tip: 'Make comments and form fields part of the pages.',
    act: 'modify',
    filePages: 'form',
    run: async () => (await import('./reduce-commands')).flattenAllCommand(app.doc!)
  },
  {
    id: 'grayscale',
    label: 'Grayscale',
    icon: 'contrast',
    tab: 'Convert',
    tip: 'Change colors to shades of gray.',
    kw: 'black and white monochrome',
    act: 'modify',
    filePages: 'form',
    run: async () => (await import('./reduce-commands')).grayscaleCommand(app.doc!)
  }
])
