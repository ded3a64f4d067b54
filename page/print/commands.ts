// Commands for paper, print colours and the copies that print shops and archives ask for.
import { later } from '../core/commands'
import './colour/commands'
import './preflight/commands'

later([
  {
    id: 'print',
    label: 'Print',
    icon: 'printer',
    tab: 'File',
    keys: 'Ctrl+P'
  },
  {
    id: 'print-files',
    label: 'Print several files',
    icon: 'printer',
    tab: 'File',
    tip: 'Print many PDFs in one go without opening them.',
    kw: 'batch print multiple',
    needsDoc: false
  }
])
