// Commands that turn PDFs into other files and other files into PDFs.
import { later } from '../core/commands'
import './create/commands'
import './ocr/commands'
import './reduce/commands'

later([
  {
    id: 'export-word',
    label: 'To Word',
    icon: 'file-text',
    tab: 'Convert',
    tip: 'Make an editable Word document (.docx) from this PDF.',
    kw: 'docx convert export'
  },
  {
    id: 'export-excel',
    label: 'To Excel',
    icon: 'file-spreadsheet',
    tab: 'Convert',
    tip: 'Turn tables in this PDF into an Excel workbook (.xlsx).',
    kw: 'xlsx spreadsheet table'
  },
  {
    id: 'export-ppt',
    label: 'To PowerPoint',
    icon: 'presentation',
    tab: 'Convert',
    tip: 'Make a PowerPoint presentation (.pptx), a slide for each page.',
    kw: 'pptx slides'
  },
  {
    id: 'export-images',
    label: 'To pictures',
    icon: 'image',
    tab: 'Convert',
    tip: 'Save pages as PNG, JPEG or TIFF pictures.',
    kw: 'png jpg tiff image'
  },
  {
    id: 'export-text',
    label: 'To text',
    icon: 'file-type',
    tab: 'Convert',
    tip: 'Save the text as a plain text file.',
    kw: 'txt'
  },
  {
    id: 'export-html',
    label: 'To web page',
    icon: 'code',
    tab: 'Convert',
    tip: 'Save as an HTML web page.',
    kw: 'html'
  },
  {
    id: 'export-markdown',
    label: 'To Markdown',
    icon: 'hash',
    tab: 'Convert',
    tip: 'Save as Markdown, with headings and pictures.',
    kw: 'md'
  },
  {
    id: 'export-rtf',
    label: 'To rich text',
    icon: 'file-type',
    tab: 'Convert',
    tip: 'Save as a rich-text file (.rtf) that every word processor opens.',
    kw: 'rtf wordpad'
  },
  {
    id: 'export-csv',
    label: 'To CSV',
    icon: 'table',
    tab: 'Convert',
    tip: 'Save the tables in this PDF as a CSV file.',
    kw: 'csv spreadsheet table comma'
  },
  {
    id: 'compare',
    label: 'Compare files',
    icon: 'git-compare',
    tab: 'Convert',
    tip: 'Find what changed between two versions of a document.',
    kw: 'diff differences versions',
    needsDoc: false
  },
  {
    id: 'batch',
    label: 'Many files',
    icon: 'files',
    tab: 'Convert',
    tip: 'Do one thing to many PDFs at once: shrink, OCR, protect, watermark, number, convert and more.',
    kw: 'batch bulk folder',
    needsDoc: false
  },
  {
    id: 'collect-data',
    label: 'Collect data from files',
    icon: 'table-properties',
    tab: 'Convert',
    tip: 'Draw boxes where the values are on one page (an invoice number, a date, a total), and get the same places from many like files as a spreadsheet.',
    kw: 'extract fields invoices forms many files csv excel'
  }
])
