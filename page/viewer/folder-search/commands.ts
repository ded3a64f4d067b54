// Commands of searching in folders.
import { later } from '../../core/commands'

later([
  {
    id: 'search-folder',
    label: 'Search a folder',
    icon: 'folder-search',
    tab: 'Home',
    tip: 'Look for words in every PDF in a folder.',
    kw: 'find in files advanced search index',
    needsDoc: false
  }
])
