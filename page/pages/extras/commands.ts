// The command that cuts scanned spreads apart.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { selectedPages } from '../../core/document/page-selection'

defs([
  {
    id: 'pages-split-fold',
    label: 'Split spreads at the fold',
    icon: 'book-open',
    tab: 'Pages',
    tip: 'Cut scans of two facing pages into single pages, at the fold of each one.',
    kw: 'scan book spread gutter two pages split automatically',
    act: 'modify',
    filePages: 'edit',
    async run() {
      const doc = app.doc!
      await (await import('./spreads')).splitSpreads(doc, selectedPages(doc))
    }
  }
])
