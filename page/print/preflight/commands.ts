// Commands for checking a document before print, and for the copies that print shops and archives ask for.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

registerDialog(
  'preflight',
  lazy(async () => (await import('./preflight-dialog')).PreflightDialog)
)
registerDialog(
  'pdfx',
  lazy(async () => (await import('./pdfx-dialog')).PdfxDialog)
)
registerDialog(
  'archive-report',
  lazy(async () => (await import('./report-dialog')).ReportDialog)
)

defs([
  {
    id: 'preflight',
    label: 'Preflight',
    icon: 'clipboard-check',
    tab: 'Convert',
    tip: 'Check the file before it goes to a print shop: fonts, colors, see-through parts, picture sharpness, thin lines, total ink, and what PDF/X asks for. Most problems can be fixed from the list.',
    kw: 'preflight prepress print shop check pdf/x printer ready fonts colors resolution ink',
    filePages: 'edit',
    run: () => app.dialog('preflight', { doc: app.doc })
  },
  {
    id: 'save-pdfx',
    label: 'Print-shop copy (PDF/X)',
    icon: 'printer-check',
    tab: 'Convert',
    tip: 'Save a copy to the PDF/X standard print shops ask for (X-4, X-1a or X-3): fonts embedded, print colors through a profile, a trim box, no comments or scripts.',
    kw: 'pdf/x pdfx x-1a x-4 x-3 print shop printer prepress press ready output intent',
    filePages: 'edit',
    run: async () => (await import('./saving')).savePdfx(app.doc!)
  },
  {
    id: 'save-archival',
    label: 'Archival copy (PDF/A)',
    icon: 'archive',
    tab: 'Convert',
    tip: 'Save a copy made to the PDF/A-2b archival rules: every font embedded, a color profile, no scripts. Vellumora cannot check it with an independent checker; use veraPDF (free) to be sure.',
    kw: 'pdf/a pdfa archive archival long term preserve save as other iso 19005',
    filePages: 'edit',
    run: async () => (await import('./saving')).saveArchivalCopy(app.doc!)
  }
])
