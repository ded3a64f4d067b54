// The viewer's commands, subject by subject.
import { later } from '../core/commands'
import './folder-search/commands'
import './guides/commands'
import './presenting/commands'
import './reading/commands'
import './side-by-side'
import './speech/commands'
import './split/commands'

later([
  {
    id: 'zoom-content',
    label: 'Fit content',
    icon: 'scan-line',
    tab: 'View',
    tip: 'Zoom so the words and pictures fill the window, leaving out the empty margins.',
    kw: 'fit visible margins crop zoom'
  },
  {
    id: 'zoom-selection',
    label: 'Zoom to selection',
    icon: 'zoom-in',
    tab: 'View',
    tip: 'Zoom in on what is selected.',
    kw: 'fit selected'
  },
  {
    id: 'view-rtl',
    label: 'Right to left',
    icon: 'arrow-left-right',
    tab: 'View',
    tip: 'In two-page views, put the first page of each spread on the right, as in Arabic, Hebrew and Japanese books.',
    kw: 'rtl book manga arabic hebrew japanese reading direction'
  }
])
