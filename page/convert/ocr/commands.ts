// Commands that recognise the text of scanned pages.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

// The import stands inside the function, so the dialog's module is not loaded by registering it,
// only once the loader runs.
registerDialog(
  'ocr',
  lazy(async () => (await import('./ocr-dialog')).OcrDialog)
)
registerDialog(
  'ocr-review',
  lazy(async () => (await import('./review-dialogs')).OcrReviewDialog)
)
// Comes from the same module as the dialog above, which the module cache evaluates just once for
// both.
registerDialog(
  'ocr-text',
  lazy(async () => (await import('./review-dialogs')).OcrTextDialog)
)

defs([
  {
    id: 'ocr',
    label: 'Recognize text',
    icon: 'scan-text',
    tab: 'Convert',
    tip: 'OCR: find the words in scanned pages so you can search, select and copy them.',
    kw: 'ocr scan searchable',
    act: 'modify',
    filePages: 'edit',
    // The `!` is checked by the compiler alone: `run` counts on a document being open when it is
    // called.
    run: async () => (await import('./ocr-command')).runOcrCommand(app.doc!)
  },
  {
    id: 'ocr-editable',
    label: 'Make scanned text editable',
    icon: 'file-pen-line',
    tab: 'Convert',
    tip: 'Turns the words in scanned pages into real text you can change with Edit text. The scanned words are painted out and typed over in a plain font.',
    kw: 'ocr edit scan text change words',
    act: 'modify',
    filePages: 'edit',
    // The second argument is all that sets this run apart from the plain 'ocr' command; both go
    // through the same function.
    run: async () => (await import('./ocr-command')).runOcrCommand(app.doc!, true)
  },
  {
    id: 'ocr-review',
    label: 'Review recognized words',
    icon: 'spell-check',
    tab: 'Convert',
    tip: 'Look at the words text recognition was not sure of, and correct them.',
    kw: 'ocr doubtful suspect words correct',
    act: 'modify',
    filePages: 'edit',
    run: async () => (await import('./ocr-command')).reviewWords(app.doc!)
  }
])
