// Commands that turn a PDF into other files.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'
import type { ExportKind } from './kinds'

// Registers the export dialog and ten commands of the Convert tab as soon as the module is loaded.
// The code that does the work is fetched by dynamic imports, the first time it is needed. Nine
// commands pass their kind to `exportDoc`, and the e-book has a module of its own that receives
// the open document.
registerDialog(
  'export',
  lazy(async () => (await import('./export-dialog')).ExportDialog)
)

/**
 * The outer call merely fixes the kind while the commands are defined. The import runs with the
 * command, and later runs get the module that is already loaded.
 */
const exporting = (kind: ExportKind) => async () => (await import('./export-doc')).exportDoc(kind)

// Each entry names `copy` as its `act`, the same permission that `exportBytes` demands of the
// document before it starts.
defs([
  {
    id: 'export-word',
    label: 'To Word',
    icon: 'file-text',
    tab: 'Convert',
    tip: 'Make an editable Word document (.docx) from this PDF.',
    kw: 'docx convert export',
    act: 'copy',
    filePages: 'export',
    run: exporting('word')
  },
  {
    id: 'export-excel',
    label: 'To Excel',
    icon: 'file-spreadsheet',
    tab: 'Convert',
    tip: 'Turn tables in this PDF into an Excel workbook (.xlsx).',
    kw: 'xlsx spreadsheet table',
    act: 'copy',
    filePages: 'export',
    run: exporting('excel')
  },
  {
    id: 'export-ppt',
    label: 'To PowerPoint',
    icon: 'presentation',
    tab: 'Convert',
    tip: 'Make a PowerPoint presentation (.pptx), a slide for each page.',
    kw: 'pptx slides',
    act: 'copy',
    filePages: 'export',
    run: exporting('ppt')
  },
  {
    id: 'export-images',
    label: 'To pictures',
    icon: 'image',
    tab: 'Convert',
    tip: 'Save pages as PNG, JPEG or TIFF pictures.',
    kw: 'png jpg tiff image',
    act: 'copy',
    filePages: 'export',
    run: exporting('images')
  },
  {
    id: 'export-text',
    label: 'To text',
    icon: 'file-type',
    tab: 'Convert',
    tip: 'Save the text as a plain text file.',
    kw: 'txt',
    act: 'copy',
    filePages: 'export',
    run: exporting('text')
  },
  {
    id: 'export-html',
    label: 'To web page',
    icon: 'code',
    tab: 'Convert',
    tip: 'Save as an HTML web page.',
    kw: 'html',
    act: 'copy',
    filePages: 'export',
    run: exporting('html')
  },
  {
    id: 'export-markdown',
    label: 'To Markdown',
    icon: 'hash',
    tab: 'Convert',
    tip: 'Save as Markdown, with headings and pictures.',
    kw: 'md',
    act: 'copy',
    filePages: 'export',
    run: exporting('markdown')
  },
  {
    id: 'export-rtf',
    label: 'To rich text',
    icon: 'file-type',
    tab: 'Convert',
    tip: 'Save as a rich-text file (.rtf) that every word processor opens.',
    kw: 'rtf wordpad',
    act: 'copy',
    filePages: 'export',
    run: exporting('rtf')
  },
  {
    id: 'export-csv',
    label: 'To CSV',
    icon: 'table',
    tab: 'Convert',
    tip: 'Save the tables in this PDF as a CSV file.',
    kw: 'csv spreadsheet table comma',
    act: 'copy',
    filePages: 'export',
    run: exporting('csv')
  },
  {
    id: 'export-epub',
    label: 'To e-book',
    icon: 'book-open',
    tab: 'Convert',
    tip: 'Save as an EPUB e-book that reflows on phones and readers.',
    kw: 'epub ebook kindle',
    act: 'copy',
    filePages: 'export',
    // Nothing here checks that a document is open, so the command must not run without one.
    // `app.doc` is read after the import has finished, not at the moment the command starts.
    run: async () => (await import('./export-epub')).exportEpub(app.doc!)
  }
])
