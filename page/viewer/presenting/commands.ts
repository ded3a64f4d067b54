// Commands of presenting and of colours for easier reading.
import { later } from '../../core/commands'

later([
  {
    id: 'present',
    label: 'Present',
    icon: 'presentation',
    tab: 'View',
    tip: 'Show one page at a time, full screen. Arrow keys or clicks move between pages; Esc stops.',
    keys: 'F5'
  },
  {
    id: 'present-options',
    label: 'Presenting options',
    icon: 'settings-2',
    tab: 'View',
    tip: 'How pages change while presenting, the pointer dot and the timer.',
    kw: 'transition slideshow timer laser pointer'
  },
  {
    id: 'page-colors',
    label: 'Page colors',
    icon: 'palette',
    tab: 'View',
    tip: 'Show pages in colors that are easier for you to read, such as white or yellow on black.',
    kw: 'high contrast accessibility invert dark replace document colors',
    needsDoc: false
  }
])
