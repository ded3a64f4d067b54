// The viewer's commands, subject by subject.
import { app } from '../core/app'
import { defs } from '../core/commands'
import './folder-search/commands'
import './guides/commands'
import './presenting/commands'
import './reading/commands'
import './side-by-side'
import './speech/commands'
import './split/commands'
import { fitContent, zoomToSelection } from './zooming'

defs([
  {
    id: 'zoom-content',
    label: 'Fit content',
    icon: 'scan-line',
    tab: 'View',
    tip: 'Zoom so the words and pictures fill the window, leaving out the empty margins.',
    kw: 'fit visible margins crop zoom',
    run: () => fitContent(app.doc!),
    filePages: 'view'
  },
  {
    id: 'zoom-selection',
    label: 'Zoom to selection',
    icon: 'zoom-in',
    tab: 'View',
    tip: 'Zoom in on what is selected.',
    kw: 'fit selected',
    run: () => zoomToSelection(app.doc!),
    enabled: () => !!app.doc?.sel
  },
  {
    id: 'view-rtl',
    label: 'Right to left',
    icon: 'arrow-left-right',
    tab: 'View',
    tip: 'In two-page views, put the first page of each spread on the right, as in Arabic, Hebrew and Japanese books.',
    kw: 'rtl book manga arabic hebrew japanese reading direction',
    run: () => {
      const doc = app.doc!
      doc.view.rtl = !doc.view.rtl
      doc.touch()
    },
    filePages: 'view',
    checked: () => !!app.doc?.view.rtl
  }
])
