// Commands for paper, print colours and the copies that print shops and archives ask for.
import { later } from '../core/commands'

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
  },
  {
    id: 'preflight',
    label: 'Preflight',
    icon: 'clipboard-check',
    tab: 'Convert',
    tip: 'Check the file before it goes to a print shop: fonts, colors, see-through parts, picture sharpness, thin lines, total ink, and what PDF/X asks for. Most problems can be fixed from the list.',
    kw: 'preflight prepress print shop check pdf/x printer ready fonts colors resolution ink'
  },
  {
    id: 'save-pdfx',
    label: 'Print-shop copy (PDF/X)',
    icon: 'printer-check',
    tab: 'Convert',
    tip: 'Save a copy to the PDF/X standard print shops ask for (X-4, X-1a or X-3): fonts embedded, print colors through a profile, a trim box, no comments or scripts.',
    kw: 'pdf/x pdfx x-1a x-4 x-3 print shop printer prepress press ready output intent'
  },
  {
    id: 'save-archival',
    label: 'Archival copy (PDF/A)',
    icon: 'archive',
    tab: 'Convert',
    tip: 'Save a copy made to the PDF/A-2b archival rules: every font embedded, a color profile, no scripts. Vellumora cannot check it with an independent checker; use veraPDF (free) to be sure.',
    kw: 'pdf/a pdfa archive archival long term preserve save as other iso 19005'
  }
])
