// Commands of split views and of further windows.
import { later } from '../../core/commands'

later([
  {
    id: 'split-view',
    label: 'Split',
    icon: 'square-split-horizontal',
    tab: 'View',
    tip: 'Show this document twice, left and right, to work on one part while you look at another. Each half scrolls and zooms by itself.',
    kw: 'split window two views same document'
  },
  {
    id: 'split-view-tb',
    label: 'Split top and bottom',
    icon: 'square-split-vertical',
    tab: 'View',
    tip: 'Show this document twice, one half above the other.',
    kw: 'split window horizontal two views'
  },
  {
    id: 'new-window',
    label: 'New window',
    icon: 'app-window',
    tab: 'View',
    tip: 'Open another Vellumora window, to put documents on two screens.',
    kw: 'window another second screen monitor',
    needsDoc: false
  },
  {
    id: 'move-to-window',
    label: 'Move to a new window',
    icon: 'external-link',
    tab: 'View',
    tip: 'Move this document into a window of its own. You can also drag its tab out of the window.',
    kw: 'window detach tab pop out'
  }
])
