// Commands of layers, and their pane.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { lazy } from '../../core/lazy'
import { togglePane } from '../../viewer/navigate'
import { registerPane } from '../../viewer/panes/panes'

/**
 * Registers the Layers pane and three commands: one toggles the pane, one merges the layers, one
 * adds a PDF as a layer. The functions behind the last two sit in a module that is imported when
 * such a command runs; later imports get the same module instance.
 */
const layers = () => import('./layers')

registerPane(
  'layers',
  lazy(async () => (await import('./layers-pane')).LayersPane)
)

defs([
  {
    id: 'pane-layers',
    label: 'Layers',
    icon: 'layers',
    tab: 'View',
    tip: 'Show or hide the layers of a drawing, map or print file.',
    kw: 'optional content ocg',
    run: () => togglePane('layers'),
    // Compares with the name that registerPane and togglePane take, so all three strings have to
    // change together.
    checked: () => app.ui.leftPane === 'layers'
  },
  {
    id: 'layers-merge',
    label: 'Merge layers',
    icon: 'layers-2',
    tab: 'Edit',
    tip: 'Make all layers ordinary page content that is always shown.',
    kw: 'flatten layers',
    act: 'modify',
    filePages: 'edit',
    // The `!` checks nothing at run time: this must run only while a document is open.
    run: async () => (await layers()).mergeLayers(app.doc!)
  },
  {
    id: 'layers-add-pdf',
    label: 'Add a PDF as a layer',
    icon: 'layers-plus',
    tab: 'Edit',
    tip: 'Put the pages of another PDF over these pages as a layer that can be shown or hidden, such as a markup over a drawing.',
    kw: 'overlay optional content ocg',
    act: 'modify',
    filePages: 'edit',
    run: async () => (await layers()).askForLayer(app.doc!)
  }
])
