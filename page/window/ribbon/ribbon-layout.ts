// What the ribbon shows, tab by tab. Every button stands for a command; a list in brackets is one
// column of small buttons, anything else is a big button.
import type { IconName } from '../../core/controls/icons'

export type TabId =
  'home' | 'comment' | 'edit' | 'pages' | 'forms' | 'protect' | 'sign' | 'convert' | 'view' | 'help'

export const TABS: [id: TabId, title: string][] = [
  ['home', 'Home'],
  ['comment', 'Comment'],
  ['edit', 'Edit'],
  ['pages', 'Pages'],
  ['forms', 'Forms'],
  ['protect', 'Protect'],
  ['sign', 'Fill & Sign'],
  ['convert', 'Convert'],
  ['view', 'View'],
  ['help', 'Help']
]

/** The tabs of simple mode. */
export const SIMPLE_TABS: [id: TabId, title: string][] = [
  ['home', 'Home'],
  ['comment', 'Comment'],
  ['pages', 'Pages'],
  ['sign', 'Fill & Sign'],
  ['convert', 'Convert'],
  ['protect', 'Protect'],
  ['view', 'View'],
  ['help', 'Help']
]

/** A command id, with a label of its own where the command's is too long; or a button with a menu. */
export type RibbonItem =
  | string
  | { id: string; label: string }
  | { menu: string; icon: IconName; tip?: string; ids: string[] }

export interface RibbonGroupRow {
  label: string
  items: (RibbonItem | RibbonItem[])[]
}

type RibbonLayout = Partial<Record<TabId, RibbonGroupRow[]>>

function group(label: string, ...items: RibbonGroupRow['items']): RibbonGroupRow {
  return { label, items }
}

export const FULL_RIBBON: RibbonLayout = {
  home: [
    group('Clipboard', ['paste', 'copy', 'select-all'], ['deselect']),
    group(
      'Tools',
      'tool-select',
      'tool-hand',
      ['tool-zoom', 'tool-snapshot', 'find'],
      ['search-folder']
    ),
    group('Comment', 'tool-highlight', 'tool-note', 'tool-typewriter', [
      'tool-underline',
      'tool-strikeout',
      'tool-textbox'
    ]),
    group('Edit', 'edit-content', ['edit-add-text', 'edit-add-image', 'edit-link']),
    group('Pages', 'pages-organize', ['pages-rotate-cw', 'pages-insert-blank', 'pages-delete']),
    group('Create', 'combine', ['create-from-files', 'create-scan', 'create-clipboard']),
    group('Sign & protect', 'sign-add', ['protect-password', 'redact-mark', 'ocr']),
    group('AI', 'ai-pane', ['ai-summary', 'ai-translate-doc', 'ai-setup']),
    group('Zoom', ['zoom-width', 'zoom-page', 'zoom-actual'], ['zoom-in', 'zoom-out', 'zoom-to'])
  ],
  comment: [
    group(
      'Text markup',
      'tool-highlight',
      ['tool-underline', 'tool-strikeout', 'tool-squiggly'],
      ['tool-caret', 'replace-text', 'tool-note']
    ),
    group('Text', 'tool-textbox', 'tool-typewriter', 'tool-callout'),
    group(
      'Drawing',
      'tool-pencil',
      ['tool-highlighter', 'tool-eraser', 'tool-cloud'],
      ['tool-rect', 'tool-ellipse', 'tool-polygon'],
      ['tool-line', 'tool-arrow', 'tool-polyline']
    ),
    group('Stamp & attach', 'stamps', 'tool-attach', 'comment-sound'),
    group(
      'Measure',
      ['tool-distance', 'tool-perimeter', 'tool-area'],
      ['tool-angle', 'tool-circle-measure', 'tool-count'],
      ['measure-scale', 'tool-calibrate', 'measure-export']
    ),
    group(
      'Review',
      'send-review',
      ['comments-merge', 'highlights-collect', 'popups-toggle'],
      ['check-spelling']
    ),
    group(
      'Manage',
      { id: 'pane-comments', label: 'Comment list' },
      ['comments-summary', 'comments-export', 'comments-import'],
      ['comments-export-table', 'hide-comments', 'comments-flatten'],
      ['comments-flatten-sel', 'comments-delete-all', 'comment-props']
    )
  ],
  edit: [
    group(
      'Edit',
      'edit-content',
      ['edit-add-text', 'edit-add-image', 'edit-whiteout'],
      ['find-replace', 'barcode-add', 'edit-by-line']
    ),
    group(
      'Selected',
      ['edit-size', 'edit-opacity', 'edit-many-pages'],
      ['picture-crop', 'picture-adjust', 'picture-elsewhere']
    ),
    group(
      'Draw on the page',
      ['draw-rect', 'draw-ellipse', 'draw-polygon'],
      ['draw-line', 'draw-arrow', 'draw-pencil']
    ),
    group('Links & media', 'edit-link', ['edit-links-detect', 'edit-links-remove', 'media-add']),
    group('Page design', [
      { menu: 'Header & footer', icon: 'heading-1', ids: ['hf-add', 'hf-remove'] },
      { menu: 'Watermark', icon: 'droplets', ids: ['wm-add', 'wm-remove'] },
      { menu: 'Background', icon: 'paint-bucket', ids: ['bg-add', 'bg-remove'] }
    ]),
    group('Numbering', 'page-numbers', ['bates-add', 'bates-remove']),
    group('Crop', 'pages-crop', ['pages-crop-auto', 'pages-uncrop']),
    group(
      'Document',
      'properties',
      [
        {
          menu: 'Bookmarks',
          icon: 'bookmark',
          tip: 'Make, save and load bookmarks, or add a contents page.',
          ids: [
            'pane-bookmarks',
            '-',
            'bookmarks-auto',
            'bookmarks-every',
            'bookmarks-import',
            'bookmarks-export',
            '-',
            'toc-insert'
          ]
        },
        'initial-view',
        'attach-add'
      ],
      ['attach-save-all', 'layers-merge', 'layers-add-pdf']
    )
  ],
  pages: [
    group('View', 'pages-organize'),
    group(
      'Insert',
      {
        menu: 'Insert',
        icon: 'file-plus',
        tip: 'Add pages: blank, from another file, from pictures or a scanner.',
        ids: [
          'pages-insert-blank',
          'pages-insert-file',
          'pages-insert-image',
          'pages-insert-scan',
          'pages-insert-clipboard'
        ]
      },
      'pages-replace'
    ),
    group(
      'Pages',
      ['pages-rotate-cw', 'pages-rotate-ccw', 'pages-rotate-180'],
      ['pages-delete', 'pages-duplicate', 'pages-move'],
      ['pages-reverse', 'pages-collate', 'page-labels']
    ),
    group(
      'Split & extract',
      'pages-extract',
      'pages-split',
      ['pages-split-parts', 'split-content', 'pages-delete-blank'],
      ['pages-duplicates']
    ),
    group('Combine', 'combine', ['pages-overlay', 'toc-insert']),
    group(
      'Size & layout',
      'pages-crop',
      ['pages-resize', 'pages-margins', 'pages-nup'],
      ['pages-booklet', 'pages-repeat', 'pages-crop-auto'],
      [
        'pages-uncrop',
        {
          menu: 'Select',
          icon: 'list-checks',
          tip: 'Select odd, even, wide or tall pages.',
          ids: [
            'pages-select-odd',
            'pages-select-even',
            'pages-select-landscape',
            'pages-select-portrait'
          ]
        }
      ]
    ),
    group('Scans', ['pages-straighten', 'scan-clean', 'pages-rasterize'], ['pages-split-fold'])
  ],
  forms: [
    group('Fill', 'highlight-fields', ['form-clear', 'pane-fields', 'form-flatten']),
    group('Prepare', 'form-design', 'form-detect'),
    group(
      'Add fields',
      ['field-text', 'field-check', 'field-radio'],
      ['field-combo', 'field-list', 'field-date'],
      ['field-sig', 'field-button', 'field-image']
    ),
    group('Behavior', ['form-tab-order', 'form-calc-order']),
    group('Data', 'form-merge', ['form-export', 'form-import', 'form-collect']),
    group('LiveCycle form', ['xfa-show', { id: 'xfa-normal-copy', label: 'Make a normal copy' }])
  ],
  protect: [
    group('Passwords', 'protect-password', 'protect-remove'),
    group('Encrypt for people', 'protect-certs', ['protect-certs-remove']),
    group(
      'Redact',
      'redact-mark',
      ['redact-area', 'redact-search', 'redact-pages'],
      [{ id: 'mark-to-redact', label: 'Highlight to redaction' }, 'redact-review'],
      'redact-apply'
    ),
    group('Clean up', 'sanitize', ['examine', 'remove-metadata', 'remove-hidden']),
    group('Accessibility', 'a11y-check', ['a11y-autotag', 'a11y-order', 'pane-tags']),
    group('Certificates', 'sign-digital', [
      'ids-manage',
      { id: 'pane-signatures', label: 'Check signatures' },
      'sign-ltv'
    ])
  ],
  sign: [
    group('Sign', 'sign-add', 'sign-initials', ['initials-all', 'prepare-sign']),
    group(
      'Fill in',
      { id: 'tool-typewriter', label: 'Add text' },
      ['sign-date', 'sign-check', 'sign-cross'],
      [
        'sign-dot',
        'sign-line',
        {
          menu: 'My details',
          icon: 'contact',
          tip: 'Put your saved name, address, email or phone on the form.',
          ids: [
            'detail-name',
            'detail-initials',
            'detail-company',
            'detail-address',
            'detail-email',
            'detail-phone',
            '-',
            'profile-edit'
          ]
        }
      ]
    ),
    group('Certificate', 'sign-digital', [
      'ids-manage',
      { id: 'pane-signatures', label: 'Check signatures' },
      'sign-ltv'
    ]),
    group('Finish', 'sign-flatten')
  ],
  convert: [
    group(
      'Export PDF',
      'export-word',
      'export-excel',
      'export-ppt',
      'export-images',
      ['export-text', 'export-html', 'export-markdown'],
      ['export-rtf', 'export-csv', 'export-epub'],
      ['extract-images', 'tool-table']
    ),
    group(
      'Create PDF',
      'create-from-files',
      ['create-web', 'create-scan', 'create-clipboard'],
      ['create-screen', 'create-each', 'create-template'],
      ['portfolio-make'],
      'combine'
    ),
    group(
      'Scanned documents',
      'ocr',
      ['ocr-editable', 'ocr-review', 'tool-ocr-area'],
      ['pages-auto-rotate']
    ),
    group('Translate', 'ai-translate-doc'),
    group('Optimize', 'compress', ['slim', 'flatten-all', 'grayscale']),
    group(
      'Standards',
      'save-archival',
      'save-pdfx',
      ['preflight', 'colors-to-cmyk', 'colors-to-rgb'],
      ['separations']
    ),
    group('Compare', 'compare'),
    group('Many files', 'batch', 'collect-data')
  ],
  view: [
    group('Go to', ['view-back', 'view-forward', 'page-goto']),
    group(
      'Page display',
      ['mode-single', 'mode-continuous', 'mode-two'],
      ['mode-two-cont', 'mode-cover', 'view-rtl']
    ),
    group(
      'Zoom',
      'zoom-actual',
      'zoom-width',
      'zoom-page',
      ['zoom-in', 'zoom-out', 'zoom-to'],
      ['zoom-height', 'zoom-content', 'zoom-selection'],
      ['loupe', 'pan-zoom']
    ),
    group('Rotate', { id: 'rotate-view-cw', label: 'Rotate view' }, [
      { id: 'rotate-view-ccw', label: 'Rotate left' }
    ]),
    group(
      'Panes',
      ['pane-thumbs', 'pane-bookmarks', 'pane-comments'],
      ['pane-attachments', 'pane-fields', 'pane-signatures'],
      ['pane-search', 'pane-layers', 'pane-dests']
    ),
    group('Show', ['view-rulers', 'view-grid', 'word-count'], ['clear-guides']),
    group(
      'Reading',
      'reflow',
      'read-mode',
      'present',
      ['auto-scroll', 'full-screen', 'present-options'],
      ['page-dark', 'page-sepia', 'page-colors'],
      ['app-dark']
    ),
    group(
      'Window',
      'side-by-side',
      ['split-view', 'split-view-tb'],
      ['new-window', 'move-to-window'],
      ['side-sync', 'reopen-closed']
    ),
    group('Read aloud', ['read-page', 'read-doc', 'read-stop'])
  ],
  help: [
    group('Help', 'help', 'shortcuts', 'welcome'),
    group('Vellumora', 'about', 'set-default', [
      'check-updates',
      'problem-log',
      { id: 'window-picture', label: 'Picture of the window' }
    ]),
    group('Buttons', { id: 'simple-mode', label: 'Fewer buttons' })
  ]
}

export const SIMPLE_RIBBON: RibbonLayout = {
  home: [
    group('Tools', 'tool-select', 'tool-hand', 'find'),
    group('Comment', 'tool-highlight', 'tool-note', { id: 'tool-typewriter', label: 'Add text' }),
    group('Change', 'edit-content', 'pages-organize'),
    group('Make', 'combine', { id: 'create-from-files', label: 'Make a PDF' }),
    group('Sign & protect', 'sign-add', 'protect-password'),
    group('Zoom', 'zoom-width', 'zoom-page')
  ],
  comment: [
    group('Mark the text', 'tool-highlight', 'tool-underline', 'tool-strikeout'),
    group('Add', 'tool-note', 'tool-textbox', 'tool-pencil', 'stamps'),
    group('See them', { id: 'pane-comments', label: 'Comment list' })
  ],
  pages: [
    group('Pages', 'pages-organize', 'pages-rotate-cw', 'pages-delete', {
      id: 'pages-insert-file',
      label: 'Add pages'
    }),
    group('Split & combine', 'pages-extract', 'pages-split', 'combine')
  ],
  sign: [
    group('Sign', 'sign-add', 'sign-initials'),
    group('Fill in', { id: 'tool-typewriter', label: 'Add text' }, 'sign-check', 'sign-date'),
    group('Form', 'highlight-fields', 'form-clear')
  ],
  convert: [
    group('Save as', 'export-word', 'export-excel', 'export-images'),
    group('Make a PDF', { id: 'create-from-files', label: 'From files' }, 'create-scan'),
    group('Fix', 'ocr', 'compress', 'compare')
  ],
  protect: [
    group('Password', 'protect-password', 'protect-remove'),
    group('Black out', 'redact-mark', 'redact-apply'),
    group('Clean up', 'remove-hidden')
  ],
  view: [
    group('Zoom', 'zoom-width', 'zoom-page', 'zoom-in', 'zoom-out'),
    group('Pages', 'mode-continuous', 'mode-two'),
    group('Read', 'read-mode', 'present', 'read-page', 'page-dark')
  ],
  help: [
    group('Help', 'help', 'welcome', 'shortcuts'),
    group('Buttons', { id: 'simple-mode', label: 'Show all buttons' })
  ]
}
