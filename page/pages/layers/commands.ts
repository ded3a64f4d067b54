// Commands of layers.
import { later } from '../../core/commands'

later([
  {
    id: 'pane-layers',
    label: 'Layers',
    icon: 'layers',
    tab: 'View',
    tip: 'Show or hide the layers of a drawing, map or print file.',
    kw: 'optional content ocg'
  },
  {
    id: 'layers-merge',
    label: 'Merge layers',
    icon: 'layers-2',
    tab: 'Edit',
    tip: 'Make all layers ordinary page content that is always shown.',
    kw: 'flatten layers'
  },
  {
    id: 'layers-add-pdf',
    label: 'Add a PDF as a layer',
    icon: 'layers-plus',
    tab: 'Edit',
    tip: 'Put the pages of another PDF over these pages as a layer that can be shown or hidden, such as a markup over a drawing.',
    kw: 'overlay optional content ocg'
  }
])
