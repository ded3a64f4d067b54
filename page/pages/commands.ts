// Commands for whole pages, bookmarks, layers and the reading structure.

import { later } from '../core/commands'
import './organize/commands'
import './combine/commands'
import './geometry/commands'
import './marks/commands'
import './extras/commands'
import './properties/commands'
import './codes/commands'
import './templates/commands'
import './tools/commands'
import './scans/commands'

later([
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
    id: 'tool-table',
    label: 'Select a table',
    icon: 'table',
    tab: 'Convert',
    tip: 'Drag around a table to copy it or save it for Excel.',
    kw: 'table extract copy cells spreadsheet'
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
