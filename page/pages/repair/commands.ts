// Commands of repairing, slimming, splitting by content and turning pages upright.
import { later } from '../../core/commands'

later([
  {
    id: 'split-content',
    label: 'Split by content',
    icon: 'scissors',
    tab: 'Pages',
    tip: 'Start a new file at each blank page, or at each page with the words you choose.',
    kw: 'separate divide blank separator sheet'
  },
  {
    id: 'repair',
    label: 'Save a repaired copy',
    icon: 'wrench',
    tab: 'File',
    tip: 'Write a fresh, tidy copy of a damaged PDF that Vellumora managed to open.',
    kw: 'fix corrupt broken damaged recover'
  },
  {
    id: 'slim',
    label: 'What takes space',
    icon: 'pie-chart',
    tab: 'Convert',
    tip: 'See what makes the file big, and remove extras you do not need.',
    kw: 'audit space usage optimize fonts thumbnails'
  },
  {
    id: 'pages-auto-rotate',
    label: 'Turn pages upright',
    icon: 'rotate-cw-square',
    tab: 'Pages',
    tip: 'Find scanned pages lying on their side or upside down and turn them.',
    kw: 'auto rotate orientation sideways upside down scan'
  }
])
