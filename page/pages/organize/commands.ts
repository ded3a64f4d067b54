// Commands that organise whole pages, with their dialogs and the pane of thumbnails.

import { app } from '../../core/app'
import { type CommandDef, defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { type PageSet, selectPages, selPages } from '../../core/document/page-selection'
import { lazy } from '../../core/lazy'
import { leaveReadingView } from '../../viewer/navigate'
import { registerPane } from '../../viewer/panes/panes'
import { deselectComments } from '../../viewer/tools/tools'
import { loadOps, type PageOps } from './load-ops'
import { ThumbsPane } from './thumbs-pane'

registerPane('thumbs', ThumbsPane)

const dialogs = () => import('./page-dialogs')
registerDialog(
  'insert-pages',
  lazy(async () => (await dialogs()).InsertPagesDialog)
)
registerDialog(
  'insert-blank',
  lazy(async () => (await dialogs()).InsertBlankDialog)
)
registerDialog(
  'extract',
  lazy(async () => (await dialogs()).ExtractPagesDialog)
)
registerDialog(
  'replace-pages',
  lazy(async () => (await dialogs()).ReplacePagesDialog)
)
registerDialog(
  'split',
  lazy(async () => (await import('./split-dialog')).SplitDialog)
)

/** The `run` of a command on the chosen pages of the active document. */
function onPages(work: (ops: PageOps, doc: Doc, pages: number[]) => unknown): CommandDef['run'] {
  return async () => {
    const doc = app.doc!
    const pages = selPages(doc)
    return work(await loadOps(), doc, pages)
  }
}

const selecting = (set: PageSet) => () => selectPages(app.doc!, set)

defs([
  {
    id: 'pages-organize',
    label: 'Organize pages',
    icon: 'layout-grid',
    tab: 'Pages',
    tip: 'See every page in a grid to rotate, move, delete, insert and extract pages.',
    filePages: 'edit',
    run: () => {
      leaveReadingView(app.doc!)
      app.ui.organize = !app.ui.organize
      deselectComments()
    },
    checked: () => app.ui.organize
  },
  {
    id: 'pages-rotate-cw',
    label: 'Rotate right',
    icon: 'rotate-cw',
    tab: 'Pages',
    tip: 'Turn the selected pages a quarter turn clockwise.',
    keys: 'Ctrl+Shift+R',
    act: 'assemble',
    filePages: 'edit',
    run: onPages((ops, doc, pages) => ops.rotate(doc, pages, 1))
  },
  {
    id: 'pages-rotate-ccw',
    label: 'Rotate left',
    icon: 'rotate-ccw',
    tab: 'Pages',
    tip: 'Turn the selected pages a quarter turn counterclockwise.',
    act: 'assemble',
    filePages: 'edit',
    run: onPages((ops, doc, pages) => ops.rotate(doc, pages, 3))
  },
  {
    id: 'pages-rotate-180',
    label: 'Turn upside down',
    icon: 'refresh-cw',
    tab: 'Pages',
    act: 'assemble',
    filePages: 'edit',
    run: onPages((ops, doc, pages) => ops.rotate(doc, pages, 2))
  },
  {
    id: 'pages-delete',
    label: 'Delete pages',
    icon: 'trash',
    tab: 'Pages',
    tip: 'Delete the selected pages (or the current page).',
    act: 'assemble',
    filePages: 'edit',
    run: onPages((ops, doc, pages) => ops.deletePages(doc, pages))
  },
  {
    id: 'pages-duplicate',
    label: 'Duplicate',
    icon: 'copy',
    tab: 'Pages',
    act: 'assemble',
    filePages: 'edit',
    run: onPages((ops, doc, pages) => ops.duplicate(doc, pages))
  },
  {
    id: 'pages-move',
    label: 'Move pages…',
    icon: 'arrow-up-down',
    tab: 'Pages',
    act: 'assemble',
    filePages: 'edit',
    run: onPages((ops, doc, pages) => ops.askToMove(doc, pages))
  },
  {
    id: 'pages-insert-blank',
    label: 'Blank page',
    icon: 'file-plus',
    tab: 'Pages',
    tip: 'Insert a blank page after the current page.',
    act: 'assemble',
    filePages: 'edit',
    run: onPages((ops, doc) => ops.insertBlankDialog(doc))
  },
  {
    id: 'pages-insert-file',
    label: 'From a file…',
    icon: 'file-symlink',
    tab: 'Pages',
    tip: 'Insert pages from another PDF, or from a picture or document.',
    act: 'assemble',
    filePages: 'edit',
    run: onPages((ops, doc) => ops.insertFromFileDialog(doc))
  },
  {
    id: 'pages-insert-image',
    label: 'From pictures…',
    icon: 'image-plus',
    tab: 'Pages',
    act: 'assemble',
    filePages: 'edit',
    run: onPages((ops, doc) => ops.insertPictures(doc))
  },
  {
    id: 'pages-replace',
    label: 'Replace pages',
    icon: 'replace',
    tab: 'Pages',
    tip: 'Swap pages for pages from another PDF.',
    act: 'assemble',
    filePages: 'edit',
    run: onPages((ops, doc, pages) => ops.replaceDialog(doc, pages))
  },
  {
    id: 'pages-extract',
    label: 'Extract pages',
    icon: 'file-output',
    tab: 'Pages',
    tip: 'Copy pages into a new PDF, or save each page as its own file.',
    act: 'copy',
    filePages: 'edit',
    run: onPages((ops, doc, pages) => ops.extractDialog(doc, pages))
  },
  {
    id: 'pages-split',
    label: 'Split document',
    icon: 'scissors',
    tab: 'Pages',
    tip: 'Break this PDF into several files: every few pages, by page ranges, by bookmarks or by file size.',
    act: 'copy',
    filePages: 'edit',
    run: () => app.dialog('split', { doc: app.doc })
  },
  {
    id: 'pages-reverse',
    label: 'Reverse order',
    icon: 'arrow-up-down',
    tab: 'Pages',
    act: 'assemble',
    filePages: 'edit',
    run: onPages((ops, doc) => ops.reversePages(doc))
  },
  {
    id: 'pages-collate',
    label: 'Collate scans',
    icon: 'files',
    tab: 'Pages',
    tip: 'Put two-sided scans back in order (fronts scanned first, then backs).',
    kw: 'interleave duplex odd even',
    act: 'assemble',
    filePages: 'edit',
    run: onPages((ops, doc) => ops.collateScans(doc))
  },
  {
    id: 'pages-select-odd',
    label: 'Select odd pages',
    icon: 'list-ordered',
    tab: 'Pages',
    tip: 'Select pages 1, 3, 5…',
    run: selecting('odd')
  },
  {
    id: 'pages-select-even',
    label: 'Select even pages',
    icon: 'list-ordered',
    tab: 'Pages',
    tip: 'Select pages 2, 4, 6…',
    run: selecting('even')
  },
  {
    id: 'pages-select-landscape',
    label: 'Select wide pages',
    icon: 'rectangle-horizontal',
    tab: 'Pages',
    tip: 'Select the pages that are wider than they are tall (landscape).',
    kw: 'landscape',
    run: selecting('landscape')
  },
  {
    id: 'pages-select-portrait',
    label: 'Select tall pages',
    icon: 'rectangle-vertical',
    tab: 'Pages',
    tip: 'Select the pages that are taller than they are wide (portrait).',
    kw: 'portrait',
    run: selecting('portrait')
  },
  {
    id: 'pages-insert-scan',
    label: 'From a scanner…',
    icon: 'scan-line',
    tab: 'Pages',
    act: 'assemble',
    filePages: 'edit',
    run: onPages((ops, doc) => ops.insertScan(doc))
  },
  {
    id: 'pages-insert-clipboard',
    label: 'From the clipboard',
    icon: 'clipboard-paste',
    tab: 'Pages',
    act: 'assemble',
    filePages: 'edit',
    run: onPages((ops, doc) => ops.insertClipboard(doc))
  }
])
