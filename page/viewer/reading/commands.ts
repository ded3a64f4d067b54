// Commands of the reading view, the magnifier and other helps for reading.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

// The dialog's code comes through a dynamic import inside the callback, so loading these commands
// doesn't load it. The name must stay the same as the one that the word-count command passes to
// app.dialog.
registerDialog(
  'word-count',
  lazy(async () => (await import('./word-count-dialog')).WordCountDialog)
)

defs([
  {
    id: 'reflow',
    label: 'Reading view',
    icon: 'book-open-text',
    tab: 'View',
    tip: 'Read the text as one easy column, at any size, without scrolling side to side. Good for small windows and long reads.',
    kw: 'reflow liquid mode immersive reader',
    // The state holds a document's id, not a flag: with document 5 in front and reflow at 3 it
    // becomes 5, and a second run makes it null.
    run: () => {
      app.ui.reflow = app.ui.reflow === app.doc!.id ? null : app.doc!.id
    },
    filePages: 'view',
    // With no document the right side is undefined, which strict comparison keeps apart from the
    // null stored on closing.
    checked: () => app.ui.reflow === app.doc?.id
  },
  {
    id: 'loupe',
    label: 'Magnifier',
    icon: 'search',
    tab: 'View',
    tip: 'A magnifying glass that follows the pointer. The mouse wheel with Ctrl changes how much it magnifies.',
    kw: 'loupe lens magnify',
    // The lens clears the same flag on Escape, so either way of closing leaves the two in step.
    run: () => {
      app.ui.loupe = !app.ui.loupe
    },
    filePages: 'view',
    checked: () => app.ui.loupe
  },
  {
    id: 'pan-zoom',
    label: 'Pan and zoom window',
    icon: 'scan',
    tab: 'View',
    tip: 'A small picture of the page with a box for the part on screen. Drag the box to move around the page.',
    kw: 'pan zoom overview navigator thumbnail window',
    run: () => {
      app.ui.panzoom = !app.ui.panzoom
    },
    filePages: 'view',
    checked: () => app.ui.panzoom
  },
  {
    id: 'auto-scroll',
    label: 'Scroll by itself',
    icon: 'chevrons-down',
    tab: 'View',
    tip: 'Scroll down slowly while you read. Up and Down arrows change the speed, Space pauses, Esc stops.',
    kw: 'auto scroll teleprompter',
    // A paused scroll still counts as running and is stopped here. When nothing can scroll,
    // startAutoScroll returns early and the command stays unchecked.
    run: async () => {
      const { startAutoScroll, stopAutoScroll } = await import('./auto-scroll')
      if (app.ui.autoScroll) stopAutoScroll()
      else startAutoScroll(app.doc!)
    },
    filePages: 'view',
    // The state is a text while scrolling, 'paused' included, hence the conversion.
    checked: () => !!app.ui.autoScroll
  },
  {
    id: 'word-count',
    label: 'Word count',
    icon: 'case-sensitive',
    tab: 'View',
    tip: 'Count the pages, words and characters in this PDF.',
    kw: 'statistics characters',
    run: () => app.dialog('word-count', { doc: app.doc }),
    filePages: 'view'
  }
])
