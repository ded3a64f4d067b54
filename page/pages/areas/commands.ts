// Commands of reading tables and words in an area.
import { later } from '../../core/commands'

later([
  {
    id: 'tool-table',
    label: 'Select a table',
    icon: 'table',
    tab: 'Convert',
    tip: 'Drag around a table to copy it or save it for Excel.',
    kw: 'table extract copy cells spreadsheet'
  },
  {
    id: 'tool-ocr-area',
    label: 'Read words in an area',
    icon: 'scan-text',
    tab: 'Convert',
    tip: 'Drag around words in a scan or picture to read them and copy them.',
    kw: 'ocr area region copy text from image'
  }
])
