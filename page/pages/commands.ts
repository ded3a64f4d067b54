// Commands for whole pages, bookmarks, layers and the reading structure.

import { later } from '../core/commands'
import './organize/commands'
import './combine/commands'
import './geometry/commands'

later([
  {
    id: 'pages-delete-blank',
    label: 'Delete blank pages',
    icon: 'file-x',
    tab: 'Pages',
    tip: 'Find the pages with nothing on them, such as the backs of scanned sheets, and delete them.',
    kw: 'empty remove'
  },
  {
    id: 'pages-duplicates',
    label: 'Find duplicate pages',
    icon: 'copy-minus',
    tab: 'Pages',
    tip: 'Find pages that are copies of an earlier page and delete the extras.',
    kw: 'same repeated'
  },
  {
    id: 'pages-split-parts',
    label: 'Split pages into parts',
    icon: 'table-columns-split',
    tab: 'Pages',
    tip: 'Cut each page into halves or a grid of smaller pages: two-page scans of a book, or tiles to print a poster.',
    kw: 'halves tile poster spread book'
  },
  {
    id: 'pages-booklet',
    label: 'Booklet',
    icon: 'book-open',
    tab: 'Pages',
    tip: 'Make a new PDF with the pages in booklet order, two to a side: print on both sides, fold in half.',
    kw: 'imposition fold saddle stitch'
  },
  {
    id: 'pages-overlay',
    label: 'Overlay a PDF',
    icon: 'layers-2',
    tab: 'Pages',
    tip: 'Put the pages of another PDF over or behind these pages, such as a letterhead.',
    kw: 'underlay letterhead stationery merge'
  },
  {
    id: 'toc-insert',
    label: 'Contents page',
    icon: 'list-tree',
    tab: 'Pages',
    tip: 'Add a table of contents made from the bookmarks, with page numbers that are links.',
    kw: 'table of contents toc index'
  },
  {
    id: 'bookmarks-export',
    label: 'Save bookmarks as text',
    icon: 'file-output',
    tab: 'Edit',
    tip: 'Save the bookmark titles and page numbers as a text file you can edit.'
  },
  {
    id: 'bookmarks-import',
    label: 'Bookmarks from text',
    icon: 'file-symlink',
    tab: 'Edit',
    tip: 'Make bookmarks from a text file: a title, a tab and a page number on each line; indent for sub-levels.'
  },
  {
    id: 'bookmarks-every',
    label: 'Bookmark every page',
    icon: 'bookmark-plus',
    tab: 'Edit',
    tip: 'Add a bookmark for every page, or every few pages.'
  },
  {
    id: 'pages-rasterize',
    label: 'Pages to pictures',
    icon: 'image',
    tab: 'Pages',
    tip: 'Replace everything on pages with one picture of the page, so nothing can be selected, copied or changed.',
    kw: 'rasterize flatten image only'
  },
  {
    id: 'extract-images',
    label: 'Save all pictures',
    icon: 'images',
    tab: 'Convert',
    tip: 'Save every picture in this PDF as its own file.',
    kw: 'extract images photos'
  },
  {
    id: 'pages-straighten',
    label: 'Straighten pages',
    icon: 'ruler-dimension-line',
    tab: 'Pages',
    tip: 'Turn crooked scans so the lines of text run level.',
    kw: 'deskew skew crooked tilt'
  },
  {
    id: 'scan-clean',
    label: 'Clean up scans',
    icon: 'sparkles',
    tab: 'Pages',
    tip: 'Make scanned pages easier to read: whiter paper, darker ink, fewer specks, or pure black and white.',
    kw: 'enhance despeckle background contrast'
  },
  {
    id: 'pane-layers',
    label: 'Layers',
    icon: 'layers',
    tab: 'View',
    tip: 'Show or hide the layers of a drawing, map or print file.',
    kw: 'optional content ocg'
  },
  {
    id: 'layers-merge',
    label: 'Merge layers',
    icon: 'layers-2',
    tab: 'Edit',
    tip: 'Make all layers ordinary page content that is always shown.',
    kw: 'flatten layers'
  },
  {
    id: 'layers-add-pdf',
    label: 'Add a PDF as a layer',
    icon: 'layers-plus',
    tab: 'Edit',
    tip: 'Put the pages of another PDF over these pages as a layer that can be shown or hidden, such as a markup over a drawing.',
    kw: 'overlay optional content ocg'
  },
  {
    id: 'pages-split-fold',
    label: 'Split spreads at the fold',
    icon: 'book-open',
    tab: 'Pages',
    tip: 'Cut scans of two facing pages into single pages, at the fold of each one.',
    kw: 'scan book spread gutter two pages split automatically'
  },
  {
    id: 'bookmarks-auto',
    label: 'Bookmarks from headings',
    icon: 'bookmark-plus',
    tab: 'Edit',
    tip: 'Make a bookmark for every heading, nested by heading size.',
    kw: 'outline table of contents toc'
  },
  {
    id: 'page-labels',
    label: 'Page numbering',
    icon: 'list-ordered',
    tab: 'Pages',
    tip: 'Number pages the way a book does: i, ii, iii for the front, then 1, 2, 3; or add prefixes like A-1.',
    kw: 'page labels roman'
  },
  {
    id: 'initial-view',
    label: 'Opening view',
    icon: 'app-window',
    tab: 'Edit',
    tip: 'Choose how the PDF opens for everyone: which page, zoom, side pane and layout.',
    kw: 'initial view open action page mode'
  },
  {
    id: 'find-replace',
    label: 'Find & replace',
    icon: 'replace-all',
    tab: 'Edit',
    tip: 'Replace words in the page text everywhere they appear.',
    kw: 'replace text substitute'
  },
  {
    id: 'export-epub',
    label: 'To e-book',
    icon: 'book-open',
    tab: 'Convert',
    tip: 'Save as an EPUB e-book that reflows on phones and readers.',
    kw: 'epub ebook kindle'
  },
  {
    id: 'split-content',
    label: 'Split by content',
    icon: 'scissors',
    tab: 'Pages',
    tip: 'Start a new file at each blank page, or at each page with the words you choose.',
    kw: 'separate divide blank separator sheet'
  },
  {
    id: 'repair',
    label: 'Save a repaired copy',
    icon: 'wrench',
    tab: 'File',
    tip: 'Write a fresh, tidy copy of a damaged PDF that Vellumora managed to open.',
    kw: 'fix corrupt broken damaged recover'
  },
  {
    id: 'slim',
    label: 'What takes space',
    icon: 'pie-chart',
    tab: 'Convert',
    tip: 'See what makes the file big, and remove extras you do not need.',
    kw: 'audit space usage optimize fonts thumbnails'
  },
  {
    id: 'pages-auto-rotate',
    label: 'Turn pages upright',
    icon: 'rotate-cw-square',
    tab: 'Pages',
    tip: 'Find scanned pages lying on their side or upside down and turn them.',
    kw: 'auto rotate orientation sideways upside down scan'
  },
  {
    id: 'create-template',
    label: 'From a template',
    icon: 'layout-template',
    tab: 'Convert',
    tip: 'Lined, graph and music paper, planners, calendars, sign-in sheets, invoices and more.',
    kw: 'new blank paper graph lined calendar invoice form template',
    needsDoc: false
  },
  {
    id: 'tool-table',
    label: 'Select a table',
    icon: 'table',
    tab: 'Convert',
    tip: 'Drag around a table to copy it or save it for Excel.',
    kw: 'table extract copy cells spreadsheet'
  },
  {
    id: 'barcode-add',
    label: 'QR code or barcode',
    icon: 'qr-code',
    tab: 'Edit',
    tip: 'Put a QR code (web address, text, contact card or form answers) or a barcode on the page.',
    kw: 'qr code128 code39 ean upc barcode vcard'
  },
  {
    id: 'tool-ocr-area',
    label: 'Read words in an area',
    icon: 'scan-text',
    tab: 'Convert',
    tip: 'Drag around words in a scan or picture to read them and copy them.',
    kw: 'ocr area region copy text from image'
  },
  {
    id: 'pane-tags',
    label: 'Reading structure',
    icon: 'list-tree',
    tab: 'View',
    tip: 'Show the tags (headings, paragraphs, pictures) screen readers follow on this page.',
    kw: 'tags structure tree accessibility'
  },
  {
    id: 'a11y-autotag',
    label: 'Add tags automatically',
    icon: 'tags',
    tab: 'Protect',
    tip: 'Make the reading structure screen readers follow: headings, paragraphs, lists and pictures, in reading order. Page headers, footers and decoration are left out.',
    kw: 'accessibility tag structure screen reader autotag'
  },
  {
    id: 'a11y-order',
    label: 'Reading order',
    icon: 'list-ordered',
    tab: 'Protect',
    tip: 'See the order screen readers read each page in, change what each part is (heading, paragraph, picture), describe pictures, and move parts earlier or later.',
    kw: 'accessibility tags order alt text figure heading'
  },
  {
    id: 'a11y-check',
    label: 'Accessibility check',
    icon: 'accessibility',
    tab: 'Protect',
    tip: 'Check whether people using screen readers can read this PDF, and fix what can be fixed.',
    kw: 'accessible screen reader 508 wcag ada tags alt text'
  }
])
