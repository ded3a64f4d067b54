// Commands of rulers, guides and the grid.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { clearGuides, hasGuides } from './guides'

defs([
  {
    id: 'view-rulers',
    label: 'Rulers',
    icon: 'ruler',
    tab: 'View',
    tip: 'Show rulers along the top and left, in the units set in Options.',
    keys: 'Ctrl+R',
    needsDoc: false,
    run: () => app.saveSettings({ showRulers: !app.settings.showRulers }),
    checked: () => app.settings.showRulers
  },
  {
    id: 'view-grid',
    label: 'Grid',
    icon: 'grid-3x3',
    tab: 'View',
    tip: 'Show a grid over the pages to line things up. It is not printed or saved.',
    keys: 'Ctrl+U',
    needsDoc: false,
    run: () => app.saveSettings({ showGrid: !app.settings.showGrid }),
    checked: () => app.settings.showGrid
  },
  {
    id: 'clear-guides',
    label: 'Clear guides',
    icon: 'eraser',
    tab: 'View',
    tip: 'Take away the guides dragged out of the rulers.',
    kw: 'guides lines rulers remove',
    run: () => clearGuides(app.doc!),
    enabled: () => !!app.doc && hasGuides(app.doc)
  }
])
