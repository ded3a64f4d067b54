// Commands that make a PDF from something else.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

registerDialog(
  'scan',
  lazy(async () => (await import('./scan-dialog')).ScanDialog)
)
registerDialog(
  'web',
  lazy(async () => (await import('./web-dialogs')).WebDialog)
)
registerDialog(
  'open-url',
  lazy(async () => (await import('./web-dialogs')).OpenUrlDialog)
)

defs([
  {
    id: 'create-from-files',
    label: 'From files',
    icon: 'file-plus',
    tab: 'Convert',
    tip: 'Make a PDF from pictures, Word, Excel, PowerPoint, text or web page files.',
    kw: 'new create convert to pdf',
    needsDoc: false,
    run: async () => (await import('./create')).createFromFiles()
  },
  {
    id: 'create-scan',
    label: 'From scanner',
    icon: 'scan-line',
    tab: 'Convert',
    tip: 'Scan paper into a new PDF, with ready-made or saved settings.',
    kw: 'scanner twain wia presets',
    needsDoc: false,
    run: async () => (await import('./scanning')).createScanCommand()
  },
  {
    id: 'create-clipboard',
    label: 'From clipboard',
    icon: 'clipboard-paste',
    tab: 'Convert',
    tip: 'Make a PDF from a picture or text you copied.',
    needsDoc: false,
    run: async () => (await import('./capture')).createClipboardCommand()
  },
  {
    id: 'create-web',
    label: 'From web page',
    icon: 'globe',
    tab: 'Convert',
    tip: 'Save a web page as a PDF.',
    kw: 'url website html',
    needsDoc: false,
    run: () => app.dialog('web')
  },
  {
    id: 'create-screen',
    label: 'From the screen',
    icon: 'monitor',
    tab: 'Convert',
    tip: 'Make a PDF from a picture of the whole screen.',
    kw: 'screenshot capture screen print screen',
    needsDoc: false,
    run: async () => (await import('./capture')).createScreenCommand()
  },
  {
    id: 'create-each',
    label: 'Each file to a PDF',
    icon: 'files',
    tab: 'Convert',
    tip: 'Turn many pictures, documents or emails into PDFs, one each, saved beside them.',
    kw: 'batch convert folder bulk',
    needsDoc: false,
    run: async () => (await import('./create')).createEachCommand()
  },
  {
    id: 'open-url',
    label: 'Open from the web',
    icon: 'globe',
    tab: 'File',
    tip: 'Open a PDF from a web address.',
    kw: 'url download internet',
    needsDoc: false,
    run: () => app.dialog('open-url')
  }
])
