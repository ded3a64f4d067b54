// Commands that add and remove headers, footers, page numbers, Bates numbers, watermarks and backgrounds.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

// Connects the commands for page marks to two dialogs and one function that removes marks. Several
// commands share a dialog: the kind passed along tells it whether to offer a header, page numbers
// or Bates numbers, or a watermark or background. Dialogs and removal code are behind dynamic
// imports.
registerDialog(
  'stamp-text',
  lazy(async () => (await import('./stamp-text-dialog')).StampTextDialog)
)
registerDialog(
  'watermark',
  lazy(async () => (await import('./watermark-dialog')).WatermarkDialog)
)

/**
 * Spread at the end of an entry, so its keys win over equal ones written before it. `as const`
 * keeps values such as 'modify' as literal types instead of widening them to string.
 */
const adding = (dialog: string, kind: string) =>
  ({
    tab: 'Edit',
    act: 'modify',
    filePages: 'edit',
    // Reads app.doc when the command runs, not when it is defined, so the dialog gets the document
    // that is open then.
    run: () => app.dialog(dialog, { doc: app.doc, kind })
  }) as const

/**
 * The subtypes must match those that the marks carry, such as 'BatesN', and not the kind 'bates'
 * used for adding. One call can cover several, as with Header and Footer.
 */
const removing = ({ subtypes, words }: { subtypes: string[]; words: string }) =>
  ({
    icon: 'x',
    tab: 'Edit',
    act: 'modify',
    filePages: 'edit',
    run: async () => (await import('./page-marks')).removeMarks(app.doc!, subtypes, words)
  }) as const

defs([
  {
    id: 'hf-add',
    label: 'Add header & footer',
    icon: 'heading-1',
    tip: 'Put text such as a title, date or page number at the top and bottom of pages.',
    ...adding('stamp-text', 'header')
  },
  {
    id: 'hf-remove',
    label: 'Remove header & footer',
    ...removing({ subtypes: ['Header', 'Footer'], words: 'header and footer' })
  },
  {
    id: 'wm-add',
    label: 'Add watermark',
    icon: 'droplets',
    tip: 'Put text or a picture across pages, such as DRAFT or CONFIDENTIAL.',
    ...adding('watermark', 'watermark')
  },
  {
    id: 'wm-remove',
    label: 'Remove watermark',
    ...removing({ subtypes: ['Watermark'], words: 'watermark' })
  },
  {
    id: 'bg-add',
    label: 'Add background',
    icon: 'paint-bucket',
    tip: 'Put a color or picture behind the page content.',
    ...adding('watermark', 'background')
  },
  {
    id: 'bg-remove',
    label: 'Remove background',
    ...removing({ subtypes: ['Background'], words: 'background' })
  },
  {
    id: 'page-numbers',
    label: 'Page numbers',
    icon: 'list-ordered',
    tip: 'Number the pages, like Page 1 of 10.',
    ...adding('stamp-text', 'numbers')
  },
  {
    id: 'bates-add',
    label: 'Bates numbering',
    icon: 'hash',
    tip: 'Stamp a running number with a prefix on every page, as legal documents use.',
    ...adding('stamp-text', 'bates')
  },
  {
    id: 'bates-remove',
    label: 'Remove Bates numbers',
    ...removing({ subtypes: ['BatesN'], words: 'Bates numbers' })
  }
])
