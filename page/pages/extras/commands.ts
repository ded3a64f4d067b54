// The command that cuts scanned spreads apart.
import { app } from '../../core/app'
import { selectedPages } from '../../core/document/page-selection'
import { pageDefs } from '../page-defs'

pageDefs([
  {
    id: 'pages-split-fold',
    label: 'Split spreads at the fold',
    icon: 'book-open',
    tab: 'Pages',
    tip: 'Cut scans of two facing pages into single pages, at the fold of each one.',
    kw: 'scan book spread gutter two pages split automatically',
    act: 'modify',
    async run() {
      const doc = app.doc!
      await (await import('./spreads')).splitSpreads(doc, selectedPages(doc))
    }
  }
])
