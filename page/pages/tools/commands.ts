// Commands that treat the pages as a set, and those that make or save bookmarks.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

registerDialog(
  'blank-pages',
  lazy(async () => (await import('./page-set-dialogs')).BlankPagesDialog)
)
registerDialog(
  'duplicate-pages',
  lazy(async () => (await import('./page-set-dialogs')).DuplicatePagesDialog)
)
registerDialog(
  'split-parts',
  lazy(async () => (await import('./sheet-dialogs')).SplitPartsDialog)
)
registerDialog(
  'booklet',
  lazy(async () => (await import('./sheet-dialogs')).BookletDialog)
)
registerDialog(
  'overlay',
  lazy(async () => (await import('./sheet-dialogs')).OverlayDialog)
)
registerDialog(
  'toc',
  lazy(async () => (await import('./toc-dialog')).TocDialog)
)

const bookmarks = () => import('./bookmark-tools')

defs([
  {
    id: 'pages-delete-blank',
    label: 'Delete blank pages',
    icon: 'file-x',
    tab: 'Pages',
    tip: 'Find the pages with nothing on them, such as the backs of scanned sheets, and delete them.',
    kw: 'empty remove',
    act: 'assemble',
    filePages: 'edit',
    run: () => app.dialog('blank-pages', { doc: app.doc })
  },
  {
    id: 'pages-duplicates',
    label: 'Find duplicate pages',
    icon: 'copy-minus',
    tab: 'Pages',
    tip: 'Find pages that are copies of an earlier page and delete the extras.',
    kw: 'same repeated',
    filePages: 'edit',
    run: () => app.dialog('duplicate-pages', { doc: app.doc })
  },
  {
    id: 'pages-split-parts',
    label: 'Split pages into parts',
    icon: 'table-columns-split',
    tab: 'Pages',
    tip: 'Cut each page into halves or a grid of smaller pages: two-page scans of a book, or tiles to print a poster.',
    kw: 'halves tile poster spread book',
    act: 'assemble',
    filePages: 'edit',
    run: () => app.dialog('split-parts', { doc: app.doc })
  },
  {
    id: 'pages-booklet',
    label: 'Booklet',
    icon: 'book-open',
    tab: 'Pages',
    tip: 'Make a new PDF with the pages in booklet order, two to a side: print on both sides, fold in half.',
    kw: 'imposition fold saddle stitch',
    act: 'copy',
    filePages: 'edit',
    run: () => app.dialog('booklet', { doc: app.doc })
  },
  {
    id: 'pages-overlay',
    label: 'Overlay a PDF',
    icon: 'layers-2',
    tab: 'Pages',
    tip: 'Put the pages of another PDF over or behind these pages, such as a letterhead.',
    kw: 'underlay letterhead stationery merge',
    act: 'modify',
    filePages: 'edit',
    run: () => app.dialog('overlay', { doc: app.doc })
  },
  {
    id: 'toc-insert',
    label: 'Contents page',
    icon: 'list-tree',
    tab: 'Pages',
    tip: 'Add a table of contents made from the bookmarks, with page numbers that are links.',
    kw: 'table of contents toc index',
    act: 'modify',
    filePages: 'edit',
    run: () => app.dialog('toc', { doc: app.doc })
  },
  {
    id: 'bookmarks-export',
    label: 'Save bookmarks as text',
    icon: 'file-output',
    tab: 'Edit',
    tip: 'Save the bookmark titles and page numbers as a text file you can edit.',
    act: 'copy',
    filePages: 'edit',
    run: async () => (await bookmarks()).saveBookmarksAsText(app.doc!)
  },
  {
    id: 'bookmarks-import',
    label: 'Bookmarks from text',
    icon: 'file-symlink',
    tab: 'Edit',
    tip: 'Make bookmarks from a text file: a title, a tab and a page number on each line; indent for sub-levels.',
    act: 'assemble',
    filePages: 'edit',
    run: async () => (await bookmarks()).bookmarksFromTextFile(app.doc!)
  },
  {
    id: 'bookmarks-every',
    label: 'Bookmark every page',
    icon: 'bookmark-plus',
    tab: 'Edit',
    tip: 'Add a bookmark for every page, or every few pages.',
    act: 'assemble',
    filePages: 'edit',
    run: async () => (await bookmarks()).bookmarkEveryPages(app.doc!)
  }
])
