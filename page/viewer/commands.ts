// Commands of reading aloud, presenting, page colours, split views, guides and other views.
import { later } from '../core/commands'
import './side-by-side'

later([
  {
    id: 'present',
    label: 'Present',
    icon: 'presentation',
    tab: 'View',
    tip: 'Show one page at a time, full screen. Arrow keys or clicks move between pages; Esc stops.',
    keys: 'F5'
  },
  {
    id: 'zoom-content',
    label: 'Fit content',
    icon: 'scan-line',
    tab: 'View',
    tip: 'Zoom so the words and pictures fill the window, leaving out the empty margins.',
    kw: 'fit visible margins crop zoom'
  },
  {
    id: 'zoom-selection',
    label: 'Zoom to selection',
    icon: 'zoom-in',
    tab: 'View',
    tip: 'Zoom in on what is selected.',
    kw: 'fit selected'
  },
  {
    id: 'view-rtl',
    label: 'Right to left',
    icon: 'arrow-left-right',
    tab: 'View',
    tip: 'In two-page views, put the first page of each spread on the right, as in Arabic, Hebrew and Japanese books.',
    kw: 'rtl book manga arabic hebrew japanese reading direction'
  },
  {
    id: 'pan-zoom',
    label: 'Pan and zoom window',
    icon: 'scan',
    tab: 'View',
    tip: 'A small picture of the page with a box for the part on screen. Drag the box to move around the page.',
    kw: 'pan zoom overview navigator thumbnail window'
  },
  {
    id: 'loupe',
    label: 'Magnifier',
    icon: 'search',
    tab: 'View',
    tip: 'A magnifying glass that follows the pointer. The mouse wheel with Ctrl changes how much it magnifies.',
    kw: 'loupe lens magnify'
  },
  {
    id: 'page-colors',
    label: 'Page colors',
    icon: 'palette',
    tab: 'View',
    tip: 'Show pages in colors that are easier for you to read, such as white or yellow on black.',
    kw: 'high contrast accessibility invert dark replace document colors',
    needsDoc: false
  },
  {
    id: 'present-options',
    label: 'Presenting options',
    icon: 'settings-2',
    tab: 'View',
    tip: 'How pages change while presenting, the pointer dot and the timer.',
    kw: 'transition slideshow timer laser pointer'
  },
  {
    id: 'auto-scroll',
    label: 'Scroll by itself',
    icon: 'chevrons-down',
    tab: 'View',
    tip: 'Scroll down slowly while you read. Up and Down arrows change the speed, Space pauses, Esc stops.',
    kw: 'auto scroll teleprompter'
  },
  {
    id: 'word-count',
    label: 'Word count',
    icon: 'case-sensitive',
    tab: 'View',
    tip: 'Count the pages, words and characters in this PDF.',
    kw: 'statistics characters'
  },
  {
    id: 'view-grid',
    label: 'Grid',
    icon: 'grid-3x3',
    tab: 'View',
    tip: 'Show a grid over the pages to line things up. It is not printed or saved.',
    keys: 'Ctrl+U',
    needsDoc: false
  },
  {
    id: 'view-rulers',
    label: 'Rulers',
    icon: 'ruler',
    tab: 'View',
    tip: 'Show rulers along the top and left, in the units set in Options.',
    keys: 'Ctrl+R',
    needsDoc: false
  },
  {
    id: 'search-folder',
    label: 'Search a folder',
    icon: 'folder-search',
    tab: 'Home',
    tip: 'Look for words in every PDF in a folder.',
    kw: 'find in files advanced search index',
    needsDoc: false
  },
  {
    id: 'reflow',
    label: 'Reading view',
    icon: 'book-open-text',
    tab: 'View',
    tip: 'Read the text as one easy column, at any size, without scrolling side to side. Good for small windows and long reads.',
    kw: 'reflow liquid mode immersive reader'
  },
  {
    id: 'clear-guides',
    label: 'Clear guides',
    icon: 'eraser',
    tab: 'View',
    tip: 'Take away the guides dragged out of the rulers.',
    kw: 'guides lines rulers remove'
  },
  {
    id: 'new-window',
    label: 'New window',
    icon: 'app-window',
    tab: 'View',
    tip: 'Open another Vellumora window, to put documents on two screens.',
    kw: 'window another second screen monitor',
    needsDoc: false
  },
  {
    id: 'move-to-window',
    label: 'Move to a new window',
    icon: 'external-link',
    tab: 'View',
    tip: 'Move this document into a window of its own. You can also drag its tab out of the window.',
    kw: 'window detach tab pop out'
  },
  {
    id: 'split-view',
    label: 'Split',
    icon: 'square-split-horizontal',
    tab: 'View',
    tip: 'Show this document twice, left and right, to work on one part while you look at another. Each half scrolls and zooms by itself.',
    kw: 'split window two views same document'
  },
  {
    id: 'split-view-tb',
    label: 'Split top and bottom',
    icon: 'square-split-vertical',
    tab: 'View',
    tip: 'Show this document twice, one half above the other.',
    kw: 'split window horizontal two views'
  },
  {
    id: 'read-page',
    label: 'Read this page aloud',
    icon: 'volume-2',
    tab: 'View',
    kw: 'speech tts voice',
    keys: 'Ctrl+Shift+V'
  },
  {
    id: 'read-doc',
    label: 'Read to the end',
    icon: 'volume-2',
    tab: 'View',
    kw: 'speech tts voice',
    keys: 'Ctrl+Shift+B'
  },
  {
    id: 'read-stop',
    label: 'Stop reading',
    icon: 'circle-x',
    tab: 'View',
    keys: 'Ctrl+Shift+E'
  }
])
