// Commands that move through a document and change how it is shown.
import { app } from '../core/app'
import { type CommandDef, defs } from '../core/commands'
import type { IconName } from '../core/controls/icons'
import type { Doc } from '../core/document/doc'
import type { PageFit, PageMode } from '../core/document/view-state'
import { velm } from '../core/velm'
import { canBack, canForward, viewBack, viewForward } from './history'
import {
  findPage,
  goPage,
  nextZoom,
  pageOf,
  setMode,
  setZoom,
  togglePane,
  turnPage,
  turnView,
  zoomOf
} from './navigate'
import { stepTextSize } from './reading/choices'
import { nextHit } from './search/search'
import { setTool } from './tools/tools'

/** Runs an action on the active document; the commands that use it need one. */
function onDoc(action: (doc: Doc) => unknown): () => unknown {
  // The document is looked up when the command runs and not when it is defined, so one definition
  // serves whichever document is active then. With none open the action is skipped; otherwise its
  // result is passed on, a promise included.
  return () => app.doc && action(app.doc)
}

/** Answers a question about the active document. */
function ofDoc(question: (doc: Doc) => boolean): () => boolean {
  // Gives a plain false while no document is open, so `enabled` and `checked` functions built on
  // this are off then and the question never meets a missing document.
  return () => !!app.doc && question(app.doc)
}

/** Brings up a field and selects its text before the next key arrives, which belongs into it. */
async function showField(selector: string): Promise<void> {
  app.ui.backstage = null
  // The words are on the pages, not on their thumbnails.
  app.ui.organize = false
  app.now()
  // The components draw once the present task has ended.
  await null
  // Looked up only after the wait, since the field may not exist until the changed state is drawn.
  // If the selector still matches nothing, the optional calls do nothing.
  const field = document.querySelector<HTMLInputElement>(selector)
  field?.focus()
  // With the old text selected, the first key typed replaces it.
  field?.select()
}

/**
 * Pages count from 0 in the code and from 1 for the reader, so on the first of 40 pages the
 * question says 1 to 40 and the field offers 1.
 */
async function askPage(doc: Doc): Promise<void> {
  const { page: current, count } = pageOf(doc)
  const question = `Page number (1 to ${count}), or a page label`
  const answer = await app.prompt('Go to page', question, String(current + 1))
  // While `doc.xfa` is shown, findPage gets an empty list, so an answer can't match a label from
  // `doc.pages`.
  const labels = doc.xfa?.show ? [] : doc.pages.map(page => page.label)
  // A missing answer is passed on as an empty string, so findPage gets a string in either case.
  // Its result is compared with null and not tested for truth, because 0 is the first page.
  const page = findPage(labels, answer ?? '')
  if (page !== null) goPage(doc, page)
}

/**
 * The zoom is a factor with 1 for 100%, while the reader sees percent: a factor of 1.5 is offered
 * as 150, and typing 75 sets 0.75.
 */
async function askZoom(doc: Doc): Promise<void> {
  const percent = (zoomOf(doc) * 100).toFixed(0)
  const answer = await app.prompt('Zoom', 'Zoom percentage', percent, { type: 'decimal' })
  // parseFloat reads the number at the start and ignores what follows, so "150 %" gives 150. An
  // empty or missing answer gives NaN, which the next line turns away, and the zoom stays as it
  // was.
  const typed = Number.parseFloat(answer ?? '')
  if (Number.isFinite(typed)) setZoom(doc, typed / 100)
}

/** The reading view has no pages to zoom, but text. */
function zoomStep(doc: Doc, direction: 1 | -1): unknown {
  // `reflow` holds the id of one document, so the ids are compared: a document other than that one
  // still takes an ordinary zoom step.
  if (app.ui.reflow === doc.id) return stepTextSize(direction)
  return setZoom(doc, nextZoom(zoomOf(doc), direction))
}

/**
 * What a caller of the helpers below may supply. The id, the tab and the functions are left out,
 * so a look can't replace the ones that a helper sets.
 */
type Look = Pick<CommandDef, 'label' | 'icon' | 'tip' | 'keys' | 'kw'>

/**
 * setZoom takes the name of a fit as well as a factor, and here it gets the name. As `view.fit`
 * holds one value, and "Actual size" is checked only without a fit, at most one of these commands
 * is checked for a document.
 */
function fitCommand(id: string, fit: PageFit, look: Look): CommandDef {
  return {
    id,
    tab: 'View',
    ...look,
    run: onDoc(doc => setZoom(doc, fit)),
    checked: ofDoc(doc => doc.view.fit === fit)
  }
}

/**
 * Choosing the mode that is already set doesn't switch it off; it calls setMode with the same
 * value again. One mode gives way only to another.
 */
function modeCommand(id: string, mode: PageMode, look: Look): CommandDef {
  return {
    id,
    tab: 'View',
    ...look,
    run: onDoc(doc => setMode(doc, mode)),
    filePages: 'view',
    checked: ofDoc(doc => doc.view.mode === mode)
  }
}

/**
 * The id is made from the pane's name, so "thumbs" becomes "pane-thumbs". The functions go to the
 * app's state directly and not through onDoc, because the open pane belongs to the window and not
 * to one document.
 */
function paneCommand(pane: string, label: string, icon: IconName): CommandDef {
  return {
    id: `pane-${pane}`,
    label,
    icon,
    tab: 'View',
    run: () => togglePane(pane),
    // `leftPane` holds a single name, so opening one pane unchecks the command of the one before.
    checked: () => app.ui.leftPane === pane
  }
}

/**
 * The tool's id has to be one that registerTool was given: setTool falls back to "select" for an
 * unknown one, and then "Select" would be checked instead of this command.
 */
function toolCommand(tool: string, look: Look): CommandDef {
  return {
    id: `tool-${tool}`,
    tab: 'Home',
    ...look,
    run: () => setTool(tool),
    checked: () => app.ui.tool === tool
  }
}

// The list is handed over when this module loads, so importing the module is what makes the
// commands known. `run`, `enabled` and `checked` are functions, so they read the state at the time
// they are called. "Actual size" allows a difference below 0.001, so a zoom of 1.0004 still counts
// as 100%.
defs([
  {
    id: 'zoom-in',
    label: 'Zoom in',
    icon: 'zoom-in',
    tab: 'View',
    keys: 'Ctrl+=, Ctrl++',
    repeats: true,
    run: onDoc(doc => zoomStep(doc, 1))
  },
  {
    id: 'zoom-out',
    label: 'Zoom out',
    icon: 'zoom-out',
    tab: 'View',
    keys: 'Ctrl+-',
    repeats: true,
    run: onDoc(doc => zoomStep(doc, -1))
  },
  {
    id: 'zoom-actual',
    label: 'Actual size',
    icon: 'scan',
    tab: 'View',
    tip: 'Show pages at 100%, the size they print.',
    keys: 'Ctrl+1',
    run: onDoc(doc => setZoom(doc, 1)),
    checked: ofDoc(doc => !doc.view.fit && Math.abs(zoomOf(doc) - 1) < 0.001)
  },
  fitCommand('zoom-page', 'page', {
    label: 'Fit page',
    icon: 'shrink',
    tip: 'Show a whole page in the window.',
    keys: 'Ctrl+0'
  }),
  fitCommand('zoom-width', 'width', {
    label: 'Fit width',
    icon: 'stretch-horizontal',
    tip: 'Make pages as wide as the window.',
    keys: 'Ctrl+2'
  }),
  fitCommand('zoom-height', 'height', { label: 'Fit height', icon: 'stretch-vertical' }),
  {
    id: 'zoom-to',
    label: 'Zoom to…',
    icon: 'zoom-in',
    tab: 'View',
    kw: 'percent magnify',
    run: onDoc(askZoom)
  },

  modeCommand('mode-single', 'single', {
    label: 'Single page',
    icon: 'file',
    tip: 'Show one page at a time.'
  }),
  modeCommand('mode-continuous', 'continuous', {
    label: 'Scrolling',
    icon: 'files',
    tip: 'Show pages one after another as you scroll.'
  }),
  modeCommand('mode-two', 'two', {
    label: 'Two pages',
    icon: 'columns-2',
    tip: 'Show two pages side by side, a spread at a time.'
  }),
  modeCommand('mode-two-cont', 'two-continuous', {
    label: 'Two pages scrolling',
    icon: 'layout-grid',
    tip: 'Show pages two across as you scroll.'
  }),
  {
    id: 'mode-cover',
    label: 'Show cover page',
    icon: 'book-open',
    tab: 'View',
    tip: 'In two-page views, show the first page alone, like a book cover.',
    run: onDoc(doc => {
      // touch() has to come after the change, so that what is drawn in answer to it uses the new
      // value.
      doc.view.cover = !doc.view.cover
      doc.touch()
    }),
    filePages: 'view',
    checked: ofDoc(doc => doc.view.cover)
  },
  {
    id: 'rotate-view-cw',
    label: 'Rotate view clockwise',
    icon: 'rotate-cw',
    tab: 'View',
    tip: 'Turn the view without changing the file. To turn pages for good, use Pages > Rotate.',
    keys: 'Ctrl+Shift+=',
    run: onDoc(doc => turnView(doc, 1)),
    filePages: 'view'
  },
  {
    id: 'rotate-view-ccw',
    label: 'Rotate view counterclockwise',
    icon: 'rotate-ccw',
    tab: 'View',
    keys: 'Ctrl+Shift+-',
    run: onDoc(doc => turnView(doc, 3)),
    filePages: 'view'
  },

  {
    id: 'page-next',
    label: 'Next page',
    icon: 'chevron-right',
    tab: 'View',
    keys: 'Ctrl+PageDown',
    repeats: true,
    run: onDoc(doc => turnPage(doc, 1)),
    enabled: ofDoc(doc => pageOf(doc).page < pageOf(doc).count - 1)
  },
  {
    id: 'page-prev',
    label: 'Previous page',
    icon: 'chevron-left',
    tab: 'View',
    keys: 'Ctrl+PageUp',
    repeats: true,
    run: onDoc(doc => turnPage(doc, -1)),
    enabled: ofDoc(doc => pageOf(doc).page > 0)
  },
  {
    id: 'page-first',
    label: 'First page',
    icon: 'chevron-first',
    tab: 'View',
    keys: 'Ctrl+Home',
    run: onDoc(doc => goPage(doc, 0))
  },
  {
    id: 'page-last',
    label: 'Last page',
    icon: 'chevron-last',
    tab: 'View',
    keys: 'Ctrl+End',
    run: onDoc(doc => goPage(doc, pageOf(doc).count - 1))
  },
  {
    id: 'page-goto',
    label: 'Go to page…',
    icon: 'hash',
    tab: 'View',
    run: onDoc(askPage)
  },
  {
    id: 'view-back',
    label: 'Previous view',
    icon: 'undo-dot',
    tab: 'View',
    tip: 'Go back to where you were before following a link, a bookmark or a search result.',
    kw: 'back history',
    keys: 'Alt+ArrowLeft',
    repeats: true,
    run: onDoc(viewBack),
    enabled: ofDoc(canBack)
  },
  {
    id: 'view-forward',
    label: 'Next view',
    icon: 'redo-dot',
    tab: 'View',
    tip: 'Go forward again after going back.',
    kw: 'forward history',
    keys: 'Alt+ArrowRight',
    repeats: true,
    run: onDoc(viewForward),
    enabled: ofDoc(canForward)
  },

  paneCommand('thumbs', 'Page thumbnails', 'layout-grid'),
  paneCommand('bookmarks', 'Bookmarks', 'bookmark'),
  paneCommand('comments', 'Comments list', 'message-square'),
  paneCommand('fields', 'Form fields', 'form'),
  paneCommand('attachments', 'Attachments', 'paperclip'),
  paneCommand('signatures', 'Signatures', 'badge-check'),
  {
    ...paneCommand('dests', 'Named places', 'map-pin'),
    tip: 'List the places in this PDF that have a name for links to lead to.'
  },
  {
    id: 'pane-search',
    label: 'Search pane',
    icon: 'text-search',
    tab: 'View',
    tip: 'Search the whole document and list every match.',
    keys: 'Ctrl+Shift+F',
    // This doesn't toggle: with the pane already open, the keys lead back into its field and
    // select the words there.
    run: () => {
      app.ui.leftPane = 'search'
      // Read mode hides the panes, so it has to end before the field can take the focus.
      app.ui.readMode = false
      return showField('.search-pane input')
    }
  },
  {
    id: 'pane-toggle',
    label: 'Show or hide the side pane',
    icon: 'panel-left',
    tab: 'View',
    keys: 'F4',
    needsDoc: false,
    run: () => {
      // An open pane is closed, whichever it is. With none open, the pane named in the settings is
      // shown, or the thumbnails if the settings name none. The settings themselves aren't written
      // here.
      app.ui.leftPane = app.ui.leftPane ? null : app.settings.leftPane || 'thumbs'
    }
  },

  {
    id: 'full-screen',
    label: 'Full screen',
    icon: 'maximize',
    tab: 'View',
    keys: 'Ctrl+L, F11',
    needsDoc: false,
    // Only passes the wish on. `app.ui.fullscreen`, which the check reads, isn't changed here.
    run: () => velm.win('fullscreen'),
    checked: () => app.ui.fullscreen
  },
  {
    id: 'read-mode',
    label: 'Read mode',
    icon: 'book-open-text',
    tab: 'View',
    tip: 'Hide the ribbon and panes to read without distractions. Press Esc to leave.',
    keys: 'Ctrl+H',
    needsDoc: false,
    // Without a document the mode can be left but not entered. That is why `needsDoc` is false and
    // `enabled` makes the finer choice.
    run: () => {
      app.ui.readMode = !app.ui.readMode
    },
    // It can also be left after the last document was closed.
    enabled: () => !!app.doc || app.ui.readMode,
    checked: () => app.ui.readMode
  },
  {
    id: 'page-dark',
    label: 'Dark pages',
    icon: 'moon',
    tab: 'View',
    tip: 'Show pages with dark backgrounds and light text, for reading at night. Printing and saving are not affected.',
    needsDoc: false,
    // Dark and warm pages share one setting and so exclude each other. Chosen while the pages are
    // warm, this makes them dark; chosen again, it makes them normal and not warm.
    run: () =>
      app.saveSettings({ pageTheme: app.settings.pageTheme === 'dark' ? 'normal' : 'dark' }),
    checked: () => app.settings.pageTheme === 'dark'
  },
  {
    id: 'page-sepia',
    label: 'Warm pages',
    icon: 'sun',
    tab: 'View',
    tip: 'Tint pages warm, easier on the eyes for long reading.',
    needsDoc: false,
    // From dark pages this goes straight to warm ones, and a second choice leads to normal.
    run: () =>
      app.saveSettings({ pageTheme: app.settings.pageTheme === 'sepia' ? 'normal' : 'sepia' }),
    checked: () => app.settings.pageTheme === 'sepia'
  },
  {
    id: 'app-dark',
    label: 'Dark theme',
    icon: 'moon',
    tab: 'View',
    needsDoc: false,
    // A setting apart from `pageTheme`, so a dark window can hold light pages. Any value other
    // than "dark" leads to "dark".
    run: () => app.saveSettings({ theme: app.settings.theme === 'dark' ? 'light' : 'dark' }),
    checked: () => app.settings.theme === 'dark'
  },
  {
    id: 'hide-comments',
    label: 'Hide comments',
    icon: 'eye-off',
    tab: 'View',
    tip: 'Hide comments and markups on screen (they stay in the file).',
    run: onDoc(doc => {
      // Kept on the document and not in the settings, so hiding the comments of one document
      // leaves the others as they are. A field that was never set counts as not hidden.
      doc.hideAnnots = !doc.hideAnnots
      doc.touch()
    }),
    checked: ofDoc(doc => !!doc.hideAnnots)
  },
  {
    id: 'highlight-fields',
    label: 'Highlight fields',
    icon: 'form',
    tab: 'Forms',
    tip: 'Shade the form fields you can fill in.',
    needsDoc: false,
    // Unlike the hiding of comments this is a setting of the program, so it can be changed with no
    // document open.
    run: () => app.saveSettings({ highlightFields: !app.settings.highlightFields }),
    checked: () => app.settings.highlightFields
  },

  toolCommand('select', {
    label: 'Select',
    icon: 'mouse-pointer-2',
    tip: 'Select text and comments, and fill in forms.',
    keys: 'V'
  }),
  toolCommand('hand', {
    label: 'Hand',
    icon: 'hand',
    tip: 'Drag to move around. Hold the Space bar to use it for a moment with any tool.',
    keys: 'H'
  }),
  toolCommand('zoom', {
    label: 'Marquee zoom',
    icon: 'zoom-in',
    tip: 'Drag around an area to zoom to it.',
    keys: 'Z'
  }),
  toolCommand('snapshot', {
    label: 'Snapshot',
    icon: 'square-dashed-mouse-pointer',
    tip: 'Copy an area of a page as a picture.'
  }),
  {
    id: 'find',
    label: 'Find',
    icon: 'search',
    tab: 'Home',
    tip: 'Find words in this document.',
    keys: 'Ctrl+F',
    run: () => {
      // Has to be set before showField waits for the drawing, or there might be no find bar to
      // focus. With the bar already open, the words in it are selected again.
      app.ui.find = true
      return showField('.find-bar input')
    }
  },
  {
    id: 'find-next',
    label: 'Find next',
    icon: 'arrow-down',
    tab: 'Home',
    keys: 'F3',
    repeats: true,
    run: onDoc(doc => nextHit(doc, 1)),
    enabled: ofDoc(doc => !!doc.search?.total)
  },
  {
    id: 'find-prev',
    label: 'Find previous',
    icon: 'arrow-up',
    tab: 'Home',
    keys: 'Shift+F3',
    repeats: true,
    run: onDoc(doc => nextHit(doc, -1)),
    enabled: ofDoc(doc => !!doc.search?.total)
  }
])
