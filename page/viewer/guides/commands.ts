// Commands of rulers, guides and the grid.
import { later } from '../../core/commands'

later([
  {
    id: 'view-rulers',
    label: 'Rulers',
    icon: 'ruler',
    tab: 'View',
    tip: 'Show rulers along the top and left, in the units set in Options.',
    keys: 'Ctrl+R',
    needsDoc: false
  },
  {
    id: 'view-grid',
    label: 'Grid',
    icon: 'grid-3x3',
    tab: 'View',
    tip: 'Show a grid over the pages to line things up. It is not printed or saved.',
    keys: 'Ctrl+U',
    needsDoc: false
  },
  {
    id: 'clear-guides',
    label: 'Clear guides',
    icon: 'eraser',
    tab: 'View',
    tip: 'Take away the guides dragged out of the rulers.',
    kw: 'guides lines rulers remove'
  }
])
