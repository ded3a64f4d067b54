// Commands for paper, print colours and the copies that print shops and archives ask for.
import { later } from '../core/commands'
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
  },
  {
    id: 'colors-to-cmyk',
    label: 'To print colors (CMYK)',
    icon: 'printer',
    tab: 'Convert',
    tip: 'Change screen colors (RGB) in pages and pictures to print colors (CMYK), for a print shop that asks for CMYK files.',
    kw: 'cmyk prepress print shop process colors'
  },
  {
    id: 'separations',
    label: 'Ink preview (separations)',
    icon: 'layers',
    tab: 'View',
    tip: 'See the page as the four printing inks (cyan, magenta, yellow, black), one or more at a time, and how much ink each spot takes.',
    kw: 'separations plates ink coverage prepress cmyk'
  },
  {
    id: 'colors-to-rgb',
    label: 'To screen colors (RGB)',
    icon: 'palette',
    tab: 'Convert',
    tip: 'Change print colors (CMYK) in pages and pictures to screen colors (RGB), for the web, screens and archival copies.',
    kw: 'cmyk rgb convert colors color space preflight print production'
  }
])
